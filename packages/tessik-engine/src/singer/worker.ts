import { type Material, storeSound } from '../material/index.ts';
import { serveJobs } from '../threads/index.ts';
import { openVoicebank } from './bank/index.ts';
import type { SungPhrase } from './phrase.ts';
import { singPhrase } from './sing.ts';

export interface Singing {
  phrase: SungPhrase;
  sampleRate: number;
  /** Where its sound goes. */
  stem: string;
}

/** Asks for the semitone at which a voice was recorded. */
export interface Measuring {
  bank: string;
}

export interface Measured {
  centre?: number;
}

async function measure({ bank }: Measuring): Promise<Measured> {
  const voicebank = await openVoicebank(bank);
  return voicebank ? { centre: voicebank.centre } : {};
}

serveJobs<Singing | Measuring, Material | Measured>(async (job) =>
  'bank' in job ? measure(job) : storeSound(job.stem, await singPhrase(job.phrase, job.sampleRate), job.sampleRate),
);
