#include "Scripting/Modules/V4CWqBone.h"

V4CWqClass& V4CWqBone::Class()
{
    static V4CWqClass type(mClassName, &V4CWqNode3::Class());
    return type;
}

V4CWqBone::V4CWqBone(V4CTeruInstance* instance, e3_NODE* node) : V4CWqNode3(Class(), instance, node)
{
}

void V4CWqBone::AfterPut() { GetNode()->Update(0); }

V4CWqClass& V4CWqSprite::Class()
{
    static V4CWqClass type(mClassName, &V4CWqNode3::Class());
    return type;
}

V4CWqSprite::V4CWqSprite(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqNode3(Class(), instance, node)
{
}

void V4CWqSprite::AfterPut() { GetNode()->Update(0); }
