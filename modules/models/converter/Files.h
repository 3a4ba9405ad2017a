// The files that Assimp sees: the model itself, whose bytes the module hands over, and what lies
// beside it. Models name their files as they were on another machine, often with other letters.
#pragma once

#include <assimp/DefaultIOSystem.h>
#include <assimp/IOStream.hpp>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The program may have so much more than the module has given it for the model itself: for files
// beside it, and for what is packed.
void GiveMemory(uint64_t bytes);

// Names of files can be parts of web addresses: "my%20wood.png".
std::string DecodeAddress(const std::string& name);

// What stands in an address itself ("data:..."); empty for one that names a file.
std::span<const char> GetEmbedded(std::string_view uri);

class ModelFiles final : public Assimp::IOSystem
{
public:
    // The folder may be empty: then there is only the model.
    ModelFiles(std::string model, std::span<const char> bytes, std::string folder);

    bool Exists(const char* name) const override;
    char getOsSeparator() const override { return '/'; }
    Assimp::IOStream* Open(const char* name, const char* mode) override;
    void Close(Assimp::IOStream* file) override { delete file; }

    // The path of a file that the model names, or another file in the folder "beside"; empty when
    // there is none.
    std::string Find(std::string name, const std::string& beside = {}) const;

    bool Mentions(std::string_view text) const; // in the model itself

    // The names of files that the loader looked for because the model has them, and didn't find.
    static std::vector<std::string_view> GetMissing();

private:
    void NoteMissing(const std::string& name, bool isThere) const;

    std::string model;
    std::span<const char> bytes;
    std::string folder;
    std::string linkedFolder; // when the model is a link, that of the file
    Assimp::DefaultIOSystem disk;
};
