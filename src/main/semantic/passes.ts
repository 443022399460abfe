/*
 * Gathers sets that have changed and embeds them later, one pass at a time. Touches fill `dirty`
 * or raise `all` and restart the one timer. When it fires, a pass takes over both marks, embeds
 * set by set and, once done, looks at what was marked meanwhile. Sets with work left over wait in
 * `moreLater` until nothing else is marked.
 */
import type { SemStatus } from '@lumivane/core/channels';
import type { PassControl } from './embed-set.ts';
import { type LibraryIndex, setOfPath } from './library-index.ts';

export interface PassPorts {
  index: Pick<LibraryIndex, 'settle' | 'setIds'>;
  canEmbed(): boolean;
  embedSet(set: string, control: PassControl): Promise<{ more: boolean; embedded: number; reused: number }>;
  began(): void;
  failed(set: string, error: unknown): void;
  ended(run: SemStatus['stats']['lastRun']): void;
}

/** Milliseconds until the next pass. The first gathers a burst of edits. */
const DELAY = { afterEdit: 10_000, all: 500, marked: 1000, busy: 2000, pictures: 3000 };

/** Decides when the sets that changed are indexed: in the background, one pass at a time. */
export function createPasses({ index, canEmbed, embedSet, began, failed, ended }: PassPorts) {
  const dirty = new Set<string>();
  /** Sets whose pictures gave way to other work. */
  const moreLater = new Set<string>();
  let all = false;
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let signal = { aborted: false };

  const isMarked = () => all || dirty.size > 0;

  async function runIndex(): Promise<void> {
    // A new object for each pass, so that an abort stays with the pass it hit and does not stop
    // the next one.
    signal = { aborted: false };
    const [start, control] = [Date.now(), { signal, shouldYield: isMarked }];
    await index.settle();
    if (signal.aborted) return;
    // Read only after the wait, so that edits made during it are included. The marks are cleared
    // before embedding starts: an edit during the pass marks its set anew, and `isMarked` then
    // tells `embedSet` to yield.
    const sets = all ? index.setIds() : [...dirty];
    all = false;
    dirty.clear();
    if (!canEmbed() || sets.length === 0) return ended(undefined);
    began();
    let [embedded, reused] = [0, 0];
    for (const set of sets) {
      if (signal.aborted) break;
      try {
        const done = await embedSet(set, control);
        embedded += done.embedded;
        reused += done.reused;
        if (done.more) moreLater.add(set);
      } catch (error) {
        if (!signal.aborted) failed(set, error);
      }
    }
    ended({ ms: Date.now() - start, embedded, reused, at: new Date().toISOString() });
  }

  function afterPass(): void {
    running = undefined;
    // After an abort nothing is scheduled from here. What is still marked waits for the next
    // `touch` or `indexAll`.
    if (signal.aborted) return;
    if (isMarked()) schedule(DELAY.marked);
    else if (moreLater.size > 0) {
      for (const set of moreLater) dirty.add(set);
      moreLater.clear();
      schedule(DELAY.pictures);
    }
  }

  function schedule(delay: number): void {
    // A new call replaces the pending one: edits at 0 s and 8 s lead to one pass at 18 s.
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (running) schedule(DELAY.busy);
      else running = runIndex().catch(console.error).finally(afterPass);
    }, delay).unref();
  }

  return {
    queued: (): number => dirty.size,

    touch(paths: readonly string[]): void {
      for (const path of paths) {
        const set = setOfPath(path);
        if (set === path) all = true;
        else if (set) dirty.add(set);
      }
      if (isMarked()) schedule(DELAY.afterEdit);
    },

    indexAll(delay = DELAY.all): void {
      all = true;
      schedule(delay);
    },

    abort(): void {
      clearTimeout(timer);
      signal.aborted = true;
    },
  };
}
