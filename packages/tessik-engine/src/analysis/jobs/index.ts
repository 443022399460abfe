import type { Ensemble, SamplerFacts } from '@lumivane/core/music';
import { type VoiceFacts, voiceFactsOf } from './blobs.ts';
import { type Alignment, ensembleOf, subtracted } from './combine.ts';
import { factsOf } from './loop.ts';
import { drumsOf, type HeardNote, melodyOf } from './notes.ts';
import { bent, wavOf } from './preview.ts';
import { type Profile, profileOf, readRendered } from './profile.ts';
import { type Pieces, type Place, readPieces, readSound, Unreadable } from './read.ts';
import { samplerFactsOf } from './sampler.ts';
import { type SongFacts, songFactsOf } from './song.ts';
import { type Blob, noteOf } from './sung-note.ts';
import { reverseEcho, type TransitionJob, transitionSound } from './transition.ts';

export type { Profile } from './profile.ts';
export { TAIL_SECONDS } from './transition.ts';
export type { Blob, HeardNote, Pieces, Place, SongFacts, VoiceFacts };
export { noteOf, Unreadable };

export interface Reporter {
  progress(fraction: number): void;
  /** Part of the outcome, as soon as it is known. */
  news(news: unknown): void;
}

/** What is worked out away from the engine's own thread. */
export const jobs = {
  /** Tells of each file as soon as it is known; null for one without sound. */
  async loops(paths: string[], { news, progress }: Reporter): Promise<void> {
    for (const [index, path] of paths.entries()) {
      const facts = await readSound({ path }).then(
        (sound) => factsOf(sound, path),
        () => null,
      );
      news({ path, facts });
      progress((index + 1) / paths.length);
    }
  },
  sampler: async (place: Place | Pieces): Promise<SamplerFacts> =>
    samplerFactsOf('pieces' in place ? readPieces(place) : await readSound(place)),
  profile: async (place: Place | { rendered: string; sampleRate: number }): Promise<Profile> =>
    profileOf('rendered' in place ? await readRendered(place.rendered, place.sampleRate) : await readSound(place)),
  /** A file at another speed or pitch, as WAV. */
  async bend({
    bitDepth,
    rate,
    semitones,
    ...place
  }: Place & { rate: number; semitones?: number; bitDepth?: 16 | 24 }): Promise<Uint8Array> {
    const sound = await readSound(place);
    return wavOf(bent(sound, rate, semitones), sound.sampleRate, bitDepth);
  },
  /** Several versions of a recording as one, as WAV. */
  async ensemble({ paths, ...how }: { paths: string[]; algorithm: Ensemble; wav: boolean }): Promise<Uint8Array> {
    const { channels, sampleRate } = ensembleOf(await Promise.all(paths.map((path) => readSound({ path }))), how);
    return wavOf(channels, sampleRate);
  },
  /** The first file without the second; the second too as it was fitted, if that is wanted. */
  async align({ paths: [whole, part], saveAligned, ...how }: Alignment & { paths: string[]; saveAligned: boolean }) {
    const sounds = [await readSound({ path: whole }), await readSound({ path: part })] as const;
    const { rest, aligned, sampleRate, delaySeconds } = subtracted(sounds, how);
    const fitted = saveAligned ? wavOf(aligned, sampleRate) : undefined;
    return { wav: wavOf(rest, sampleRate), fitted, delaySeconds };
  },
  song: async (place: Place, { progress }: Reporter): Promise<SongFacts> =>
    songFactsOf(await readSound(place), progress),
  async notes({ drums, ...place }: Place & { drums: boolean }): Promise<{ seconds: number; notes: HeardNote[] }> {
    const sound = await readSound(place);
    return { seconds: sound.seconds, notes: drums ? drumsOf(sound) : melodyOf(sound) };
  },
  voice: async (place: Place | Pieces): Promise<VoiceFacts> =>
    voiceFactsOf('pieces' in place ? readPieces(place) : await readSound(place)),
  transition: async (job: TransitionJob): Promise<Uint8Array> => transitionSound(job),
  reverseEcho,
};
export type Jobs = typeof jobs;
