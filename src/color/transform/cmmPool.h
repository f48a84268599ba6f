#pragma once

#include <exception>
#include <functional>
#include <list>

#include "platform/palThread.h"

// Worker threads that wait for jobs until the pool is destroyed. One thread at a time may use it.
class cmmPool_t {
public:
    // Throws std::system_error when the threads cannot be started.
    explicit cmmPool_t(unsigned workers);

    unsigned size() const { return static_cast<unsigned>(workers_.size()); }
    // Has each worker call `job` with its number and waits for all. What one of them throws is thrown here.
    void run(const std::function<void(unsigned)>& job);

private:
    class Worker {
    public:
        explicit Worker(unsigned number);
        ~Worker() { start(nullptr); }

        // A null job ends the thread.
        void start(const std::function<void(unsigned)>* job);
        std::exception_ptr wait();

    private:
        void _work(unsigned number);

        const std::function<void(unsigned)>* job_ = nullptr;
        std::exception_ptr failure_;
        palEvent started_{palEvent::Reset::Automatic, false};
        palEvent done_{palEvent::Reset::Automatic, false};
        palThread thread_;
    };

    std::list<Worker> workers_;
};
