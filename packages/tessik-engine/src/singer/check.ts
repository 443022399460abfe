import { openVoicebank } from './bank/index.ts';
import type { SungPhrase } from './phrase.ts';
import { readPhrase } from './readings.ts';
import type { SingingIssue } from './voice.ts';

/** Which words of a phrase are sung otherwise than they are written. */
export async function checkPhrase({ notes, language, bank }: SungPhrase): Promise<SingingIssue[]> {
  const [readings, voicebank] = await Promise.all([
    readPhrase(notes, language),
    bank ? openVoicebank(bank) : undefined,
  ]);
  const issues: SingingIssue[] = [];
  for (const [note, reading] of readings.entries()) {
    if (reading.kind !== 'sung') continue;
    if (reading.unread && !voicebank?.knows(reading.syllable)) {
      issues.push({ note, kind: 'unread' });
      continue;
    }
    const syllables = [reading.syllable, ...(reading.more ?? [])];
    const as = syllables.flatMap((syllable) => voicebank?.soundsLike(syllable) ?? []).join(' ');
    if (as) issues.push({ note, kind: 'near', as });
    const sounds = await Promise.all(syllables.map((syllable) => voicebank?.hasSound(syllable, notes[note].pitch)));
    if (sounds.includes(false)) issues.push({ note, kind: 'silent' });
  }
  return issues;
}
