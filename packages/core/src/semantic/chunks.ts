/** A trimmed piece of a text, with the offsets of the stretch that it came from. */
export interface Chunk {
  text: string;
  start: number;
  end: number;
}

/** In estimated tokens: what a chunk should hold, and a third of what is small enough to take in its successor. */
const TARGET = 400;
const SMALL = 40;
/** A text of up to so many tokens is not cut. */
export const LONGEST_CHUNK = 1.3 * TARGET;

/** About what a model makes of it: one for each East Asian character, and one for four others. */
export function estimateTokens(text: string): number {
  let wide = 0;
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) >= 0x2e80) wide++;
  return wide + Math.ceil((text.length - wide) / 4);
}

/** Each line with its offset. */
export function* linesOf(text: string): Generator<[line: string, at: number]> {
  for (let at = 0; at <= text.length; ) {
    const found = text.indexOf('\n', at);
    const end = found === -1 ? text.length : found;
    yield [text.slice(at, end), at];
    at = end + 1;
  }
}

export const isFence = (line: string): boolean => /^\s*(?:```|~~~)/.test(line);

function* paragraphsOf(text: string): Generator<Chunk> {
  let [inCode, inMath] = [false, false];
  let start: number | undefined;
  for (const [line, at] of linesOf(text)) {
    const trimmed = line.trim();
    if (isFence(trimmed)) inCode = !inCode;
    else if (trimmed === '$$' && !inCode) inMath = !inMath;
    if (trimmed) start ??= at;
    else if (start !== undefined && !inCode && !inMath) {
      yield { text: text.slice(start, at).trim(), start, end: at + line.length };
      start = undefined;
    }
  }
  if (start !== undefined) yield { text: text.slice(start).trim(), start, end: text.length + 1 };
}

/** Where a piece may end so that no word, pair of Chinese characters or surrogate pair is torn, if that is near. */
function wordEnd(slice: string): number {
  const tail = slice.slice(-30);
  const gap = tail.search(/[\s，。；、][^\s，。；、]*$/);
  if (gap !== -1) return slice.length - tail.length + gap + 1;
  return /[\ud800-\udbff]$/.test(tail) ? slice.length - 1 : slice.length;
}

function* split(chunk: Chunk, tokens: number): Generator<Chunk> {
  if (tokens <= LONGEST_CHUNK) return yield chunk;
  const { text, start } = chunk;
  const step = Math.floor((text.length * TARGET) / tokens);
  for (let from = 0; from < text.length; ) {
    let to = Math.min(text.length, from + step);
    if (to < text.length) {
      const slice = text.slice(from, to);
      const mark = slice.search(/[。．.!?！？]\s[^.]*$/);
      to = from + (mark > step / 2 ? mark + 1 : wordEnd(slice));
    }
    yield { text: text.slice(from, to).trim(), start: start + from, end: start + to };
    from = to;
  }
}

/** Cuts a text at its paragraphs, joining the short ones and splitting the long ones. */
export function* chunksOf(text: string): Generator<Chunk> {
  let open: Chunk | undefined;
  let tokens = 0;
  for (const paragraph of paragraphsOf(text)) {
    const size = estimateTokens(paragraph.text);
    if (open && tokens < 3 * SMALL && tokens + size <= TARGET) {
      open = { text: `${open.text}\n\n${paragraph.text}`, start: open.start, end: paragraph.end };
      tokens += size;
    } else {
      if (open) yield* split(open, tokens);
      [open, tokens] = [paragraph, size];
    }
  }
  if (open) yield* split(open, tokens);
}
