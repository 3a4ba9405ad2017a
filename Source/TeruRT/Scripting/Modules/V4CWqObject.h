// One mechanism for all script classes: a class is a table. A row is a member's name, id and type
// text, and the C++ function that serves it. The function's parameters say what scripts may pass;
// counting, checking, converting and reporting are done here, once:
//
//     {"hitEnabled", 7, "boolean", ReadsAndWrites<&V4CWqNode3::HitEnabled,
//                                                 &V4CWqNode3::SetHitEnabled>()},
//     {"getByName", 7, "object,name:string", Calls<&V4CWqCollection::ByName>(COUNT_BADARGUMENT)},
//
// - A parameter of type bool, double, String or a pointer to a script class takes only such a
//   value; Loose<T> takes any value by its conversion; Variant takes the value as it is; Rest takes
//   all remaining arguments, and an std::optional one may be missing.
// - A write of another kind is ignored. A call with a wrong number of arguments is a "Bad argument
//   list", one with a wrong kind a "Bad argument" (but see the flags). What belongs to an ended
//   node or instance is an "Object is invalid".
// - A getter or method answers a bool, a number, a String, a script object (null is null), a
//   Variant, an optional (empty: the result stays undefined), an Answer, which may be an error
//   code, or an ErrorCode alone. A setter answers nothing, or an ErrorCode. OK is the one without
//   an error.
//
// A derived class adds its rows to those of its base. Objects only point at their class's table, so
// making one costs no more than its members.
#pragma once

#include "Base/QxErrorCode.h"
#include "Live/QxLiveObject.h"
#include "Live/QxLivePropertyManager.h"
#include "V4CInstanceObject.h"
#include "Values/QxArray.h"
#include "Values/QxVariant.h"

#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

class V4CWqObject;

constexpr QxCore::ErrorCode OK{};

// --- What a member may take

template<class T> struct Loose {
    T value;
};

// All arguments from here on.
struct Rest {
    const QxCore::Array* args = nullptr;
    unsigned first = 0;

    unsigned length() const { return args->length() > first ? args->length() - first : 0; }
    const QxCore::Variant& operator[](unsigned index) const { return (*args)[first + index]; }
};

inline bool Read(const QxCore::Variant& in, bool& out)
{
    return in.tag() == QxCore::TYPE_BOOL && (out = in.getBool(), true);
}
inline bool Read(const QxCore::Variant& in, double& out)
{
    return in.tag() == QxCore::TYPE_NUMBER && (out = in.number(), true);
}
inline bool Read(const QxCore::Variant& in, QxCore::String& out)
{
    return in.tag() == QxCore::TYPE_STRING && (out = in.toString(), true);
}
inline bool Read(const QxCore::Variant& in, Loose<bool>& out)
{
    return out.value = in.getBool(), true;
}
inline bool Read(const QxCore::Variant& in, Loose<double>& out)
{
    return out.value = in.tag() == QxCore::TYPE_NUMBER ? in.number() : in.doGetDouble(), true;
}
inline bool Read(const QxCore::Variant& in, Loose<int>& out)
{
    return out.value = in.getInteger(), true;
}
inline bool Read(const QxCore::Variant& in, Loose<QxCore::String>& out)
{
    return out.value = in.toString(), true;
}
inline bool Read(const QxCore::Variant& in, QxCore::Variant& out) { return out = in, true; }
template<class T> bool Read(const QxCore::Variant& in, T*& out) // an object of a script class
{
    return (out = dynamic_cast<T*>(in.getLiveObject()));
}
template<class T> bool Read(const QxCore::Variant& in, std::optional<T>& out)
{
    return Read(in, out.emplace());
}

// --- What a member may answer. The result is an error code.

inline int Write(QxCore::Variant& out, bool value) { return out.setBool(value), 0; }
inline int Write(QxCore::Variant& out, double value) { return out.setDouble(value), 0; }
inline int Write(QxCore::Variant& out, float value) { return out.setDouble(value), 0; }
inline int Write(QxCore::Variant& out, int value) { return out.setInteger(value), 0; }
inline int Write(QxCore::Variant& out, unsigned value) { return out.setInteger(value), 0; }
inline int Write(QxCore::Variant& out, const char* value) { return out.setString(value), 0; }
inline int Write(QxCore::Variant& out, const QxCore::String& value)
{
    return out.setString(value), 0;
}
inline int Write(QxCore::Variant& out, const QxCore::Variant& value) { return out = value, 0; }
inline int Write(QxCore::Variant&, QxCore::ErrorCode code) { return code; } // and no value
inline int Write(QxCore::Variant& out, QxCore::LiveObject* value)
{
    return out.setLiveObject(value, 0), 0;
}
template<class T> int Write(QxCore::Variant& out, const QxCore::InterfacePtr<T>& value)
{
    return Write(out, static_cast<QxCore::LiveObject*>(value.get()));
}
template<class T> int Write(QxCore::Variant& out, const std::optional<T>& value)
{
    return value ? Write(out, *value) : 0;
}

