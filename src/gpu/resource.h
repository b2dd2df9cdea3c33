// Objects in the device's memory, which are restored if the device is lost.
#pragma once

namespace gpu {

class ManagedContext3D;

class Resource {
 public:
  Resource(const Resource&) = delete;

 protected:
  explicit Resource(ManagedContext3D& context);
  virtual ~Resource();
  bool makeCurrent() const;  // returns false if there is no device

  ManagedContext3D& context_;

 private:
  friend class ManagedContext3D;
  virtual void recover() = 0;  // called after the device was lost and replaced
};

}  // namespace gpu
