/*
 * Reads one Japanese syllable, written in kana or in Latin letters, into its onset, vowel and
 * coda. Both readers lean on one table: readKana looks up the romaji of a kana, readRomaji goes
 * back from romaji to the usual kana, and syllableOf splits the romaji into sounds. Text that the
 * table doesn't know gives undefined.
 */
import { soundTable } from './sounds.ts';
import type { Consonant, Syllable, Vowel } from './syllable.ts';

/**
 * Order counts: of kana that share a romaji the first is what KANA gives back, so wo is を and not
 * うぉ. Apart from n, each romaji ends in its one vowel letter, and what precedes it has to be in
 * ONSETS, or the syllable loses its onset.
 */
const ROMAJI =
  soundTable<string>(`あ a; い i; う u; え e; お o; か ka; き ki; く ku; け ke; こ ko; が ga; ぎ gi; ぐ gu; げ ge; ご go; さ sa; し shi; す su; せ se
  そ so; ざ za; じ ji; ず zu; ぜ ze; ぞ zo; た ta; ち chi; つ tsu; て te; と to; だ da; ぢ ji; づ zu; で de; ど do; な na; に ni
  ぬ nu; ね ne; の no; は ha; ひ hi; ふ fu; へ he; ほ ho; ば ba; び bi; ぶ bu; べ be; ぼ bo; ぱ pa; ぴ pi; ぷ pu; ぺ pe; ぽ po; ま ma
  み mi; む mu; め me; も mo; や ya; ゆ yu; よ yo; ら ra; り ri; る ru; れ re; ろ ro; わ wa; ゐ wi; ゑ we; を wo; ん n; ゔ vu
  きゃ kya; きゅ kyu; きょ kyo; きぇ kye; ぎゃ gya; ぎゅ gyu; ぎょ gyo; ぎぇ gye; しゃ sha; しゅ shu; しょ sho; しぇ she; じゃ ja; じゅ ju
  じょ jo; じぇ je; ちゃ cha; ちゅ chu; ちょ cho; ちぇ che; にゃ nya; にゅ nyu; にょ nyo; にぇ nye; ひゃ hya; ひゅ hyu; ひょ hyo; ひぇ hye
  びゃ bya; びゅ byu; びょ byo; びぇ bye; ぴゃ pya; ぴゅ pyu; ぴょ pyo; ぴぇ pye; みゃ mya; みゅ myu; みょ myo; みぇ mye; りゃ rya; りゅ ryu
  りょ ryo; りぇ rye; ふぁ fa; ふぃ fi; ふぇ fe; ふぉ fo; ゔぁ va; ゔぃ vi; ゔぇ ve; ゔぉ vo; つぁ tsa; つぃ tsi; つぇ tse; つぉ tso; くぁ kwa
  くぃ kwi; くぇ kwe; くぉ kwo; ぐぁ gwa; ぐぃ gwi; ぐぇ gwe; ぐぉ gwo; いぇ ye; うぃ wi; うぇ we; うぉ wo; ふゅ fyu; ゔゅ vyu; てぃ thi
  てゅ thu; でぃ dhi; でゅ dhu; とぅ twu; どぅ dwu; すぃ swi; ずぃ zwi`);

const ONSETS = soundTable<Consonant>(`k k; ky k y; kw k w; g g; gy g y; gw g w; s s; sh x; sw s; z z; zw z; j j
  t t; th t; tw t; ch q; ts ts; d d; dh d; dw d; n n; ny n y; h h; hy h y; f f; fy f y; b b; by b y; p p; py p y
  m m; my m y; y y; r ɾ; ry ɾ y; w w; v v; vy v y`);

/** Of kana with one sound the usual one: じ, not ぢ. */
const KANA = new Map([...ROMAJI].reverse().map(([kana, [romaji]]) => [romaji, kana]));

/** Other ways to write the same syllables. */
const SPELLINGS: [RegExp, string][] = [
  [/^(?:sy|s(?=i$))/, 'sh'],
  [/^(?:ty|cy|t(?=i$))/, 'ch'],
  [/^(?:zy|jy|z(?=i$))/, 'j'],
  [/^t(?=u$)/, 'ts'],
  [/^h(?=u$)/, 'f'],
  [/^n[n']$/, 'n'],
];

export function toHiragana(text: string): string {
  // NFC first joins a kana with a separate voicing mark; then カ (U+30AB) less 0x60 is か (U+304B).
  return text.normalize('NFC').replace(/[ァ-ヴ]/g, (kana) => String.fromCharCode(kana.charCodeAt(0) - 0x60));
}

function syllableOf(kana: string, romaji: string): Syllable {
  // Has to come first: the split below would take n for a vowel.
  if (romaji === 'n') return { onset: [], vowels: [], main: 0, coda: ['n'], kana, romaji };
  // Written wo, but sung o.
  const onset = kana === 'を' ? [] : (ONSETS.get(romaji.slice(0, -1)) ?? []);
  return { onset, vowels: [romaji.slice(-1) as Vowel], main: 0, coda: [], kana, romaji };
}

/** One kana, with the small one that belongs to it. */
export function readKana(text: string): Syllable | undefined {
  const written = toHiragana(text);
  // A small kana on its own is read as the big one, which is the next code point: ぁ to あ.
  const big = written.replace(/^[ぁぃぅぇぉゃゅょゎ]$/, (kana) => String.fromCharCode(kana.charCodeAt(0) + 1));
  // A small vowel only draws the sound out where the two make none together: かぁ.
  const kana = ROMAJI.has(big) ? big : big.slice(0, 1);
  const romaji = ROMAJI.get(kana)?.[0];
  return romaji ? syllableOf(kana, romaji) : undefined;
}

/** One Japanese syllable in Latin letters. */
export function readRomaji(text: string): Syllable | undefined {
  // Sya becomes sha and tu becomes tsu; the syllable keeps this usual spelling, not the typed one.
  const romaji = SPELLINGS.reduce((name, [other, usual]) => name.replace(other, usual), text.toLowerCase());
  const kana = KANA.get(romaji);
  return kana ? syllableOf(kana, romaji) : undefined;
}
