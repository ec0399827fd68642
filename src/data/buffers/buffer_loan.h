// For those who read a buffer's bytes where they lie, long after the call that named them. While a loan lasts
// the buffer counts as in use; if it is resized or freed all the same, the bytes of the loan stay.
#pragma once

#include <memory>

class IBuffer;

class BufferLoan {
  public:
    explicit BufferLoan(IBuffer& buffer);
    ~BufferLoan();
    BufferLoan(const BufferLoan&) = delete;
    BufferLoan& operator=(const BufferLoan&) = delete;

  private:
    std::shared_ptr<void> block;
    std::weak_ptr<IBuffer> lender;
};
