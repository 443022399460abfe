export interface ChangePorts {
  /** The pages that can be told, phones' included. */
  pages(): { id: number; tell(paths: string[]): void }[];
}

const delay = 120;

/** Tells every page what the others changed, a batch at a time and never a page about its own writes. */
export function createChanges({ pages }: ChangePorts) {
  const pending = new Map<number, Set<string>>();

  function flush() {
    if (pending.size === 0) return;
    const batch = [...pending];
    pending.clear();
    for (const { id, tell } of pages()) {
      const paths = new Set(batch.flatMap(([writer, written]) => (writer === id ? [] : [...written])));
      if (paths.size > 0) tell([...paths]);
    }
  }

  return {
    /** Tells at once what would be told in a moment. */
    flush,
    record(page: number, paths: string[]): void {
      if (pending.size === 0) setTimeout(flush, delay);
      const written = pending.get(page) ?? new Set();
      for (const path of paths) written.add(path);
      pending.set(page, written);
    },
  };
}
