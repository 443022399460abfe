import { factsOf, type LoopFacts } from './loop.ts';
import { drumsOf, type HeardNote, melodyOf } from './notes.ts';
import { bent, wavOf } from './preview.ts';
import { type Profile, profileOf, readRendered } from './profile.ts';
import { type Place, readSound, Unreadable } from './read.ts';
import { type SamplerFacts, samplerFactsOf } from './sampler.ts';
import { type SongFacts, songFactsOf } from './song.ts';

export type { BandName, Profile } from './profile.ts';
export type { HeardNote, LoopFacts, Place, SamplerFacts, SongFacts };
export { Unreadable };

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
  sampler: async (place: Place): Promise<SamplerFacts> => samplerFactsOf(await readSound(place)),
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
  song: async (place: Place, { progress }: Reporter): Promise<SongFacts> =>
    songFactsOf(await readSound(place), progress),
  async notes({ drums, ...place }: Place & { drums: boolean }): Promise<{ seconds: number; notes: HeardNote[] }> {
    const sound = await readSound(place);
    return { seconds: sound.seconds, notes: drums ? drumsOf(sound) : melodyOf(sound) };
  },
};
export type Jobs = typeof jobs;
