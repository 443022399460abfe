/** The last of so many numbers that passes a test which only the first ones pass; -1 for none. */
export function lastWhere(count: number, passes: (index: number) => boolean): number {
  let [low, high] = [-1, count - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (passes(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}
