/*
 * The tests drive LiveObject through two small subclasses: Thing, which serves three static
 * properties and can take new ones, and Plugin, a component that offers three more once it is
 * added. Each test gets a fresh Thing and an unattached Plugin, so a test that needs both must
 * call addComponent first. A lookup turns a name into an id and a kind, and the calls by id then
 * go to the object's own override, the base class, its components or its listeners. Server stands
 * in for such a listener and answers messages with a function that the test supplies. References
 * are counted, and several tests compare Thing::alive or refCount to show who still holds what.
 */
#include "corelib/QxCore.h"
#include "Narrow.h"

#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <memory>

using namespace QxCore;

namespace
{

// Thing answers 1 to 3 and Plugin 10 to 12. The ranges must stay apart, since an object and its
// components share one space of ids.
enum { SIZE = 1, NAME = 2, DOUBLE = 3, PLUGGED = 10, FIXED = 11, ASK = 12, HIDDEN = 13 };

// The table is handed over as a bare pointer without a length, so the empty last row has to stay:
// it marks the end. Each row joins the language that sees the name with the kind of property it
// is.
const LivePropertyInfo thingRows[] = {
    {"size", SIZE, LANGUAGE_SCRIPT | INFO_READWRITE, "number"},
    {"name", NAME, LANGUAGE_SCRIPT | INFO_READONLY, "string"},
    {"double", DOUBLE, LANGUAGE_SCRIPT | INFO_METHOD, "number,x:number"},
    {},
};

const LivePropertyInfo pluginRows[] = {
    {"plugged", PLUGGED, LANGUAGE_SCRIPT | INFO_READWRITE, "number"},
    {"fixed", FIXED, LANGUAGE_SCRIPT | INFO_READONLY, "number"},
    {"ask", ASK, LANGUAGE_SCRIPT | INFO_METHOD, "string"},
    {},
};

// A class as the clients of the library write them.
class Thing : public LiveObject
{
public:
    // With dynamic false the object refuses new names, and defineIDForName answers ERR_NOMEMBER.
    explicit Thing(const char* className = "Thing", bool dynamic = true)
        : LiveObject(className, dynamic), table(thingRows)
    {
        // The base class reaches the static names through this pointer. It points to a member, so
        // it holds for as long as the object does.
        propertyManager = &table;
        ++alive;
    }
    ~Thing() override { --alive; }

    using LiveObject::call;
    using LiveObject::get;
    using LiveObject::put;

    // Overriding one overload hides the others of the same name, so the using declarations above
    // are needed for calls such as get("size", ...). Ids that Thing doesn't know go to the base
    // class, which turns to components and listeners.
    int get(int id, Variant& result, Error* error) const override
    {
        if (id == SIZE)
            result = size;
        else if (id == NAME)
            result.setString("thing");
        else
            return LiveObject::get(id, result, error);
        return 0;
    }

    int put(int id, const Variant& value, Error* error) override
    {
        // NAME goes to the base class as well, so refusing a write to a read-only property is left
        // to LiveObject.
        if (id != SIZE)
            return LiveObject::put(id, value, error);
        size = value;
        return 0;
    }

    int call(int id, const Array& args, Variant& result, Error* error) override
    {
        if (id != DOUBLE)
            return LiveObject::call(id, args, result, error);
        // The caller has to pass one argument. With 21 the result is 42.
        result.setDouble(args[0].doGetDouble() * 2);
        return 0;
    }

    // Tests rely on the 3 to tell that nobody wrote to the property.
    Variant size{3};
    // Counts constructed minus destroyed objects over the whole process, the fixture's own Thing
    // included, so tests compare it with an earlier reading and not with zero.
    static inline int alive = 0;

private:
    LivePropertyManager table;
};

class Plugin : public LiveComponent
{
public:
    explicit Plugin(int value = 0, const LivePropertyInfo* rows = pluginRows)
        : value(value), table(rows)
    {
        propertyManager = &table;
    }

    int getIDForName(const LiveObject& self, const String& name, int& id, InfoType& type,
                     int mask) const override
    {
        // Strings compare as in strcmp, where zero means equal. A match returns 0 for success but
        // with the kind INFO_HIDDEN and without setting id, which ends the search instead of
        // passing it to the components below.
        if (!hiddenName || name.cmp(hiddenName))
            return LiveComponent::getIDForName(self, name, id, type, mask);
        type = INFO_HIDDEN;
        return 0;
    }

    InfoType getType(const LiveObject& self, int id) const override
    {
        // Hiding by id is separate from hiding by name, so a test sets hiddenName, hiddenID or
        // both. The default of -1 matches none of the ids in the enum.
        return id == hiddenID ? INFO_HIDDEN : LiveComponent::getType(self, id);
    }

    // Decides whether the component's methods may run on an object of another class.
    bool isGeneric(int) const override { return generic; }

    int get(const LiveObject& self, int id, Variant& result, Error* error) const override
    {
        if (id != PLUGGED && id != FIXED)
            return LiveComponent::get(self, id, result, error);
        result.setInteger(value);
        return 0;
    }

