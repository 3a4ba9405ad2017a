#include "GCore.h"

#include <functional>
#include <gtest/gtest.h>
#include <vector>

namespace
{

class Thing : public e3_REFSOURCE
{
public:
    explicit Thing(std::function<void()> atEnd = {}) : atEnd(std::move(atEnd)) { ++alive; }

    void DeleteThis() override
    {
        if (atEnd)
            atEnd();
        delete this;
    }
    const char* GetInterfaceName() override { return "thing"; }
    int Count() const { return refcount; }

    static int alive;

protected:
    ~Thing() override { --alive; }

private:
    std::function<void()> atEnd;
};
int Thing::alive = 0;

class Special : public Thing
{
};

bool IsNull(Thing* thing) { return !thing; }

} // namespace

TEST(CountedPointer, EveryCopyHoldsOneReference)
{
    {
        e3_PTR<Thing> first(new Thing);
        e3_PTR<Thing> second = first, third;
        third = second;
        third = *&third;
        EXPECT_EQ(first->Count(), 3);
        second = std::move(third);
        EXPECT_EQ(first->Count(), 2);
        EXPECT_FALSE(third);

        const e3_PTR<Thing> shared = e3Share(first.get());
        EXPECT_EQ(first->Count(), 3);
        const e3_PTR<Thing> taken = e3Take(first.release());
        EXPECT_EQ(taken->Count(), 3);
        EXPECT_EQ(taken, shared);
        EXPECT_FALSE(IsNull(taken));
        EXPECT_TRUE(IsNull(first));

        const e3_PTR<Thing> base = e3_PTR<Special>(new Special);
        EXPECT_EQ(base->Count(), 1);
        EXPECT_FALSE(e3Share<Thing>(nullptr));
    }
    EXPECT_EQ(Thing::alive, 0);
}

TEST(CountedPointer, HasItsNewObjectWhenTheOldOneEnds)
{
    e3_PTR<Thing> pointer;
    Thing* seen = nullptr;
    pointer.reset(new Thing([&] { seen = pointer; }));
    const e3_PTR<Thing> next(new Thing);
    pointer = next;
    EXPECT_EQ(seen, next);
}

TEST(Link, IsNullOnceItsObjectEnds)
{
    std::vector<e3_LINK<Thing>> links;
    bool wasNull = false;
    e3_PTR<Thing> thing(new Thing([&] { wasNull = !links.front(); }));
    for (int i = 0; i < 100; ++i) // the vector moves them about as it grows
        links.emplace_back(thing);
    const e3_PTR<Thing> other(new Thing);
    links[1] = other;
    links.erase(links.begin() + 50);
    EXPECT_EQ(links[50], thing);
    EXPECT_EQ(thing->Count(), 1);

    thing.reset();
    EXPECT_TRUE(wasNull) << "while it ends";
    for (size_t i = 0; i < links.size(); ++i)
        EXPECT_EQ(links[i], i == 1 ? other.get() : nullptr);
}
