#include "data/buffers/buffer_loan.h"

#include "data/buffers/byte_buffer.h"

BufferLoan::BufferLoan(IBuffer& buffer) {
    if (!buffer.ownsMemory && !buffer.lentBlock) buffer.Resize(buffer.size); // its owner knows of no loan
    if (buffer.ownsMemory) buffer.lentBlock.reset(buffer.rawBlock, BlockDeleter());
    buffer.ownsMemory = false;
    if (!buffer.asLender) buffer.asLender.reset(&buffer, [](IBuffer*) {});
    block = buffer.lentBlock;
    lender = buffer.asLender;
    ++buffer.inUseCount;
}

BufferLoan::~BufferLoan() {
    if (const std::shared_ptr<IBuffer> buffer = lender.lock()) --buffer->inUseCount;
}
