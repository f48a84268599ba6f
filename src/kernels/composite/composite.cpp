// What sets the six forms apart, decided once per call.
#include "kernels/composite/composite.h"

#include "kernels/composite/compositeBlend.h"
#include "kernels/pixDepth.h"
#include "kernels/pixRuns.h"

namespace {

using enum compositeRounding;

// Besides choosing the mask position, the form takes part in the rounding choice below, so two
// forms can print different pixels for the same coverage.
enum class Form { Rect, Masked, MaskedAt };

bool isWide(const compositeArgs_t& args) { return args.bitsPerPixel == 16 || args.bitsPerPixel == 48; }

bool isCoveragePlane(const compositeArgs_t& args) { return args.bitsPerPixel == 8 || args.bitsPerPixel == 16; }

uint32_t fullScale(const compositeArgs_t& args) { return isWide(args) ? pixDepth16::kMax : pixDepth8::kMax; }

bool hasConstantAlpha(const compositeArgs_t& args) { return !args.sourceAlpha.bits || args.sourceAlpha.isConstant(); }

compositePlan_t planFor(const compositeArgs_t& args, Form form) {
    compositePlan_t plan;
    plan.size = pixSizeOf(args.rect);
    if (form == Form::Masked) {
        plan.coverage = pixCoverage_t::aligned(args.mask, args.rect.left);
    } else if (form == Form::MaskedAt) {
        plan.coverage = {args.mask, args.maskPoint};
    }
    // Set after the mask, since either branch above assigns the whole coverage and would wipe the
    // runs.
    plan.coverage.runs = args.runs;
    plan.colour = args.source;
    plan.alpha = args.sourceAlpha;
    plan.opacityMask = args.opacityMask;
    plan.destination = args.destination;
    plan.destinationAlpha = args.destinationAlpha;
    // Cuts the opacity to the sample width: with 8-bit samples 0x180 becomes 0x80, and 0x100
    // becomes 0, which run() then skips.
    plan.opacity = args.opacity & fullScale(args);
    return plan;
}

void run(const compositePlan_t& plan, const compositeArgs_t& args) {
    // An empty rectangle has width 0 here, and BlockView needs at least one pixel to lay out a
    // constant. Opacity 0 has to stop here too, as Blend24 could otherwise clear the colour under
    // a destination alpha of 0.
    if (plan.size.width > 0 && plan.opacity != 0) {
        compositeBlend(plan, args.bitsPerPixel);
    }
}

// The usual order at 8 bits: one divide for three factors, unless one of them is known to be full scale.
compositeRounding tripleIfNeeded(const compositeArgs_t& args) {
    return args.opacityMask.bits && !isWide(args) && args.opacity != pixDepth8::kMax ? Triple : OpacityFirst;
}

// For a straight or one-channel image.
compositeRounding imageRounding(const compositeArgs_t& args, Form form) {
    // With M at full scale the orders agree, since d(d(As * P) * max) is d(As * P).
    if (!args.opacityMask.bits) {
        return OpacityFirst;
    }
    const bool constant = hasConstantAlpha(args);
    // The result must be an order that compositeBlend lists for the depth, or nothing is drawn:
    // MaskFirst is not listed at 8 and 24 bits, nor Triple at 48.
    switch (args.bitsPerPixel) {
        case 8: return form == Form::Rect ? tripleIfNeeded(args) : Triple;
        case 24:
            if (constant) {
                return form == Form::Masked ? Triple : OpacityFirst;
            }
            return form == Form::MaskedAt ? Triple : tripleIfNeeded(args);
        case 48: return form == Form::Masked || (form == Form::MaskedAt && !constant) ? MaskFirst : OpacityFirst;
        default: return OpacityFirst;
    }
}

// At full opacity without a mask the factor is 65535, so scaling changes nothing but samples below
// the scRGB offset, which can come out one higher. MaskedAt still scales, as does Rect with a
// constant alpha and no destination alpha.
bool addsSourceUnscaled(const compositeArgs_t& args, Form form) {
    if (!args.premultiplied || args.opacity != pixDepth16::kMax || args.opacityMask.bits) {
        return false;
    }
    return form == Form::Masked || (form == Form::Rect && (args.destinationAlpha.bits || !hasConstantAlpha(args)));
}

// The any-offset form gives up on a constant alpha that the opacity scales to nothing, where the others still replace
// the colour under a destination alpha of 0.
bool fadesToNothing(const compositeArgs_t& args, const compositePlan_t& plan) {
    // A premultiplied colour can still add to the pixel when its alpha scales to 0, so two of its
    // cases go on to the blend.
    if (!args.sourceAlpha.bits || !args.sourceAlpha.isConstant() ||
        (args.premultiplied && (!args.destinationAlpha.bits || args.opacityMask.bits))) {
        return false;
    }
    // For example, alpha 1 at opacity 100 is 100 / 255, which rounds to 0.
    return (isWide(args) ? pixDepth16::scale(pixLoad<uint16_t>(args.sourceAlpha.bits), plan.opacity)
                         : pixDepth8::scale(*args.sourceAlpha.bits, plan.opacity)) == 0;
}

void compositeConstantCoverage(const compositeArgs_t& args, Form form, const uint8_t* value) {
    compositePlan_t plan = planFor(args, form);
    // The plan keeps the pointer, so the sample must stay alive until run() returns.
    plan.alpha = {value, 0};
    // The value already carries the opacity, which must not be applied twice. Full scale also
    // keeps run() from skipping a solid call whose unread opacity is 0.
    plan.opacity = fullScale(args);
    run(plan, args);
}

void compositeSolid(const compositeArgs_t& args, Form form) {
    if (isCoveragePlane(args)) {
        compositeConstantCoverage(args, form, args.source.bits);
        return;
    }
    compositePlan_t plan = planFor(args, form);
    // The plan takes stride 0 as the mark of a constant, so the caller's stride must not get
    // through.
    plan.colour.stride = 0;
    plan.rounding = hasConstantAlpha(args) ? Premultiplied : tripleIfNeeded(args);
    run(plan, args);
}

void compositeImage(const compositeArgs_t& args, Form form) {
    if (isCoveragePlane(args) && !args.source.bits) {
        uint8_t value[sizeof args.opacity];
        pixStore<uint16_t>(value, 0, args.opacity);  // little-endian, so the first byte alone is the 8-bit sample
        compositeConstantCoverage(args, form, value);
        return;
    }
    compositePlan_t plan = planFor(args, form);
    if (isCoveragePlane(args)) {
        plan.alpha = args.source;
        plan.rounding = imageRounding(args, form);
    } else if (form == Form::MaskedAt && fadesToNothing(args, plan)) {
        return;
    } else {
        plan.rounding = args.premultiplied ? Premultiplied : imageRounding(args, form);
        plan.unscaled = addsSourceUnscaled(args, form);
    }
    run(plan, args);
}

}  // namespace

void compositeSolidRect(const compositeArgs_t& args) { compositeSolid(args, Form::Rect); }

void compositeSolidMasked(const compositeArgs_t& args) { compositeSolid(args, Form::Masked); }

void compositeSolidMaskedAt(const compositeArgs_t& args) { compositeSolid(args, Form::MaskedAt); }

void compositeImageRect(const compositeArgs_t& args) { compositeImage(args, Form::Rect); }

void compositeImageMasked(const compositeArgs_t& args) { compositeImage(args, Form::Masked); }

void compositeImageMaskedAt(const compositeArgs_t& args) { compositeImage(args, Form::MaskedAt); }
