// The engine's last resort for telling a person that something went wrong. All reports end in one
// sink: a modal box where there is a display, else standard error. A host or a test can put its own
// in place. Execution continues after a report.
#pragma once

#include <cstdarg>
#include <source_location>

using E3ERRORSINK = void (*)(const char* text);

E3ERRORSINK e3SetErrorSink(E3ERRORSINK sink); // null: the usual one; answers the previous one

// While one lives, reports wait for the end of the last one. Warnings that only go to standard
// error don't have to.
class E3ERRORPAUSE
{
public:
    E3ERRORPAUSE();
    E3ERRORPAUSE(const E3ERRORPAUSE&) = delete;
    ~E3ERRORPAUSE();
};

// A report that comes while another one is being shown is dropped. All answer 0.
int e3Error(const char* format, ...) __attribute__((format(printf, 1, 2)));
int e3Error(const wchar_t* format, ...); // %s takes wide text
int _e3Error(const char* text);
int _e3Error(const wchar_t* text);

// A message for a person, without the level in front of it ("error:"). Warnings open no box.
// Answers 0: no button.
int e3Message(const wchar_t* format, va_list args);

// Something that can't be. The second names its own place, the first that of a module.
void e3ASSERT(const char* file, int line, const char* comment);
void e3ASSERT(const char* comment, std::source_location place = std::source_location::current());
