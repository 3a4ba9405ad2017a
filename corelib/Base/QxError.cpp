/*
 * Keeps error entries in linked stacks that Error handles share by count, and finds the message of
 * a code. Each push goes through record, which makes the entry, gives the handle a stack of its
 * own through unique and links the entry on top; a failure swaps in one of two stacks made in
 * advance. QxGetErrorMsg looks among the codes of defineError first, then in errCodes, and passes
 * the result to the localizer. QxErrorSetup(true) must run before the first Error is made, since a
 * new handle starts on the static empty stack.
 */
#include "Base/QxError.h"

#include "Base/QxAtomic.h"
#include "Base/QxErrorCode.h"
#include "Base/QxErrorTable.h"
#include "Live/QxLiveObject.h"
#include "Text/QxLocalizer.h"
#include "Values/QxHashTable.h"
#include "Values/QxSparseArray.h"

#include <iterator>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace QxCore
{

// Handles count as holders of a stack, and the three static stacks hold themselves.
struct Error::Stack : Heap {
    ErrorInfo* first = nullptr;
    int count = 1;

    Stack() = default;
    explicit Stack(ErrorInfo* entry) : first(entry) {}
    // Delegates to Stack() so that the object counts as constructed: if copying an entry throws,
    // the destructor frees those copied so far. The variable place points to the link to fill
    // next, which keeps the order.
    Stack(const Stack& other) : Stack()
    {
        ErrorInfo** place = &first;
        for (const ErrorInfo* entry = other.first; entry;
             entry = entry->next, place = &(*place)->next)
            *place = new ErrorInfo(*entry);
    }
    Stack& operator=(const Stack&) = delete;
    ~Stack()
    {
        while (first)
            delete std::exchange(first, first->next);
    }
};

namespace
{

struct UserError : Root {
    String message;
    String className;
};

TSparseArray<UserError>* userErrors = nullptr; // by the code without its sign
HashTable* errorClasses = nullptr;

// Subtracts as unsigned, since the lowest int has no positive counterpart. Codes 7 and -7 lead to
// the same entry.
unsigned magnitude(int code) { return code < 0 ? 0u - static_cast<unsigned>(code) : code; }

const UserError* findUserError(int code)
{
    return userErrors ? userErrors->find(static_cast<int>(magnitude(code))) : nullptr;
}

const ErrorRow* findRow(int code)
{
    const unsigned row = magnitude(code);
    return row < std::size(errCodes) ? &errCodes[row] : nullptr;
}

} // namespace

// The other constructors delegate to this one, so ~ErrorInfo still runs and deletes value and data
// when one of their bodies throws.
ErrorInfo::ErrorInfo(int code, const Cloneable* data) : data(data), code(code) {}

ErrorInfo::ErrorInfo(int code, const String& text, const Cloneable* data, bool isArgument)
    : ErrorInfo(code, data)
{
    message = text;
    if (isArgument) {
        // The text goes in as a fallback: it stays the message if the code is in neither table.
        // Otherwise the message found replaces it, and the text fills the "%1" of that.
        QxGetErrorMsg(code, message);
        message.replaceAll("%1", text, 0);
    }
}

ErrorInfo::ErrorInfo(int code, const Variant& value, const Cloneable* data) : ErrorInfo(code, data)
{
    this->value = new Variant(value);
    QxGetErrorMsg(code, message);
    message.replaceAll("%1", value.toString(), 0);
}

// Value and data are copied, not shared, because each entry deletes its own. The link next stays
// null until the caller sets it.
ErrorInfo::ErrorInfo(const ErrorInfo& other) : ErrorInfo(other.code, nullptr)
{
    message = other.message;
    fileName = other.fileName;
    source = other.source;
    line = other.line;
    offset = other.offset;
    column = other.column;
    length = other.length;
    if (other.value)
        value = new Variant(*other.value);
    if (other.data) {
        Cloneable* copy = nullptr;
        other.data->clone(&copy, true);
        data = copy;
    }
}

ErrorInfo::~ErrorInfo()
{
    delete value;
    delete data;
}

Variant& ErrorInfo::getErrorData() const
{
    if (!value)
        value = new Variant;
    return *value;
}

Error::Stack* Error::empty = nullptr;
Error::Stack* Error::noMemory = nullptr;
Error::Stack* Error::exception = nullptr;

Error::Error() : stack(empty) { addShare(stack->count); }

Error::Error(int code, const String& text, bool isArgument) : Error()
{
    push(code, text, nullptr, isArgument);
}

Error::Error(const Error& other) : stack(other.stack) { addShare(stack->count); }

Error::~Error() { release(stack); }

void Error::release(Stack* stack)
{
    // The static stacks start with a count of 1 that belongs to no handle, so releasing handles
    // doesn't bring them to 0.
    if (dropShare(stack->count) == 0)
        delete stack;
}

Error& Error::operator=(const Error& other)
{
    share(other.stack);
    return *this;
}

void Error::share(Stack* other)
{
    if (other == stack)
        return;
    // The new stack is held before the old one is let go, and the handle already points to it
    // while old entries are deleted.
    addShare(other->count);
    release(std::exchange(stack, other));
}

const ErrorInfo* Error::first() const { return stack->first; }

int Error::code() const { return stack->first ? stack->first->code : 0; }

// Counts the entries; the count in the stack is that of its holders.
int Error::count() const
{
    int entries = 0;
    for (const ErrorInfo* entry = stack->first; entry; entry = entry->next)
        ++entries;
    return entries;
}

// This also opens a record again that was closed by noMemory or exception.
void Error::erase() { share(empty); }

void Error::unique()
{
    // The empty stack has its own count besides that of the handle, so it is at least 2 and gets
    // copied here. No entry is ever linked into the shared one.
    if (stack->count < 2)
        return;
    release(std::exchange(stack, new Stack(*stack))); // another thread may have let go meanwhile
}

// Puts one more entry on top. Whatever goes wrong with that becomes the record itself. The entry is
// made first, because an object that is asked for its text may change this record.
template<typename Make> void Error::record(const Cloneable* data, Make make)
{
    // Owns data from the start, so that it is deleted also when the record is closed or something
    // throws.
    std::unique_ptr<const Cloneable> owned(data);
    if (isClosed())
        return;
    try {
        std::unique_ptr<ErrorInfo> entry(make());
        // Asked again, since make may have led to a push on this same record that failed.
        if (isClosed())
            return;
        unique();
        // Handed over only after unique, which can throw; until then owned deletes it.
        if (owned)
            entry->data = owned.release();
        entry->next = stack->first;
        stack->first = entry.release();
    } catch (const std::bad_alloc&) {
        share(noMemory);
    } catch (...) {
        share(exception);
    }
}

void Error::push(int code, const String& text, const Cloneable* data, bool isArgument)
{
    // The entry is made without data, because record owns it. If both had it, a constructor that
    // throws would delete it a first time and record a second time.
    record(data, [&] { return new ErrorInfo(code, text, nullptr, isArgument); });
}

void Error::push(int code, const Variant& value, const Cloneable* data)
{
    record(data, [&] { return new ErrorInfo(code, value, nullptr); });
}

void Error::push(int code, const Cloneable* data) { push(code, String(), data, true); }

void Error::push(int code, const LiveObject& object, int id, bool numeric, const Cloneable* data)
{
    record(data, [&] {
        String text;
        object.getErrorText(text, code, id, numeric);
        return new ErrorInfo(code, text, nullptr, false);
    });
}

void Error::push(const ErrorInfo& entry)
{
    record(nullptr, [&] { return new ErrorInfo(entry); });
}

void Error::push(const Error& other)
{
    // This handle keeps the entries alive and unchanged: a push onto the same stack first makes a
    // copy for the record that grows.
    const Error pushed = other; // other may be this one
    std::vector<const ErrorInfo*> entries;
    for (const ErrorInfo* entry = pushed.first(); entry; entry = entry->next)
        entries.push_back(entry);
    // Goes from the oldest to the newest, so that the order stays: A over B pushed onto C gives A,
    // B, C from the top.
    for (; !entries.empty(); entries.pop_back())
        push(*entries.back());
}

void Error::setMoreInfo(const String& source, int line, int offset, int column,
                        unsigned short length)
{
    ErrorInfo* const entry = stack->first;
    // The entries of noMemory and exception serve every handle that failed, so they take no
    // position of one script.
    if (!entry || isClosed())
        return;
    entry->source = source;
    entry->line = line;
    entry->offset = offset;
    entry->column = column;
    entry->length = length;
}

void Error::setFileName(const String& name)
{
    if (stack->first && !isClosed())
        stack->first->fileName = name;
}

void Error::getFullText(String& text) const
{
    text.erase();
    for (const ErrorInfo* entry = stack->first; entry; entry = entry->next) {
        // Two entries give "newest\n- older", with no mark before the first.
        if (entry != stack->first)
            text += "\n- ";
        text += entry->message;
    }
}

void Error::defineError(int code, const String& text, const char* className)
{
    if (!userErrors)
        userErrors = new TSparseArray<UserError>;
    if (!errorClasses)
        errorClasses = new HashTable;
    const int key = static_cast<int>(magnitude(code));
    UserError* error = userErrors->find(key);
    // A code that is defined again keeps its entry and gets new contents.
    if (!error)
        userErrors->set(key, error = new UserError);
    error->message = text;
    error->className = className && *className ? className : "Error";
    errorClasses->set(error->className, 1, false);
}

void Error::undefineError(int code)
{
    UserError* const error =
        userErrors ? userErrors->remove(static_cast<int>(magnitude(code))) : nullptr;
    if (error) {
        errorClasses->remove(error->className, false);
        delete error;
    }
}

bool Error::getErrorDefinition(int code, String& text, String& className)
{
    if (const UserError* user = findUserError(code)) {
        text = user->message;
        className = user->className;
        return true;
    }
    const ErrorRow* const row = findRow(code);
    // An unknown code fills both strings too, but the answer is false.
    text = row ? row->text : "Error #%1";
    className = row ? row->className : "Error";
    return row;
}

bool Error::isErrorClass(const String& name)
{
    if (errorClasses && errorClasses->hasKey(name, false))
        return true;
    for (const char* predefined : predefinedClasses)
        if (name.cmp(predefined) == 0)
            return true;
    return false;
}

} // namespace QxCore

