export class TooLarge extends Error {}

/** The whole body of an answer. Whoever sends more than `most` bytes must not fill the memory. */
export async function readUpTo(most: number, { body }: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body ?? []) {
    bytes += chunk.length;
    if (bytes > most) throw new TooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
