// Two small containers: a last-in-first-out store of plain bytes, and a list of keys and values.
#pragma once

#include "Graph/E3GCInterface.h"

#include <vector>

class e3_STACK : public e3_interface
{
public:
    static e3_STACK* Create(int blockSize); // bytes to make room for at first

    void DeleteThis() override;

    // Records must be plain bytes, and leave with the size they came with.
    virtual bool Push(const void* data, int size);
    virtual bool Pop(void* data, int size); // false, and nothing written, when it holds less
    virtual bool IsEmpty();
    virtual int GetSize();

protected:
    ~e3_STACK() override = default;

private:
    std::vector<unsigned char> bytes;
};

struct e3_INFO {
    wchar_t* key; // null when empty, like the value
    wchar_t* value;
};

class e3_INFO_LIST : public e3_interface
{
public:
    static e3_INFO_LIST* Create();

    void DeleteThis() override;

    // True for a new key; a known one, in any letter case, gets the new value.
    virtual bool SetInfoA(const char* key, const char* value);
    virtual bool SetInfoW(const wchar_t* key, const wchar_t* value);
    virtual bool _SetInfo(const wchar_t* key, const wchar_t* value, int position); // -1: last

    e3_COLLECTION* entries = nullptr; // e3_INFO; null before the first one

protected:
    ~e3_INFO_LIST() override;
};
