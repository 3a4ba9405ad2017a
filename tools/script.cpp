// script FILE: runs a script file and answers with its exit code: 0, or 1 after an error, which it
// reports as "FILE:LINE: MESSAGE". Scripts print with print(...).
//
// It also shows how to embed the script engine alone.
#include "scripting/QxScript.h"

#include <cstdio>

using namespace QxCore;

namespace
{

// The functions that this host gives to scripts.
class Functions : public LiveComponent
{
public:
    Functions() { propertyManager = &manager; }

    int call(LiveObject&, int, const Array& args, Variant&, Error*) override
    {
        for (unsigned i = 0; i < args.length(); ++i)
            printf(i ? " %s" : "%s", args[i].toString().encode(Encoder::getUtf8()));
        putchar('\n');
        return 0;
    }

private:
    static constexpr LivePropertyInfo ROWS[] = {{"print", 1, INFO_METHOD, "undefined,text:any"},
                                                {}};

    LivePropertyManager manager{ROWS};
};

bool readFile(const char* path, String& text)
{
    File file{FileSpec(String(path, nullptr))};
    return file.open("r", 0, 0) == 0 && file.read(-1, text) == 0;
}

int report(const char* path, const QxScript::RuntimeError& error)
{
    fflush(stdout);
    fprintf(stderr, "%s:%d: %s\n", path, error.line + 1, error.message.encode(Encoder::getUtf8()));
    return 1;
}

} // namespace

int main(int count, char** args)
{
    if (count != 2) {
        fputs("usage: script FILE\n", stderr);
        return 2;
    }
    QxScript::InitTerm::init();
    const std::unique_ptr<QxScript::Engine> engine(QxScript::Engine::createEngine());
    String text;
    if (!readFile(args[1], text)) {
        fprintf(stderr, "script: can't read %s\n", args[1]);
        return 2;
    }
    const auto functions = InterfacePtr<Functions>::own(new Functions);
    auto* const api = static_cast<QxScript::LiveObjectAPI*>(engine->getAPI(QxScript::API_LIVE));
    api->getGlobalObject()->addComponent(*functions);
    const String name(args[1], nullptr);
    const bool isDone = engine->eval(text, nullptr, 0, 0, nullptr, &name, 0);
    return isDone ? 0 : report(args[1], engine->getErrorInfo());
}
