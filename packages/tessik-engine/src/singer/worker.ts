import { type Material, storeSound } from '../material/index.ts';
import { serveJobs } from '../threads/index.ts';
import { openVoicebank } from './bank/index.ts';
import { checkPhrase } from './check.ts';
import type { SungPhrase } from './phrase.ts';
import { singPhrase } from './sing.ts';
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

export type Made<Asked> = Asked extends Singing
  ? Material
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

serveJobs<Job, Made<Job>>(async (job) => {
  if ('spelled' in job) return spellNote(job.spelled, job.note);
  if ('phrases' in job) return Promise.all(job.phrases.map(checkPhrase));
  if ('bank' in job) return measure(job);
  return storeSound(job.stem, await singPhrase(job.phrase, job.sampleRate), job.sampleRate);
});
