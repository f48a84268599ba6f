#pragma once

#include <optional>

#include "common/cmnGeometry.h"

enum class xamlTileMode : uint8_t { None, Tile, FlipX, FlipY, FlipXY };

constexpr bool xamlFlipsX(xamlTileMode mode) { return mode == xamlTileMode::FlipX || mode == xamlTileMode::FlipXY; }
constexpr bool xamlFlipsY(xamlTileMode mode) { return mode == xamlTileMode::FlipY || mode == xamlTileMode::FlipXY; }

// The pixels by which a tile is drawn beyond its box, so that no gap opens between it and its neighbours.
struct xamlTileMargins_t {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
};

// Lists the tiles of a brush that can paint in an area, one phase (the tiles that are flipped alike) at a time.
//
// Positions and order follow from the lattice alone, so seams fall and overlap in the same way in every band. Upright
// tiles come column by column, from the top and the left. A lattice that is singular or not finite has no tiles.
class xamlTiler {
public:
    struct Phase_t {
        bool flipX = false, flipY = false;
    };
    // In the order in which they are drawn.
    static constexpr Phase_t kPhases[] = {{false, false}, {true, false}, {false, true}, {true, true}};

    struct Tile_t {
        double x, y;      // the top-left corner of its box on the device
        cmnRect_t reach;  // it paints nothing of the area outside this
    };

    // `matrix` takes `tile` to the device.
    xamlTiler(const cmnMatrix_t& matrix, const cmnRectF_t& tile, const cmnRect_t& area, xamlTileMode mode);

    // The distance between the two long sides of a tile on the device; 0 when there is no lattice.
    static double Thickness(const cmnMatrix_t& matrix, const cmnRectF_t& tile);

    // Whether the tile's edges follow the axes of the device, as far as one can see.
    static bool IsUpright(const cmnMatrix_t& matrix, const cmnRectF_t& tile);

    // Upright tiles share the pixels out between them. Others may overlap, and come with the Viewport's own first.
    bool isUpright() const { return isUpright_; }

    // False when the mode has no such tiles.
    bool startPhase(Phase_t phase, const xamlTileMargins_t& margins);
    std::optional<Tile_t> next();

private:
    struct Vector {
        double x = 0, y = 0;
    };
    struct Range {
        double low, high;
    };
    // One direction of the lattice, and the walk along it.
    struct Axis {
        bool isTileX = false;
        Vector step;
        Vector dual;          // from the first tile's centre to a point, in steps
        double halfSpan = 0;  // how many steps from its centre a tile can paint
        int64_t parity = 0, stride = 1;
        int64_t index = 0, last = -1;

        void start(Range indexes);
    };

    void chooseOrder(Vector alongX, Vector alongY);
    Range indexesNearArea(const Axis& axis) const;
    void startLine();
    cmnRect_t reachOf(Vector corner) const;

    cmnRect_t area_;
    xamlTileMode mode_;
    xamlTileMargins_t margins_;
    bool hasLattice_ = false;
    bool isUpright_ = false;
    bool startsAtHome_ = false;
    Vector origin_, size_;  // of the first tile's box
    Axis outer_, inner_;
    int64_t line_ = 0;  // the outer index of the line being walked
};
