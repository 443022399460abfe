/*
 * Turns an instrument's setting into a patch of regions, whether its sounds are zones cut from
 * recordings, an SFZ file, a folder of drums or a single sound file. All but a patch read from SFZ
 * pass through `plain`, which adds the usual controllers and the vibrato. Callers must tell two
 * results apart: undefined means that the instrument isn't played from samples here, a patch
 * without regions that it is but has nothing to sound.
 */
import { statSync } from 'node:fs';
import { extname } from 'node:path';
import type { AssetReference, InstrumentSetting, SamplerSetting, SamplerZone } from '@lumivane/core/music';
import { readKit, SOUND_FILE } from './kit.ts';
import { type Lfo, type Patch, type Region, USUAL, usualControllers } from './region.ts';
import { readSfz } from './sfz/index.ts';

export type Locate = (asset: AssetReference) => string;

/** As on the built-in sounds: the wheel brings a vibrato. */
const VIBRATO: Lfo = { wave: 'triangle', hz: 8.2, pitch: { base: 0, by: [{ cc: 1, depth: 50 }] } };
const PLAIN = { lfos: [VIBRATO], amplitudes: [USUAL.volume, USUAL.expression], pan: USUAL.pan };

/**
 * Found by the identity of the zone object, so a copy of a zone with equal values finds no place.
 */
type Places = ReadonlyMap<SamplerZone, { startSeconds: number; endSeconds: number }>;

function cutRegions(setting: SamplerSetting, places: Places): Region[] {
  const { zones, attackMs, decayMs, sustain, releaseMs, gainDb, tuneCents, pitchTrack, cutoffHz, resonanceDb } =
    setting;
  // Absent settings are left out, not set to undefined: spread over a zone's fade below, an
  // undefined `attack` would erase it.
  const envelope = {
    ...(attackMs !== undefined && { attack: attackMs / 1000 }),
    ...(decayMs !== undefined && { decay: decayMs / 1000 }),
    ...(sustain !== undefined && { sustain }),
    ...(releaseMs !== undefined && { release: releaseMs / 1000 }),
  };
  // Used only when there is a cutoff; a resonance alone changes nothing.
  const filter = { kind: 'lowPass', poles: 2, shift: 0, resonanceDb: resonanceDb ?? 0 } as const;
  // The places are looked up with the original zones, before copying, and replace their start and
  // end. A `fadeMs` of 5 gives an attack and a tail of 0.005 s; with an `attackMs` of 20 the
  // attack is 0.02 s and the tail stays.
  return zones
    .map((zone) => ({ ...zone, ...places.get(zone) }))
    .map((zone) => ({
      ...PLAIN,
      path: zone.path,
      rootKey: zone.rootKey,
      lowKey: zone.lowKey,
      highKey: zone.highKey,
      unit: 'seconds',
      start: zone.startSeconds,
      end: zone.endSeconds,
      envelope: zone.fadeMs === undefined ? envelope : { attack: zone.fadeMs / 1000, ...envelope },
      ...(zone.fadeMs !== undefined && { tail: zone.fadeMs / 1000 }),
      ...(zone.oneShot && { oneShot: true }),
      ...(zone.loop && { loop: { start: zone.loop.startSeconds, end: zone.loop.endSeconds } }),
      ...(gainDb !== undefined && { gainDb }),
      // What sounds too high is played lower.
      ...(tuneCents !== undefined && { tune: -tuneCents }),
      ...(pitchTrack === false && { keyCents: 0 }),
      ...(cutoffHz !== undefined && { filters: [{ ...filter, cutoffHz }] }),
    }));
}

/**
 * What a region sets itself goes before the usual. The usual objects are shared by all these
 * regions, so they must not be changed in place.
 */
const plain = (regions: Region[]): Patch => ({
  regions: regions.map((region) => ({ ...PLAIN, ...region })),
  controllers: usualControllers(),
});

/** What an instrument is made of; nothing for one that plays a sound font. */
export function patchOf(instrument: InstrumentSetting, locate: Locate, places: Places = new Map()): Patch | undefined {
  if (instrument.engine === 'sampler') return plain(instrument.sampler ? cutRegions(instrument.sampler, places) : []);
  if (instrument.engine === 'synth' || !instrument.asset) return undefined;
  const path = locate(instrument.asset);
  try {
    if (extname(path).toLowerCase() === '.sfz') return readSfz(path);
    if (statSync(path).isDirectory()) return plain(readKit(path));
  } catch {
    // A path that is gone or can't be read gives an instrument without sounds, not an error.
    return plain([]);
  }
  if (!SOUND_FILE.test(path)) return undefined;
  return plain([{ path, rootKey: 60, lowKey: 0, highKey: 127, unit: 'seconds', oneShot: true }]);
}
