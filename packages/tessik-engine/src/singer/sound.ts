import { createHash } from 'node:crypto';
import type { MadeSound, Material } from '../material/index.ts';
import { JobThread } from '../threads/index.ts';
import { versionOfVoice } from './bank/index.ts';
import type { SungPhrase } from './phrase.ts';
import type { Singing } from './worker.ts';

/** Grows with each change of how anything sounds: phrases in the cache are then sung anew. */
const VERSION = 3;

const thread = new JobThread<Singing, Material>(new URL('./worker.ts', import.meta.url));

/** A phrase as sound of the cache. `place` names where it is sung. */
export function soundOfPhrase(phrase: SungPhrase, place: string, sampleRate: number): MadeSound {
  const bankVersion = phrase.bank && versionOfVoice(phrase.bank);
  const key = createHash('sha256')
    .update(JSON.stringify([VERSION, sampleRate, phrase, bankVersion]))
    .digest('hex')
    .slice(0, 32);
  return { key, place, make: (stem) => thread.ask({ phrase, sampleRate, stem }) };
}
