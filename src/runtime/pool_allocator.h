// An allocator for small objects that are created very often.
#pragma once

#include <cstddef>
#include <memory>
#include <memory_resource>
#include <utility>

namespace runtime {

// Keeps the memory of destroyed objects for new ones. Not for several threads.
using MemoryPool = std::pmr::unsynchronized_pool_resource;

// For `std::allocate_shared`. Each object has a copy, so the pool isn't destroyed before the last object.
template <class T>
class PoolAllocator {
 public:
  using value_type = T;

  explicit PoolAllocator(std::shared_ptr<MemoryPool> pool) : pool_(std::move(pool)) {}
  template <class Other>
  PoolAllocator(const PoolAllocator<Other>& other) : pool_(other.pool()) {}

  T* allocate(std::size_t count) { return static_cast<T*>(pool_->allocate(count * sizeof(T), alignof(T))); }
  void deallocate(T* place, std::size_t count) { pool_->deallocate(place, count * sizeof(T), alignof(T)); }

  bool operator==(const PoolAllocator&) const = default;
  const std::shared_ptr<MemoryPool>& pool() const { return pool_; }

 private:
  std::shared_ptr<MemoryPool> pool_;
};

}  // namespace runtime
