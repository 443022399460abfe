export const SCROLLBACK = 5000;
/** The scroll-back and the tallest screen. */
const LINES_KEPT = SCROLLBACK + 500;
/** The emulator refuses all output once it is too far behind. */
const MAX_BACKLOG = 4_000_000;

/** The part of a batch that a page has not seen, when it knows the first `known` characters of the output. */
export const unseen = (data: string, end: number, known: number): string =>
  end > known ? data.slice(known - end) : '';

/** Leaves out plain lines that would only scroll through and be forgotten. */
export function withoutScrolledOut(text: string): string {
  let cut = text.length;
  for (let lines = 0; lines < LINES_KEPT && cut > 0; lines++) cut = text.lastIndexOf('\r\n', cut - 1);
  // The first line may finish a control sequence.
  const first = text.indexOf('\r\n');
  return cut <= first || text.slice(first, cut).includes('\x1b') ? text : text.slice(0, first) + text.slice(cut);
}

/** Gathers what arrives while the emulator is busy, so that a flood of output never leaves it far behind. */
export function createWriter(write: (text: string, done: () => void) => void): (text: string) => void {
  let backlog = '';
  let busy = false;
  const next = () => {
    const text = backlog;
    backlog = '';
    busy = text !== '';
    if (busy) write(withoutScrolledOut(text), next);
  };
  return (text) => {
    backlog += text;
    if (backlog.length > MAX_BACKLOG) backlog = backlog.slice(-MAX_BACKLOG / 2);
    if (!busy) next();
  };
}
