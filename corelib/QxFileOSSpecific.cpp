#include "QxFileOSSpecific.h"

#include <unistd.h>

#include "QxEncoder.h"
#include "QxErrorCode.h"
#include "QxInitTerm.h"

namespace QxCore
{

int FileOSSpecific::getCurrentDir(FileSpecData& out)
{
    char folder[2048];
    if (!getcwd(folder, sizeof folder))
        return ERR_IO;
    return out.path.decode(folder, -1, Encoder::getSystem());
}

} // namespace QxCore

void QxFileOSSpecificSetup(bool) {}

void QxFileOSSpecificSetStartup(const char*) {}
