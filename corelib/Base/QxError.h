// Errors are codes of one table. An operation that fails answers its code and records an entry
// here: a stack that copies share until one of them records more, newest entry first. Recording
// never throws: without memory the stack holds one entry that says so, and takes no more until it
// is erased.
#pragma once

#include "Base/QxInitTerm.h"
#include "Text/QxString.h"
#include "Values/QxVariant.h"

namespace QxCore
{

class ErrorInfo : public Root
{
public:
    // With isArgument the message is that of the code with the text in place of "%1".
    ErrorInfo(int code, const String& text, const Cloneable* data, bool isArgument);
    ErrorInfo(int code, const Variant& value, const Cloneable* data);
    ErrorInfo(const ErrorInfo& other);
    ErrorInfo& operator=(const ErrorInfo&) = delete;
    ~ErrorInfo() override;

    Variant& getErrorData() const; // made on first use

    ErrorInfo* next = nullptr; // the next older one
    String message;
    String fileName;                  // of the script
    String source;                    // its text
    mutable Variant* value = nullptr; // owned, like the next
    const Cloneable* data = nullptr;
    int line = -1; // -1: not known
    int offset = -1;
    int column = -1;
    unsigned short length = 0;
    int code;

private:
    ErrorInfo(int code, const Cloneable* data);
};

class Error : public Heap
{
public:
    Error();
    Error(int code, const String& text, bool isArgument);
    Error(const Error& other);
    ~Error();
    Error& operator=(const Error& other);

    const ErrorInfo* first() const; // the newest entry, or null
    int code() const;               // of the newest entry, or 0
    int count() const;
    void erase();
    void unique();

    // Data is owned from here on.
    void push(int code, const String& text, const Cloneable* data, bool isArgument);
    void push(int code, const Variant& value, const Cloneable* data);
    void push(int code, const Cloneable* data);
    void push(int code, const LiveObject& object, int id, bool numeric, const Cloneable* data);
    void push(const ErrorInfo& entry);
    void push(const Error& other);

    // Of the newest entry, for all that share it.
    void setMoreInfo(const String& source, int line, int offset, int column, unsigned short length);
    void setFileName(const String& name);
    void getFullText(String& text) const; // all messages, newest first

    // Further codes, which also hide those of the table. No class name means "Error".
    static void defineError(int code, const String& text, const char* className);
    static void undefineError(int code);
    static bool getErrorDefinition(int code, String& text, String& className);
    static bool isErrorClass(const String& name);

private:
    friend void ::QxErrorSetup(bool start);
    struct Stack;

    // What every empty handle shares, and what a handle holds after an entry could not be recorded.
    static Stack* empty;
    static Stack* noMemory;
    static Stack* exception;

    template<typename Make> void record(const Cloneable* data, Make make);
    static void release(Stack* stack);
    void share(Stack* other);
    bool isClosed() const { return stack == noMemory || stack == exception; }

    Stack* stack;
};

} // namespace QxCore

// The message of a code, localised, with its "%1" still in it.
void QxGetErrorMsg(int code, QxCore::String& text);
