// The script classes "Bone" and "Sprite": nodes that are told after every change.
#pragma once

#include "Scripting/Modules/V4CWqNode3.h"

class V4CWqBone final : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Bone";
    static V4CWqClass& Class();

    V4CWqBone(V4CTeruInstance* instance, e3_NODE* node);

protected:
    void AfterPut() override;
};

class V4CWqSprite final : public V4CWqNode3
{
public:
    static constexpr char mClassName[] = "Sprite";
    static V4CWqClass& Class();

    V4CWqSprite(V4CTeruInstance* instance, e3_NODE* node);

protected:
    void AfterPut() override;
};
