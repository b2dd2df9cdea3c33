// What lies in the device's memory and is made again when the device is lost.
#pragma once

namespace gpu {

class ManagedContext3D;

class Resource {
 public:
  Resource(const Resource&) = delete;

 protected:
  explicit Resource(ManagedContext3D& context);
  virtual ~Resource();
  bool makeCurrent() const;  // false: there is no device to talk to

  ManagedContext3D& context_;

 private:
  friend class ManagedContext3D;
  virtual void recover() = 0;  // a new device knows nothing of it
};

}  // namespace gpu
