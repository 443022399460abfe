import { existsSync } from 'node:fs';
import { type Material, storeSound } from '../material/index.ts';
import { serveJobs } from '../threads/index.ts';
import { closeVoicebank, openVoicebank } from './bank/index.ts';
import { checkPhrase } from './check.ts';
import { centsOf } from './curves.ts';
import type { SungPhrase } from './phrase.ts';
import { singPhrase, voiceOf } from './sing.ts';
import { type SpelledNote, spellNote } from './spelling.ts';
import type { SingingIssue } from './voice.ts';

export interface Singing {
  phrase: SungPhrase;
  sampleRate: number;
  /** Where its sound goes. */
  stem: string;
}

/** Asks for the semitones at which a voice was recorded. */
export interface Measuring {
  bank: string;
}

/** Undefined for a voice that can't be read. */
export type Measured = { centre: number; lowest: number; highest: number } | undefined;

/** Asks how the words of some phrases are sung. */
export interface Checking {
  phrases: SungPhrase[];
}

/** Asks which sounds one note of a phrase is sung with, and when. */
export interface Spelling {
  spelled: SungPhrase;
  note: number;
}

type Job = Singing | Measuring | Checking | Spelling;

/** Nothing is sung when the recorded voice went away meanwhile: half of its syllables would be silent. */
export type Made<Asked> = Asked extends Singing
  ? Material | undefined
  : Asked extends Measuring
    ? Measured
    : Asked extends Spelling
      ? SpelledNote
      : SingingIssue[][];

async function measure({ bank }: Measuring): Promise<Measured> {
  const voicebank = await openVoicebank(bank);
  if (!voicebank) return undefined;
  const { centre, lowest, highest } = voicebank;
  return { centre, lowest, highest };
}

async function sing({ phrase, sampleRate, stem }: Singing): Promise<Material | undefined> {
  const sound = await singPhrase(phrase, sampleRate);
  if (phrase.bank && !existsSync(phrase.bank)) {
    closeVoicebank(phrase.bank);
    return undefined;
  }
  return storeSound(stem, sound, sampleRate, {
    cents: centsOf(phrase, (await voiceOf(phrase)).centre),
  });
}

serveJobs<Job, Made<Job>>(async (job) => {
  if ('spelled' in job) return spellNote(job.spelled, job.note);
  if ('phrases' in job) return Promise.all(job.phrases.map(checkPhrase));
  if ('bank' in job) return measure(job);
  return sing(job);
});
