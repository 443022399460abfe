/*
 * Compares how the notes of a phrase are read with what its bank can sing, and lists by note index
 * where the two part. Readings and bank are loaded side by side. Without a bank, or with one that
 * can't be read, the readings alone decide.
 */
import { openVoicebank, type Voicebank } from './bank/index.ts';
import { dictionaryOf, isNetworkBank } from './networks/index.ts';
import type { SungPhrase } from './phrase.ts';
import { readPhrase } from './readings.ts';
import type { SingingIssue } from './voice.ts';

/** What a singer makes of syllables. Undefined for one that can't be read. */
async function ears(bank: string): Promise<Pick<Voicebank, 'knows' | 'soundsLike' | 'hasSound'> | undefined> {
  if (!isNetworkBank(bank)) return openVoicebank(bank);
  // A dictionary that fails to load counts as no bank, so the check still ends with a result.
  const dictionary = await dictionaryOf(bank).catch(() => undefined);
  return (
    dictionary && {
      knows: (syllable) => dictionary.knows(syllable),
      soundsLike: (syllable) => dictionary.soundsLike(syllable),
      hasSound: async () => true,
    }
  );
}

/** Which words of a phrase are sung otherwise than they are written. */
export async function checkPhrase({ notes, language, bank }: SungPhrase): Promise<SingingIssue[]> {
  const [readings, voicebank] = await Promise.all([readPhrase(notes, language), bank ? ears(bank) : undefined]);
  const issues: SingingIssue[] = [];
  for (const [note, reading] of readings.entries()) {
    if (reading.kind !== 'sung') continue;
    // The bank may know a syllable that the reading left open. If not, this is the note's one
    // issue, as the other checks need a usable syllable.
    if (reading.unread && !voicebank?.knows(reading.syllable)) {
      issues.push({ note, kind: 'unread' });
      continue;
    }
    const syllables = [reading.syllable, ...(reading.more ?? [])];
    const as = syllables.flatMap((syllable) => voicebank?.soundsLike(syllable) ?? []).join(' ');
    if (as) issues.push({ note, kind: 'near', as });
    const sounds = await Promise.all(syllables.map((syllable) => voicebank?.hasSound(syllable, notes[note].pitch)));
    // Without a bank the entries are undefined, not false, so nothing is called silent.
    if (sounds.includes(false)) issues.push({ note, kind: 'silent' });
    if (reading.stressed !== undefined) issues.push({ note, kind: 'unstressed', stressed: reading.stressed });
  }
  return issues;
}
