import { versionOfVoice } from './bank/index.ts';
import { describeVoice } from './describe.ts';
import { askListener } from './listener.ts';
import { isNetworkBank } from './networks/index.ts';

/** How low and how high a voice sings well, as MIDI pitches, and where it was recorded. */
export interface VocalRange {
  low: number;
  high: number;
  middle: number;
}

/** Semitones below and above the pitches at which a voice was recorded. */
const BELOW = 12;
const ABOVE = 15;

const ranges = new Map<string, VocalRange | undefined>();
const measuring = new Map<string, Promise<VocalRange | undefined>>();

const keyOf = (bank: string) => `${bank}\n${versionOfVoice(bank)}`;

export const isMeasured = (bank: string): boolean => isNetworkBank(bank) || ranges.has(keyOf(bank));

/** Undefined as long as nobody has measured it. */
export const knownRange = (bank: string): VocalRange | undefined => ranges.get(keyOf(bank));

/** False for a voice that is gone or can't be read. */
export const canSing = async (bank: string): Promise<boolean> =>
  (await (isNetworkBank(bank) ? describeVoice(bank) : measureRange(bank))) !== undefined;

/** Listens to a recorded voice. Undefined for one that has no pitch or can't be read, and for all others. */
export function measureRange(bank: string): Promise<VocalRange | undefined> {
  // Of trained networks nobody can say it before they have sung.
  if (isNetworkBank(bank)) return Promise.resolve(undefined);
  const key = keyOf(bank);
  if (ranges.has(key)) return Promise.resolve(ranges.get(key));
  let measured = measuring.get(key);
  if (!measured) {
    measured = askListener({ bank }).then((pitches) => {
      const range = pitches && {
        low: Math.round(pitches.lowest) - BELOW,
        high: Math.round(pitches.highest) + ABOVE,
        middle: Math.round(pitches.centre),
      };
      ranges.set(key, range);
      return range;
    });
    measuring.set(key, measured);
    void measured.catch(() => undefined).then(() => measuring.delete(key));
  }
  return measured;
}
