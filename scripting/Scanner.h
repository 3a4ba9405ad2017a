// Turns the text of a script into tokens, and follows its directives: lines that begin with "#",
// and comments of the form "//@...". The parser has one for each text, the highlighter one for each
// pass.
//
// An included file is read in place of its directive as a text of its own, whose lines all count as
// -1. After "#show include" files are written into the script's text instead and count like the
// rest.
#pragma once

#include "scripting/ScanInfo.h"
#include "Text/QxString.h"

#include <vector>

namespace QxCore
{
class Error;
class FileSpec;
} // namespace QxCore

namespace QxScript
{

class RealEngine;

// Words that are operators where one can stand. Names of properties they are all the same.
constexpr struct {
    int word, operation;
} OPERATORWORDS[] = {{SYM_WORDAND, OP_BITAND}, {SYM_WORDOR, OP_BITOR}, {SYM_WORDXOR, OP_BITXOR}};

class jsScanner : public QxCore::Root
{
public:
    // Places beyond the text mean its end; so does a count below 0.
    jsScanner(RealEngine& engine, const QxCore::String& text, QxCore::Error& error, int start = 0,
              int count = -1);

    // Reads a token; a "/" begins a regular expression only where the caller allows it. False, and
    // an empty token, from the first error on. The input ends with TOKEN_END.
    bool next(ScanInfo& token, bool regExpAllowed);
    void backup(int offset); // to read from there once more
    void ignoreDirectives() { followsDirectives = false; } // for who only colours a text

    unsigned short peekChar() const; // the next unit that isn't white space, or 0
    bool atEnd() const { return ended; }
    bool isAfterLineBreak() const { return lineBroken; } // the last token

    // Only the first error of a text is recorded. It points to the token that is being read, or to
    // an earlier one.
    void setError(int code, int symbolID = SYM_EMPTY, const ScanInfo* place = nullptr);

    // Which text the last token came from: 0 for the script itself. The texts of included files
    // have numbers of their own.
    const QxCore::String& getText() const { return here.text; }
    int getTextNumber() const { return here.number; }

    const QxCore::String& getScriptName() const { return scriptName; }
    int getFlags() const { return flags; } // SCOPE_DIRECTIVES, as they stand now

private:
    struct Directive;

    // How far a text has been read.
    struct Place {
        QxCore::String text;
        int number = 0;
        int position = 0; // of the unit after the current one
        int at = 0;       // of the current one
        int end = 0;
        int line = 0;
        int lineStart = 0;
        unsigned short unit = 0; // the current one; 0 at the end
    };

    // Where an included file ends: its own text does, or so many units of the script are left.
    struct Include {
        Place outer;
        int left = -1;
        bool isInserted() const { return left >= 0; }
    };

    bool nextChar();
    void skipLine();
    void skipWS();
    void skipBlanks(); // up to the line's end
    bool leaveInclude();
    bool take(unsigned short unit); // passes over the current unit if it is that one

    int getToken(unsigned short first, bool regExpAllowed);
    int getSymbol(unsigned short first);
    unsigned short getNameChar();
    void getString(unsigned short quote);
    void getEscape(QxCore::String& text);
    void getRegExp();
    void getInteger(int radix);
    void getFloat(unsigned short first);
    unsigned toHex(int digits);
    unsigned short toOct();
    int skipComment();
    int scanComment();

    void preprocessor(bool isComment);
    QxCore::String getArgument();
    void setStrict(const QxCore::String& argument);
    void setDebug(const QxCore::String& argument);
    void setEngine(const QxCore::String& argument);
    void setScript(const QxCore::String& argument);
    void setShow(const QxCore::String& argument);
    void addIncludePath(const QxCore::String& argument);
    void include(const QxCore::String& argument);
    bool findFile(const QxCore::String& name, QxCore::FileSpec& file) const;
    void readIncluded(const QxCore::String& text);
    void insertIncluded();

    RealEngine& engine;
    QxCore::Error& error;
    Place here;
    ScanInfo* token = nullptr; // the one that is being read

    bool ok = true;
    bool ended = false;
    bool startsLine = true; // nothing but white space since the line, or the text, began
    bool lineBroken = true;

    QxCore::String scriptName;
    QxCore::String includePath;
    int flags = 0;
    bool followsDirectives = true;
    bool showInclude = false;
    QxCore::String inserted; // what the directive that is being read puts into the script
    std::vector<Include> includes;
    int lastNumber = 0;
    int includeBudget = 100'000'000; // characters, for all files together
};

} // namespace QxScript
