/*
 * Turns short tickets and page contents into printed pictures whose pixels the layout tests can
 * measure. jobOf() builds the package, sides() prints it and returns one picture for each side,
 * and extent() finds the ink on it. The settings pass through configure, so marginsSet() has to be
 * called before sides().
 */
#pragma once

#include <gtest/gtest.h>

#include "config/cfgSettings.h"
#include "support/job/testTicket.h"
#include "support/print/testPrinter.h"

// Prints small jobs at 96 dpi, so that a pixel is a unit.
struct xpsLayoutPrinter : testing::Test, testPrinter {
    static constexpr uint32_t kRed = 0xFF0000, kBlue = 0x0000FF;

    static std::string box(uint32_t color, const cmnRect_t& r) {
        return cmnFormat("<Path Fill='#%06X' Data='M%d,%d H%d V%d H%d Z'/>", color, r.left, r.top, r.right, r.bottom,
                         r.left);
    }

    // Around the pixels of one colour, or of any ink.
    static cmnRect_t extent(const testPicture& picture, std::optional<uint32_t> color = {}) {
        // Starts empty and grows by one pixel at a time, so a picture without matching ink gives
        // the empty rectangle.
        cmnRect_t found = cmnRect_t::empty();
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                if (color ? picture.at(x, y) == color : picture.at(x, y) != testPicture::kWhite) {
                    found = found.united({x, y, x + 1, y + 1});
                }
            }
        }
        return found;
    }

    static testPackage jobOf(const std::string& ticket, const std::vector<std::string>& pages, int width = 100,
                             int height = 200) {
        testPackage job;
        job.jobTicket(testTicket(ticket));
        for (const std::string& content : pages) {
            job.page(testPageMarkup(width, height, content));
        }
        return job;
    }

    void marginsSet(float left, float top, float right, float bottom) {
        // Replaces the whole function, so an earlier one is lost unless the caller keeps a copy
        // and calls it.
        configure = [=](cfgSettings_t& s) {
            std::tie(s.paperOffsetLeft, s.paperOffsetTop, s.paperOffsetRight, s.paperOffsetBottom) =
                std::tuple(left, top, right, bottom);
        };
    }

    std::vector<testPicture> sides(const testPackage& job) {
        const testPrintout out = print(job);
        EXPECT_TRUE(out.succeeded);
        // Expects a print without events, not just a successful one.
        EXPECT_EQ(out.events, "");
        return out.sides();
    }
};
