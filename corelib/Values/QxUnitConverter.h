// Unit converters and the one table in which they are registered. The table knows the names of
// units and finds the way from one unit to another: directly or through their common base.
// Operations answer 0 or a code of the error table.
#pragma once

#include "Base/QxRefcountable.h"

namespace QxCore
{

class Error;
class String;
class UnitValue;

struct ConversionTuple {
    unsigned from; // UNIT_ANY registers the converter that is asked last
    unsigned to;
    bool base; // to is the base of from
};

class UnitConverter : public Refcountable
{
public:
    enum NameForm { SINGULAR = 1, PLURAL = 2, ABBREVIATION = 3 };

    virtual int convertValue(unsigned from, double value, unsigned to, double& result,
                             Error* error) const = 0;
    // Accepts the unit name of a text; trailing is a number that followed it.
    virtual int parse(const String& unitText, double value, double trailing, unsigned& type,
                      double& result) const = 0;
    virtual int getUnitExpr(unsigned type, double value, String& text) const = 0;
    virtual int getTypeID(const String& name, unsigned& type) const = 0;
    virtual int getTypeName(unsigned type, int form, String& name) const = 0;
};

class UnitConverterTable
{
public:
    // All tuples or none. The table keeps references to the converter.
    static int add(const ConversionTuple** tuples, unsigned count, const UnitConverter& converter);
    static int convert(const UnitValue& value, unsigned to, double& result, Error* error);
    static int convert(const UnitValue& value, unsigned to, UnitValue& result, Error* error);
    static int findBase(unsigned type, unsigned& base);
    static int convertToBase(const UnitValue& value, UnitValue& result, Error* error);
    static bool getUnitExpr(const UnitValue& value, String& text);
    static int getTypeID(const String& name, unsigned& type);
    static int getTypeName(unsigned type, int form, String& name);
    static int parse(const String& text, UnitValue& result);
    static void erase(); // the standard converters included
};

// One unit that converts to no other.
class UnitTypeInfo : public UnitConverter
{
public:
    UnitTypeInfo(unsigned type, const char* singular, const char* plural, const char* abbreviation)
        : type(type), singular(singular), plural(plural), abbreviation(abbreviation)
    {
    }

    int convertValue(unsigned from, double value, unsigned to, double& result,
                     Error* error) const override;
    int parse(const String& unitText, double value, double trailing, unsigned& type,
              double& result) const override;
    int getUnitExpr(unsigned type, double value, String& text) const override;
    int getTypeID(const String& name, unsigned& type) const override;
    int getTypeName(unsigned type, int form, String& name) const override;

private:
    unsigned type;
    const char* singular;
    const char* plural;
    const char* abbreviation;
};

// Lengths: everything converts through the metre.
class StdMeterConverter : public UnitConverter
{
public:
    void release() const override; // lives until the library ends

    int convertValue(unsigned from, double value, unsigned to, double& result,
                     Error* error) const override;
    int parse(const String& unitText, double value, double trailing, unsigned& type,
              double& result) const override;
    int getUnitExpr(unsigned type, double value, String& text) const override;
    int getTypeID(const String& name, unsigned& type) const override;
    int getTypeName(unsigned type, int form, String& name) const override;
};

class StdUnitConverters
{
public:
    static int install(); // pixels, percent and lengths
};

} // namespace QxCore
