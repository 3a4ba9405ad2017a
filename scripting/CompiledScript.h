// A compiled text as hosts and script functions hold it. It owns the operations; its last holder
// deletes them.
#pragma once

#include "scripting/Statements.h"

#include <memory>

namespace QxScript
{

class jsScript : public Script
{
public:
    explicit jsScript(std::unique_ptr<jsOpFunction> function);

    const QxCore::String& getSource() const override { return function->info->source; }
    const QxCore::String& getFileName() const override { return function->info->fileName; }
    int getFirstLineNumber() const override { return function->info->firstLine; }
    BPStatus setBreakpoint(int line, const QxCore::String& condition,
                           BPStatus status) const override;
    BPStatus getBreakpoint(int line, QxCore::String& condition) const override;
    int getBreakpoints(QxCore::SimpleArray& lines) const override;
    int getFileNameID() const override { return fileNameID; }

    const std::unique_ptr<const jsOpFunction> function;

private:
    const int fileNameID;
};

} // namespace QxScript
