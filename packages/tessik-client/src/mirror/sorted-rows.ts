/** The first place in sorted ids, from a given one on, whose id is not before this one. */
function placeOf(ids: readonly string[], id: string, from: number): number {
  let low = from;
  let high = ids.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ids[middle] < id) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * The rows of a table by id. Only what was touched since the last look is put in its place: a song may hold 20,000
 * notes, and sorting them after each edit would take a whole frame.
 */
export class SortedRows<Row> {
  readonly #row: (id: string) => Row | undefined;
  #ids: string[];
  #rows: Row[];
  readonly #touched = new Set<string>();

  constructor(ids: Iterable<string>, row: (id: string) => Row | undefined) {
    this.#row = row;
    this.#ids = [...ids].sort();
    this.#rows = this.#ids.map((id) => row(id)!);
  }

  touch(id: string): void {
    this.#touched.add(id);
  }

  /** The same list until a row is touched. */
  get list(): readonly Row[] {
    if (this.#touched.size > 0) this.#renew();
    return this.#rows;
  }

  #renew(): void {
    const former = { ids: this.#ids, rows: this.#rows };
    const ids: string[] = [];
    const rows: Row[] = [];
    let from = 0;
    const keepUntil = (end: number) => {
      for (; from < end; from++) {
        ids.push(former.ids[from]);
        rows.push(former.rows[from]);
      }
    };
    for (const id of [...this.#touched].sort()) {
      keepUntil(placeOf(former.ids, id, from));
      if (former.ids[from] === id) from++;
      const row = this.#row(id);
      if (row === undefined) continue;
      ids.push(id);
      rows.push(row);
    }
    keepUntil(former.ids.length);
    this.#touched.clear();
    this.#ids = ids;
    this.#rows = rows;
  }
}
