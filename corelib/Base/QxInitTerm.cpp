#include "Base/QxInitTerm.h"

#include "Base/QxContext.h"
#include "Base/QxLock.h"
#include "Files/QxFileOSSpecific.h"

#include <ranges>

namespace QxCore
{

bool gQxStartupDLL = true;
bool gExitDone = false;

namespace
{

bool gInitDone = false;
bool gUIEnabled = true;

using Hook = void (*)(bool start);

constexpr Hook HOOKS[] = {
    QxAllocatorSetup,      QxTLSSetup,
    QxStringSetup,         QxLocalizerSetup,
    QxEncoderSetup,        QxErrorSetup,
    QxTimeSetup,           QxArraySetup,
    QxLiveObjectSetup,     QxUnitStdConverterSetup,
    QxUnitConverterSetup,  QxUnitValueObjectSetup,
    QxFileOSSpecificSetup, QxLocksSetup,
    QxThreadSetup,
};

} // namespace

void InitTerm::init()
{
    if (gInitDone)
        return;
    gInitDone = true; // first, since the hooks allocate
    for (const Hook hook : HOOKS)
        hook(true);
    gQxStartupDLL = false;
}

void InitTerm::exit()
{
    if (gExitDone)
        return;
    Context* const context = Context::get();
    delete context->releasable;
    context->releasable = nullptr;
    for (const Hook hook : HOOKS | std::views::reverse)
        hook(false);
    gExitDone = true;
}

void InitTerm::setStartupSpec(const char* text) { QxFileOSSpecificSetStartup(text); }

void InitTerm::setMT() { CoreCritical::setMultiThreaded(); }

void InitTerm::enableUI(bool on) { gUIEnabled = on; }

bool InitTerm::isUIEnabled() { return gUIEnabled; }

void CoreCritical::setMultiThreaded()
{
    if (!gQxLocks)
        gQxLocks = new Lock[LOCK_COUNT];
    Context::get()->locks = gQxLocks;
}

} // namespace QxCore
