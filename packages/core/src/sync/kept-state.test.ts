/*
 * Runs `keptState` against a disk held in memory whose changes can be made to fail after a given
 * number. Whole runs are saved first to learn the right states; the same runs are then cut off at
 * each possible change and must leave one of those states. The other tests check how little is
 * written and how a lost part is made good. Reopening the same disk stands for a restart, as only
 * the parts and the head survive it.
 */
import { expect, it } from 'vitest';
import { type DividedState, keptState, type Reached } from './kept-state.ts';
import type { FileRecord, SyncState } from './state.ts';

const record = (hash: string): FileRecord => ({ hash, size: 1, mtime: 1, remote: null });
const filesOf = (...paths: string[]) => Object.fromEntries(paths.map((path) => [path, record(path)]));

/** A disk on which the power goes after so many changes. */
function disk(head?: DividedState | SyncState) {
  const parts = new Map<string, string>();
  const former: (typeof head)[] = [];
  let left = Number.POSITIVE_INFINITY;
  // Every write, head change and removal passes here. With `failAfter(2)` two changes succeed and
  // the third throws, as do those after it, since the count only falls.
  function change(act: () => unknown): void {
    if (left-- <= 0) throw new Error('No power');
    act();
  }
  return {
    parts,
    writes: [] as string[],
    failAfter(changes: number): void {
      left = changes;
    },
    /** The name of the last head has not reached the disk. */
    bringBack(): void {
      // With no head replaced yet, nothing is popped and the present one stays.
      head = former.pop() ?? head;
    },
    open() {
      return keptState(
        {
          // A part's name is thus its own text, so a test can find paths in the names written.
          hash: (text) => text,
          read: async (name) => parts.get(name) ?? null,
          write: async (texts) => {
            for (const [name, text] of texts)
              change(() => {
                parts.set(name, text);
                this.writes.push(name);
              });
          },
          keepOnly: async (names) => {
            for (const name of parts.keys()) if (!names.has(name)) change(() => parts.delete(name));
          },
        },
        {
          read: async () => head,
          replace: async (state) =>
            change(() => {
              former.push(head);
              head = structuredClone(state);
            }),
        },
      );
    },
  };
}

const UNDIVIDED: SyncState = {
  files: filesOf('.library.json', 'A/1.md', 'A/2.md', 'B/1.md', '__proto__/1.md'),
  time: 1,
  memory: 1,
  refused: ['B/2.md'],
  renamed: { 'A/sources/a.pdf': 'A/sources/b.pdf' },
  origins: { own: ['A/sources/c.pdf'], moving: { 'B/sources/d.pdf': ['B/sources/e.pdf'] } },
};
/**
 * In turn: only A is looked at, so B stays; the whole library, so what isn't told is dropped; then
 * C alone, now empty, which removes C/5.md.
 */
const LATER: Reached[] = [
  { state: { files: filesOf('A/1.md', 'A/3.md'), time: 2, memory: 2 }, folders: ['A', '.conflicts'] },
  { state: { files: filesOf('A/1.md', 'B/4.md', 'C/5.md'), time: 3, memory: 3, halves: {} } },
  { state: { files: {}, time: 4, memory: 3 }, folders: ['C'] },
];

/**
 * Drops fields that are undefined, which `join` leaves in.
 */
const plain = (state: SyncState) => JSON.parse(JSON.stringify(state));

it('takes over a whole state, and has one run’s state or the next one’s wherever the power goes', async () => {
  const present = disk(UNDIVIDED);
  const states = [plain(await present.open().read())];
  expect(states[0]).toEqual(plain(UNDIVIDED));
  for (const reached of LATER) {
    await present.open().save(reached);
    states.push(plain(await present.open().read()));
  }
  expect(states.map(({ files }) => Object.keys(files).sort().join(' '))).toEqual([
    '.library.json A/1.md A/2.md B/1.md __proto__/1.md',
    '.library.json A/1.md A/3.md B/1.md __proto__/1.md',
    'A/1.md B/4.md C/5.md',
    'A/1.md B/4.md',
  ]);

  for (let changes = 0; changes < 25; changes++)
    for (const isLate of [false, true]) {
      const cut = disk(UNDIVIDED);
      const kept = cut.open();
      cut.failAfter(changes);
      let saved = 0;
      try {
        await kept.read();
        for (const reached of LATER) {
          await kept.save(reached);
          saved++;
        }
      } catch {}
      // Reading may itself have to divide the old state, which takes changes.
      cut.failAfter(Number.POSITIVE_INFINITY);
      if (isLate) cut.bringBack();
      const found = plain(await cut.open().read());
      // After one finished save, the second may already have replaced the head, or the first head
      // may be lost: states 0 to 2 are possible.
      const possible = states.slice(Math.max(0, saved - 1), saved + 2);
      expect(possible, `after ${changes} changes`).toContainEqual(found);
    }
});

it('writes only the files of folders in which something has changed', async () => {
  const present = disk(UNDIVIDED);
  const kept = present.open();
  const state = await kept.read();
  // The first read has divided the state and written every part; those writes don't count.
  present.writes.length = 0;
  await kept.save({ state: { ...state, time: 9, files: { ...state.files, 'B/1.md': record('new') } } });
  expect(present.writes).toEqual([expect.stringContaining('B/1.md')]);
});

it('is none where a file is missing or damaged, and sound again after the next run', async () => {
  for (const damage of [undefined, '{"files":[]}']) {
    const present = disk(UNDIVIDED);
    const whole = await present.open().read();
    for (const name of present.parts.keys())
      if (damage) present.parts.set(name, damage);
      else present.parts.delete(name);
    const kept = present.open();
    expect(await kept.read()).toEqual({ files: {} });
    // The head still names these very parts, so comparing names alone would write none of them
    // again.
    await kept.save({ state: whole });
    expect(await present.open().read()).toEqual(whole);
  }
});
