/**
 * Puts things that have an order on a line: as close as possible to where each wants its middle, without overlap.
 * `extent` is a thing's length along the line.
 */
export function isotonicSpacing(
  keys: readonly string[],
  wanted: ReadonlyMap<string, number>,
  extent: (key: string) => number,
  gap: number,
): Map<string, number> {
  const offsets: number[] = [];
  const blocks: { sum: number; count: number }[] = [];
  const mean = ({ sum, count }: { sum: number; count: number }) => sum / count;
  keys.forEach((key, index) => {
    const before = keys[index - 1];
    const offset = before === undefined ? 0 : offsets[index - 1]! + (extent(before) + extent(key)) / 2 + gap;
    offsets.push(offset);
    let block = { sum: (wanted.get(key) ?? 0) - offset, count: 1 };
    for (let last = blocks.at(-1); last && mean(last) > mean(block); last = blocks.at(-1)) {
      blocks.pop();
      block = { sum: last.sum + block.sum, count: last.count + block.count };
    }
    blocks.push(block);
  });
  const places = blocks.flatMap((block) => new Array<number>(block.count).fill(mean(block)));
  return new Map(keys.map((key, index) => [key, places[index]! + offsets[index]!]));
}
