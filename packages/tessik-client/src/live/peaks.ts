/*
 * Keeps waveform tiles by source and level of detail, and fetches what is missing in chunks. `get`
 * answers at once with the tiles held and starts a load for each chunk in range that has no mark
 * or a stale one. A load puts its tiles in place, makes room if too much is held, and tells the
 * listeners if anything changed, so that they can call `get` again. It writes its own symbol as
 * the chunk's mark and drops its reply if it finds another mark there later. Eviction goes by
 * `#bins`, which must follow each tile put in or taken out.
 */
import type { PeakTile } from '@lumivane/core/music';
import { int16 } from './numbers.ts';

export interface PeakSource {
  kind: 'track' | 'audioClip';
  id: string;
}

/** A stretch of a waveform. `data` holds the minimum and the maximum of each bin, full scale being 32768. */
export interface Tile {
  start: number;
  frames: number;
  samplesPerBin: number;
  key: string;
  data: Int16Array;
  /** Grows with each use. */
  used: number;
}

export type FetchPeaks = (
  source: PeakSource,
  start: number,
  end: number,
  samplesPerPixel: number,
) => Promise<{ result: { tiles: PeakTile[] }; bin?: Uint8Array }>;

/** A symbol stands for a fetch that is under way. */
type ChunkState = 'fresh' | 'stale' | symbol;

/**
 * One level of detail of a source. Tiles are keyed by their first sample, chunks by their number;
 * a tile may reach over more than one chunk.
 */
interface Level {
  samplesPerBin: number;
  tiles: Map<number, Tile>;
  chunks: Map<number, ChunkState>;
}

export interface PeaksOptions {
  /** Bins that one fetch asks for. */
  chunkBins?: number;
  maxBins?: number;
}

/** Zooming asks for new waveforms only at every doubling. */
const levelOf = (samplesPerPixel: number): number => 2 ** Math.floor(Math.log2(Math.max(1, samplesPerPixel)));

/** Waveforms for drawing, fetched bit by bit; those not looked at for longest make room. */
export class PeaksCache {
  readonly #fetch: FetchPeaks;
  readonly #options: Required<PeaksOptions>;
  readonly #sources = new Map<string, Map<number, Level>>();
  readonly #listeners = new Set<(source: PeakSource) => void>();
  #bins = 0;
  #uses = 0;

  constructor(fetch: FetchPeaks, { chunkBins = 2048, maxBins = 4_000_000 }: PeaksOptions = {}) {
    this.#fetch = fetch;
    this.#options = { chunkBins, maxBins };
  }

  /** What is held of a range of samples, at once. The listeners hear when more has come. */
  get(source: PeakSource, first: number, end: number, samplesPerPixel: number): Tile[] {
    // 300 samples per pixel give bins of 256, 600 give bins of 512, and anything below 2 gives
    // bins of 1.
    const samplesPerBin = levelOf(samplesPerPixel);
    const level = this.#levelAt(source, samplesPerBin);
    // Samples in one chunk: bins of 256 with 2048 to a chunk make 524,288.
    const span = samplesPerBin * this.#options.chunkBins;
    // `end` itself is not included, so a range that stops right at a chunk's border does not load
    // the next chunk.
    const last = Math.floor(Math.max(0, end - 1) / span);
    for (let chunk = Math.floor(Math.max(0, first) / span); chunk <= last; chunk++) {
      const state = level.chunks.get(chunk);
      // `#load` sets its symbol before it first waits, so drawing again meanwhile does not fetch
      // the chunk twice.
      if (state === undefined || state === 'stale') void this.#load(source, level, chunk);
    }
    const tiles = [...level.tiles.values()].filter(({ start, frames }) => start < end && start + frames > first);
    // The order of use decides in `#evict` which tiles go first.
    for (const tile of tiles) tile.used = ++this.#uses;
    return tiles.sort((one, other) => one.start - other.start);
  }