    int put(LiveObject& self, int id, const Variant& newValue, Error* error) override
    {
        if (id != PLUGGED)
            return LiveComponent::put(self, id, newValue, error);
        value = newValue.getInteger();
        return 0;
    }

    int call(LiveObject& self, int id, const Array& args, Variant& result, Error* error) override
    {
        if (id != ASK)
            return LiveComponent::call(self, id, args, result, error);
        // Answering with the class of self shows which object the method was applied to, as
        // opposed to the one it was looked up in.
        result.setString(self.getClassName());
        return 0;
    }

    int value;
    const char* hiddenName = nullptr;
    int hiddenID = -1;
    bool generic = false;

private:
    LivePropertyManager table;
};

// Answers live messages as the test says.
struct Server : Listener {
    // Listens from construction to destruction. The source is kept by reference, so it must
    // outlive the server; the tests declare servers as locals, which end before the fixture's
    // objects.
    Server(LiveObject& source, std::initializer_list<int> ids,
           std::function<bool(LiveMessage&)> answer)
        : source(source), ids(ids), answer(answer)
    {
        for (int id : ids)
            source.addListener(*this, id);
    }
    ~Server()
    {
        for (int id : ids)
            source.removeListener(*this, id);
    }
    // The downcast holds only for message ids that are sent as a LiveMessage, so a server must not
    // be registered for others. Returning true says that the message was answered, false leaves
    // the name unknown.
    bool notify(Message& message) override { return answer(static_cast<LiveMessage&>(message)); }

    LiveObject& source;
    std::vector<int> ids;
    std::function<bool(LiveMessage&)> answer;
};

// Takes over the reference that a new object starts with and adds none, so refCount is 1
// afterwards.
template<typename T> InterfacePtr<T> own(T* object) { return InterfacePtr<T>::own(object); }

class LiveObjects : public testing::Test
{
protected:
    // "id kind", or the code.
    std::string find(const LiveObject& object, const char* name, int mask = LANGUAGE_SCRIPT)
    {
        // Both values are overwritten by a successful lookup. The result puts id and kind in one
        // string: "3 5" is id 3 with INFO_METHOD, "1 2" is id 1 with INFO_READWRITE.
        int id = -1;
        InfoType type = INFO_HIDDEN;
        const int code = object.getIDForName(name, id, type, mask);
        return code ? std::string("code ").append(std::to_string(code))
                    : std::to_string(id) + " " + std::to_string(type);
    }

    int define(const char* name, int flags = 0)
    {
        // Returns the id that the object chose. A failure is reported with the name but doesn't
        // stop the test.
        int id = 0;
        EXPECT_EQ(thing->createIDForName(name, id, flags), 0) << name;
        return id;
    }

    std::vector<int> list(unsigned mask)
    {
        SimpleArray ids;
        EXPECT_EQ(thing->enumerate(ids, mask), 0);
        std::vector<int> out;
        for (int i = 0; i < ids.size(); ++i)
            out.push_back(static_cast<int>(ids[i]));
        return out;
    }

    std::string message(const Error& error)
    {
        // Gives the oldest entry, or an empty text if nothing was recorded.
        return error.first() ? narrow(error.first()->message) : "";
    }

