import { type Material, storeSound } from '../material/index.ts';
import { serveJobs } from '../threads/index.ts';
import type { SungPhrase } from './phrase.ts';
import { singPhrase } from './sing.ts';

export interface Singing {
  phrase: SungPhrase;
  sampleRate: number;
  /** Where its sound goes. */
  stem: string;
}

serveJobs<Singing, Material>(async ({ phrase, sampleRate, stem }) =>
  storeSound(stem, await singPhrase(phrase, sampleRate), sampleRate),
);
