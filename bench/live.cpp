// Names of a script class with 60 members: through a live object, and in a hash table for
// comparison.
#include "corelib/QxCore.h"

#include <benchmark/benchmark.h>
#include <string>
#include <vector>

using namespace QxCore;

namespace
{

constexpr int MEMBERS = 60;

struct Names {
    Names()
    {
        // 37 and 1000 have no common factor, so the 60 names differ, and they aren't in order: 27
        // gives member999, 28 gives member36.
        for (int i = 0; i < MEMBERS; ++i)
            texts.push_back("member" + std::to_string(i * 37 % 1000));
        // A second loop, because the rows point into texts: if texts still grew, its strings would
        // move and the pointers would dangle.
        for (int i = 0; i < MEMBERS; ++i) {
            rows.push_back({texts[i].c_str(), i, 0x10062, "number"});
            strings.emplace_back(texts[i].c_str());
        }
        // The table is handed over as a bare pointer, so an empty row marks its end.
        rows.push_back({});
    }

    std::vector<std::string> texts;
    std::vector<LivePropertyInfo> rows;
    std::vector<String> strings;
};

const Names& names()
{
    static const Names instance;
    return instance;
}

class Thing : public LiveObject
{
public:
    // Set in the body, as the base class is constructed before table exists.
    Thing() : LiveObject("Thing", true), table(names().rows.data()) { propertyManager = &table; }

private:
    LivePropertyManager table;
};

void liveObject(benchmark::State& state)
{
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    int next = 0, id;
    InfoType type;
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            thing->getIDForName(names().strings[next], id, type, LANGUAGE_SCRIPT));
        // Goes through all names in turn, so the result is a mean over their places in the table.
        next = (next + 1) % MEMBERS;
    }
}

void hashTable(benchmark::State& state)
{
    HashTable table;
    for (int i = 0; i < MEMBERS; ++i)
        table.set(names().strings[i], i + 1, false);
    int next = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(table.find(names().strings[next], false));
        next = (next + 1) % MEMBERS;
    }
}

// What every script object pays for its table.
void newObject(benchmark::State& state)
{
    // Lives through the loop, so that no timed object is the first or the last of its class.
    const auto prototype = InterfacePtr<Thing>::own(new Thing);
    for (auto _ : state)
        (new Thing)->release();
}

BENCHMARK(liveObject);
BENCHMARK(hashTable);
BENCHMARK(newObject);

} // namespace
