import { type DeliveryOutput, PROJECT_ROW } from '@lumivane/core/music';
import { gainOf } from '../../signal/index.ts';
import type { Rendered } from '../rendering.ts';
import type { AafTrack, PlacedSound } from './composition.ts';
import type { Channels, Sounds } from './sounds.ts';
import { soundingIn } from './stretch.ts';
import type { SongState, Way } from './ways.ts';

export interface Gathered {
  /** As they stand in the file: a stereo track may have become two. */
  tracks: AafTrack[];
  /** What has come into the file. */
  carried: Way[];
  /** Names of tracks of which nothing is heard. */
  silent: string[];
  /** Louder than a file of whole numbers can be. */
  clipping: string[];
}

type Placed = Omit<PlacedSound, 'sound'> & { channels: Channels };

const panLeft = (pan: number) => Math.SQRT2 * Math.cos(((pan + 1) * Math.PI) / 4);

/** A track's sounds side by side, or the left and the right ones on a track each. */
function tracksOf(name: string, { gain, pan }: { gain: number; pan: number }, placed: readonly Placed[]): AafTrack[] {
  const clipsOf = (channel: 0 | 1) =>
    placed.map(({ channels, ...clip }) => ({ ...clip, sound: channels[channel] ?? channels[0] }));
  if (placed.every(({ channels }) => channels.length === 1)) {
    const isStereo = placed.some(({ channels: [sound] }) => sound.channels === 2);
    return [{ name, isStereo, gain, pan: (pan + 1) / 2, clips: clipsOf(0) }];
  }
  return ([0, 1] as const).map((channel) => ({
    name: `${name}${channel === 0 ? '.L' : '.R'}`,
    isStereo: false,
    gain: gain * panLeft(channel === 0 ? pan : -pan),
    pan: channel,
    clips: clipsOf(channel),
  }));
}

/** Writes the sounds of all tracks, and tells where they lie. `made` are the tracks that were rendered, in their order. */
export async function gatherTracks(
  { tables }: SongState,
  ways: readonly Way[],
  { rendered, made }: { rendered: Rendered | undefined; made: readonly Way[] },
  sounds: Sounds,
  { bitDepth, signal }: { bitDepth: DeliveryOutput['bitDepth']; signal: AbortSignal },
): Promise<Gathered> {
  const { sampleRate } = tables.project[PROJECT_ROW].metadata;
  const gathered: Gathered = { tracks: [], carried: [], silent: [], clipping: [] };

  const recorded = async ({ clips }: Way): Promise<Placed[]> => {
    const placed: Placed[] = [];
    for (const { wav, ...clip } of clips) placed.push({ ...clip, channels: await sounds.recording(wav) });
    return placed;
  };
  const renderedOf = async ({ name }: Way, file: string): Promise<Placed[]> => {
    const stretch = await soundingIn(file, signal);
    if (!stretch) return [];
    const channels = await sounds.rendered(name, { file, sampleRate, ...stretch }, bitDepth);
    return [{ channels, start: stretch.from, length: stretch.length, offset: 0, gain: 1 }];
  };

  for (const way of ways) {
    const index = made.indexOf(way);
    const placed = rendered && index >= 0 ? await renderedOf(way, rendered.files[index]) : await recorded(way);
    if (placed.length === 0) {
      gathered.silent.push(way.name);
      continue;
    }
    const { faderDb, pan = 0 } = tables.strips[way.id];
    const levels = way.isAutomated ? { gain: 1, pan: 0 } : { gain: gainOf(faderDb), pan };
    gathered.carried.push(way);
    gathered.tracks.push(...tracksOf(way.name, levels, placed));
    const clipped = index >= 0 && bitDepth !== '32f' && (rendered?.loudness[index]?.clipped ?? 0) > 0;
    if (clipped) gathered.clipping.push(way.name);
  }
  return gathered;
}
