/** Both bars belong to it. */
export interface BarRange {
  startBar: number;
  endBar: number;
}

export const overlaps = (a: BarRange, b: BarRange): boolean => a.startBar <= b.endBar && b.startBar <= a.endBar;

/** The bars from a press to the pointer, when a new clip can lie there. One that is drawn past the song's end stops there. */
export function drawnRange(taken: readonly BarRange[], totalBars: number, from: number, to: number): BarRange | null {
  const last = Math.min(to, totalBars);
  const range = { startBar: Math.min(from, last), endBar: Math.max(from, last) };
  const free = range.startBar >= 1 && range.endBar <= totalBars && !taken.some((other) => overlaps(other, range));
  return free ? range : null;
}

/** Up to `length` free bars from a bar on; fewer where something follows, and none where the bar is taken. */
export function freeRange(taken: readonly BarRange[], totalBars: number, bar: number, length = 4): BarRange | null {
  if (bar < 1 || bar > totalBars || taken.some((other) => other.startBar <= bar && bar <= other.endBar)) return null;
  const next = Math.min(totalBars + 1, ...taken.map(({ startBar }) => startBar).filter((start) => start > bar));
  return { startBar: bar, endBar: Math.min(bar + length, next) - 1 };
}