// For a member that may also fail: return a value, or a code of the error table.
template<class T> struct Answer {
    Answer(T value) : value(std::move(value)) {}
    Answer(QxCore::ErrorCode code) : code(code) {}

    std::optional<T> value;
    int code = 0;
};
template<class T> int Write(QxCore::Variant& out, const Answer<T>& answer)
{
    return answer.code ? answer.code : Write(out, answer.value);
}

// --- Rows

enum : unsigned {
    REPAINTS = 1, // marks the views dirty after each write or call, whatever came of it
    // Which error it is differs from member to member, and scripts may know it.
    KIND_BADLIST = 2,      // a wrong kind of argument is a "Bad argument list" here
    COUNT_BADARGUMENT = 4, // a wrong number of arguments is a "Bad argument" here
};

struct Access {
    int (*get)(const V4CWqObject&, QxCore::Variant&) = nullptr;
    int (*put)(V4CWqObject&, const QxCore::Variant&) = nullptr;
    int (*call)(V4CWqObject&, const QxCore::Array&, QxCore::Variant&, unsigned flags) = nullptr;
    unsigned flags = 0;
};

// Ids are small. A new member takes one that neither its class nor a base or derived class has:
// rows that share an id are names of one member, and the first one serves it.
struct Member {
    const char* name;
    int id;
    const char* type;
    Access access;
};

// The table of a class after that of its base, in the forms in which it is looked up. One for each
// class and process.
class V4CWqClass
{
public:
    // What a script gets from `new` before the arguments go to initialize, or from calling the
    // class as a function. Null for classes that scripts can't construct.
    using Maker = V4CWqObject* (*)();

    template<size_t N>
    V4CWqClass(const char* name, const Member (&rows)[N], const V4CWqClass* base = nullptr,
               Maker make = nullptr)
        : V4CWqClass(name, rows, N, base, make)
    {
    }
    // Without rows of its own.
    explicit V4CWqClass(const char* name, const V4CWqClass* base = nullptr, Maker make = nullptr)
        : V4CWqClass(name, nullptr, 0, base, make)
    {
    }
    V4CWqClass(const V4CWqClass&) = delete;

    const Member* Find(int id) const
    {
        return static_cast<unsigned>(id) < byId.size() ? byId[id] : nullptr;
    }

    // Lets scripts construct the class, or no longer: 0, or a code.
    int Setup(bool install);

    const QxCore::String name;
    const Maker make;

private:
    friend class V4CWqObject;
    V4CWqClass(const char* name, const Member* rows, size_t count, const V4CWqClass* base,
               Maker make);

    std::vector<QxCore::LivePropertyInfo> infos; // ends with an empty row
    std::vector<const Member*> byId;
    std::optional<QxCore::LivePropertyManager> manager;
};

template<auto> struct Served;

// The base of all script classes. A class has the text mClassName, a static operation Class() that
// answers its table, and passes that table up to here.
class V4CWqObject : public QxCore::LiveObject, public V4CInstanceObject
{
public:
    using LiveObject::call;
    using LiveObject::get;
    using LiveObject::put;
    int get(int id, QxCore::Variant& result, QxCore::Error* error) const final;
    int put(int id, const QxCore::Variant& value, QxCore::Error* error) final;
    int call(int id, const QxCore::Array& args, QxCore::Variant& result,
             QxCore::Error* error) final;

    // Takes the arguments of `new`; by default any, which do nothing. Override Construct.
    int initialize(const QxCore::Array& args, QxCore::Error* error) final;

protected:
    explicit V4CWqObject(V4CWqClass& type, V4CTeruInstance* instance = nullptr);

    virtual int Construct(const QxCore::Array& /*args*/) { return 0; } // a code
    // A script calls the class as a function: by default that makes an object without arguments.
    virtual int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result);
    virtual void AfterPut() {} // after every write, whatever came of it
    // What it belongs to has ended. Who points at an engine object adds that.
    virtual bool IsGone() const { return IsRetired(); }

private:
    template<auto> friend struct Served;
    int Finish(int code, int id, unsigned flags, QxCore::Error* error) const;

    const V4CWqClass& type;
};

