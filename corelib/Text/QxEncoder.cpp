// The registry of encoders.
#include "Text/QxEncoder.h"

#include "Base/QxContext.h"
#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Base/QxLock.h"
#include "Base/QxOSSpecific.h"
#include "Text/QxBuiltinEncoders.h"
#include "Text/QxUniversalEncoder.h"
#include "Values/QxHashTable.h"

#include <algorithm>
#include <utility>

namespace QxCore
{

namespace
{

THashTable<const Encoder>* allEncoders = nullptr; // by normalised name
TSimpleArray<const Encoder>* encoderList = nullptr;

// Displaced encoders stay: files and threads may still use them.
TSimpleArray<const Encoder>* displaced = nullptr;

const Encoder* asciiEncoder = nullptr;
const Encoder* binaryEncoder = nullptr;
const Encoder* utf8Encoder = nullptr;
const Encoder* utf32Encoder = nullptr;
const Encoder* systemEncoder = nullptr;

String normalised(String name, bool withoutPrefix)
{
    name.toUpper();
    name.replaceAll(static_cast<unsigned short>('_'), static_cast<unsigned short>('-'), 0);
    if (withoutPrefix && name.ncmp("X-", 2) == 0)
        name.erase(0, 2);
    return name;
}

// An encoder without a name left hands its roles on.
void displace(const Encoder* old, const Encoder* replacement)
{
    if (!old || old == replacement || allEncoders->findKey(reinterpret_cast<intptr_t>(old)))
        return;
    if (encoderList->indexOf(old) >= 0) {
        encoderList->remove(old);
        displaced->append(old);
    }
    for (const Encoder** role : {&systemEncoder, &asciiEncoder, &binaryEncoder, &utf8Encoder})
        if (*role == old)
            *role = replacement;
    if (!gQxStartupDLL && Context::get()->encoder == old)
        Context::get()->encoder = replacement;
}

void registerName(const Encoder& encoder, const String& name)
{
    const Encoder* const old = allEncoders->find(name, false);
    allEncoders->set(name, &encoder, false);
    displace(old, &encoder);
}

void registerNames(const Encoder& encoder)
{
    String names;
    encoder.getEncodings(names);
    while (!names.isEmpty())
        registerName(encoder, normalised(names.split(','), true));
}

} // namespace

const Encoder* Encoder::find(const String&) const { return nullptr; }

int Encoder::getUnicodeLength(const char*, int, int& units) const
{
    units = -1;
    return 0;
}

int Encoder::getMBCSLength(const unsigned short*, int, int& bytes) const
{
    bytes = -1;
    return 0;
}

int Encoder::decode(const char* bytes, int& count, String& out, int most) const
{
    constexpr int CHUNK = 2048;
    constexpr unsigned short REPLACEMENT = 0xFFFD;
    int error = 0, done = 0, left = most;
    while (done < count && left > 0) {
        unsigned short chunk[CHUNK];
        int used = count - done, units = std::min(left, CHUNK);
        const int code = toUnicode(bytes + done, used, chunk, units, done > 0);
        out.add(chunk, units);
        done += used;
        left -= units;
        if (code && code != ERR_PARTIALCHARACTER)
            error = code;
        if (used)
            continue;
        if (code != ERR_CONVERSION) {
            error = code ? code : error;
            break;
        }
        out += REPLACEMENT;
        ++done;
        --left;
    }
    count = done;
    return error;
}

int Encoder::toUnicode(const char*, int&, unsigned short*, int&, bool) const
{
    return ERR_INTERNAL;
}

int Encoder::toMBCS(const unsigned short*, int&, char*, int&, bool) const { return ERR_INTERNAL; }

const Encoder* Encoder::getAscii() { return asciiEncoder; }
const Encoder* Encoder::getBinary() { return binaryEncoder; }
const Encoder* Encoder::getUtf8() { return utf8Encoder; }
const Encoder* Encoder::getUtf32() { return utf32Encoder; }
const Encoder* Encoder::getSystem() { return systemEncoder; }

const Encoder* Encoder::getDefault()
{
    if (gQxStartupDLL)
        return systemEncoder;
    Context* const context = Context::get();
    if (!context->encoder)
        context->encoder = systemEncoder;
    return context->encoder;
}

void Encoder::setDefault(const Encoder& encoder) { Context::get()->encoder = &encoder; }

void Encoder::add(const Encoder& encoder)
{
    const Locked locked(LOCK_ENCODERS);
    if (encoderList->indexOf(&encoder) < 0) {
        encoderList->append(&encoder);
        displaced->remove(&encoder); // it may come back
    }
    registerNames(encoder);
}

bool Encoder::addAlias(const Encoder& encoder, const char* alias)
{
    if (!alias || !*alias)
        return false;
    const Locked locked(LOCK_ENCODERS);
    if (encoderList->indexOf(&encoder) < 0)
        registerNames(encoder);
    registerName(encoder, normalised(alias, false));
    return true;
}

bool Encoder::addAlias(const char* name, const char* alias)
{
    const Encoder* const encoder = alias && *alias ? get(name) : nullptr;
    return encoder && addAlias(*encoder, alias);
}

const Encoder* Encoder::get(const unsigned short* name)
{
    const String wanted = normalised(name, true);
    const Locked locked(LOCK_ENCODERS);
    if (const Encoder* known = allEncoders->find(wanted, false))
        return known;
    if (const Encoder* made = UniversalEncoder::create(wanted)) {
        add(*made);
        return made;
    }
    for (int i = 0; i < encoderList->size(); ++i)
        if (const Encoder* offered = (*encoderList)[i]->find(wanted)) {
            if (encoderList->indexOf(offered) < 0)
                add(*offered);
            registerName(*offered, wanted);
            return offered;
        }
    return nullptr;
}

const Encoder* Encoder::get(const char* name) { return get(String(name).units()); }

} // namespace QxCore

void QxEncoderSetup(bool start)
{
    using namespace QxCore;
    if (!start) {
        for (auto* list : {encoderList, displaced})
            for (int i = 0; i < list->size(); ++i)
                delete (*list)[i];
        delete std::exchange(encoderList, nullptr);
        delete std::exchange(displaced, nullptr);
        delete std::exchange(allEncoders, nullptr);
        delete std::exchange(utf32Encoder, nullptr);
        asciiEncoder = binaryEncoder = utf8Encoder = systemEncoder = nullptr;
        return;
    }
    allEncoders = new THashTable<const Encoder>;
    encoderList = new TSimpleArray<const Encoder>;
    displaced = new TSimpleArray<const Encoder>;
    utf32Encoder = makeHostEncoder();
    systemEncoder = asciiEncoder = makeAsciiEncoder();
    binaryEncoder = makeBinaryEncoder();
    utf8Encoder = makeUtf8Encoder();
    Encoder::add(*asciiEncoder);
    Encoder::add(*binaryEncoder);
    addWindowsEncoders();
    addWideEncoders();
    Encoder::add(*utf8Encoder);
    Encoder::add(*makeMacRomanEncoder());

    const String name = normalised(OSSpecific::getSystemEncoding(), false);
    if (const Encoder* named = name.isEmpty() ? nullptr : Encoder::get(name.units()))
        systemEncoder = named;
}
