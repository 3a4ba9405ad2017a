// Where a part of an FBX file stands below the one above it, and where its mesh lies beside it.
#pragma once

#include "FbxFile.h"
#include "Matrix.h"

struct FBXPLACE {
    aiVector3t<double> scale;
    aiQuaterniont<double> turn;
    aiVector3t<double> position;

    aiMatrix4x4 GetMatrix() const { return aiMatrix4x4(MakeMatrix(scale, turn, position)); }
};

struct FBXPART {
    enum PROPERTY : int {
        TRANSLATION,
        ROTATION,
        SCALING,
        ROTATIONOFFSET,
        ROTATIONPIVOT,
        SCALINGOFFSET,
        SCALINGPIVOT,
        PREROTATION,
        POSTROTATION,
        MESHTRANSLATION,
        MESHROTATION,
        MESHSCALING,
        ROTATIONORDER,
        ROTATIONACTIVE, // else there is neither an order nor a turn before and after
        COUNT
    };

    static PROPERTY Find(std::string_view name); // COUNT: none of these

    void Read(const FBXNODE& node); // what it doesn't tell stays
    FBXPLACE GetPlace() const;
    FBXPLACE GetMeshPlace() const;

    aiVector3t<double> values[COUNT] = {{}, {}, {1, 1, 1}, {}, {}, {},
                                        {}, {}, {},        {}, {}, {1, 1, 1}};

private:
    aiQuaterniont<double> GetTurn(PROPERTY property, int order = 0) const;
};
