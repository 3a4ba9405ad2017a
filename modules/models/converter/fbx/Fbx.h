// Parts of FBX files and their clips. Assimp reads the rest, but moves what hangs on a part with
// its mesh, mixes up parts of one name, and goes straight from key to key.
#pragma once

#include "FbxPart.h"
#include "Model.h"

#include <assimp/scene.h>
#include <map>
#include <set>
#include <vector>

struct FBXOBJECT {
    struct CHILD {
        const FBXOBJECT* object;
        std::string_view property; // that it moves; may be empty
    };

    bool IsA(std::string_view kind) const { return node && node->name == kind; }
    std::vector<const FBXOBJECT*> GetAll(std::string_view kind) const; // of its children

    const FBXNODE* node = nullptr; // null if the file lacks it
    std::vector<CHILD> children;
};

struct FBXLAYER {                     // of a clip
    std::set<const FBXOBJECT*> moves; // each has the curves of a property
    bool replaces, addsScales;        // what earlier layers say
    double weight;                    // 1: it counts whole
};

class FBXREADER
{
public:
    explicit FBXREADER(std::span<const char> file);

    // Before the scene is imported: nodes come to their places, meshes get their shape.
    void PlaceNodes(aiScene& scene);

    // After the nodes.
    void FindBones(MODEL& model) const; // which Assimp tells by their names, that figures can share
    void ImportClips(MODEL& model) const;

private:
    struct CLIP {
        double start = 0, end = 0; // seconds
        std::vector<FBXLAYER> layers;
    };

    FBXPART GetPart(const FBXOBJECT& object) const;
    CLIP GetClip(const FBXOBJECT& stack) const;
    void ImportTracks(uint32_t node, const CLIP& clip, MODELCLIP& to) const;
    void ImportBlends(uint32_t node, const CLIP& clip, size_t shapes, MODELCLIP& to) const;

    FBXNODE file;
    FBXPART standard;                              // for what a part doesn't tell
    std::map<std::string_view, FBXOBJECT> objects; // by id
    const FBXOBJECT* top = nullptr;
    std::vector<const FBXOBJECT*> parts;             // of each node of the scene; null for none
    std::multimap<const FBXOBJECT*, uint32_t> nodes; // by part, and by what has its curves
};
