#pragma once
// A field that several threads read or change. Unlike std::atomic it can be copied, so that the records
// that are copied whole (yarn guides, program levels, parameters) can hold it.
#include <atomic>

template <class T> class Atomic {
  public:
    constexpr Atomic() noexcept : value(T{}) {}
    constexpr Atomic(T v) noexcept : value(v) {}
    Atomic(const Atomic& other) noexcept : value(other.load()) {}
    Atomic& operator=(const Atomic& other) noexcept { return *this = other.load(); }
    Atomic& operator=(T v) noexcept {
        store(v);
        return *this;
    }

    T load() const noexcept { return value.load(std::memory_order_acquire); }
    void store(T v) noexcept { value.store(v, std::memory_order_release); }
    operator T() const noexcept { return load(); }
    T operator->() const noexcept { return load(); } // for fields that hold a pointer

    T exchange(T v) noexcept { return value.exchange(v); }
    bool compare_exchange(T expected, T v) noexcept { return value.compare_exchange_strong(expected, v); }
    T fetch_add(T v) noexcept { return value.fetch_add(v); }
    T fetch_sub(T v) noexcept { return value.fetch_sub(v); }
    T fetch_or(T v) noexcept { return value.fetch_or(v); }
    T fetch_and(T v) noexcept { return value.fetch_and(v); }
    T fetch_xor(T v) noexcept { return value.fetch_xor(v); }
    T operator++() noexcept { return static_cast<T>(value.fetch_add(1) + 1); }
    T operator--() noexcept { return static_cast<T>(value.fetch_sub(1) - 1); }
    T operator++(int) noexcept { return value.fetch_add(1); }
    T operator--(int) noexcept { return value.fetch_sub(1); }
    Atomic& operator+=(T v) noexcept {
        value.fetch_add(v);
        return *this;
    }
    Atomic& operator-=(T v) noexcept {
        value.fetch_sub(v);
        return *this;
    }

  private:
    std::atomic<T> value;
};
