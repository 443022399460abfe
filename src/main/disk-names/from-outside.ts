import { extname } from 'node:path';

export const NOT_IN_NAMES = /[\\/:*?"<>|\u0000-\u001f]+/g;

/** Its first characters, without the dots and blanks at the end that Windows would drop. */
export const startOf = (text: string, length: number) =>
  [...text]
    .slice(0, length)
    .join('')
    .replace(/[.\s]+$/, '');

/** Splits a name from outside into parts that, joined, name one file in one folder. */
export function uploadName(name: string): { base: string; ext: string } {
  const clean = name.replace(NOT_IN_NAMES, '').trim();
  const ext = /^\.[^.\s]{1,12}$/.test(extname(clean)) ? extname(clean) : '';
  return { base: startOf(clean.slice(0, clean.length - ext.length), 60) || 'file', ext };
}
