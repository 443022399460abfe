import { recordOf } from '@lumivane/core/formats';
import type { TrackRow } from '@lumivane/core/music';
import type { VoiceNumbers } from './chain.ts';

/** What a track keeps of the voice that it is given. */
export interface Conversion {
  /** As it was asked for. */
  model: string;
  /** The digest of the voice's file. */
  modelHash: string;
  numbers: Omit<VoiceNumbers, 'speakerId'> & { speakerId: number | null };
  bypass: boolean;
  /** What the user has agreed to for this song. */
  consent?: { statement: string; modelHash: string };
}

const held = (value: unknown, least: number, most: number, usual: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(most, Math.max(least, value)) : usual;

/** Whether a track is to sound with another voice. */
export const isConverted = (track: Pick<TrackRow, 'voiceConversion'>): boolean => {
  const conversion = conversionOf(track);
  return conversion?.consent !== undefined && !conversion.bypass;
};

/** Reads what may come from a damaged song. */
export function conversionOf({ voiceConversion }: Pick<TrackRow, 'voiceConversion'>): Conversion | undefined {
  const { model, modelHash, bypass, consent, speakerId, ...numbers } = recordOf(voiceConversion);
  if (typeof model !== 'string' || typeof modelHash !== 'string') return undefined;
  const agreed = recordOf(consent);
  return {
    model,
    modelHash,
    numbers: {
      transpose: Math.round(held(numbers.transpose, -24, 24, 0)),
      indexRate: held(numbers.indexRate, 0, 1, 0.75),
      protect: held(numbers.protect, 0, 0.5, 0.33),
      rmsMix: held(numbers.rmsMix, 0, 1, 0.25),
      seed: Math.round(held(numbers.seed, 0, 2 ** 32 - 1, 0)),
      speakerId: typeof speakerId === 'number' ? Math.round(held(speakerId, 0, 1e6, 0)) : null,
    },
    bypass: bypass === true,
    ...(agreed.modelHash === modelHash && {
      consent: { statement: typeof agreed.statement === 'string' ? agreed.statement : '', modelHash },
    }),
  };
}
