/**
 * Turns a shell word as typed into the value that a program gets. unquoteWord goes from left to
 * right, adding what each quoted or bare stretch stands for; closingQuote finds a stretch's end
 * where backslashes count. A quote that is never closed runs to the end of the word.
 */
const ANSI_ESCAPE = /\\(?:x([0-9a-fA-F]{1,2})|([0-7]{1,3})|([\s\S]))/g;
const CONTROLS: Record<string, string> = { n: '\n', t: '\t', r: '\r' };

const decodeAnsi = (body: string) =>
  body.replace(ANSI_ESCAPE, (_, hex?: string, octal?: string, other = '') => {
    if (hex) return String.fromCharCode(Number.parseInt(hex, 16));
    if (octal) return String.fromCharCode(Number.parseInt(octal, 8));
    return CONTROLS[other] ?? other;
  });

/** Index of the first `quote` from `from` on that no backslash escapes; the text's length without one. */
export function closingQuote(text: string, from: number, quote: string): number {
  let at = from;
  while (at < text.length && text[at] !== quote) at += text[at] === '\\' ? 2 : 1;
  // A lone backslash at the end overshoots: in `a\` the index goes from 1 to 3, and this brings it
  // back to 2.
  return Math.min(at, text.length);
}

/** The shell's quote removal. Nothing is expanded. */
export function unquoteWord(word: string): string {
  if (!/['"\\]/.test(word)) return word;
  let value = '';
  for (let at = 0; at < word.length; ) {
    const char = word.charAt(at);
    if (char === "'") {
      const found = word.indexOf("'", at + 1);
      const end = found < 0 ? word.length : found;
      value += word.slice(at + 1, end);
      at = end + 1;
    } else if (char === '$' && word[at + 1] === "'") {
      const end = closingQuote(word, at + 2, "'");
      value += decodeAnsi(word.slice(at + 2, end));
      at = end + 1;
    } else if (char === '"') {
      const end = closingQuote(word, at + 1, '"');
      // An escaped newline vanishes, as `$1` is then empty; `\d` keeps its backslash.
      value += word.slice(at + 1, end).replace(/\\(?:\n|(["\\$`]))/g, '$1');
      at = end + 1;
    } else if (char === '\\') {
      if (word[at + 1] !== '\n') value += word.charAt(at + 1);
      at += 2;
    } else {
      value += char;
      at += 1;
    }
  }
  return value;
}
