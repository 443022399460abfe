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

/** What one call takes as arguments without a doubt. */
const AT_ONCE = 10_000;

function joined<T>(pieces: T[][]): T[] {
  let all: T[] = [];
  for (let from = 0; from < pieces.length; from += AT_ONCE) all = all.concat(...pieces.slice(from, from + AT_ONCE));
  return all;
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
    // Whole stretches are copied at once, which is much faster than row by row.
    const ids: string[][] = [];
    const rows: Row[][] = [];
    let from = 0;
    const keepUntil = (end?: number) => {
      ids.push(former.ids.slice(from, end));
      rows.push(former.rows.slice(from, end));
    };
    for (const id of [...this.#touched].sort()) {
      const place = placeOf(former.ids, id, from);
      keepUntil(place);
      from = former.ids[place] === id ? place + 1 : place;
      const row = this.#row(id);
      if (row === undefined) continue;
      ids.push([id]);
      rows.push([row]);
    }
    keepUntil();
    this.#touched.clear();
    this.#ids = joined(ids);
    this.#rows = joined(rows);
  }
}
