import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import type { MadeSound, Material } from '../material/index.ts';
import { JobThread, RankedJobs } from '../threads/index.ts';
import { versionOfVoice } from './bank/index.ts';
import { isNetworkBank, singWithNetworks, stopNetworks } from './networks/index.ts';
import type { SungPhrase } from './phrase.ts';
import type { Singing } from './worker.ts';

/** Grows with each change of how anything sounds: phrases in the cache are then sung anew. */
const VERSION = 8;

/** While somebody writes a melody: dictionaries and recordings take seconds to read anew. */
const IDLE_MS = 600_000;
const thread = new JobThread<Singing, Material | undefined>(new URL('./worker.ts', import.meta.url), IDLE_MS);
const singing = new RankedJobs(thread);

export async function stopSinging(): Promise<void> {
  await Promise.all([singing.stop(), stopNetworks()]);
}

/** More than any song has phrases. */
const ROUND = 1e6;
let rank = 0;
let isSameRound = false;

/** What has just changed is sung first, and the phrases of one change in their order. */
function nextRank(): number {
  if (isSameRound) return --rank;
  isSameRound = true;
  setImmediate(() => {
    isSameRound = false;
  });
  rank = (Math.ceil(rank / ROUND) + 1) * ROUND;
  return rank;
}

const keyOf = (asked: unknown[], bank: string | undefined): string =>
  createHash('sha256')
    .update(JSON.stringify([VERSION, ...asked, bank && versionOfVoice(bank)]))
    .digest('hex')
    .slice(0, 32);

/** Where the pitch lies that networks have found for a phrase. It stays when only the voice's strength or colour changes. */
export function pitchStemOf({ bank, speaker, language, effort, notes, lanes }: SungPhrase, folder: string): string {
  const { soundSteps: _, ...own } = effort ?? {};
  const pitched = notes.map(({ velocity: _, ...note }) => note);
  return join(folder, keyOf(['pitch', bank, speaker, language, own, pitched, lanes.pitch_abs], bank));
}

/** What of a song is about to be heard is sung before all else. */
const SOON_SECONDS = 10;
const SOONEST = 1e15;

/** The song for which a phrase is sung. */
export interface SungFor {
  /** Whether a phrase of this key still stands in it. */
  isWritten(key: string): boolean;
  /** Until the playhead is there; below 0 behind it. */
  secondsAhead(): number;
}

export interface SungSound extends MadeSound {
  /** The singer couldn't, and isn't asked again for this. */
  hasFailed?: boolean;
}

/** A phrase as sound of the cache. `place` names where it is sung. */
export function soundOfPhrase(phrase: SungPhrase, place: string, sampleRate: number, song?: SungFor): SungSound {
  const key = keyOf([sampleRate, phrase], phrase.bank);
  const own = nextRank();
  const rank = () => {
    const ahead = song?.secondsAhead() ?? -1;
    return ahead >= 0 && ahead < SOON_SECONDS ? SOONEST - ahead : own;
  };
  const isStillWanted = (isWanted: () => boolean) => () => isWanted() && (song?.isWritten(key) ?? true);
  const sound: SungSound = {
    key,
    place,
    async make(stem, isWanted) {
      const job = { phrase, sampleRate, stem };
      if (!phrase.bank || !isNetworkBank(phrase.bank)) return singing.ask(job, rank, isStillWanted(isWanted));
      try {
        const pitchStem = pitchStemOf(phrase, dirname(stem));
        return await singWithNetworks({ ...job, pitchStem }, rank, isStillWanted(isWanted));
      } catch (error) {
        sound.hasFailed = true;
        throw error;
      }
    },
  };
  return sound;
}
