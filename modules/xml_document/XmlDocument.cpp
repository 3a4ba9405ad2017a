// The XML documents in which the engine describes objects and formats, over pugixml. The engine
// creates them under the class name "ZQXMLDOCUMENT".
#include "Foundation/E3GCModule.h"
#include "GCore.h"

#include <deque>
#include <pugixml.hpp>
#include <vector>

namespace
{

class Element;
using ELEMENTS = std::deque<Element>;

class Element : public e3_XMLNODE
{
public:
    Element(ELEMENTS& elements, pugi::xml_node node) : elements(elements), node(node) {}

    void DeleteThis() override {} // elements end with their document
    const char* GetInterfaceName() override { return E3_XMLDOCUMENT; }

    e3_XMLNODE* AddChild(const char* name) override { return Wrap(node.append_child(name)); }
    e3_XMLNODE* AddChild(const wchar_t* name) override
    {
        return AddChild(pugi::as_utf8(name).c_str());
    }
    e3_XMLNODE* FindChild(const wchar_t* name) override
    {
        return Wrap(node.child(pugi::as_utf8(name).c_str()));
    }

    void SetAttribute(const char* name, const char* value) override
    {
        Attribute(name).set_value(value);
    }
    void SetAttribute(const char* name, const wchar_t* value) override
    {
        SetAttribute(name, pugi::as_utf8(value).c_str());
    }
    void SetAttribute(const wchar_t* name, const wchar_t* value) override
    {
        SetAttribute(pugi::as_utf8(name).c_str(), value);
    }
    void SetAttribute(const wchar_t* name, uint32_t value) override
    {
        Attribute(pugi::as_utf8(name).c_str()).set_value(value);
    }
    void SetText(const wchar_t* text) override { node.text().set(pugi::as_utf8(text).c_str()); }

    void SetDeclaration(const wchar_t* text) override
    {
        pugi::xml_document declaration;
        declaration.load_string(("<?" + pugi::as_utf8(text) + "?>").c_str(),
                                pugi::parse_declaration);
        pugi::xml_node top = node.root();
        if (top.first_child().type() == pugi::node_declaration)
            top.remove_child(top.first_child());
        top.prepend_copy(declaration.first_child());
    }

    E3RESULT LoadText(e3_STREAM*) override { return E3_NOTIMPLEMENTED; }
    bool SaveText(e3_STREAM*) override { return false; }

protected:
    e3_XMLNODE* Wrap(pugi::xml_node child);

private:
    pugi::xml_attribute Attribute(const char* name)
    {
        const pugi::xml_attribute known = node.attribute(name);
        return known ? known : node.append_attribute(name);
    }

    ELEMENTS& elements;

protected:
    pugi::xml_node node;
};

e3_XMLNODE* Element::Wrap(pugi::xml_node child)
{
    return child ? &elements.emplace_back(elements, child) : nullptr;
}

class Document final : public Element
{
public:
    Document() : Element(all, pugi::xml_node()) { node = tree; }

    void DeleteThis() override { delete this; }

    E3RESULT LoadText(e3_STREAM* stream) override
    {
        std::vector<char> text(stream->GetSize() - stream->GetPos());
        stream->Read(text.data(), static_cast<int>(text.size()));
        return tree.load_buffer(text.data(), text.size(),
                                pugi::parse_default | pugi::parse_declaration)
                   ? 1
                   : E3_FAILED;
    }

    bool SaveText(e3_STREAM* stream) override
    {
        struct WRITER : pugi::xml_writer {
            void write(const void* data, size_t size) override
            {
                stream->Write(data, static_cast<int>(size));
            }
            e3_STREAM* stream;
        } writer;
        writer.stream = stream;
        tree.save(writer, "  ", pugi::format_default | pugi::format_no_declaration);
        return stream->GetStatus() == 0;
    }

private:
    pugi::xml_document tree;
    ELEMENTS all;
};

} // namespace

const E3MODULE e3_module = {.classes = {{E3_XMLDOCUMENT, L"XML document", 0,
                                         []() -> e3_EXTENSION* { return new Document; }}}};
