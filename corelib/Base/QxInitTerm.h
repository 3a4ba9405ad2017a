// The library starts itself when it is loaded and stops when it is unloaded; both happen once.
// After the stop nothing can be allocated any more, and what is freed is abandoned.
#pragma once

namespace QxCore
{

class InitTerm
{
public:
    static void init();
    static void exit();
    static void setStartupSpec(const char* text); // the host's own file name
    static void setMT(); // from here on several threads may use the library
    static void enableUI(bool on);
    static bool isUIEnabled();
};

class CoreCritical
{
public:
    static void setMultiThreaded();
};

extern bool gQxStartupDLL; // until init has run all hooks
extern bool gExitDone;

} // namespace QxCore

// The start-up hooks, in their order: with true at the start, with false, in reverse, at the end.
// Each is in the source file of its room.
void QxAllocatorSetup(bool start);
void QxTLSSetup(bool start);
void QxStringSetup(bool start);
void QxLocalizerSetup(bool start);
void QxEncoderSetup(bool start);
void QxErrorSetup(bool start);
void QxTimeSetup(bool start);
void QxArraySetup(bool start);
void QxLiveObjectSetup(bool start);
void QxUnitStdConverterSetup(bool start);
void QxUnitConverterSetup(bool start);
void QxUnitValueObjectSetup(bool start);
void QxFileOSSpecificSetup(bool start);
void QxLocksSetup(bool start);
void QxThreadSetup(bool start);
