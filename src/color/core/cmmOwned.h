#pragma once

#include <concepts>
#include <memory>
#include <utility>

// Owns one polymorphic object, or none, and copies it through clone(). A class whose members are values and
// cmmOwned gets its deep copy from the compiler.
template <class T>
class cmmOwned {
public:
    cmmOwned() = default;
    template <std::derived_from<T> Derived>
    cmmOwned(std::unique_ptr<Derived> object) : object_(std::move(object)) {}
    // Takes an object by value: `sequence.append(cmmMatrix(...))`.
    template <std::derived_from<T> Derived>
    cmmOwned(Derived object) : object_(std::make_unique<Derived>(std::move(object))) {}

    cmmOwned(const cmmOwned& other) : object_(other ? other->clone() : nullptr) {}
    cmmOwned(cmmOwned&&) noexcept = default;
    cmmOwned& operator=(cmmOwned other) noexcept {
        object_ = std::move(other.object_);
        return *this;
    }

    explicit operator bool() const { return object_ != nullptr; }
    T* get() const { return object_.get(); }
    T* operator->() const { return object_.get(); }
    T& operator*() const { return *object_; }

private:
    std::unique_ptr<T> object_;
};

// Implements Base::clone() by Derived's copy constructor: `class cmmCurve : public cmmCloneable<cmmCurve, cmmFunctor>`.
template <class Derived, class Base>
class cmmCloneable : public Base {
public:
    using Base::Base;

    decltype(std::declval<const Base&>().clone()) clone() const override {
        return std::make_unique<Derived>(static_cast<const Derived&>(*this));
    }
};
