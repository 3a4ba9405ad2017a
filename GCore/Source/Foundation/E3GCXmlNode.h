// An element of an XML document, as the engine describes objects and formats with it. A module
// provides the document, an extension with the class name below that is its own outermost element.
// Elements belong to their document and live as long as it does.
#pragma once

#include "Graph/E3GCInterface.h"

constexpr const char* E3_XMLDOCUMENT = "ZQXMLDOCUMENT";

class e3_XMLNODE : public e3_EXTENSION
{
public:
    virtual e3_XMLNODE* AddChild(const char* name) = 0; // always a new one, at the end
    virtual e3_XMLNODE* AddChild(const wchar_t* name) = 0;
    virtual e3_XMLNODE* FindChild(const wchar_t* name) = 0; // the first one, or null

    // These replace an attribute of that name.
    virtual void SetAttribute(const wchar_t* name, const wchar_t* value) = 0;
    virtual void SetAttribute(const char* name, const char* value) = 0;
    virtual void SetAttribute(const char* name, const wchar_t* value) = 0;
    virtual void SetAttribute(const wchar_t* name, uint32_t value) = 0;
    virtual void SetText(const wchar_t* text) = 0;

    // Of the document: the text between "<?" and "?>", and its content.
    virtual void SetDeclaration(const wchar_t* text) = 0;
    virtual E3RESULT LoadText(e3_STREAM* stream) = 0; // 1, or E3_FAILED
    virtual bool SaveText(e3_STREAM* stream) = 0;
};

// A property of an object's description (QueryInfo): a "Property" element with the name as a
// language text. Minimum, maximum and comment may be null, and an id of 0 is left out. The second
// form marks the property as one that can only be read. Both answer the new element.
e3_XMLNODE* AddParam(e3_XMLNODE* node, int id, int nameText, const char* type,
                     const char* defaultValue, const char* minimum, const char* maximum,
                     const char* comment);
e3_XMLNODE* mAddParam(e3_XMLNODE* node, int id, int nameText, const char* type,
                      const char* defaultValue, const char* minimum, const char* maximum,
                      const char* comment);