  /** The next look fetches anew; until then the former waveforms show. */
  invalidate(source?: PeakSource): void {
    const all = source ? [this.#sources.get(keyOf(source))] : this.#sources.values();
    for (const levels of all) {
      // This also overwrites the symbol of a fetch under way. Its reply may be from before the
      // change and is dropped.
      for (const { chunks } of levels?.values() ?? []) for (const chunk of chunks.keys()) chunks.set(chunk, 'stale');
    }
    if (source) this.#tell(source);
  }

  clear(): void {
    // Fetches under way still hold their level and must not take it for theirs.
    for (const levels of this.#sources.values()) for (const { chunks } of levels.values()) chunks.clear();
    this.#sources.clear();
    this.#bins = 0;
  }

  subscribe(listener: (source: PeakSource) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  stats(): { bins: number; tiles: number } {
    return { bins: this.#bins, tiles: this.#levels().reduce((sum, { tiles }) => sum + tiles.size, 0) };
  }

  #levels = (): Level[] => [...this.#sources.values()].flatMap((levels) => [...levels.values()]);

  #levelAt(source: PeakSource, samplesPerBin: number): Level {
    const levels = this.#sources.get(keyOf(source)) ?? new Map<number, Level>();
    this.#sources.set(keyOf(source), levels);
    const level = levels.get(samplesPerBin) ?? { samplesPerBin, tiles: new Map(), chunks: new Map() };
    levels.set(samplesPerBin, level);
    return level;
  }

  async #load(source: PeakSource, level: Level, chunk: number): Promise<void> {
    const token = Symbol('fetch');
    level.chunks.set(chunk, token);
    const span = level.samplesPerBin * this.#options.chunkBins;
    const range: [number, number] = [chunk * span, (chunk + 1) * span];
    try {
      const { result, bin } = await this.#fetch(source, ...range, level.samplesPerBin);
      if (level.chunks.get(chunk) !== token) return;
      level.chunks.set(chunk, 'fresh');
      const hasChanged = this.#take(level, range, result.tiles, int16(bin ?? new Uint8Array()));
      this.#evict();
      if (hasChanged) this.#tell(source);
    } catch {
      // After a failed fetch the chunk counts as never asked for, so the next `get` tries again. A
      // mark set by someone else in the meantime stays.
      if (level.chunks.get(chunk) === token) level.chunks.delete(chunk);
    }
  }

  /** Puts the tiles of a range in place of those held; equal ones stay. */
  #take(level: Level, [start, end]: [number, number], tiles: PeakTile[], values: Int16Array): boolean {
    let hasChanged = false;
    const listed = new Set<number>();
    for (const tile of tiles) {
      listed.add(tile.start);
      const held = level.tiles.get(tile.start);
      // The held object stays, and if this is so for the whole reply no listener is told.
      if (held?.key === tile.key && held.frames === tile.frames) continue;
      const { offset, bins, ...about } = tile;
      // Each bin takes two numbers, so offset 10 with 4 bins covers the numbers 20 to 27. `slice`
      // copies them, so a tile does not keep the whole reply in memory.
      const data = values.slice(offset * 2, (offset + bins) * 2);
      level.tiles.set(tile.start, { ...about, data, used: ++this.#uses });
      // Only the difference counts when a tile is replaced: 1200 bins in place of 1000 add 200.
      this.#bins += (data.length - (held?.data.length ?? 0)) / 2;
      hasChanged = true;
    }
    for (const tile of [...level.tiles.values()]) {
      // Tiles that begin outside the range belong to other chunks. Those that begin inside it but
      // are not in the reply are removed.
      if (tile.start < start || tile.start >= end || listed.has(tile.start)) continue;
      this.#remove(level, tile);
      hasChanged = true;
    }
    return hasChanged;
  }

  #remove(level: Level, tile: Tile): void {
    level.tiles.delete(tile.start);
    this.#bins -= tile.data.length / 2;
  }

  #evict(): void {
    const { maxBins, chunkBins } = this.#options;
    if (this.#bins <= maxBins) return;
    const held = this.#levels().flatMap((level) => [...level.tiles.values()].map((tile) => ({ level, tile })));
    held.sort((one, other) => one.tile.used - other.tile.used);
    for (const { level, tile } of held) {
      // Goes on down to four fifths of the limit, 3,200,000 of 4,000,000 bins, so that not every
      // following load has to evict again.
      if (this.#bins <= maxBins * 0.8) return;
      this.#remove(level, tile);
      const span = level.samplesPerBin * chunkBins;
      // A tile without frames counts as one frame long, or its last chunk could come before its
      // first.
      const last = Math.floor((tile.start + Math.max(1, tile.frames) - 1) / span);
      // Without its mark the chunk is fetched again at the next `get`. Tiles of it that stayed are
      // then recognised by their key in `#take`.
      for (let chunk = Math.floor(tile.start / span); chunk <= last; chunk++) level.chunks.delete(chunk);
    }
  }

  #tell(source: PeakSource): void {
    for (const listener of [...this.#listeners]) listener(source);
  }
}

const keyOf = ({ kind, id }: PeakSource): string => `${kind}/${id}`;
