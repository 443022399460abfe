const cjk = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303f\\uff00-\\uffef';
/** Quotation marks, dashes and dots that Chinese shares with other scripts. */
const shared = '\\u2010-\\u203b';
const LINES_OF_CJK = new RegExp(`(?<=[${cjk}])\\s+(?=[${cjk}${shared}])|(?<=[${shared}])\\s+(?=[${cjk}])`, 'gu');

/** The text of lines as one running text: hyphenated words and Chinese sentences are whole again. */
export const cleanSelectedText = (text: string): string =>
  text
    .replace(/[\u0000-\u0008\u000e-\u001f\u00ad\ufffe\uffff]/g, '')
    .replace(/(?<=\p{Ll})[-\u2010]\s*\n\s*(?=\p{Ll})/gu, '')
    .replace(LINES_OF_CJK, '')
    .replace(/\s+/g, ' ')
    .trim();
