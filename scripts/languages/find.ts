import type { Texts } from './packs.ts';

/** Words as somebody types them who reads them off the screen. */
const plain = (text: string): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[’‘]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/[.。…]?\s*$/, '')
    .trim();

const literal = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** What a text with placeholders may look like on the screen. */
function shownAs(text: string): RegExp | undefined {
  const pieces = plain(text).split(/(\{[^{}]+\})/);
  const fixed = pieces.filter((piece) => !piece.startsWith('{')).join('');
  if (pieces.length < 2 || !/\p{L}.*\p{L}/u.test(fixed)) return;
  const patterns = pieces.map((piece) => {
    if (!piece.startsWith('{')) return literal(piece);
    const [, ...forms] = piece.slice(1, -1).split('|');
    return forms.length > 0 ? `(?:${forms.map(literal).join('|')})` : '.+';
  });
  return new RegExp(`^${patterns.join('')}$`, 'u');
}

/** The source texts that may be what somebody sees on the screen, in any language: the closest first. */
export function textsLike(words: string, languages: Iterable<Texts>): string[] {
  const wanted = plain(words);
  const found = new Map<string, number>();
  const look = (key: string, text: string) => {
    const isLike = plain(text).includes(wanted) || shownAs(text)?.test(wanted);
    if (isLike) found.set(key, Math.min(found.get(key) ?? Infinity, Math.abs(text.length - words.length)));
  };
  for (const texts of languages)
    for (const [key, text] of Object.entries(texts)) for (const shown of [key, text]) look(key, shown);
  return [...found].sort(([, one], [, other]) => one - other).map(([key]) => key);
}

/** Where files have a source text, as `file:line`. */
export function linesWith(key: string, files: Iterable<[name: string, content: string]>): string[] {
  const escaped = key.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');
  const quoted = [`'${escaped.replaceAll("'", "\\'")}'`, `"${escaped.replaceAll('"', '\\"')}"`, `\`${escaped}\``];
  const hasIt = (text: string) => quoted.some((one) => text.includes(one));
  return [...files].flatMap(([name, content]) =>
    hasIt(content) ? content.split('\n').flatMap((line, index) => (hasIt(line) ? `${name}:${index + 1}` : [])) : [],
  );
}
