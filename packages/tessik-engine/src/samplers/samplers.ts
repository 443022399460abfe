import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { extname } from 'node:path';
import type { AssetReference, InstrumentSetting } from '@lumivane/core/music';
import type { Found, Material, MaterialRequest } from '../material/index.ts';
import { readKit, SOUND_FILE } from './kit.ts';
import { readSfz } from './sfz.ts';
import type { Sampled, Zone, ZoneSource } from './zones.ts';

type Find = (request: MaterialRequest) => Found;
type Locate = (asset: AssetReference) => string;

/** Longer sounds end with their note, or they would go on after the song has stopped. */
const LONGEST_SHOT_SECONDS = 8;

interface Kept {
  version: string;
  sources: ZoneSource[];
  found: (Material | 'missing')[];
  sampled?: Sampled;
}

function fromSampler({ sampler }: InstrumentSetting): ZoneSource[] {
  if (!sampler) return [];
  const { zones, attackMs, decayMs, sustain, releaseMs, gainDb, tuneCents, pitchTrack, cutoffHz, resonanceDb } =
    sampler;
  return zones.map(({ path, startSeconds, endSeconds, rootKey, lowKey, highKey, oneShot, loop }) => ({
    path,
    rootKey,
    lowKey,
    highKey,
    unit: 'seconds',
    start: startSeconds,
    end: endSeconds,
    ...(oneShot && { oneShot }),
    ...(loop && { loop: { start: loop.startSeconds, end: loop.endSeconds } }),
    ...(gainDb !== undefined && { gainDb }),
    ...(attackMs !== undefined && { attack: attackMs / 1000 }),
    ...(decayMs !== undefined && { decay: decayMs / 1000 }),
    ...(sustain !== undefined && { sustain }),
    ...(releaseMs !== undefined && { release: releaseMs / 1000 }),
    // What sounds too high is played lower.
    ...(tuneCents !== undefined && { tune: -tuneCents }),
    ...(pitchTrack === false && { fixedPitch: true }),
    ...(cutoffHz !== undefined && { cutoffHz, resonanceDb: resonanceDb ?? 0 }),
  }));
}

/** What an instrument is made of; nothing for one that plays a sound font. */
export function sourcesOf(instrument: InstrumentSetting, locate: Locate): ZoneSource[] | undefined {
  if (instrument.engine === 'sampler') return fromSampler(instrument);
  if (instrument.engine === 'synth' || !instrument.asset) return undefined;
  const path = locate(instrument.asset);
  try {
    if (extname(path).toLowerCase() === '.sfz') return readSfz(path);
    if (statSync(path).isDirectory()) return readKit(path);
  } catch {
    return [];
  }
  if (!SOUND_FILE.test(path)) return undefined;
  return [{ path, rootKey: 60, lowKey: 0, highKey: 127, unit: 'seconds', oneShot: true }];
}

function zoneOf({ path: _, name: __, unit, ...source }: ZoneSource, material: Material): Zone {
  const scale = unit === 'seconds' ? material.sampleRate : 1;
  const place = (value: number) => Math.round(Math.min(Math.max(value * scale, 0), material.frames));
  const start = place(source.start ?? 0);
  const end = Math.max(start + 1, place(source.end ?? Number.POSITIVE_INFINITY));
  const own = source.ownLoop && material.loop;
  const wanted = own ? { ...source.loop, ...own } : source.loop;
  const loop = wanted && { ...wanted, start: place(wanted.start), end: place(wanted.end) };
  const oneShot = source.oneShot && end - start <= LONGEST_SHOT_SECONDS * material.sampleRate;
  return {
    ...source,
    material,
    start,
    end,
    ...(loop && { loop }),
    ...(source.oneShot && { oneShot: oneShot === true }),
  };
}

function versionOf(path: string): string {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    return found ? `${found.size} ${found.mtimeMs}` : '';
  } catch {
    return '';
  }
}

/** Instruments made of samples: SFZ files, single sounds, folders with a drum kit, and what the samplers have cut. */
export class Samplers {
  private readonly find: Find;
  private readonly locate: Locate;
  private kept = new WeakMap<InstrumentSetting, Kept>();

  constructor(find: Find, locate: Locate) {
    this.find = find;
    this.locate = locate;
  }

  /** `font` for an instrument that plays a sound font, undefined while samples are being decoded. */
  of(instrument: InstrumentSetting): Sampled | 'font' | undefined {
    const version = instrument.asset ? versionOf(this.locate(instrument.asset)) : '';
    let kept = this.kept.get(instrument);
    const [first] = kept?.sampled?.zones ?? [];
    // The cache may have been emptied meanwhile.
    if (!kept || kept.version !== version || (first && !versionOf(first.material.file))) {
      const sources = sourcesOf(instrument, this.locate);
      if (!sources) return 'font';
      kept = { version, sources, found: [] };
      this.kept.set(instrument, kept);
      for (const { path } of sources) this.find({ path, ownRate: true });
    }
    if (kept.sampled) return kept.sampled;
    const { sources, found } = kept;
    while (found.length < sources.length) {
      const material = this.find({ path: sources[found.length].path, ownRate: true });
      if (!material) return undefined;
      found.push(material);
    }
    const zones = sources.flatMap((source, index) => {
      const material = found[index];
      return material === 'missing' ? [] : [zoneOf(source, material)];
    });
    const key = createHash('sha256').update(JSON.stringify(zones)).digest('base64url');
    const missing = new Set(sources.flatMap(({ path }, index) => (found[index] === 'missing' ? path : [])));
    kept.sampled = { key, zones, ...(missing.size > 0 && { missing: [...missing] }) };
    return kept.sampled;
  }

  /** Makes the next look find samples that are back. */
  lookAgain(): void {
    this.kept = new WeakMap();
  }
}
