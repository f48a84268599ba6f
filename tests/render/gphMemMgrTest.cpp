/*
 * Drives the memory manager through random and fixed sequences of calls and checks what it keeps,
 * purges and reports. Tests with an owner build the manager first, then the owner, then the
 * blocks, so destruction runs the other way: a block that dies while locked still finds an owner
 * to report to. The owner's list of releases is set against the locked, pinned and loaded state
 * that the blocks themselves show.
 */
#include "render/gphMemMgr.h"

#include <gmock/gmock.h>

#include "render/gphBitmapManaged.h"
#include "support/basic/testErrorLog.h"
#include "testPixels.h"

namespace {

struct Owner : gphMemUser {
    using gphMemUser::gphMemUser;
    // Keeps order and repeats, so a block that is reported twice shows up as a mismatch.
    void blockReleased(gphMemBlk& block) override { released.push_back(&block); }
    std::vector<gphMemBlk*> released;
};

}  // namespace

TEST(gphMemMgr, InvariantsHoldUnderRandomUse) {
    gphMemMgr manager(1000);
    Owner owner(manager);
    testRandom random;
    const auto make = [&] {
        return std::make_unique<gphMemBlk>(owner, random.between(1, 300), random.between(0, 2) * 100);
    };
    std::vector<std::unique_ptr<gphMemBlk>> blocks;
    std::generate_n(std::back_inserter(blocks), 12, make);

    for (int step = 0; step < 20000; ++step) {
        std::vector<gphMemBlk*> locked, safe;
        // Refers to the slot, not to the block: after case 8 it names the replacement, while the
        // old address stays in the locked list.
        auto& chosen = blocks[size_t(random.between(0, 11))];
        for (const auto& block : blocks) {
            if (block->isLocked()) {
                locked.push_back(block.get());
            }
            // Loaded blocks that this step must not unload: pinned ones and those of priority 0.
            // The chosen one is left out, as the step itself may unpin, purge or replace it.
            if (block != chosen && block->data() && (block->isPinned() || block->priority() == 0)) {
                safe.push_back(block.get());
            }
        }
        owner.released.clear();
        const bool wasLoaded = chosen->data();
        switch (random.between(0, 8)) {
            case 0:
            case 1: chosen->lock(); break;
            case 2: chosen->pin(); break;
            case 3:
            case 4: chosen->unpin(); break;
            case 5: chosen->unlock(); break;
            case 6: chosen->purge(); break;
            case 7: chosen->setPriorityClass(uint32_t(random.between(0, 2)) << 8); break;
            case 8: chosen = make(); break;
        }

        uint64_t used = 0, purgeable = 0;
        for (const auto& block : blocks) {
            used += block->data() ? block->size() : 0;
            purgeable += block != chosen && block->data() && !block->isPinned() && block->priority() != 0;
            ASSERT_TRUE(block->data() || !(block->isLocked() || block->isPinned()));
            if (block->isLocked()) {
                // What stays in the list was locked before the step and no longer is, whether
                // unlocked, purged or destroyed. Each such block must have been reported exactly
                // once.
                std::erase(locked, block.get());
            }
        }
        ASSERT_EQ(manager.used(), used);
        // A step that loads the chosen block may end over the budget only if no other loaded block
        // could have been purged.
        ASSERT_TRUE(wasLoaded || !chosen->data() || used <= manager.budget() || purgeable == 0);
        ASSERT_TRUE(std::ranges::all_of(safe, &gphMemBlk::data));
        ASSERT_THAT(owner.released, testing::UnorderedElementsAreArray(locked));
    }
}

TEST(gphMemMgr, PurgesTheHighestPriorityAndOfEqualsTheNewest) {
    gphMemMgr manager(400);
    Owner owner(manager);
    // Four blocks of 100 fill the budget of 400 exactly, so locking them all releases nothing.
    gphMemBlk low(owner, 100, 5), older(owner, 100, 9), newer(owner, 100, 9), high(owner, 100, 1);
    for (gphMemBlk* block : {&high, &older, &newer, &low}) {
        block->lock();
    }
    EXPECT_TRUE(owner.released.empty());
    // This block has the lowest number, 1, yet goes first once its class is raised: the class
    // outranks the number.
    high.setPriorityClass(kGphPriorityClass1);
    manager.purgeAll();
    EXPECT_THAT(owner.released, testing::ElementsAre(&high, &newer, &older, &low));
}

TEST(gphMemMgr, ARefusedBlockStaysUnloaded) {
    testErrorLog log;
    gphMemMgr manager(400);
    Owner owner(manager);
    // Adding anything to this size would wrap round to a small number.
    gphMemBlk huge(owner, UINT64_MAX, 1);
    EXPECT_THROW(huge.pin(), cmnException);
    EXPECT_FALSE(huge.data() || huge.isLocked() || huge.isPinned());
    EXPECT_EQ(manager.used(), 0u);
    manager.purgeAll();
}

TEST(gphMemMgr, RetiredMemoryServesOneRequestOfAboutItsSize) {
    constexpr uint64_t kSize = 3 << 20;
    gphMemMgr manager(64 << 20);
    gphStorage first = manager.obtain(kSize);
    const uint8_t* const memory = first.data();
    std::fill_n(first.data(), first.capacity(), 1);
    manager.retire(std::move(first));

    // These two ask while the retired 3 MB are still there to be passed over: 6 MB is too much,
    // 100 bytes too little. All four results live to the end of the test, so no address can come
    // back from the heap by chance.
    const gphStorage larger = manager.obtain(2 * kSize), tiny = manager.obtain(100);
    const gphStorage again = manager.obtain(kSize - 1), another = manager.obtain(kSize - 1);
    EXPECT_EQ(again.data(), memory);
    EXPECT_THAT((std::array{larger.data(), tiny.data(), another.data()}), testing::Each(testing::Ne(memory)));
    EXPECT_GE(larger.capacity(), 2 * kSize);
    EXPECT_EQ(manager.used(), 0u);
}

TEST(gphMemMgr, AManagedBitmapFollowsItsBlock) {
    gphMemMgr manager(1 << 20);
    Owner owner(manager);
    gphBitmapManaged bitmap(gphFormat_t::init(kGphFormatBgrAlpha), 0, 0, owner, kGphPriorityScratch);
    bitmap.plane(1).flags.set(gphPlaneFlag::NoStorage);
    bitmap.resize(3, 10);
    {
        const gphPinScope pinned(bitmap);
        bitmap.clear(true);
        EXPECT_EQ(manager.used(), 120u);
        // Changing the format under the pin takes the count from 120 to 160 bytes, and the purge
        // that follows must leave it there until the scope ends.
        bitmap.setFormat(gphFormat_t::init(kGphFormatBgrAlpha, {600, 600}));
        manager.purgeAll();
        EXPECT_EQ(manager.used(), 160u);
    }
    manager.purgeAll();
    EXPECT_EQ(bitmap.plane(0).data, nullptr);
}
