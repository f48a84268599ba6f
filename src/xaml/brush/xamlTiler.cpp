#include "xaml/brush/xamlTiler.h"

#include "common/cmnWorkMeter.h"

namespace {

// Thinner tiles have been replaced by their average colour; there would be no end to them.
constexpr double kThinnestTile = 1.0 / 16;
// Beyond this a double no longer places a tile to a fraction of a pixel.
constexpr double kFarthestIndex = 1e12;
// Rounding and margins move a tile's outline by less than this many pixels.
constexpr double kOutlineSlack = 3;

// Whether an edge that strays by so many pixels still follows its axis. Matrices for right angles often have rounding
// errors.
bool isUnseen(double drift) { return std::fabs(drift) < 1.0 / 32; }

}  // namespace

double xamlTiler::Thickness(const cmnMatrix_t& matrix, const cmnRectF_t& tile) {
    const double width = tile.width(), height = tile.height();
    const double area = std::fabs(double(matrix.m11) * matrix.m22 - double(matrix.m12) * matrix.m21) * width * height;
    const double thickness = area / std::max(std::hypot(double(matrix.m11), double(matrix.m12)) * width,
                                             std::hypot(double(matrix.m21), double(matrix.m22)) * height);
    return !tile.isEmpty() && matrix.isFinite() && std::isfinite(thickness) ? thickness : 0;
}

bool xamlTiler::IsUpright(const cmnMatrix_t& matrix, const cmnRectF_t& tile) {
    const auto isAlongAnAxis = [](double x, double y) { return isUnseen(x) || isUnseen(y); };
    return isAlongAnAxis(matrix.m11 * tile.width(), matrix.m12 * tile.width()) &&
           isAlongAnAxis(matrix.m21 * tile.height(), matrix.m22 * tile.height());
}

xamlTiler::xamlTiler(const cmnMatrix_t& matrix, const cmnRectF_t& tile, const cmnRect_t& area, xamlTileMode mode)
    : area_(area), mode_(mode), hasLattice_(!area.isEmpty() && Thickness(matrix, tile) >= kThinnestTile) {
    if (!hasLattice_) {
        return;
    }
    const Vector alongX{double(matrix.m11) * tile.width(), double(matrix.m12) * tile.width()};
    const Vector alongY{double(matrix.m21) * tile.height(), double(matrix.m22) * tile.height()};
    const cmnRectF_t box = matrix.transformRect(tile);
    origin_ = {box.left, box.top};
    size_ = {std::fabs(alongX.x) + std::fabs(alongY.x), std::fabs(alongX.y) + std::fabs(alongY.y)};
    chooseOrder(alongX, alongY);
    isUpright_ = IsUpright(matrix, tile);

    const double determinant = outer_.step.x * inner_.step.y - outer_.step.y * inner_.step.x;
    outer_.dual = {inner_.step.y / determinant, -inner_.step.x / determinant};
    inner_.dual = {-outer_.step.y / determinant, outer_.step.x / determinant};
    for (Axis* axis : {&outer_, &inner_}) {
        // A slanted visual grows by up to two pixels of its box, along its own axes.
        const double growth = 1 / std::max(axis->isTileX ? size_.x : size_.y, 1.0);
        axis->halfSpan = 0.5 + growth + kOutlineSlack * (std::fabs(axis->dual.x) + std::fabs(axis->dual.y));
    }
}

// Lines of tiles follow one of the two edges that leave the tile's top corner, and succeed each other rightwards.
void xamlTiler::chooseOrder(Vector alongX, Vector alongY) {
    const auto leavingTop = [](Vector edge, bool isTileX) {
        const bool backwards = isUnseen(edge.y) ? edge.x < 0 : edge.y < 0;
        return Axis{.isTileX = isTileX, .step = backwards ? Vector{-edge.x, -edge.y} : edge, .dual = {}};
    };
    const auto reversed = [](Axis axis) {
        axis.step = {-axis.step.x, -axis.step.y};
        return axis;
    };
    Axis right = leavingTop(alongX, true), left = leavingTop(alongY, false);
    if (right.step.x * left.step.y < right.step.y * left.step.x) {
        std::swap(right, left);
    }

    if (right.step.x <= 0) {
        inner_ = right;
        outer_ = reversed(left);
    } else if (left.step.x > 0 && !isUnseen(left.step.x)) {
        inner_ = reversed(left);
        outer_ = right;
    } else if (left.step.y >= 1 || -left.step.x <= left.step.y) {
        inner_ = left;
        outer_ = right;
    } else {
        inner_ = reversed(right);
        outer_ = reversed(left);
    }
}

void xamlTiler::Axis::start(Range indexes) {
    index = 0;
    last = -1;
    if (indexes.low <= indexes.high && indexes.low > -kFarthestIndex && indexes.high < kFarthestIndex) {
        index = cmnCeil<int64_t>(indexes.low);
        index += cmnFloorMod(parity - index, stride);
        last = cmnFloor<int64_t>(indexes.high);
    }
}

