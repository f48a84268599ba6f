#pragma once

#include <concepts>
#include <memory>
#include <utility>

// Either owns its object or refers to one that somebody else keeps alive.
template <class T>
class cmnMaybeOwned {
public:
    cmnMaybeOwned() = default;
    cmnMaybeOwned(std::nullptr_t) {}
    template <class U>
    requires std::convertible_to<U*, T*> cmnMaybeOwned(std::unique_ptr<U> object)
        : pointer_(object.release(), Deleter{true}) {}

    static cmnMaybeOwned shared(T* object) {
        cmnMaybeOwned result;
        result.pointer_.reset(object);
        return result;
    }

    bool owns() const { return pointer_ && pointer_.get_deleter().owns; }
    T* get() const { return pointer_.get(); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    explicit operator bool() const { return bool(pointer_); }

    void reset() { *this = {}; }
    // Hands over an owned object; answers null, and keeps the reference, for a shared one.
    std::unique_ptr<T> take() { return std::unique_ptr<T>(owns() ? pointer_.release() : nullptr); }

private:
    struct Deleter {
        bool owns;
        void operator()(T* object) const {
            if (owns) {
                delete object;
            }
        }
    };
    std::unique_ptr<T, Deleter> pointer_{nullptr, Deleter{false}};
};

// A counted handle that does not count, for an object that is known to outlive it.
template <class T>
std::shared_ptr<T> cmnBorrow(T& object) {
    return std::shared_ptr<T>(std::shared_ptr<void>(), &object);
}

// Runs an action when the scope is left, unless dismissed. The action must not throw.
template <class Action>
class [[nodiscard]] cmnScopeExit {
public:
    cmnScopeExit(Action action) : action_(std::move(action)) {}
    ~cmnScopeExit() {
        if (armed_) {
            action_();
        }
    }
    cmnScopeExit(const cmnScopeExit&) = delete;
    cmnScopeExit& operator=(const cmnScopeExit&) = delete;

    void dismiss() { armed_ = false; }

private:
    Action action_;
    bool armed_ = true;
};
