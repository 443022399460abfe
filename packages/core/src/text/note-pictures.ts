import { decodeAddress } from './decode-address.ts';

const PICTURE = /\.(?:png|jpe?g|gif|webp|avif|bmp|svg|ico)$/i;

/** Whether `![[name]]` shows a picture; of anything else it is a link. */
export const isPictureName = (name: string): boolean => PICTURE.test(name);

/** An image's address as a path from the note's folder, which may lead out of it; null for anything else. */
export function picturePath(address: string): string | null {
  const plain = address.trim().replace(/^</, '').replace(/>$/, '');
  if (plain === '' || /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(plain)) return null;
  const path = decodeAddress(plain.replace(/[?#].*$/s, '')).replaceAll('\\', '/');
  const parts = path.split('/').filter((part) => part !== '' && part !== '.');
  return !path.startsWith('/') && isPictureName(parts.at(-1) ?? '') ? parts.join('/') : null;
}

/** The same, but only below the note's folder. */
export function normalizeRel(address: string): string | null {
  const path = picturePath(address);
  return path?.split('/').includes('..') ? null : path;
}

const forms = [
  /!\[(?:[^\][]|\[[^\][]*\])*\]\(\s*(<[^<>\n]*>|[^\s)]+)/dg,
  /^ {0,3}\[[^\]\n]+\]:[ \t]*(<[^<>\n]*>|\S+)/dgm,
  /!\[\[([^[\]|\n]+)(?:\|[^[\]|\n]+)?\]\]/dg,
  /<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>"']+))/dgi,
];

/** Where the addresses of a text's images begin and end. */
const addressesIn = (text: string): [from: number, to: number][] =>
  forms.flatMap((form) => Array.from(text.matchAll(form), ({ indices }) => indices!.slice(1).find(Boolean)!));

/** The images that a markdown text shows: those in its own folder, or all to which `pathOf` gives a path. */
export function mdImageRefs(text: string, pathOf = normalizeRel): Set<string> {
  const paths = addressesIn(text).map((place) => pathOf(text.slice(...place)));
  return new Set(paths.filter((path) => path !== null));
}

/** The text with what `rename` gives in place of each image's address. */
export function renameImages(text: string, rename: (address: string) => string): string {
  let renamed = text;
  for (const [from, to] of addressesIn(text).sort(([one], [other]) => other - one)) {
    const address = text.slice(from, to);
    const other = rename(address);
    if (other !== address) renamed = renamed.slice(0, from) + other + renamed.slice(to);
  }
  return renamed;
}
