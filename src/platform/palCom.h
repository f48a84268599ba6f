// As much of COM as a print filter needs.
#pragma once

#include <string>
#include <utility>
#include <variant>

#include "platform/palSystem.h"

// An HRESULT: negative for a failure.
using palResult = int32_t;

inline constexpr palResult kPalSuccess = 0;
inline constexpr palResult kPalSuccessFalse = 1;
inline constexpr palResult kPalNoInterface = palResult(0x80004002);
inline constexpr palResult kPalBadPointer = palResult(0x80004003);
inline constexpr palResult kPalFail = palResult(0x80004005);
inline constexpr palResult kPalClassNotAvailable = palResult(0x80040111);
inline constexpr palResult kPalOutOfMemory = palResult(0x8007000E);

constexpr bool palFailed(palResult result) { return result < 0; }

// The base of every interface. No operation of one throws, and an interface that is handed out has been counted.
struct IUnknown {
    static constexpr palGuid_t kId{0xEAC4C53B, 0x637D, 0x44F5, {0xAA, 0x04, 0x51, 0xD3, 0x06, 0xA9, 0x3D, 0x73}};

    virtual palResult QueryInterface(const palGuid_t& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};

// One counted reference to an interface.
template <class Interface>
class palComPtr {
public:
    palComPtr() = default;
    explicit palComPtr(Interface* object) : object_(object) {
        if (object_) {
            object_->AddRef();
        }
    }
    palComPtr(const palComPtr& other) : palComPtr(other.object_) {}
    palComPtr& operator=(palComPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~palComPtr() {
        if (object_) {
            object_->Release();
        }
    }

    Interface* get() const { return object_; }
    Interface* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

    // Takes the reference that `call` hands out through its void** argument, and answers the call's result.
    template <class Call>
    palResult receive(Call call) {
        void* object = nullptr;
        const palResult result = call(&object);
        *this = {};
        object_ = palFailed(result) ? nullptr : static_cast<Interface*>(object);
        return result;
    }

private:
    Interface* object_ = nullptr;
};

// A VARIANT: nothing, a number, a handle, a text or an object.
using palVariant = std::variant<std::monostate, uint32_t, const void*, std::u16string, palComPtr<IUnknown>>;
