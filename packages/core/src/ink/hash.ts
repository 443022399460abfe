import { isRecord } from '../formats/index.ts';

const isNumbers = (list: unknown[]): boolean => list.every((value) => typeof value === 'number');
const isIdList = (list: unknown[]): boolean => list.every((value) => isRecord(value) && typeof value.id === 'string');

/**
 * The JSON text of a value in a form that does not depend on the order of keys
 * nor, with `sortLists`, on that of elements that carry an id. Only the pages of a notebook keep their order.
 */
export function canonicalText(value: unknown, sortLists = true): string {
  if (Array.isArray(value)) {
    if (isNumbers(value)) return JSON.stringify(value);
    const texts = value.map((item) => canonicalText(item, sortLists));
    if (sortLists && isIdList(value)) texts.sort();
    return `[${texts.join(',')}]`;
  }
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const member = (key: string): string => {
    const item = value[key];
    return key === 'pages' && Array.isArray(item)
      ? `[${item.map((page) => canonicalText(page, sortLists)).join(',')}]`
      : canonicalText(item, sortLists);
  };
  const keys = Object.keys(value).filter((key) => value[key] !== undefined);
  return `{${keys
    .sort()
    .map((key) => `${JSON.stringify(key)}:${member(key)}`)
    .join(',')}}`;
}

/** cyrb53 with seed 0. */
export function hashText(text: string): number {
  let h1 = 3735928559;
  let h2 = 1103547991;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    h1 = Math.imul(h1 ^ unit, 2654435761);
    h2 = Math.imul(h2 ^ unit, 1597334677);
  }
  h1 = Math.imul(h1 ^ (h1 >>> 16), 2246822507) ^ Math.imul(h2 ^ (h2 >>> 13), 3266489909);
  h2 = Math.imul(h2 ^ (h2 >>> 16), 2246822507) ^ Math.imul(h1 ^ (h1 >>> 13), 3266489909);
  return 4294967296 * (2097151 & h2) + (h1 >>> 0);
}

export const fingerprint = (text: string): string => `${hashText(text).toString(36)}:${text.length.toString(36)}`;

/** The fingerprint by which devices tell whether they hold the same handwriting. */
export const inkHash = (document: unknown): string => fingerprint(canonicalText(document));
