import { decodeAddress } from './decode-address.ts';

const PICTURE = /\.(?:png|jpe?g|gif|webp|avif|bmp|svg|ico)$/i;

/** Whether `![[name]]` shows a picture; of anything else it is a link. */
export const isPictureName = (name: string): boolean => PICTURE.test(name);

/** An image's address as a path below the note's folder; null for anything else. */
export function normalizeRel(address: string): string | null {
  const plain = address.trim().replace(/^</, '').replace(/>$/, '');
  if (plain === '' || /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(plain)) return null;
  const path = decodeAddress(plain.replace(/[?#].*$/s, '')).replaceAll('\\', '/');
  const parts = path.split('/').filter((part) => part !== '' && part !== '.');
  if (path.startsWith('/') || parts.includes('..')) return null;
  return isPictureName(parts.at(-1) ?? '') ? parts.join('/') : null;
}

const forms = [
  /!\[(?:[^\][]|\[[^\][]*\])*\]\(\s*(<[^<>\n]*>|[^\s)]+)/g,
  /^ {0,3}\[[^\]\n]+\]:[ \t]*(<[^<>\n]*>|\S+)/gm,
  /!\[\[([^[\]|\n]+)(?:\|[^[\]|\n]+)?\]\]/g,
  /<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>"']+))/gi,
];

/** The images in its own folder that a markdown text shows. */
export function mdImageRefs(text: string): Set<string> {
  const addresses = forms.flatMap((form) =>
    [...text.matchAll(form)].map((found) => found.slice(1).find(Boolean) ?? ''),
  );
  return new Set(addresses.map(normalizeRel).filter((path) => path !== null));
}
