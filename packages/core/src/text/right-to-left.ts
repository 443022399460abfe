/** Finds a letter of Hebrew, Arabic or their neighbours, also in the forms in which fonts keep them. */
export const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc](?<=\p{L})/u;

/** A name as a part of a line: one that is read from the right would change places with the numbers beside it. */
export const isolated = (name: string): string => (RIGHT_TO_LEFT.test(name) ? `\u2068${name}\u2069` : name);

/** Hebrew and Arabic letters, and the points and vowel signs on them, which most texts and queries do without. */
const POINTED = /[\u05d0-\u05ea\u0620-\u064a\u0671-\u06d3]/;
const POINTS = '[\\u0591-\\u05bd\\u05bf-\\u05c7\\u0610-\\u061a\\u064b-\\u065f\\u0670]*';

/** Letters that many people type for others of their kind, and those that Arabic and Persian keyboards have for one. */
const TYPED_FOR: Record<string, string> = {
  '\u0627': '\u0627\u0622\u0623\u0625\u0671',
  '\u0648': '\u0648\u0624',
  '\u0647': '\u0647\u0629\u06c0',
  '\u0643': '\u0643\u06a9',
  '\u06a9': '\u0643\u06a9',
  '\u064a': '\u064a\u0649\u06cc\u0626',
  '\u0649': '\u064a\u0649\u06cc',
  '\u06cc': '\u064a\u0649\u06cc\u0626',
};

/** Finds a Hebrew or Arabic letter however it is pointed, and what people type for it; undefined for any other sign. */
export const pointedLetter = (sign: string): string | undefined =>
  POINTED.test(sign) ? `[${TYPED_FOR[sign] ?? sign}]${POINTS}` : undefined;
