// Nodes end also when there is no memory left.
#include "GCore.h"
#include "TestScene.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <new>

namespace
{

bool hasMemory = true;

// Also for what is made without exceptions.
void* Allocate(size_t size) noexcept { return hasMemory ? std::malloc(size) : nullptr; }

} // namespace

void* operator new(size_t size)
{
    if (void* const block = Allocate(size))
        return block;
    throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return Allocate(size); }
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

TEST(NodeMemory, NodesEndWithoutMemory)
{
    const e3_PTR<TestScene> scene(new TestScene);
    for (const int depth : {1, 10, 1000}) {
        e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
        const e3_PTR<e3_OBJECT> shared(new TBONE3D(scene));
        e3_NODE* parent = top.get();
        for (int i = 0; i < depth; ++i) {
            parent->CreateChild(0, nullptr, nullptr)->SetObject(shared.get());
            parent = parent->CreateChild(0, nullptr, nullptr);
        }
        const e3_LINK<e3_NODE> last(parent);
        hasMemory = false;
        top.reset();
        hasMemory = true;
        EXPECT_FALSE(last) << depth;
    }
}

TEST(NodeMemory, SmallBranchesLeaveTheirSceneWithoutMemory)
{
    const e3_PTR<TestScene> scene(new TestScene);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(e3_PTR<e3_OBJECT>(new TBONE3D(scene)).get());
    node->CreateChild(0, nullptr, nullptr)->CreateChild(0, nullptr, nullptr);
    scene->UpdateBoundingBox(nullptr);
    hasMemory = false;
    bool isRemoved = false;
    try {
        isRemoved = scene->RemoveChild(node);
    } catch (const std::bad_alloc&) {
    }
    hasMemory = true;
    EXPECT_TRUE(isRemoved);
    EXPECT_EQ(scene->nodeList->count, 0);
}
