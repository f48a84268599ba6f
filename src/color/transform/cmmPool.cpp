/*
 * Hands one job to a fixed set of threads and gathers their failures. Each run gives every worker
 * the job's address and sets its start event, then waits for the workers in turn. A null address
 * ends a worker's loop.
 */
#include "color/transform/cmmPool.h"

#include <utility>

cmmPool_t::Worker::Worker(unsigned number) : thread_([this, number] { _work(number); }) {}

void cmmPool_t::Worker::start(const std::function<void(unsigned)>* job) {
    job_ = job;
    started_.set();
}

std::exception_ptr cmmPool_t::Worker::wait() {
    done_.wait();
    return std::exchange(failure_, nullptr);
}

void cmmPool_t::Worker::_work(unsigned number) {
    for (started_.wait(); job_; started_.wait()) {
        try {
            (*job_)(number);
        } catch (...) {
            failure_ = std::current_exception();
        }
        done_.set();
    }
}

cmmPool_t::cmmPool_t(unsigned workers) {
    for (unsigned number = 0; number < workers; ++number) {
        workers_.emplace_back(number);
    }
}

void cmmPool_t::run(const std::function<void(unsigned)>& job) {
    for (Worker& worker : workers_) {
        worker.start(&job);
    }
    std::exception_ptr firstFailure;
    // Waiting goes on after a failure because the other workers still use `job`, which belongs to
    // the caller.
    for (Worker& worker : workers_) {
        const std::exception_ptr failure = worker.wait();
        firstFailure = firstFailure ? firstFailure : failure;
    }
    if (firstFailure) {
        std::rethrow_exception(firstFailure);
    }
}
