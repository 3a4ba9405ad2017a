#include "XmlFile.h"

#include "Keep.h"
#include "Zip.h"

#include <sstream>

namespace
{

constexpr struct {
    std::string_view type;
    decltype(MendAmf)* mend;
} FORMATS[] = {{"amf", MendAmf}, {"dae", MendCollada}};

} // namespace

XMLFILE ReadXml(std::span<const char> file, std::string_view type)
{
    if (type == "amf" && std::string_view(file.data(), file.size()).starts_with("PK"))
        file = Keep(Unzip(""));
    XMLFILE result{file, 0, {}};
    for (const auto& [name, mend] : FORMATS) {
        pugi::xml_document document;
        if (name != type || !document.load_buffer(file.data(), file.size()) ||
            !mend(document, result))
            continue;
        std::ostringstream text;
        document.save(text, "", pugi::format_raw);
        result.text = Keep(std::move(text).str());
    }
    return result;
}
