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
  return readings.flatMap((reading, note): SingingIssue[] => {
    if (reading.kind !== 'sung') return [];
    if (reading.unread && !voicebank?.knows(reading.syllable)) return [{ note, kind: 'unread' }];
    const heard = [reading.syllable, ...(reading.more ?? [])].map((syllable) => voicebank?.soundsLike(syllable));
    const as = heard.filter((one) => one !== undefined).join(' ');
    return as ? [{ note, kind: 'near', as }] : [];
  });
}
