/*
 * Checks how lines of lyrics in many scripts are split into tokens for notes, and which language
 * each token gets, by comparing one joined string per line.
 */
import { expect, test } from 'vitest';
import { splitLyrics } from './lyrics.ts';

/**
 * Text, expected tokens as `text/lang`, and the song's language if one is set. Digits take the
 * language of the next token that is no digit: in `520，我爱你 2 hearts` the first three are zh, the 2
 * is en.
 */
const cases: [string, string, string?][] = [
  ['月亮代表我的心。', '月/zh 亮/zh 代/zh 表/zh 我/zh 的/zh 心/zh'],
  ['さっきょー きゃく', 'さ/ja っ/ja きょー/ja きゃ/ja く/ja'],
  ['사랑해', '사/ko 랑/ko 해/ko'],
  ['Tomorrow, little winter children', 'To-/en mor-/en row/en lit-/en tle/en win-/en ter/en chil-/en dren/en'],
  ['I loved beautiful queens beyond love', 'I/en loved/en beau-/en ti-/en ful/en queens/en be-/en yond/en love/en'],
  ["don't hel-lo sing-", "don't/en hel-/en lo/en sing-/en"],
  ['la _ ~', 'la/en _/zh ~/zh'],
  ['520，我爱你 2 hearts', '5/zh 2/zh 0/zh 我/zh 爱/zh 你/zh 2/en hearts/en'],
  ['きょうは晴れ 我', 'きょ/ja う/ja は/ja 晴/ja れ/ja 我/zh', 'zh'],
  ['ﾊﾟﾝ', 'パ/ja ン/ja'],
  ['молоко', 'мо-/ru ло-/ru ко/ru'],
  [
    'Llueve, quién guarda paraguas; estás María playa guitarra y hoy',
    'Llue- ve quién guar- da pa- ra- guas es- tás Ma- rí- a pla- ya gui- ta- rra y hoy'.replace(/(\S+)/g, '$1/es'),
    'es',
  ],
  ['Schönheit 東京', 'Schön-/de heit/de 東/zh 京/zh', 'de'],
];

test.each(cases)('%s', (text, tokens, lang) => {
  const split = splitLyrics(text, lang).map((token) => `${token.text}/${token.lang}`);
  expect(split.join(' ')).toBe(tokens);
});
