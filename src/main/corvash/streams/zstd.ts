/*
 * Decompresses zstd data whose frames lie back to back, with one Node decompressor for each frame.
 * A chunk is written, its output is drained, and what the finished frame did not consume goes to a
 * fresh decompressor.
 */
import { createZstdDecompress, type ZstdOptions } from 'node:zlib';

/** Unpacks all frames of a file. Node's own stream ends with the first, and says nothing of the others. */
export async function* unpackZstd(packed: AsyncIterable<Buffer>, options?: ZstdOptions): AsyncGenerator<Buffer> {
  let wake = () => {};
  const open = () => {
    const stream = createZstdDecompress(options);
    for (const event of ['readable', 'end', 'error']) stream.on(event, () => wake());
    return stream;
  };
  let frame = open();

  async function* outputUntil(isDone: () => boolean): AsyncGenerator<Buffer> {
    for (;;) {
      const piece = frame.read();
      if (piece) yield piece;
      else if (frame.errored) throw frame.errored;
      else if (isDone()) return;
      else
        await new Promise<void>((resolve) => {
          // The checks above and this assignment run without a pause between them, so no event can
          // be missed.
          wake = resolve;
        });
    }
  }

  try {
    for await (let rest of packed) {
      while (rest.length > 0) {
        const before = frame.bytesWritten;
        let isTaken = false;
        frame.write(rest, () => {
          isTaken = true;
          wake();
        });
        yield* outputUntil(() => isTaken);
        // When a frame ends at byte 60 of a 100-byte chunk, the count has grown by 60 and the last
        // 40 bytes begin the next frame.
        rest = rest.subarray(frame.bytesWritten - before);
        if (rest.length > 0) {
          frame.destroy();
          frame = open();
        }
      }
    }
    frame.end();
    yield* outputUntil(() => frame.readableEnded);
  } finally {
    frame.destroy();
  }
}
