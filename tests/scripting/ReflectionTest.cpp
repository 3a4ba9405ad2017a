#include "Scripts.h"

class ReflectionOfObjects : public Scripts
{
};

TEST_F(ReflectionOfObjects, ListsMembersAndTheirArguments)
{
    const Case rows[] = {
        {"var o = {a: 1, f: function (x, y) {}}; o.reflect.name", "Object"},
        {"o.reflect.find('a').type", "readwrite"},
        {"o.reflect.find('a').dataType", "number"},
        {"({a: [1]}).reflect.find('a').dataType", "Array"},
        {"o.reflect.find('f').type", "method"},
        {"var info = o.reflect.find('f').arguments; info[0].name + info[1].name", "arg1arg2"},
        {"info[1].type", "argument"},
        {"info[1].parent === null && o.reflect.find('f').parent === o", "true"},
        {"o.reflect.find('nothing') === null", "true"},
        {"o.reflect.methods[0].name", "f"},
        {"[1, function () {}].reflect.methods[0].name", "1"},
        {"o.reflect.properties[0].toString()", "a"},
        {"typeof o.reflect.find('a').min", "undefined"},
    };
    for (const Case& row : rows)
        EXPECT_EQ(run(row.script), row.outcome) << row.script;
}

TEST_F(ReflectionOfObjects, ListsTheMembersOfANativeClass)
{
    using namespace QxCore;
    class Asking : public QxScript::Callback // an engine is current while a script runs
    {
    public:
        void engineNotify(QxScript::Engine& engine, int, int) override
        {
            const auto info =
                InterfacePtr<ClassInfo>::own(engine.getDispatcher("Date")->getClassInfo("Date"));
            info->enumerate(ids, static_cast<int>(QxScript::ENUM_METHODS));
        }

        SimpleArray ids;
    } asking;
    engine->setCallback(&asking);
    run("0");
    engine->setCallback(nullptr);
    EXPECT_GE(asking.ids.indexOf(QxScript::DataPool::get().add("setHours")), 0);
}

TEST_F(ReflectionOfObjects, AnswersNothingForObjectsThatOnlyInheritFromIt)
{
    EXPECT_EQ(run("var o = {}; o.__proto__ = ({}).reflect.__proto__; o.name + o.methods"), "null");
    EXPECT_EQ(run("o.__proto__ = ({a: 1}).reflect.find('a').__proto__; o.type + o.parent"),
              "unknownnull");
}
