// Operations of rooms that aren't built yet, as far as the rooms that are built call them or derive
// from their classes. Each reports an error and answers nothing. A room that comes takes its own
// away from here; the last one takes the file.
#include "Foundation/E3GCError.h"
#include "GCore.h"

#include <source_location>
#include <string>

namespace
{

// A failure of whatever kind the operation answers with.
struct UNBUILT {
    template<class Answer> operator Answer() const { return Answer(); }
    operator E3RESULT() const { return E3_NOTIMPLEMENTED; }
};

UNBUILT Unbuilt(std::source_location place = std::source_location::current())
{
    // "virtual bool TSCENE3D::Refine(e3_VIEWPORT*)" is called "TSCENE3D::Refine".
    const std::string declaration = place.function_name();
    const std::string name = declaration.substr(0, declaration.find('('));
    e3Error("%s can't be done yet", name.c_str() + name.find_last_of(" *&") + 1);
    return {};
}

} // namespace

// clang-format off: a line each

// --- Scene

bool TSCENE3D::FixBones() { return Unbuilt(); }
bool TSCENE3D::Collapse(e3_MESH*, const MATRIX3D*, e3_COLLECTION*, uint32_t) { return Unbuilt(); }
bool TSCENE3D::PrepareDragList(e3_COLLECTION**, e3_NODE*, bool) { return Unbuilt(); }