// Translators get the message behind a key of its own; without one the message itself is left.
void QxGetErrorMsg(int code, QxCore::String& text)
{
    using namespace QxCore;
    // Noted now, because the text is replaced below.
    const bool given = !text.isEmpty();
    const int number = static_cast<int>(magnitude(code));
    String key;
    key.print("$$$/KQ/Varnel/Errors/Err%d=", number);
    if (const UserError* user = findUserError(code)) {
        text = user->message;
        if (given)
            key.erase();
    } else if (const ErrorRow* row = findRow(code)) {
        text = row->text;
    } else if (given) {
        key.erase();
    } else {
        text = "Error #%1";
        key = "$$$/KQ/Varnel/Errors/General=";
    }
    // The key stands in front of the message: if code 7 has a row, the localizer gets
    // "$$$/KQ/Varnel/Errors/Err7=" and then the text of that row.
    text.insert(key, 0);
    Localizer::getErrorMessage(number, text);
}

void QxErrorSetup(bool start)
{
    using namespace QxCore;
    if (start) {
        const auto single = [](int code) {
            String text;
            QxGetErrorMsg(code, text);
            return new Error::Stack(new ErrorInfo(code, text, nullptr, false));
        };
        // Both are made ahead, since there may be no memory left when record needs them.
        Error::noMemory = single(ERR_OUTOFMEMORY);
        Error::exception = single(ERR_EXCEPTION);
        Error::empty = new Error::Stack;
        return;
    }
    if (userErrors)
        userErrors->forEach(TSparseArray<UserError>::destroy, 0);
    delete std::exchange(userErrors, nullptr);
    delete std::exchange(errorClasses, nullptr);
    // The static stacks go whatever their counts are, so no Error may be in use any more.
    delete std::exchange(Error::noMemory, nullptr);
    delete std::exchange(Error::exception, nullptr);
    delete std::exchange(Error::empty, nullptr);
}
