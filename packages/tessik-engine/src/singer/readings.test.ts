/*
 * Runs lyrics through `readPhrase` and compares a compact spelling of what each note is sung as. A
 * text is cut at its spaces, one piece to a note, so that the cases also cover words that reach
 * over several notes. The last test hands the readings on to `separateSyllables`, which has to
 * divide a note among the syllables on it.
 */
import { expect, test } from 'vitest';
import type { SungNote } from './phrase.ts';
import { readPhrase, separateSyllables } from './readings.ts';
import type { Reading } from './syllable.ts';

const notesOf = (texts: string[], lang?: string): SungNote[] =>
  texts.map((text, index) => ({ on: index, off: index + 1, pitch: 60, text, lang, velocity: 96, mode: 'normal' }));

/**
 * Spaces part sounds and ` / ` the syllables of one note; a `?` marks a note that fell back to la.
 */
function soundsOf(reading: Reading): string {
  if (reading.kind !== 'sung') return reading.kind;
  const syllables = [reading.syllable, ...(reading.more ?? [])];
  const names = syllables.map(({ onset, vowels, coda }) => [...onset, ...vowels, ...coda].join(' '));
  return `${names.join(' / ')}${reading.unread ? '?' : ''}`;
}

// In `ca- fé 7` the hyphen joins two notes to one word, while the digit becomes "seven", whose two
// syllables share the third note.
test.each([
  { lang: 'zh', text: '银 行 行 长', sounds: 'i n|h a ng|h a ng|zh a ng' },
  { lang: 'zh', text: '我 长 大 - 了 AP 绿 色', sounds: 'w ɔ|zh a ng|d a|hold|l ə|breath|l ü|s ə' },
  { lang: 'zh', text: '觉 得 快乐，', sounds: 'j ü E|d ə|k u a i / l ə' },
  { lang: 'zh', text: 'ni hao shi nǐ lǜ I', sounds: 'n i|h a o|sh ɨ|n i|l ü|a ɪ' },
  { lang: 'zh', text: '520 年 — mp3', sounds: 'u / er / l i ng|n i E n|hold|l a?' },
  { lang: 'ja', text: 'きゃ ッ ト ー ん R', sounds: 'k y a|rest|t o|hold|n|rest' },
  { lang: 'ja', text: 'さくら sakura kon- nichi 桜', sounds: 's a / k u / ɾ a|s a / k u / ɾ a|k o / n|n i / q i|l a?' },
  { lang: 'ja', text: '2 ｶﾞ Ｌｏｖｅ', sounds: 'n i|g a|l ʌ v' },
  { lang: 'en', text: 'ca- fé 7', sounds: 'k ʌ|f E ɪ|s E / v ʌ n' },
  { lang: 'en', text: 'hap- py birth- - day', sounds: 'h æ|p i|b er θ|hold|d E ɪ' },
  { lang: 'en', text: 'twinkle lit- tle + don’t', sounds: 't w ɪ ng / k ʌ l|l ɪ|t ʌ l|hold|d o ʊ n t' },
  { lang: 'en', text: 'every ev- e- ry mm singin’ qxz 노', sounds: 'E / v er / i|E|v er|i|m|s ɪ ng / ɪ n|l a?|l a?' },
  {
    lang: 'es',
    text: 'Llue- ve quién cie- lo co- ra- zón ni- ña ahora guitarra e- stás',
    sounds: 'y w e|b e|k y e n|s y e|l o|k o|ɾ a|s o n|n i|n y a|a / o / ɾ a|g i / t a / ɾ a|e|s t a s',
  },
  {
    lang: 'es',
    text: 'y transporte María agua hoy 2',
    sounds: 'i|t ɾ a n s / p o ɾ / t e|m a / ɾ i / a|a / g w a|o i|d o s',
  },
  { lang: 'en', text: 'Llueve quién', sounds: 'y w e / b e|k y e n' },
])('reads $text', async ({ lang, text, sounds }) => {
  const readings = await readPhrase(notesOf(text.split(' '), lang));
  expect(readings.map(soundsOf).join('|')).toBe(sounds);
});

test('gives each syllable of a word a note of its own', async () => {
  // Without a language the script decides: Latin letters are read as a word, 好 as a Chinese
  // character.
  const notes = notesOf(['happy', '好']);
  const readings = await readPhrase(notes);
  const parts = separateSyllables({ notes, lanes: {}, room: 0 }, readings);
  // "happy" has two syllables on the note from 0 to 1, so each gets 0.5; 好 keeps its whole note.
  expect(parts.phrase.notes.map(({ on, off }) => [on, off])).toEqual([
    [0, 0.5],
    [0.5, 1],
    [1, 2],
  ]);
  expect(parts.readings.map(soundsOf)).toEqual(['h æ', 'p i', 'h a o']);
});
