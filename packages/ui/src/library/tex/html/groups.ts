/** What stands between two delimiters, and where the text goes on. */
export interface Group {
  text: string;
  end: number;
}

const LONGEST_OPTION = 1000;

/** The braces that the last failed search left open, so that a text full of them is not searched again for each. */
let unclosed = { text: '', braces: new Set<number>() };

/** Past blanks and one line end; a blank line ends a paragraph, and with it the search for an argument. */
export function skipBlanks(text: string, at: number): number {
  const blanks = /[ \t]*\n?[ \t]*/y;
  blanks.lastIndex = at;
  return blanks.test(text) ? blanks.lastIndex : at;
}

/** The balanced brace group at a place, after blanks. */
export function readGroup(text: string, at: number): Group | null {
  const start = skipBlanks(text, at);
  if (text[start] !== '{' || (unclosed.braces.has(start) && unclosed.text === text)) return null;
  const open: number[] = [];
  for (let index = start; index < text.length; index++) {
    const sign = text[index];
    if (sign === '\\') index++;
    else if (sign === '{') open.push(index);
    else if (sign === '}' && open.pop() === start) return { text: text.slice(start + 1, index), end: index + 1 };
  }
  unclosed = { text, braces: new Set(open) };
  return null;
}

/** The bracket group at a place, after blanks. */
export function readOption(text: string, at: number): Group | null {
  const start = skipBlanks(text, at);
  if (text[start] !== '[') return null;
  let depth = 0;
  for (let index = start; index < Math.min(text.length, start + LONGEST_OPTION); index++) {
    const sign = text[index];
    if (sign === '\\') index++;
    else if (sign === '{') depth++;
    else if (sign === '}') depth--;
    else if (sign === ']' && depth === 0) return { text: text.slice(start + 1, index), end: index + 1 };
  }
  return null;
}

/** An argument: a group, or else one control sequence or character. */
export function readArgument(text: string, at: number): Group | null {
  const token = /\\(?:[a-zA-Z@]+|.)|[^{}\s\p{Cc}]/uy;
  token.lastIndex = skipBlanks(text, at);
  const found = token.exec(text);
  return found ? { text: found[0], end: token.lastIndex } : readGroup(text, at);
}

/**
 * Arguments by a signature with a letter for each: `o` for an optional one, `m` for a mandatory one. What is missing is
 * undefined.
 */
export function readArguments(
  text: string,
  at: number,
  signature: string,
): { args: (string | undefined)[]; end: number } {
  let end = at;
  const args = [...signature].map((kind) => {
    const group = kind === 'o' ? readOption(text, end) : readArgument(text, end);
    end = group?.end ?? end;
    return group?.text;
  });
  return { args, end };
}

/** Where each environment ends, by the place of its `\begin`: `from` is the start of its `\end`, `to` the end of that. */
export function pairEnvironments(text: string): Map<number, { from: number; to: number }> {
  const pairs = new Map<number, { from: number; to: number }>();
  const open = new Map<string, number[]>();
  for (const { 0: whole, 1: side, 2: name = '', index } of text.matchAll(/\\(begin|end)\s*\{([^{}]*)\}|\\./g)) {
    const starts = open.get(name) ?? [];
    open.set(name, starts);
    if (side === 'begin') starts.push(index);
    else if (side && starts.length > 0) pairs.set(starts.pop()!, { from: index, to: index + whole.length });
  }
  return pairs;
}

/** Splits at a separator where it stands in no group and no inner environment. */
export function splitOutside(text: string, separator: RegExp): string[] {
  const tokens = new RegExp(`(${separator.source})|\\\\(?:begin|end)\\b|\\\\.|[{}]`, 'g');
  const pieces: string[] = [];
  let [depth, start] = [0, 0];
  for (const { 0: token, 1: separates, index } of text.matchAll(tokens)) {
    if (token === '{' || token === '\\begin') depth++;
    else if (token === '}' || token === '\\end') depth = Math.max(0, depth - 1);
    else if (separates && depth === 0) {
      pieces.push(text.slice(start, index));
      start = index + token.length;
    }
  }
  return [...pieces, text.slice(start)];
}

/** Replaces each use of a command, with its arguments, by what `write` makes of them. */
export function replaceCommand(
  text: string,
  command: RegExp,
  signature: string,
  write: (...args: (string | undefined)[]) => string,
): string {
  let [result, at] = ['', 0];
  for (const { 0: name, index } of text.matchAll(new RegExp(`\\\\(?:${command.source})(?![a-zA-Z])\\*?`, 'g'))) {
    if (index < at) continue;
    const { args, end } = readArguments(text, index + name.length, signature);
    result += text.slice(at, index) + write(...args);
    at = end;
  }
  return result + text.slice(at);
}
