#include "Units.h"
#include "XmlFile.h"

#include <string_view>

namespace
{

// Of an AMF mesh Assimp reads only the first volume, so this gets the triangles of all, in their
// colours. False: there is nothing to do.
bool JoinVolumes(const pugi::xml_node& amf)
{
    std::unordered_map<std::string_view, pugi::xml_node> colors; // of materials
    for (const pugi::xml_node material : amf.children("material"))
        colors.emplace(material.attribute("id").value(), material.child("color"));
    bool isJoined = false;
    for (const pugi::xml_node object : amf.children("object"))
        for (const pugi::xml_node mesh : object.children("mesh")) {
            pugi::xml_node first = mesh.child("volume"), next;
            const bool isOne = !first.next_sibling("volume");
            for (pugi::xml_node volume = first; volume && !isOne; volume = next) {
                next = volume.next_sibling("volume");
                isJoined = true;
                pugi::xml_node color = volume.child("color");
                if (!color)
                    color = colors[volume.attribute("materialid").value()];
                for (pugi::xml_node face = volume.child("triangle"), following; face;
                     face = following) {
                    following = face.next_sibling("triangle");
                    if (!face.child("color"))
                        face.append_copy(color);
                    if (volume != first)
                        first.append_move(face);
                }
            }
        }
    return isJoined;
}

} // namespace

bool MendAmf(const pugi::xml_document& document, XMLFILE& result)
{
    const pugi::xml_node amf = document.document_element();
    result.unit = GetMetres(amf.attribute("unit").value());
    return JoinVolumes(amf);
}