    InterfacePtr<Thing> thing = own(new Thing);
    InterfacePtr<Plugin> plugin = own(new Plugin(7));
    Variant value;
    Error error;
};

constexpr unsigned EVERYTHING = SELECT_METHODS | SELECT_READONLY | SELECT_READWRITE |
                                SELECT_CONSTRUCTORS | SELECT_DONTENUM | LANGUAGE_SCRIPT;

TEST_F(LiveObjects, NameAPropertyInErrors)
{
    const auto plain = own(new LiveObject("Vector3", true));
    // Ids of up to four digits appear in decimal, with their sign. Larger ones whose four bytes
    // are all printable appear as characters: 0x6C, 0x6F, 0x47 and 0x65 are l, o, G and e. The
    // rest appear as eight hex digits, so 10000 becomes 0x00002710.
    const struct {
        int id;
        const char* expected;
    } cases[] = {
        {3, "{LiveObject(\"Vector3\").property(3)}"},
        {-9999, "{LiveObject(\"Vector3\").property(-9999)}"},
        {0x6C6F4765, " {LiveObject(\"Vector3\").property('loGe')}"},
        {0x00012345, "{LiveObject(\"Vector3\").property(0x00012345)}"},
        {10000, "{LiveObject(\"Vector3\").property(0x00002710)}"},
    };
    String text;
    for (const auto& row : cases) {
        EXPECT_EQ(plain->getPropertyText(text, row.id, false), 0);
        EXPECT_EQ(narrow(text), row.expected);
    }
    thing->getPropertyText(text, SIZE, false);
    EXPECT_EQ(narrow(text), "size");
    // No property has this id, so the number itself is printed: ID_DYNAMIC is 528482304, and 5
    // more makes 528482309.
    thing->getPropertyText(text, ID_DYNAMIC + 5, true);
    EXPECT_EQ(narrow(text), "[528482309]");
    text = "before";
    // A component leaves the text as it was, even for an id from its own table.
    plugin->getPropertyText(text, PLUGGED, false);
    EXPECT_EQ(narrow(text), "before");

    thing->getErrorText(text, ERR_READONLY, NAME, false);
    EXPECT_EQ(narrow(text), "name is read only");
    const String argument("x");
    thing->getErrorText(text, ERR_READONLY, &argument);
    EXPECT_EQ(narrow(text), "x is read only");
    // Without an argument the message loses its subject and the space after it.
    thing->getErrorText(text, ERR_READONLY, nullptr);
    EXPECT_EQ(narrow(text), "is read only");
}

TEST_F(LiveObjects, RecordTheFirstErrorOnly)
{
    // The code comes back even when there is no Error to record it in, so callers can return the
    // result of setError directly.
    EXPECT_EQ(thing->setError(ERR_READONLY, NAME, nullptr, false), ERR_READONLY);
    EXPECT_EQ(thing->setError(0, NAME, &error, false), 0);
    EXPECT_EQ(error.code(), 0);
    EXPECT_EQ(thing->setError(ERR_READONLY, NAME, &error, false), ERR_READONLY);
    // The second failure returns its own code, but the recorded message stays that of the first.
    EXPECT_EQ(thing->setError(ERR_UNDEFINED, SIZE, &error, false), ERR_UNDEFINED);
    EXPECT_EQ(error.count(), 1);
    EXPECT_EQ(message(error), "name is read only");
}

TEST_F(LiveObjects, FindNamesInPropertiesTablesAndComponents)
{
    thing->addComponent(*plugin);
    const int id = define("Foo");
    EXPECT_GE(id, ID_DYNAMIC);
    // Ids are handed out in sequence, so the next new name gets the next number.
    EXPECT_EQ(define("bar"), id + 1);

    EXPECT_EQ(find(*thing, "Foo"), std::to_string(id) + " 2");
    EXPECT_EQ(find(*thing, "foo"), "code 2");
    // The exact lookup before it fails because case counts unless the mask says otherwise.
    EXPECT_EQ(find(*thing, "foo", SELECT_IGNORECASE), std::to_string(id) + " 2");
    EXPECT_EQ(find(*thing, "double"), "3 5");
    EXPECT_EQ(find(*thing, "ask"), "12 5");
    EXPECT_EQ(find(*thing, "nobody"), "code 2");

    String name;
    EXPECT_EQ(thing->getNameForID(id, name, LANGUAGE_SCRIPT), 0);
    EXPECT_EQ(narrow(name), "Foo");
    EXPECT_EQ(thing->getNameForID(FIXED, name, LANGUAGE_SCRIPT), 0);
    EXPECT_EQ(narrow(name), "fixed");
    // A failed lookup empties the string, so "fixed" from the call before doesn't linger.
    EXPECT_EQ(thing->getNameForID(99, name, LANGUAGE_SCRIPT), ERR_UNDEFINED);
    EXPECT_EQ(narrow(name), "");
    EXPECT_EQ(thing->getType(id), INFO_READWRITE);
    EXPECT_EQ(thing->getType(NAME), INFO_READONLY);
    EXPECT_EQ(thing->getType(ASK), INFO_METHOD);
    EXPECT_EQ(thing->getType(99), INFO_UNKNOWN);

    // The last component hides what those below it offer.
    const auto cover = own(new Plugin(0, gInitialStaticProperties));
    cover->hiddenName = "ask";
    cover->hiddenID = FIXED;
    thing->addComponent(*cover);
    // Cover was added last and is asked first. It hides "ask" by name and FIXED by id, while
    // PLUGGED still reaches the plugin below it.
    EXPECT_EQ(find(*thing, "ask"), "code 2");
    EXPECT_EQ(thing->getType(FIXED), INFO_UNKNOWN);
    EXPECT_EQ(thing->lookupComponent(FIXED), nullptr);
    EXPECT_EQ(thing->lookupComponent(PLUGGED), plugin.get());
    // Plugin serves this id but is passed over when it is given as the second argument, and no
    // other component has it.
    EXPECT_EQ(thing->getComponent(PLUGGED, plugin.get()), nullptr);
}

TEST_F(LiveObjects, TakeNewNamesOnlyWhenTheyAreDynamic)
{
    const auto fixed = own(new Thing("Thing", false));
    EXPECT_EQ(fixed->defineIDForName("a", 100, 0), ERR_NOMEMBER);
    EXPECT_EQ(thing->defineIDForName("a", 100, 0), 0);
    EXPECT_EQ(thing->defineIDForName("a", 101, 0), ERR_REDECLARED);
    // Names that differ only in case are two properties.
    EXPECT_EQ(thing->defineIDForName("A", 101, 0), 0);
    EXPECT_EQ(thing->defineIDForName("a", 102, SELECT_IGNORECASE), ERR_REDECLARED);

    EXPECT_FALSE(thing->hasOperators());
    // An id just past OPERATOR_BITXOR doesn't count as an operator, whatever its name. The flag is
    // set by the id and cleared by reset.
    thing->defineIDForName("?", OPERATOR_BITXOR + 1, 0);
    EXPECT_FALSE(thing->hasOperators());
    thing->defineIDForName("*", OPERATOR_MULTIPLY, 0);
    EXPECT_TRUE(thing->hasOperators());
    thing->reset();
    EXPECT_FALSE(thing->hasOperators());
}

TEST_F(LiveObjects, RefuseNewNamesWhenTheIdsAreUsedUp)
{
    // In a process of its own, since ids never come back.
    const auto useUp = [this] {
        int id = 0;
        // Stops one short of ID_CONSTRUCTOR, so that the next id would leave the range for dynamic
        // names. The exit status then carries the result of createIDForName to the parent process,
        // and _Exit skips all cleanup.
        while (id < ID_CONSTRUCTOR - 1)
            id = LiveBase::getNextID();
        std::_Exit(thing->createIDForName("late", id, 0));
    };
    EXPECT_EXIT(useUp(), testing::ExitedWithCode(ERR_NOMEMBER), "");
}

TEST_F(LiveObjects, KeepPermanentPropertiesUntilTheyAreReset)
{
    const int a = define("a"), b = define("b", MEMBER_PERMANENT), c = define("c");
    EXPECT_EQ(thing->deleteID(a), 0);
    EXPECT_EQ(thing->deleteID(a), ERR_UNDEFINED);
    // Deleting a permanent property is refused with the same code as deleting one that doesn't
    // exist.
    EXPECT_EQ(thing->deleteID(b), ERR_UNDEFINED);
    EXPECT_EQ(list(SELECT_READWRITE | LANGUAGE_SCRIPT), (std::vector<int>{b, c, SIZE}));
    // False spares the permanent properties; reset below takes them too.
    thing->deleteDynamicProperties(false);
    EXPECT_EQ(find(*thing, "b"), std::to_string(b) + " 2");
    EXPECT_EQ(find(*thing, "c"), "code 2");
    thing->reset();
    EXPECT_EQ(find(*thing, "b"), "code 2");
}

TEST_F(LiveObjects, HoldTheirComponentsOnce)
{
    EXPECT_EQ(thing->addComponent(*plugin), 0);
    EXPECT_EQ(thing->addComponent(*plugin), 0);
    // One reference is the fixture's and one is the object's: adding a component twice takes only
    // one, and removing it twice gives back only one.
    EXPECT_EQ(plugin->refCount, 2);
    EXPECT_EQ(thing->removeComponent(*plugin), 0);
    EXPECT_EQ(thing->removeComponent(*plugin), 0);
    EXPECT_EQ(plugin->refCount, 1);
    thing->addComponent(*plugin);
    // Destroying the object releases the components it still holds.
    thing = nullptr;
    EXPECT_EQ(plugin->refCount, 1);
}

TEST_F(LiveObjects, CompareByWhatTheyAre)
{
    const auto other = own(new Thing);
    // Extra properties don't make objects unequal, while object ids and components do.
    define("a");
    EXPECT_TRUE(*thing == *other);
    other->setObjectID(5);
    EXPECT_FALSE(*thing == *other);
    thing->setObjectID(5);
    EXPECT_TRUE(*thing == *other);
    thing->addComponent(*plugin);
    EXPECT_FALSE(*thing == *other);
    EXPECT_FALSE(*other == *own(new Thing("Other")));
    EXPECT_EQ(narrow(own(new LiveObject("", false))->getClassName()), "Object");
}

TEST_F(LiveObjects, RefuseEverythingWhileTheyAreInvalid)
{
    struct : Listener {
        bool notify(Message& message) override
        {
            heard += message.id == MSG_INVALIDATED ? "invalid " : "valid ";
            return false;
        }
        std::string heard;
    } listener;
    thing->addListener(listener, MSG_INVALIDATED);
    thing->addListener(listener, MSG_REVALIDATED);
    thing->invalidate();
    SimpleArray ids;
    EXPECT_EQ(find(*thing, "size"), "code 45");
    EXPECT_EQ(thing->getType(SIZE), INFO_UNKNOWN);
    // The qualified calls go past Thing's overrides, which answer their own ids without asking
    // whether the object is valid.
    EXPECT_EQ(thing->LiveObject::get(99, value, nullptr), ERR_INVALIDOBJECT);
    EXPECT_EQ(thing->LiveObject::put(99, value, &error), ERR_INVALIDOBJECT);
    EXPECT_EQ(thing->LiveObject::call(99, Array(), value, nullptr), ERR_INVALIDOBJECT);
    EXPECT_EQ(thing->invoke("f", &error), ERR_INVALIDOBJECT);
    EXPECT_EQ(thing->enumerate(ids, -1), ERR_INVALIDOBJECT);
    EXPECT_EQ(message(error), "Object is invalid");
    thing->revalidate();
    EXPECT_EQ(find(*thing, "size"), "1 2");
    EXPECT_EQ(listener.heard, "invalid valid ");
}

TEST_F(LiveObjects, SurviveAListenerThatDropsTheLastReference)
{
    // Held by a raw pointer because the listener below gives up the only reference.
    Thing* const object = new Thing;
    struct Dropper : Listener {
        explicit Dropper(LiveObject& object) : object(object) {}
        bool notify(Message&) override
        {
            // The listener has to leave before it releases, since the object may not be touched
            // through this reference afterwards.
            object.removeListener(*this, MSG_INVALIDATED);
            object.release();
            return false;
        }
        LiveObject& object;
    } dropper(*object);
    object->addListener(dropper, MSG_INVALIDATED);
    const int before = Thing::alive;
    object->invalidate();
    // The object is gone once invalidate has returned, so only the count can be examined here.
    EXPECT_EQ(Thing::alive, before - 1);
}

TEST_F(LiveObjects, ReadAndWriteThroughTheirComponents)
{
    thing->addComponent(*plugin);
    EXPECT_EQ(thing->get(FIXED, value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 7);
    EXPECT_EQ(thing->put(PLUGGED, Variant(8), nullptr), 0);
    EXPECT_EQ(plugin->value, 8);

    // The rows are evaluated in order, and each erases the error before its call, since only the
    // first error would be kept otherwise. After the last row the error holds the message of the
    // failed call.
    const struct {
        int code, expected;
        const char* message;
    } cases[] = {
        {thing->get(99, value, &error), ERR_UNDEFINED,
         "{LiveObject(\"Thing\").property(99)} is undefined"},
        {(error.erase(), thing->get(ASK, value, &error)), ERR_UNDEFINED, "ask is undefined"},
        {(error.erase(), thing->put(FIXED, value, &error)), ERR_READONLY, "fixed is read only"},
        {(error.erase(), thing->call(FIXED, Array(), value, &error)), ERR_NOTFUNCTION,
         "fixed is not a function"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(row.code, row.expected) << row.message;
    EXPECT_EQ(message(error), cases[3].message);
}

TEST_F(LiveObjects, AnswerExceptionsWithCodes)
{
    // Throws at two points: during the lookup for the name "unnamed", and in getType for whatever
    // gets past the lookup. Both must come back as codes, because no exception may reach the
    // caller.
    struct Thrower : LiveComponent {
        int getIDForName(const LiveObject&, const String& name, int& id, InfoType& type,
                         int) const override
        {
            if (!name.cmp("unnamed"))
                throw std::bad_alloc();
            id = PLUGGED;
            type = name.cmp("method") ? INFO_READWRITE : INFO_METHOD;
            return 0;
        }
        InfoType getType(const LiveObject&, int) const override { throw std::bad_alloc(); }
    };
    // The temporary handle ends with this statement; the reference that the object takes keeps the
    // component alive.
    thing->addComponent(*own(new Thrower));
    EXPECT_EQ(thing->get(PLUGGED, value, &error), ERR_OUTOFMEMORY);
    EXPECT_EQ(error.code(), ERR_OUTOFMEMORY);
    EXPECT_EQ(thing->put(PLUGGED, value, nullptr), ERR_OUTOFMEMORY);
    EXPECT_EQ(thing->call("method", nullptr), ERR_OUTOFMEMORY);
    EXPECT_EQ(find(*thing, "unnamed"), "code -28");
    EXPECT_EQ(thing->get("unnamed", value, nullptr), ERR_OUTOFMEMORY);
}

TEST_F(LiveObjects, CallMethodsOfTheirOwnClassUnlessTheyAreGeneric)
{
    thing->addComponent(*plugin);
    const auto other = own(new Thing("Other"));
    EXPECT_EQ(thing->call(ASK, value), 0);
    EXPECT_EQ(narrow(value), "Thing");
    // The method is looked up in thing but applied to an object whose class name differs, which
    // only a generic component allows.
    EXPECT_EQ(thing->apply(*other, ASK, Array(), value, nullptr), ERR_WRONGCLASS);
    plugin->generic = true;
    EXPECT_EQ(thing->apply(*other, ASK, Array(), value, nullptr), 0);
    EXPECT_EQ(narrow(value), "Other");
}

TEST_F(LiveObjects, AreAccessibleByName)
{
    EXPECT_EQ(thing->put("size", Variant(4), 0, nullptr), 0);
    EXPECT_EQ(thing->get("size", value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 4);
    const Variant argument(21);
    EXPECT_EQ(thing->call("double", Array(&argument, 1), value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 42);

    EXPECT_EQ(thing->put("name", Variant(4), 0, &error), ERR_READONLY);
    EXPECT_EQ(message(error), "name is read only");
    EXPECT_EQ(thing->put("double", Variant(4), 0, nullptr), ERR_NOMEMBER);
    EXPECT_EQ(thing->get("double", value, nullptr), ERR_NOMEMBER);
    EXPECT_EQ(thing->call("size", nullptr), ERR_NOTFUNCTION);

    error.erase();
    // The flags -1 set every bit, which forbids creating the property. With 0, as below, put
    // creates an unknown name.
    EXPECT_EQ(thing->put("fresh", Variant(1), -1, &error), ERR_UNDEFINED);
    EXPECT_EQ(message(error), "fresh is undefined");
    EXPECT_EQ(find(*thing, "fresh"), "code 2");
    EXPECT_EQ(thing->put("fresh", Variant(1), 0, nullptr), 0);
    EXPECT_EQ(thing->get("fresh", value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 1);
}

TEST_F(LiveObjects, ListWhatTheMaskSelectsInTheOrderOfCreation)
{
    const int a = define("a"), b = define("b", MEMBER_LISTASREADONLY),
              c = define("c", MEMBER_DONTENUM), d = define("d");
    thing->addComponent(*plugin);
    find(*thing, "a"); // which moves it to the front
    // Dynamic properties come first, then the object's table, then the components. Here b is
    // missing because it lists as read-only, and c because it needs SELECT_DONTENUM.
    EXPECT_EQ(list(SELECT_READWRITE | LANGUAGE_SCRIPT), (std::vector<int>{a, d, SIZE, PLUGGED}));
    EXPECT_EQ(list(SELECT_READONLY | LANGUAGE_SCRIPT), (std::vector<int>{b, NAME, FIXED}));
    // Without LANGUAGE_SCRIPT the static rows drop out, which leaves the dynamic properties.
    EXPECT_EQ(list(SELECT_READWRITE | SELECT_DONTENUM), (std::vector<int>{a, c, d}));

    SimpleArray ids;
    ids.append(PLUGGED);
    ids.append(FIXED);
    plugin->hiddenID = FIXED;
    // The list already holds PLUGGED and FIXED. The plugin hides FIXED, which is taken out,
    // PLUGGED isn't added twice, and a, d and SIZE join it, which makes four.
    EXPECT_EQ(thing->enumerate(ids, SELECT_READWRITE | LANGUAGE_SCRIPT), 0);
    EXPECT_EQ(ids.size(), 4);
    EXPECT_EQ(ids[0], PLUGGED);

    // Appends 500 only if the mask arrives unchanged, and -1 otherwise. The static methods don't
    // show up beside it because the mask names no language.
    const Server more(*thing, {MSG_ENUMERATE}, [](LiveMessage& message) {
        message.ids->append(message.mask == static_cast<int>(SELECT_METHODS) ? 500 : -1);
        return true;
    });
    EXPECT_EQ(list(SELECT_METHODS), (std::vector<int>{500}));
}

TEST_F(LiveObjects, LeaveUnknownNamesToTheirListeners)
{
    Variant stored(5);
    int result = 0;
    // For MSG_GETID, data brings the name and takes back the kind, while propertyID takes the id.
    // For the other messages data carries the value, in or out. The result is captured by
    // reference, so the test can change the answers later.
    const Server server(*thing, {MSG_GETID, MSG_GET, MSG_PUT, MSG_CALL}, [&](LiveMessage& message) {
        message.result = result;
        if (message.id == MSG_GETID) {
            if (message.data.toString().cmp("far") && message.data.toString().cmp("run"))
                return false;
            const bool isMethod = !message.data.toString().cmp("run");
            message.propertyID = isMethod ? 701 : 700;
            message.data.setInteger(isMethod ? INFO_METHOD : INFO_READWRITE);
        } else if (message.id == MSG_PUT) {
            stored = message.data;
        } else {
            message.data = message.id == MSG_GET ? stored : Variant(message.object->getClassName());
        }
        return true;
    });
    EXPECT_EQ(find(*thing, "near"), "code 2");
    EXPECT_EQ(find(*thing, "far"), "700 2");
    EXPECT_EQ(find(*thing, "run"), "701 5");

    EXPECT_EQ(thing->get("far", value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 5);
    EXPECT_EQ(thing->put("far", Variant(6), 0, nullptr), 0);
    EXPECT_EQ(stored.getInteger(), 6);
    const auto other = own(new Thing("Other"));
    EXPECT_EQ(thing->apply(*other, 701, Array(), value, nullptr), 0); // whose class isn't asked for
    EXPECT_EQ(narrow(value), "Other");

    // From here the listener reports that it doesn't know the property after all. Reading passes
    // that on, writing still succeeds, and calling falls back to the check of the class. Any other
    // code, such as ERR_OUTOFRANGE below, is returned as it is.
    result = ERR_UNDEFINED;
    EXPECT_EQ(thing->get(700, value, nullptr), ERR_UNDEFINED);
    EXPECT_EQ(thing->put(700, Variant(7), nullptr), 0);
    EXPECT_EQ(thing->apply(*other, 701, Array(), value, nullptr), ERR_WRONGCLASS);
    result = ERR_OUTOFRANGE;
    EXPECT_EQ(thing->put(700, Variant(7), nullptr), ERR_OUTOFRANGE);
}

TEST_F(LiveObjects, SurviveAListenerThatDeletesThePropertyItServes)
{
    // The property is deleted while get is still working with it. The 2 serves twice: as the kind
    // INFO_READWRITE for the lookup and as the value that is read.
    const Server server(*thing, {MSG_GETID, MSG_GET}, [this](LiveMessage& message) {
        message.propertyID = 700;
        if (message.id == MSG_GET)
            thing->deleteID(700);
        message.data.setInteger(2);
        return true;
    });
    EXPECT_EQ(thing->get("far", value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 2);
}

TEST_F(LiveObjects, InvokeFunctionsThatListenersKnow)
{
    EXPECT_EQ(thing->invoke("render", value, &error), ERR_NOTFUNCTION);
    EXPECT_EQ(message(error), "render is not a function");
    error.erase();
    const Server server(*thing, {MSG_INVOKE}, [](LiveMessage& message) {
        // The name must be read first, since the next line replaces data with the result.
        const bool known = !message.data.toString().cmp("render");
        message.data = message.args[0];
        if (!known)
            message.error->push(ERR_GENERAL, "thrown", nullptr, false);
        return true;
    });
    const Variant argument("x");
    EXPECT_EQ(thing->invoke("render", Array(&argument, 1), value, &error), 0);
    EXPECT_EQ(narrow(value), "x");
    // The listener returned true, but the error it pushed decides the code.
    EXPECT_EQ(thing->invoke("other", &error), ERR_GENERAL);
}

TEST_F(LiveObjects, StoreThemselvesBackAfterAChange)
{
    const auto owner = own(new Thing);
    thing->setAutostore(owner.get(), SIZE);
    const int a = define("a");
    EXPECT_EQ(thing->put(a, Variant(1), nullptr), 0);
    // Writing to thing's property made it put itself into the property SIZE of its owner.
    EXPECT_EQ(owner->size.getLiveObject(), thing.get());
    owner->size.doErase();

    thing->setAutostore(owner.get(), NAME);
    // The write to a is reported as failed when the owner doesn't accept the object, here because
    // Thing has no way to store NAME.
    EXPECT_EQ(thing->put(a, Variant(1), nullptr), ERR_UNDEFINED);

    auto passing = own(new Thing);
    thing->setAutostore(passing.get(), SIZE);
    passing = nullptr;
    // A write still succeeds after the test has given up its handle on the owner.
    EXPECT_EQ(thing->put(a, Variant(1), nullptr), 0);
}

TEST_F(LiveObjects, MayBeStoredInEachOther)
{
    const auto other = own(new Thing);
    thing->setAutostore(other.get(), SIZE);
    other->setAutostore(thing.get(), SIZE);
    const int a = define("a");
    EXPECT_EQ(thing->put(a, Variant(1), nullptr), 0);
    EXPECT_EQ(other->size.getLiveObject(), thing.get());
    // Storing stops after one step: other received thing, but didn't store itself in turn, so the
    // size is still the initial 3.
    EXPECT_EQ(thing->size.getInteger(), 3);
    thing->setAutostore(nullptr, 0);
    // Dropping the stored reference lets thing be destroyed with the fixture.
    other->size.doErase();
}

// A script uses an object as a table.
TEST_F(LiveObjects, FindAnyOfManyProperties)
{
    constexpr int COUNT = 100;
    std::vector<int> ids, left;
    String name;
    for (int i = 0; i < COUNT; ++i)
        ids.push_back(define(narrow(name.print("Name%d", i)).c_str()));
    for (int i = 0; i < COUNT; ++i)
        thing->put(ids[i], Variant(i), nullptr);
    for (int i = 0; i < COUNT; ++i) {
        // Only multiples of 3 stay, 34 of the 100, so the names looked up below are chosen to
        // match: 96 and 99 exist, 1 doesn't.
        if (i % 3)
            EXPECT_EQ(thing->deleteID(ids[i]), 0);
        else
            left.push_back(ids[i]);
    }
    left.push_back(SIZE);
    EXPECT_EQ(list(SELECT_READWRITE | LANGUAGE_SCRIPT), left);
    EXPECT_EQ(find(*thing, "Name1"), "code 2");
    EXPECT_EQ(find(*thing, "name99", SELECT_IGNORECASE), std::to_string(ids[99]) + " 2");
    EXPECT_EQ(thing->get(ids[99], value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 99);
    EXPECT_EQ(thing->getNameForID(ids[96], name, LANGUAGE_SCRIPT), 0);
    EXPECT_EQ(narrow(name), "Name96");

    // Two names of one id: the one that was found last answers for it.
    EXPECT_EQ(thing->defineIDForName("alias", ids[0], 0), 0);
    // The new name answers for the id at this point, so the text goes to "alias" and "Name0" keeps
    // its 0. Finding a name brings it to the front, which is how the test picks the one that get
    // and deleteID reach.
    thing->put(ids[0], Variant("alias"), nullptr);
    find(*thing, "Name0");
    thing->get(ids[0], value, nullptr);
    EXPECT_EQ(value.getInteger(), 0);
    find(*thing, "alias");
    thing->deleteID(ids[0]);
    thing->get(ids[0], value, nullptr);
    // Deleting removed only "alias". The number left belongs to "Name0".
    EXPECT_EQ(value.tag(), TYPE_NUMBER);
}

TEST_F(LiveObjects, LetTheirComponentsLeaveAtAnyTime)
{
    // Removes components, itself among them, while the object is still going through its list. The
    // pointers own nothing; the array in the test keeps the components alive meanwhile.
    struct Leaver : LiveComponent {
        void reset() override
        {
            ++resets;
            for (Leaver* other : others)
                object->removeComponent(*other);
        }
        LiveObject* object = nullptr;
        std::vector<Leaver*> others;
        int resets = 0;
    };
    const InterfacePtr<Leaver> all[] = {own(new Leaver), own(new Leaver), own(new Leaver)};
    for (const auto& leaver : all)
        thing->addComponent(*leaver);
    all[1]->object = thing.get();
    all[1]->others = {all[0].get(), all[1].get()};
    thing->reset();
    // Components are reset from the last to the first, so the middle one removes this one before
    // its turn.
    EXPECT_EQ(all[0]->resets, 0);
    EXPECT_EQ(all[2]->resets, 1);
    EXPECT_EQ(all[1]->refCount, 1);
}

// A list that a script made of objects.
TEST_F(LiveObjects, EndHoweverManyHoldEachOther)
{
    const int before = Thing::alive;
    int next = 0;
    for (int i = 0; i < 50000; ++i) {
        const auto head = own(new Thing);
        // The first round creates the name and receives an id; the later ones reuse that id, so
        // the chain takes one id and not 50000.
        next ? head->defineIDForName("next", next, 0) : head->createIDForName("next", next, 0);
        // Each new head holds the former one, and the assignment below leaves the head as the only
        // object held from outside. Dropping it ends the whole chain, where one nested destructor
        // per link could exhaust the stack.
        head->put(next, Variant(thing.get(), 0), nullptr);
        thing = head;
    }
    thing = nullptr;
    // One less than before, because the fixture's first Thing was the tail of the chain.
    EXPECT_EQ(Thing::alive, before - 1);
}

TEST_F(LiveObjects, BecomeTextsAndValues)
{
    String text;
    thing->toString(text);
    EXPECT_EQ(narrow(text), "[object Thing]");
    thing->valueOf(value);
    EXPECT_EQ(value.tag(), TYPE_UNDEFINED);
    // AS_VALUE gives access to the object's own value, which is undefined until set. Once set, it
    // is also what a Variant holding the object converts to.
    static_cast<Variant*>(thing->getAs(AS_VALUE))->setInteger(12);
    thing->valueOf(value);
    EXPECT_EQ(value.getInteger(), 12);
    EXPECT_EQ(Variant(*thing, 0).getInteger(), 12);
}

// Its methods "toString" and "valueOf" answer another object, or itself.
class Mirror : public LiveObject
{
public:
    Mirror() : LiveObject("Mirror", true), table(rows) { propertyManager = &table; }

    using LiveObject::call;
    // Both methods share this answer, so the id is ignored. Converting the object therefore yields
    // an object again, which has to be converted in turn.
    int call(int, const Array&, Variant& result, Error*) override
    {
        result.setLiveObject(other, 0);
        return 0;
    }

    // Not counted as a reference, so two mirrors that point at each other are still destroyed.
    LiveObject* other = this;

private:
    static constexpr int BUILTIN = LANGUAGE_SCRIPT | MEMBER_DONTENUM | MEMBER_PERMANENT;
    static inline const LivePropertyInfo rows[] = {{"toString", 1, BUILTIN | INFO_METHOD, nullptr},
                                                   {"valueOf", 2, BUILTIN | INFO_METHOD, nullptr},
                                                   {}};
    LivePropertyManager table;
};

TEST_F(LiveObjects, ThatConvertToThemselvesEndAsNothing)
{
    const auto a = own(new Mirror), b = own(new Mirror);
    // The conversion has to give up at some point instead of recursing forever: as text it is
    // empty, as a number NaN and as an integer 0. The same holds for a circle of two.
    EXPECT_EQ(narrow(Variant(*a, 0)), "");
    EXPECT_TRUE(Variant(*a, 0).doIsNaN());
    a->other = b.get();
    b->other = a.get();
    EXPECT_EQ(narrow(Variant(*a, 0)), "");
    EXPECT_TRUE(Variant(*a, 0).doIsNaN());
    EXPECT_EQ(Variant(*a, 0).getInteger(), 0);
}

TEST_F(LiveObjects, AnswerTheirInterfaces)
{
    const LiveObject& constant = *thing;
    EXPECT_EQ(thing->getAs(AS_OBJECT), thing.get());
    // The const and the non-const overload must lead to the same value.
    EXPECT_EQ(thing->getAs(AS_VALUE), constant.getAs(AS_VALUE));
    EXPECT_EQ(thing->getAs(AS_COLLECTION), nullptr);
    EXPECT_EQ(plugin->getAs(AS_OBJECT), nullptr);
    // The first character goes into the highest byte: space is 0x20, then 0x6F, 0x62 and 0x6A for
    // o, b and j.
    EXPECT_EQ(fourChars(" obj"), 0x206F626A);
}

} // namespace
