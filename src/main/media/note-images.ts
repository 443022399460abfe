import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { extOf } from '@lumivane/core/library';

export const imageTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
};

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** An image's address as a path below the note's folder; null for anything else. */
export function normalizeRel(address: string): string | null {
  const plain = address.trim().replace(/^</, '').replace(/>$/, '');
  if (plain === '' || /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(plain)) return null;
  const path = decoded(plain.replace(/[?#].*$/s, '')).replaceAll('\\', '/');
  const parts = path.split('/').filter((part) => part !== '' && part !== '.');
  if (path.startsWith('/') || parts.includes('..')) return null;
  return Object.hasOwn(imageTypes, extOf(`/x${parts.at(-1) ?? ''}`)) ? parts.join('/') : null;
}

const forms = [
  /!\[(?:[^\][]|\[[^\][]*\])*\]\(\s*(<[^<>\n]*>|[^\s)]+)/g,
  /^ {0,3}\[[^\]\n]+\]:[ \t]*(<[^<>\n]*>|\S+)/gm,
  /<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>"']+))/gi,
];

/** The images in its own folder that a markdown text shows. */
export function mdImageRefs(text: string): Set<string> {
  const addresses = forms.flatMap((form) =>
    [...text.matchAll(form)].map((found) => found.slice(1).find(Boolean) ?? ''),
  );
  return new Set(addresses.map(normalizeRel).filter((path) => path !== null));
}

/** Where an asked-for image lies; null unless the note refers to it and it is in the note's folder or below. */
export function allowedAsset(note: string, asked: string, refs: ReadonlySet<string>): string | null {
  const path = normalizeRel(asked);
  if (path === null || !refs.has(path)) return null;
  const folder = dirname(note);
  const place = resolve(folder, path);
  const below = relative(folder, place);
  return below === '' || isAbsolute(below) || below.split(sep).includes('..') ? null : place;
}
