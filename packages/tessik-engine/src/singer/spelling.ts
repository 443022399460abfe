import { layOut } from './own/index.ts';
import type { SungPhrase } from './phrase.ts';
import { readPhrase } from './readings.ts';

/** The sounds of one note, in seconds from its start; consonants before the vowel begin before it. */
export interface SpelledNote {
  sounds: { symbol: string; start: number; end: number }[];
  /** Several syllables share the note, so that it has no sounds of its own to set. */
  isShared: boolean;
}

export async function spellNote(phrase: SungPhrase, note: number): Promise<SpelledNote> {
  const readings = await readPhrase(phrase.notes, phrase.language);
  const reading = readings[note];
  const { on, phonemes = [] } = phrase.notes[note];
  const own = layOut(phrase, readings).flatMap(({ sounds }) => sounds.filter((sound) => sound.note === note));
  return {
    isShared: reading?.kind === 'sung' && reading.more !== undefined,
    sounds: own.map(({ sound, start, end }, index) => ({
      symbol: phonemes.length === own.length ? phonemes[index] : sound,
      start: start - on,
      end: end - on,
    })),
  };
}
