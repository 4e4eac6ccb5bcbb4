/*
 * Takes and gives back memory in one of two ways, chosen by size alone: from 1 MiB on it is mapped
 * from the system in multiples of 2 MiB, below that it comes from malloc. Nothing records the
 * choice, so a block has to be given back with the size it was taken with.
 */
#include <veld/pages.h>
#include <veld/store.h>

#include <cstdlib>

#if !defined(_WIN32)
#include <sys/mman.h>
#endif

void* veld_take_pages(std::size_t size) noexcept {
#if defined(_WIN32)
    return _aligned_malloc(size, VeldChunk::size);
#else
    std::size_t alignment = size > VeldChunk::size ? veld_huge_page : VeldChunk::size;
    // One alignment more than asked for, so that an aligned run of the full size fits wherever the
    // mapping begins. What sticks out at either end is unmapped below.
    std::size_t whole = size + alignment;
    void* mapped = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    char* begin = static_cast<char*>(mapped);
    char* aligned =
        reinterpret_cast<char*>((reinterpret_cast<std::uintptr_t>(begin) + alignment - 1) & ~(alignment - 1));
    if (aligned != begin) munmap(begin, static_cast<std::size_t>(aligned - begin));
    char* end = begin + whole;
    if (aligned + size != end) munmap(aligned + size, static_cast<std::size_t>(end - aligned) - size);
#if defined(MADV_HUGEPAGE)
    if (size > VeldChunk::size) madvise(aligned, size, MADV_HUGEPAGE);
#endif
    return aligned;
#endif
}

void veld_give_pages(void* base, [[maybe_unused]] std::size_t size) noexcept {
#if defined(_WIN32)
    _aligned_free(base);
#else
    munmap(base, size);
#endif
}

void* veld_take(std::size_t size) noexcept {
    return veld_is_much(size) ? veld_take_pages(veld_in_huge_pages(size)) : std::malloc(size);
}

void veld_give(void* place, std::size_t size) noexcept {
    veld_is_much(size) ? veld_give_pages(place, veld_in_huge_pages(size)) : std::free(place);
}
