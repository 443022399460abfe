// Pages may write a word so that people read it and lists don't.
import { normLabel } from './words.ts';

/** Each followed by the Latin letter that it looks like. */
const PAIRS =
  'аaАAВBсcСCеeЕEНHіiІIјjЈJкkКKмmМMоoОOрpРPѕsЅSтtТTуyУYхxХXԁdһhԛqԝw' +
  'αaΑAΒBεeΕEΖZΗHιiΙIκkΚKΜMΝNνvοoΟOρpΡPτtΤTυuΥYχxΧXıiɑaɡg' +
  'ᴀaʙbᴄcᴅdᴇeꜰfɢgʜhɪiᴊjᴋkʟlᴍmɴnᴏoᴘpʀrꜱsᴛtᴜuᴠvᴡwʏyᴢz';
const LATIN = new Map(Array.from({ length: PAIRS.length / 2 }, (_, at) => [PAIRS[2 * at]!, PAIRS[2 * at + 1]!]));

const CJK = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}]';
const SPACED_CJK = new RegExp(`(?<=${CJK})\\s+(?=${CJK})`, 'gu');
/** "P a y", "P.a.y" */
const SPREAD = /^\p{L}(?:[\s._*·•|-]+\p{L}){2,}[!.…]*$/u;

/** Without accents. The words of the lists are written so, too. */
export const plain = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC');

/** As the patterns of the lists expect it. */
export const folded = (text: string): string => plain(text).toLowerCase();

/** "De1ete" and "DeIete" */
const withLetters = (word: string) =>
  word.replace(/(?<=\p{L})0|0(?=\p{L}{2})/gu, 'o').replace(/(?<=\p{Ll})[1I|](?=\p{Ll})/gu, 'l');

const inLatin = (text: string) =>
  text.replace(/\p{L}+/gu, (word) => {
    const latin = Array.from(word, (letter) => LATIN.get(letter) ?? letter).join('');
    return /^\p{Script=Latin}+$/u.test(latin) ? latin : word;
  });

/** All ways in which people may read a label, in lower case. `spread`: as one word that may hold several. */
export function readingsOf(label: string): { texts: string[]; spread?: string } {
  const text = plain(normLabel(label)).replace(SPACED_CJK, '');
  const latin = withLetters(inLatin(text));
  const spread = SPREAD.test(latin) && !/\p{Script=Hangul}/u.test(latin) ? latin.replace(/[^\p{L}]/gu, '') : undefined;
  const texts = [text, latin, ...(spread ? [spread] : [])].map((reading) => reading.toLowerCase());
  return { texts: [...new Set(texts)], ...(spread && { spread: spread.toLowerCase() }) };
}
