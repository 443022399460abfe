/** A prepared picture of a part of a clip. */
export interface Tile {
  picture: CanvasImageSource;
  bytes: number;
  /** What it was drawn from; another key of the same place means that it is out of date. */
  drawnFrom: string;
}

interface Entry {
  tile: Tile;
  /** The screen that used it last. */
  screen: number;
}

const DEFAULT_BYTES = 64 * 2 ** 20;

/** Pictures of clips within a budget. Those of the current screen stay, so a paint never drops what it is about to use. */
export class TileCache {
  maxBytes: number;
  bytes = 0;
  /** Of the tiles that the current screen has used. */
  pinned = 0;
  screen = 0;
  readonly #entries = new Map<string, Entry>();

  constructor(maxBytes = DEFAULT_BYTES) {
    this.maxBytes = maxBytes;
  }

  get size(): number {
    return this.#entries.size;
  }

  ids = (): string[] => [...this.#entries.keys()];

  /** Begins a screen. */
  mark(): void {
    this.screen++;
    this.pinned = 0;
  }

  get(key: string): Tile | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    if (entry.screen !== this.screen) {
      entry.screen = this.screen;
      this.pinned += entry.tile.bytes;
    }
    return entry.tile;
  }

  fits(key: string, bytes: number): boolean {
    const entry = this.#entries.get(key);
    const own = entry?.screen === this.screen ? entry.tile.bytes : 0;
    return this.pinned - own + bytes <= this.maxBytes;
  }

  /** False when the screen's tiles fill the budget: the caller draws that clip without one. */
  put(key: string, tile: Tile): boolean {
    const fits = this.fits(key, tile.bytes);
    this.delete(key);
    if (!fits) return false;
    this.#entries.set(key, { tile, screen: this.screen });
    this.bytes += tile.bytes;
    this.pinned += tile.bytes;
    for (const [old, entry] of this.#entries) {
      if (this.bytes <= this.maxBytes) break;
      if (entry.screen !== this.screen) this.delete(old);
    }
    return true;
  }

  delete(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#entries.delete(key);
    this.bytes -= entry.tile.bytes;
    if (entry.screen === this.screen) this.pinned -= entry.tile.bytes;
  }

  clear(): void {
    this.#entries.clear();
    this.bytes = 0;
    this.pinned = 0;
  }
}
