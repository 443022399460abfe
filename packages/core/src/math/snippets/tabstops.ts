/**
 * Splits a replacement into the text to insert and the places to fill, which are offsets into that
 * text and not into the replacement. One pass copies plain characters and passes each place to a
 * local helper, which notes the range before it appends the default, so later offsets already
 * count it.
 */
export interface TextRange {
  from: number;
  to: number;
}

export interface Expansion {
  text: string;
  /** The places to fill, in order; the ranges of one group are filled together. */
  stops: TextRange[][];
}

/** Takes the places (`$1`, `${1:default}`) out of a replacement. */
export function parseTabstops(replacement: string): Expansion {
  const groups = new Map<number, TextRange[]>();
  let text = '';
  let at = 0;
  const stop = (number: string, content: string) => {
    const ranges = groups.get(Number(number)) ?? [];
    ranges.push({ from: text.length, to: text.length + content.length });
    groups.set(Number(number), ranges);
    text += content;
  };
  while (at < replacement.length) {
    const rest = replacement.slice(at, at + 24);
    const plain = /^\$(\d+)/.exec(rest);
    const withDefault = /^\$\{(\d+):/.exec(rest);
    const end = withDefault ? closingBrace(replacement, at + withDefault[0].length) : -1;
    if (plain) {
      stop(plain[1]!, '');
      at += plain[0].length;
    } else if (withDefault && end >= 0) {
      // The default is copied as it is, so a place nested in it stays literal text.
      stop(withDefault[1]!, replacement.slice(at + withDefault[0].length, end));
      at = end + 1;
    } else {
      text += replacement[at++];
    }
  }
  // Groups sort by number, not by appearance: `\frac{${1:x}}{$2}` gives `\frac{x}{}` with the
  // stops 6–7 and 9–9.
  return { text, stops: [...groups].sort(([a], [b]) => a - b).map(([, ranges]) => ranges) };
}

function closingBrace(text: string, from: number): number {
  let depth = 1;
  for (let at = from; at < text.length; at++) {
    // An escaped brace neither opens nor closes a level.
    if (text[at] === '\\') at++;
    else if (text[at] === '{') depth++;
    else if (text[at] === '}' && --depth === 0) return at;
  }
  return -1;
}
