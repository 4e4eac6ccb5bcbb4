// Memory straight from the system. Internal.
#pragma once

#include <cstddef>
#include <new>

// Whole chunks, aligned to their size; null when there is no memory. Several come in huge pages where the system has
// any, which makes filling them markedly faster.
void* veld_take_pages(std::size_t size) noexcept;
void veld_give_pages(void* base, std::size_t size) noexcept;

inline constexpr std::size_t veld_huge_page = std::size_t{2} << 20;
constexpr std::size_t veld_in_huge_pages(std::size_t size) {
    return (size + veld_huge_page - 1) & ~(veld_huge_page - 1);
}

// Whether huge pages taken at once can be given back one by one.
#if defined(_WIN32)
inline constexpr bool veld_pages_part = false;
#else
inline constexpr bool veld_pages_part = true;
#endif

// From the heap what is little: most of its huge pages would be cleared for nothing.
constexpr bool veld_is_much(std::size_t size) { return size >= std::size_t{1} << 20; }
void* veld_take(std::size_t size) noexcept;
void veld_give(void* place, std::size_t size) noexcept;

// For vectors that are large and short-lived.
template <class T> struct VeldPages {
    using value_type = T;

    VeldPages() = default;
    template <class U> VeldPages(const VeldPages<U>&) noexcept {}

    T* allocate(std::size_t count) {
        void* place = veld_take(count * sizeof(T));
        if (!place) throw std::bad_alloc();
        return static_cast<T*>(place);
    }
    void deallocate(T* place, std::size_t count) noexcept { veld_give(place, count * sizeof(T)); }
};
template <class T, class U> bool operator==(const VeldPages<T>&, const VeldPages<U>&) { return true; }
template <class T, class U> bool operator!=(const VeldPages<T>&, const VeldPages<U>&) { return false; }
