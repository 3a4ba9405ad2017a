/*
 * Appends a "Property" element to an XML node and fills in its attributes from the arguments. The
 * read-only form builds on the plain one, so a change to the common attributes reaches both.
 */
#include "Foundation/E3GCXmlNode.h"

#include "Foundation/E3GCLanguage.h"

#include <string>

e3_XMLNODE* AddParam(e3_XMLNODE* node, int id, int nameText, const char* type,
                     const char* defaultValue, const char* minimum, const char* maximum,
                     const char* comment)
{
    e3_XMLNODE* const element = node->AddChild(L"Property");
    element->SetAttribute(L"name", Lstr(nameText));
    element->SetAttribute("type", type);
    element->SetAttribute("default", defaultValue);
    if (minimum)
        element->SetAttribute("min", minimum);
    if (maximum)
        element->SetAttribute("max", maximum);
    // The number is stored as decimal text: an id of 350 becomes "350".
    if (id)
        element->SetAttribute("prop", std::to_string(id).c_str());
    if (comment)
        element->SetAttribute("comment", comment);
    return element;
}

e3_XMLNODE* mAddParam(e3_XMLNODE* node, int id, int nameText, const char* type,
                      const char* defaultValue, const char* minimum, const char* maximum,
                      const char* comment)
{
    e3_XMLNODE* const element =
        AddParam(node, id, nameText, type, defaultValue, minimum, maximum, comment);
    // Added last, on the finished element, so AddParam needs no switch for it.
    element->SetAttribute(L"readonly", L"1");
    return element;
}
