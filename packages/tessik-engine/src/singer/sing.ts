import { openVoicebank } from './bank/index.ts';
import { curvesOf } from './curves.ts';
import { OWN_VOICE } from './own/index.ts';
import type { SungPhrase } from './phrase.ts';
import { readPhrase, separateSyllables } from './readings.ts';
import type { Voice } from './voice.ts';

/** Who sings a phrase: the engine's own voice also for one that can't be read. */
export async function voiceOf({ bank }: Pick<SungPhrase, 'bank'>): Promise<Voice> {
  return (bank && (await openVoicebank(bank))) || OWN_VOICE;
}

/** A phrase as mono sound that begins `LEAD` before its first note. */
export async function singPhrase(phrase: SungPhrase, sampleRate: number): Promise<Float32Array> {
  const [voice, readings] = await Promise.all([voiceOf(phrase), readPhrase(phrase.notes, phrase.language)]);
  const parts = separateSyllables(phrase, readings);
  return voice.sing(parts.phrase, parts.readings, curvesOf(phrase, voice.centre), sampleRate);
}
