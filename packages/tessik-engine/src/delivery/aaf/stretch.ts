import { open } from 'node:fs/promises';

/** Below this nothing is left that 24 bits would show. */
const SILENCE = 1e-7;
const READ_BYTES = 2 ** 20;

/** From the first to the last sound of interleaved stereo floats; undefined when there is none. */
export async function soundingIn(
  path: string,
  signal: AbortSignal,
): Promise<{ from: number; length: number; isMono: boolean } | undefined> {
  await using file = await open(path);
  const piece = Buffer.alloc(READ_BYTES);
  let first = -1;
  let last = -1;
  let isMono = true;
  for (let frame = 0; ; ) {
    signal.throwIfAborted();
    const { bytesRead } = await file.read(piece, 0, piece.length, frame * 8);
    const samples = new Float32Array(piece.buffer, piece.byteOffset, Math.floor(bytesRead / 8) * 2);
    if (samples.length === 0) break;
    for (let i = 0; i < samples.length; i += 2) {
      if (Math.abs(samples[i]) <= SILENCE && Math.abs(samples[i + 1]) <= SILENCE) continue;
      last = frame + i / 2;
      if (first < 0) first = last;
      isMono &&= samples[i] === samples[i + 1];
    }
    frame += samples.length / 2;
  }
  return first < 0 ? undefined : { from: first, length: last - first + 1, isMono };
}
