#pragma once

#include <memory>

#include "color/transform/cmmXform.h"

class cmmPool_t;

// What the module keeps for one user: two pools of workers, for image rows and for colour arrays, each started
// when it is first needed. A context serves one thread at a time. On a machine with one core, or once threads
// could not be started, all work is done on the calling thread.
class cmmContext_t {
public:
    cmmContext_t();
    ~cmmContext_t();

    // Null when the work is not to be shared out.
    cmmPool_t* imagePool() { return _pool(imagePool_); }
    cmmPool_t* arrayPool() { return _pool(arrayPool_); }

private:
    cmmPool_t* _pool(std::unique_ptr<cmmPool_t>& pool);

    unsigned workers_ = 0;  // 0 until the cores are counted, which a job without large images never needs
    std::unique_ptr<cmmPool_t> imagePool_;
    std::unique_ptr<cmmPool_t> arrayPool_;
};

// Converts the rectangle that the buffers have in common; a large one is split by rows over the workers. Throws
// BadArgument when the buffers do not fit the transform.
void cmmXformApplyThreaded(cmmContext_t& context, const cmmXform_t& xform, const cmmPixelBuffer_t& source,
                           cmmPixelBuffer_t& destination);

// cmmFunctorApplyArray, split over the workers, each of which evaluates a copy of the functor.
void cmmArrayApplyThreaded(cmmContext_t& context, cmmFunctor& functor, cmmArrayDesc_t<const float> from,
                           cmmArrayDesc_t<float> to);
