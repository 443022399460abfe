/*
 * Checks how a singer's dictionary spells words, from the text of notes through readPhrase to the
 * sounds before and from the beat. Two small dictionaries stand for a singer of several languages
 * and one that names no language.
 */
import { expect, test } from 'vitest';
import { readPhrase } from '../readings.ts';
import { Dictionary } from './dictionary.ts';

const entriesOf = (text: string) =>
  text.split(', ').map((entry) => {
    // The first word is the name, the rest its sounds: la l a.
    const [grapheme, ...phonemes] = entry.split(' ');
    return { grapheme, phonemes };
  });
const vowels = (text: string) => text.split(' ').map((symbol) => ({ symbol, type: 'vowel' }));

/** Sounds of several languages, each with its dictionary. */
const many = new Dictionary('SP AP zh/l zh/v zh/a en/hh en/ah en/l en/ow en/z ja/k ja/a ja/N'.split(' '), [
  { language: 'zh', settings: { symbols: vowels('zh/a zh/v'), entries: entriesOf('la zh/l zh/a, lv zh/l zh/v') } },
  { language: 'ja', settings: { symbols: vowels('a N'), entries: entriesOf('ka k a, か k a, ん N') } },
  // As large as those of English are, it isn't read.
  { language: 'en' },
]);
/**
 * With no language given, the names decide: romaji has only sha and shi of these four, pinyin has
 * all, so it counts as Chinese.
 */
const chinese = new Dictionary('SP AP zh a i l sh ir'.split(' '), [
  { language: '', settings: { symbols: vowels('a i ir'), entries: entriesOf('la l a, li l i, sha sh a, shi sh ir') } },
]);

// Both ら and see take the nearest entry, but la is close enough to go untold, while shi is not.
// Typed phonemes come before the entry for 是.
test.each([
  { singer: many, text: '绿 啦', lang: 'zh', sounds: 'zh/l | zh/v, zh/l | zh/a' },
  { singer: many, text: 'か ん', lang: 'ja', sounds: 'ja/k | ja/a, | ja/N' },
  { singer: many, text: 'hel- lo', lang: 'en', sounds: 'en/hh | en/ah, en/l | en/ow' },
  { singer: chinese, text: '是 lì', lang: 'zh', sounds: 'sh | ir, l | i' },
  { singer: chinese, text: 'ら see', lang: 'ja', sounds: 'l | a, sh | ir', near: 'shi' },
  { singer: chinese, text: '是 是', lang: 'zh', phonemes: ['sh', 'a'], sounds: 'sh | a, sh | a' },
])('spells $text with $sounds', async ({ singer, text, lang, sounds, near, phonemes }) => {
  const notes = text.split(' ').map((word, on) => {
    return { on, off: on + 1, text: word, lang, velocity: 96, mode: 'normal' as const, ...(phonemes && { phonemes }) };
  });
  const sung = (await readPhrase(notes)).flatMap((reading) => (reading.kind === 'sung' ? reading.syllable : []));
  const spelled = sung.map((syllable) => {
    // An empty before leaves the bar in front, as for ん, whose N counts as a vowel.
    const { before, from } = singer.spell(syllable);
    return [...before, '|', ...from].join(' ');
  });
  expect(spelled.join(', ')).toBe(sounds);
  expect(sung.flatMap((syllable) => singer.soundsLike(syllable) ?? [])).toEqual(near ? [near] : []);
});
