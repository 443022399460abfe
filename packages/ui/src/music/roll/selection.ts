/*
 * Keeps a set of note ids with a revision that rises whenever the set is replaced. The list and
 * the mask are cached against that revision and rebuilt on the first request after a change. Ids
 * outlast a change of columns; places are looked up anew for the columns handed in.
 */
import type { NoteColumns } from './columns.ts';

/** The selected notes, known by their ids. */
export class NoteSelection {
  /** Rises with every change. */
  rev = 0;
  #ids = new Set<string>();
  #mask: { cols: NoteColumns; rev: number; mask: Uint8Array } | null = null;
  #list: { rev: number; ids: readonly string[] } | null = null;

  get size(): number {
    return this.#ids.size;
  }

  has = (id: string): boolean => this.#ids.has(id);

  /** The same array until the selection changes. */
  list(): readonly string[] {
    if (this.#list?.rev !== this.rev) this.#list = { rev: this.rev, ids: [...this.#ids] };
    return this.#list.ids;
  }

  set(ids: Iterable<string>): boolean {
    const next = new Set(ids);
    // Equal size with every id present means the same set, so the revision stays and the caches
    // hold.
    if (next.size === this.#ids.size && [...next].every(this.has)) return false;
    return this.#replace(next);
  }

  add(ids: Iterable<string>): boolean {
    const next = new Set([...this.#ids, ...ids]);
    // A union can only grow, so a larger size proves a change.
    return next.size > this.#ids.size && this.#replace(next);
  }

  toggle(id: string): void {
    const next = new Set(this.#ids);
    if (!next.delete(id)) next.add(id);
    this.#replace(next);
  }

  clear = (): boolean => this.set([]);

  /** Drops the notes that the test rejects. */
  prune(keeps: (id: string) => boolean): boolean {
    return this.set([...this.#ids].filter(keeps));
  }

  /** One byte for each note. */
  mask(cols: NoteColumns): Uint8Array {
    // Columns are compared by identity: changing them in place would leave an old mask in use.
    if (this.#mask?.cols === cols && this.#mask.rev === this.rev) return this.#mask.mask;
    const mask = new Uint8Array(cols.n);
    for (const id of this.#ids) {
      const at = cols.index.get(id);
      // Ids without a place are skipped here but stay selected.
      if (at !== undefined) mask[at] = 1;
    }
    this.#mask = { cols, rev: this.rev, mask };
    return mask;
  }

  /** The places of the selected notes, ascending. */
  indices(cols: NoteColumns): number[] {
    const mask = this.mask(cols);
    const places: number[] = [];
    for (let at = 0; at < mask.length; at++) if (mask[at]) places.push(at);
    return places;
  }

  #replace(ids: Set<string>): boolean {
    this.#ids = ids;
    this.rev++;
    return true;
  }
}
