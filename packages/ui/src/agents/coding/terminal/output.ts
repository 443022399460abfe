export const SCROLLBACK = 5000;
/** The scroll-back and the tallest screen. */
const LINES_KEPT = SCROLLBACK + 500;
/** The emulator refuses all output once it is too far behind. */
const MAX_BACKLOG = 4_000_000;
/** The window waits while the emulator reads one piece. */
const PIECE = 16_384;
/** Milliseconds. Of a flood that outruns the emulator it gets a piece now and then, and the rest once that pauses. */
const FLOOD = { pieceEvery: 120, pause: 16 };

/** The part of a batch that a page has not seen, when it knows the first `known` characters of the output. */
export const unseen = (data: string, end: number, known: number): string =>
  end > known ? data.slice(known - end) : '';

/** Leaves out plain lines that would only scroll through and be forgotten. */
export function withoutScrolledOut(text: string): string {
  let cut = text.length;
  for (let lines = 0; lines < LINES_KEPT && cut > 0; lines++) cut = text.lastIndexOf('\r\n', cut - 1);
  if (cut <= 0) return text;
  // The first line stays too: it may finish a control sequence.
  const plainFrom = text.indexOf('\r\n', text.lastIndexOf('\x1b', cut));
  return text.slice(0, plainFrom) + text.slice(cut);
}

/** Gathers what arrives while the emulator is busy, so that a flood of output never leaves it far behind. */
export function createWriter(write: (text: string, done: () => void) => void): (text: string) => void {
  let backlog = '';
  let busy = false;
  let arrivedAt = 0;
  let restsUntil = 0;
  const next = (): void => {
    const now = performance.now();
    const rest = Math.min(restsUntil, arrivedAt + FLOOD.pause) - now;
    if (rest > 0) return void setTimeout(next, rest);
    const text = withoutScrolledOut(backlog);
    restsUntil = text.length < backlog.length ? now + FLOOD.pieceEvery : 0;
    backlog = text.slice(PIECE);
    busy = text !== '';
    if (busy) write(text.slice(0, PIECE), next);
  };
  return (text) => {
    backlog += text;
    arrivedAt = performance.now();
    if (backlog.length > MAX_BACKLOG) backlog = backlog.slice(-MAX_BACKLOG / 2);
    if (!busy) next();
  };
}
