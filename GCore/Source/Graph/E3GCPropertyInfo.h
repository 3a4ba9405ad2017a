// What QueryInfo tells editors of an object: categories of properties under an XML element. Which
// properties there are, in which order, and their texts and limits are fixed; the tables of the
// classes (E3GCProperty.h) know others and call some by other names.
#pragma once

class e3_XMLNODE;

struct e3_PROPERTYINFO {
    int id;
    int name; // language text
    const char* type;
    const char* defaultValue;
    const char* minimum = nullptr;
    const char* maximum = nullptr;
    bool isReadOnly = false;
};

// These answer the new element.
e3_XMLNODE* AddProperties(e3_XMLNODE* object);
e3_XMLNODE* AddCategory(e3_XMLNODE* parent, const wchar_t* name);
e3_XMLNODE* AddProperty(e3_XMLNODE* category, const e3_PROPERTYINFO& property);
