/** Words that mean nothing but themselves, and look the same in HTML, also with the end of a sentence among them. */
const plainWords = /^(?:[\p{L}\p{N} ,、。，；：！？“”‘’（）…—]|[.!?;] )+$/u;
const plainEnd = /[\p{L}\p{N},、。，；：！？“”‘’（）…—]+$/u;
/** What may become an address, a file's name or a reference with the letters that follow. */
const mayGrow = /[:/.@&\\<>[\]|$#`]/;
/** With these the parser reads marks by other rules. */
const beyondWestern = /[^\0-\u2000]/;

/** The length of HTML without the tags that close it. */
function contentEnd(html: string): number {
  let end = html.trimEnd().length;
  while (html[end - 1] === '>') {
    const tag = html.lastIndexOf('<', end - 1);
    if (html[tag + 1] !== '/') break;
    end = html.slice(0, tag).trimEnd().length;
  }
  return end;
}

/**
 * Finds the place in the HTML of an unfinished text where its last word stands. The result gives the HTML with plain words
 * added there, as often as it is called; nothing for other texts. `closed` is the text from which the HTML was made.
 */
export function caretIn(
  html: string,
  text: string,
  closed: string,
): ((added: string) => string | undefined) | undefined {
  const blank = text.endsWith(' ') ? ' ' : '';
  const shown = text.slice(0, text.length - blank.length);
  const lastWord = shown.slice(Math.max(shown.lastIndexOf(' '), shown.lastIndexOf('\n')) + 1);
  if (!lastWord || mayGrow.test(lastWord) || !closed.startsWith(shown)) return undefined;
  const word = plainEnd.exec(lastWord.slice(-100))?.[0];
  if (!word) return undefined;
  const end = contentEnd(html);
  const before = html.slice(0, end);
  const after = html.slice(html.startsWith(blank, end) ? end + blank.length : end);
  if (!before.endsWith(word) || /^\s*<\/code/.test(after)) return undefined;
  let written = blank;
  return (added) => {
    if (!plainWords.test(added) || (beyondWestern.test(added) && !beyondWestern.test(text))) return undefined;
    written += added;
    return before + written.trimEnd() + after;
  };
}
