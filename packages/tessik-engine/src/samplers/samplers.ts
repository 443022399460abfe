import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import type { InstrumentSetting } from '@lumivane/core/music';
import type { Found, Material, MaterialRequest } from '../material/index.ts';
import { samplesFor, type Use } from './needed.ts';
import { type Locate, patchOf } from './patches.ts';
import type { Patch } from './region.ts';
import { followsTempo, stretchedSlices } from './slices.ts';

type Find = (request: MaterialRequest) => Found;

/** So few samples are all decoded before the first note. */
const FEW = 24;
/** Asked for at once, so that there is always something to do until the next look. */
const AHEAD = 8;
/** Of those that no note needs: whatever is wanted meanwhile has to wait for them. */
const IDLE_AHEAD = 2;

/** An instrument made of samples. Equal keys mean equal patches. */
export interface Sampled {
  key: string;
  /** The patch as JSON, in memory that threads share: large ones take long to copy. */
  text: Uint8Array<SharedArrayBuffer>;
  /** By the paths of its regions, as far as they are decoded. */
  materials: Record<string, Material>;
}

export interface Preparing {
  sampled: Sampled;
  /** Of the samples that the notes need. */
  done: number;
  total: number;
  /** Files that are gone, or hold no sound. */
  missing: string[];
}

interface Kept {
  version: string;
  patch: Patch;
  shared: Pick<Sampled, 'key' | 'text'>;
  found: Map<string, Material | 'missing'>;
  /** Of samples that are not taken as they are. */
  requests?: ReadonlyMap<string, MaterialRequest>;
  /** What keys would need that are played by hand. */
  others: string[];
}

function versionOf(path: string): string {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    return found ? `${found.size} ${found.mtimeMs}` : '';
  } catch {
    return '';
  }
}

/** Slices of one recording can lie alike and yet be cut elsewhere: `requests` tells them apart. */
function shared(patch: Patch, requests?: Kept['requests']): Kept['shared'] {
  const bytes = Buffer.from(JSON.stringify(patch));
  const text = new Uint8Array(new SharedArrayBuffer(bytes.length));
  text.set(bytes);
  const hash = createHash('sha256').update(bytes);
  if (requests) hash.update(JSON.stringify([...requests]));
  return { key: hash.digest('base64url'), text };
}

const materialsIn = (found: Kept['found']): Sampled['materials'] =>
  Object.fromEntries([...found].filter((entry): entry is [string, Material] => entry[1] !== 'missing'));

/** Instruments made of samples: SFZ files, single sounds, folders with a drum kit, and what the samplers have cut. */
export class Samplers {
  private readonly find: Find;
  private readonly locate: Locate;
  /** Instruments that have a file, by its path: several tracks may play one. */
  private byFile = new Map<string, Kept>();
  private bySetting = new WeakMap<InstrumentSetting, Kept>();

  constructor(find: Find, locate: Locate) {
    this.find = find;
    this.locate = locate;
  }

  private keptOf(instrument: InstrumentSetting, use: Use): Kept | undefined {
    const { sampler } = instrument;
    const tempo = sampler && followsTempo(sampler) ? use.tempo?.() : undefined;
    const file = instrument.asset && this.locate(instrument.asset);
    const version = file === undefined ? JSON.stringify(tempo ?? '') : versionOf(file);
    const kept = file === undefined ? this.bySetting.get(instrument) : this.byFile.get(file);
    const [first] = kept?.found.values().filter((material) => material !== 'missing') ?? [];
    // The cache may have been emptied meanwhile.
    if (kept?.version === version && (!first || versionOf(first.file))) return kept;
    const slices = sampler && tempo && stretchedSlices(sampler, tempo);
    const patch = patchOf(instrument, this.locate, slices?.places);
    if (!patch) return undefined;
    const made = {
      version,
      patch,
      shared: shared(patch, slices?.requests),
      found: new Map(),
      others: [],
      ...(slices && { requests: slices.requests }),
    };
    if (file === undefined) this.bySetting.set(instrument, made);
    else this.byFile.set(file, made);
    return made;
  }

  /** Looks for samples, and has the next ones decoded. Nothing for an instrument that plays a sound font. */
  prepare(instrument: InstrumentSetting, use: Use): Preparing | undefined {
    const kept = this.keptOf(instrument, use);
    if (!kept) return undefined;
    const { patch, found } = kept;
    const { needed, others } = samplesFor(patch, use);
    const first = needed.length + others.length <= FEW ? [...needed, ...others] : needed;
    kept.others = others;
    this.look(first, kept, AHEAD);
    return {
      sampled: { ...kept.shared, materials: materialsIn(found) },
      done: first.filter((path) => found.has(path)).length,
      total: first.length,
      missing: [...found].flatMap(([path, material]) => (material === 'missing' ? path : [])),
    };
  }

  /** Has the samples decoded that no note needs, a few at each call, and gives what there is. Nothing once all are there. */
  grow(instrument: InstrumentSetting): Pick<Sampled, 'key' | 'materials'> | undefined {
    const kept = instrument.asset ? this.byFile.get(this.locate(instrument.asset)) : this.bySetting.get(instrument);
    if (!kept || kept.others.every((path) => kept.found.has(path))) return undefined;
    this.look(kept.others, kept, IDLE_AHEAD);
    return { key: kept.shared.key, materials: materialsIn(kept.found) };
  }

  private look(paths: readonly string[], { found, requests }: Kept, ahead: number): void {
    let waiting = 0;
    for (const path of paths) {
      if (found.has(path)) continue;
      const material = this.find(requests?.get(path) ?? { path, ownRate: true });
      if (material) found.set(path, material);
      else if (++waiting === ahead) return;
    }
  }

  /** Makes the next look find samples that are back. */
  lookAgain(): void {
    this.byFile = new Map();
    this.bySetting = new WeakMap();
  }
}