xamlTiler::Range xamlTiler::indexesNearArea(const Axis& axis) const {
    const double halfWidth = (double(area_.right) - area_.left) / 2,
                 halfHeight = (double(area_.bottom) - area_.top) / 2;
    const double middle = axis.dual.x * (area_.left + halfWidth - origin_.x - size_.x / 2) +
                          axis.dual.y * (area_.top + halfHeight - origin_.y - size_.y / 2);
    const double spread = std::fabs(axis.dual.x) * halfWidth + std::fabs(axis.dual.y) * halfHeight + axis.halfSpan;
    return {middle - spread, middle + spread};
}

bool xamlTiler::startPhase(Phase_t phase, const xamlTileMargins_t& margins) {
    outer_.last = outer_.index - 1;
    inner_.last = inner_.index - 1;
    if (!hasLattice_ || (phase.flipX && !xamlFlipsX(mode_)) || (phase.flipY && !xamlFlipsY(mode_))) {
        return false;
    }
    margins_ = margins;
    for (Axis* axis : {&outer_, &inner_}) {
        axis->stride = (axis->isTileX ? xamlFlipsX(mode_) : xamlFlipsY(mode_)) ? 2 : 1;
        axis->parity = axis->isTileX ? phase.flipX : phase.flipY;
    }
    outer_.start(indexesNearArea(outer_));
    startsAtHome_ = !isUpright_ && !phase.flipX && !phase.flipY;
    return true;
}

void xamlTiler::startLine() {
    line_ = outer_.index;
    outer_.index += outer_.stride;
    Range indexes = indexesNearArea(inner_);
    const auto keepBoxWithin = [&](double first, double step, double size, double low, double high) {
        if (step != 0) {
            const double a = (low - kOutlineSlack - size - first) / step, b = (high + kOutlineSlack - first) / step;
            indexes = {std::max(indexes.low, std::min(a, b)), std::min(indexes.high, std::max(a, b))};
        }
    };
    keepBoxWithin(origin_.x + double(line_) * outer_.step.x, inner_.step.x, size_.x, area_.left, area_.right);
    keepBoxWithin(origin_.y + double(line_) * outer_.step.y, inner_.step.y, size_.y, area_.top, area_.bottom);
    inner_.start(indexes);
}

// The part of the area that belongs to a tile. Upright tiles share the pixels out between them. A slanted one may paint
// all of its box, and margins. When it is long it fills little of that, so the box is cut to the two strips of which
// the tile is the crossing. One more pixel allows for the tile's size being rounded apart from its position.
cmnRect_t xamlTiler::reachOf(Vector corner) const {
    if (isUpright_) {
        return cmnRect_t{cmnRoundEdge(corner.x), cmnRoundEdge(corner.y), cmnRoundEdge(corner.x + size_.x),
                         cmnRoundEdge(corner.y + size_.y)}
            .intersected(area_);
    }
    const cmnRect_t box{cmnRoundEdge(corner.x - margins_.left), cmnRoundEdge(corner.y - margins_.top),
                        cmnRoundEdge(corner.x + size_.x + margins_.right + 1),
                        cmnRoundEdge(corner.y + size_.y + margins_.bottom + 1)};
    cmnRect_t reach = box.intersected(area_);
    const Vector centre{corner.x + size_.x / 2, corner.y + size_.y / 2};
    for (const Axis* axis : {&outer_, &inner_}) {
        if (reach.isEmpty() || axis->dual.x == 0 || axis->dual.y == 0) {
            continue;
        }
        const double slope = -axis->dual.y / axis->dual.x, halfWidth = axis->halfSpan / std::fabs(axis->dual.x);
        const double atTop = centre.x + slope * (reach.top - centre.y);
        const double atBottom = centre.x + slope * (reach.bottom - centre.y);
        reach.left = std::max(reach.left, cmnFloor(std::min(atTop, atBottom) - halfWidth));
        reach.right = std::min(reach.right, cmnCeil(std::max(atTop, atBottom) + halfWidth));
    }
    return reach;
}

std::optional<xamlTiler::Tile_t> xamlTiler::next() {
    if (std::exchange(startsAtHome_, false)) {
        if (const cmnRect_t reach = reachOf(origin_); !reach.isEmpty()) {
            return Tile_t{origin_.x, origin_.y, reach};
        }
    }
    while (inner_.index <= inner_.last || outer_.index <= outer_.last) {
        cmnSpend(cmnPrice::Tile);
        if (inner_.index > inner_.last) {
            startLine();
            continue;
        }
        const auto line = double(line_), place = double(inner_.index);
        inner_.index += inner_.stride;
        if (!isUpright_ && line == 0 && place == 0) {
            continue;
        }
        const Vector corner{origin_.x + line * outer_.step.x + place * inner_.step.x,
                            origin_.y + line * outer_.step.y + place * inner_.step.y};
        if (const cmnRect_t reach = reachOf(corner); !reach.isEmpty()) {
            return Tile_t{corner.x, corner.y, reach};
        }
    }
    return std::nullopt;
}