// A new object that only the caller holds; it may be answered to a script as it is.
template<class T, class... Arguments> QxCore::InterfacePtr<T> V4CNew(Arguments&&... arguments)
{
    return QxCore::InterfacePtr<T>::own(new T(std::forward<Arguments>(arguments)...));
}

// --- From a function to what a row needs

template<class S, class R, R (S::*F)() const> struct Served<F> {
    static int Get(const V4CWqObject& self, QxCore::Variant& result)
    {
        return Write(result, (static_cast<const S&>(self).*F)());
    }
    static int Call(V4CWqObject& self, const QxCore::Array& args, QxCore::Variant& result,
                    unsigned flags)
    {
        if (args.length())
            return flags & COUNT_BADARGUMENT ? QxCore::ERR_BADARGUMENT
                                             : QxCore::ERR_BADARGUMENTLIST;
        return Get(self, result);
    }
};

template<class S, class R, class... A, R (S::*F)(A...)> struct Served<F> {
    using Values = std::tuple<std::decay_t<A>...>;

    static int Put(V4CWqObject& self, const QxCore::Variant& value)
    {
        Values read;
        if (!Read(value, std::get<0>(read))) // another kind is ignored without an error
            return 0;
        if (self.IsGone()) // a conversion may run a script
            return QxCore::ERR_INVALIDOBJECT;
        if constexpr (std::is_void_v<R>)
            return (static_cast<S&>(self).*F)(std::get<0>(read)), 0;
        else
            return (static_cast<S&>(self).*F)(std::get<0>(read)); // a code
    }

    static int Call(V4CWqObject& self, const QxCore::Array& args, QxCore::Variant& result,
                    unsigned flags)
    {
        if (args.length() < LEAST || args.length() > MOST)
            return flags & COUNT_BADARGUMENT ? QxCore::ERR_BADARGUMENT
                                             : QxCore::ERR_BADARGUMENTLIST;
        return Spread(self, args, result, flags, std::index_sequence_for<A...>());
    }

private:
    template<class T> struct IsOptional : std::false_type {
    };
    template<class T> struct IsOptional<std::optional<T>> : std::true_type {
    };
    template<class T> static constexpr bool IS_REST = std::is_same_v<T, Rest>;
    static constexpr unsigned LEAST =
        (0u + ... + !(IS_REST<std::decay_t<A>> || IsOptional<std::decay_t<A>>::value));
    static constexpr unsigned MOST =
        (false || ... || IS_REST<std::decay_t<A>>) ? ~0u : sizeof...(A);

    template<class T> static bool ReadArgument(const QxCore::Array& args, unsigned index, T& out)
    {
        if constexpr (IS_REST<T>)
            return out = {&args, index}, true;
        else if constexpr (IsOptional<T>::value)
            return index >= args.length() || Read(args[index], out);
        else
            return Read(args[index], out);
    }

    template<size_t... I>
    static int Spread(V4CWqObject& self, const QxCore::Array& args, QxCore::Variant& result,
                      unsigned flags, std::index_sequence<I...>)
    {
        Values read;
        if (!(ReadArgument(args, I, std::get<I>(read)) && ...))
            return flags & KIND_BADLIST ? QxCore::ERR_BADARGUMENTLIST : QxCore::ERR_BADARGUMENT;
        if (self.IsGone())
            return QxCore::ERR_INVALIDOBJECT;
        S& object = static_cast<S&>(self);
        if constexpr (std::is_void_v<R>)
            return (object.*F)(std::get<I>(read)...), 0;
        else
            return Write(result, (object.*F)(std::get<I>(read)...));
    }
};

// A data member is read as it is, and takes any value by its conversion.
template<class S, class T, T S::*M>
requires std::is_object_v<T>
struct Served<M> {
    static int Get(const V4CWqObject& self, QxCore::Variant& result)
    {
        return Write(result, static_cast<const S&>(self).*M);
    }
    static int Put(V4CWqObject& self, const QxCore::Variant& value)
    {
        Loose<T> read;
        Read(value, read);
        static_cast<S&>(self).*M = std::move(read.value);
        return 0;
    }
};

template<auto G> constexpr Access Reads() { return {Served<G>::Get}; }
template<auto G, auto P = G> constexpr Access ReadsAndWrites(unsigned flags = 0)
{
    return {Served<G>::Get, Served<P>::Put, nullptr, flags};
}
template<auto F> constexpr Access Calls(unsigned flags = 0)
{
    return {nullptr, nullptr, Served<F>::Call, flags};
}

// A property that always has the same value: Is<TEXT>() for a static constexpr char TEXT[].
template<const auto& VALUE> constexpr Access Is()
{
    return {[](const V4CWqObject&, QxCore::Variant& result) { return Write(result, VALUE); }};
}
