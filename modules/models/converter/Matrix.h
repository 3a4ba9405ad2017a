// Matrices on their way from Assimp and to it: points are columns there and rows here.
#pragma once

#include "Model.h"

#include <algorithm>
#include <assimp/mesh.h>
#include <span>
#include <vector>

// (x, y, z) becomes (x, -z, y).
inline const aiMatrix4x4 FROMYUP(1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1);

template<class Number> MATRIX3D ToRows(const aiMatrix4x4t<Number>& from)
{
    MATRIX3D matrix;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 3; ++column)
            matrix.m[row][column] = from[column][row];
    return matrix;
}

template<class Number = float> aiMatrix4x4t<Number> ToColumns(const MATRIX3D& from)
{
    aiMatrix4x4t<Number> matrix;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 3; ++column)
            matrix[column][row] = Number(from.m[row][column]);
    return matrix;
}

// Assimp's own function scales after the turn.
template<class Number>
aiMatrix4x4t<Number> MakeMatrix(const aiVector3t<Number>& scale, const aiQuaterniont<Number>& turn,
                                const aiVector3t<Number>& position)
{
    aiMatrix4x4t<Number> scaling;
    return aiMatrix4x4t<Number>(aiVector3t<Number>(1), turn, position) *
           aiMatrix4x4t<Number>::Scaling(scale, scaling);
}

// Where each of them stands in the world.
template<class Number = float>
std::vector<aiMatrix4x4t<Number>> GetWorlds(std::span<const MODELNODE> nodes)
{
    using MATRIX = aiMatrix4x4t<Number>;
    std::vector<MATRIX> worlds;
    for (const MODELNODE& node : nodes) {
        const MATRIX above = node.parent == MODEL_NONE ? MATRIX() : worlds[node.parent];
        worlds.push_back(above * ToColumns<Number>(node.matrix));
    }
    return worlds;
}

// How normals turn where points go by the matrix. A flat part has no inside: its own stay.
inline aiMatrix3x3 GetNormalMatrix(const aiMatrix4x4& matrix)
{
    aiMatrix3x3 turn(matrix);
    return turn.Determinant() != 0 ? turn.Inverse().Transpose() : aiMatrix3x3();
}

inline void MoveMesh(const aiMesh& mesh, const aiMatrix4x4& matrix)
{
    const aiMatrix3x3 turn = GetNormalMatrix(matrix);
    for (unsigned i = 0; i < mesh.mNumVertices; ++i) {
        mesh.mVertices[i] *= matrix;
        if (mesh.mNormals)
            (mesh.mNormals[i] *= turn).NormalizeSafe();
        for (const aiAnimMesh* const shape : std::span(mesh.mAnimMeshes, mesh.mNumAnimMeshes))
            shape->mVertices[i] *= matrix;
    }
    if (matrix.Determinant() < 0) // a mirror turns faces inside out
        for (const aiFace& face : std::span(mesh.mFaces, mesh.mNumFaces))
            std::reverse(face.mIndices, face.mIndices + face.mNumIndices);
}
