import type { Texts } from '@lumivane/core/music';
import { type Material, readAll, readDescription, storeSound } from '../../material/index.ts';
import { centsOf } from '../curves.ts';
import { HOP, MIDDLE, type SungPhrase } from '../phrase.ts';
import { BankFault } from './fault.ts';
import { type Prepared, predictPitch, prepare, singPrepared } from './sing.ts';

/** Asks for a phrase's pitch, which is kept: the networks would find another one each time. */
export interface Pitching {
  phrase: SungPhrase;
  pitchStem: string;
}

/** Asks for a phrase. */
export interface Singing extends Pitching {
  sampleRate: number;
  stem: string;
}

/** What came of it, or why the singer can't. */
export type Answer<Made> = { made: Made } | { fault: Texts };

async function told<Made>(work: () => Promise<Made>): Promise<Answer<Made>> {
  try {
    return { made: await work() };
  } catch (error) {
    if (error instanceof BankFault) return { fault: error.texts };
    throw error;
  }
}

async function keptPitch(prepared: Prepared, stem: string): Promise<Float32Array | undefined> {
  const kept = await readDescription(stem);
  if (kept) return readAll(kept)[0];
  const pitch = await predictPitch(prepared);
  if (pitch) await storeSound(stem, pitch, 1 / HOP);
  return pitch;
}

/** What the engine leaves to the process that sings. */
export const tasks = {
  pitch: ({ phrase, pitchStem }: Pitching): Promise<Answer<boolean>> =>
    told(async () => (await keptPitch(await prepare(phrase), pitchStem)) !== undefined),
  sing: ({ phrase, pitchStem, sampleRate, stem }: Singing): Promise<Answer<Material>> =>
    told(async () => {
      const prepared = await prepare(phrase);
      const pitch = await keptPitch(prepared, pitchStem);
      const sound = await singPrepared(prepared, pitch, sampleRate);
      return storeSound(stem, sound, sampleRate, { cents: centsOf(phrase, MIDDLE, pitch) });
    }),
};
export type Tasks = typeof tasks;
