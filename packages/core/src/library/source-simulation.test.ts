/*
 * Plays random operations on sources in two windows over one simulated disk and checks that
 * nothing is lost. Each seed runs once without failing writes and once with a tenth of them
 * failing. Windows hear of each other's changes late; after everything has settled, the texts
 * written are compared with the disk, and so is each window's list.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { annotationPath, createCard, joinPath, type SourceEntry, sourceKindOf, type Vault } from './index.ts';
import { Dice, type Page, SimulatedDisk } from './simulated-disk.ts';

// Only `Date` is faked, so the `setImmediate` in `settled` still fires.
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: 0 }));
afterAll(() => void vi.useRealTimers());
/**
 * Moves the clock on by one millisecond and lets waiting work run.
 */
const settled = () => {
  vi.setSystemTime(Date.now() + 1);
  return new Promise((go) => setImmediate(go));
};

const SETS = ['Reading', 'Writing'];
/**
 * Two names differ only in case, as do the folders `b` and `B`, to provoke clashes.
 */
const NAMES = ['paper.pdf', 'Paper.pdf', 'notes.md', 'talk.mp3'];
const FOLDERS = ['a', 'b', 'a/b', 'B'];

/**
 * With FROM=5 and SEEDS=10 the seeds are 5 to 14; without them, 1 to 4.
 */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 4) }, (_, at) => Number(process.env.FROM ?? 1) + at);

describe.each(seeds)('sources moved about in two windows, seed %i', (seed) => {
  test.each([0, 0.1])('all stay when %f of the writes fail', async (failures) => {
    const dice = new Dice(seed);
    const disk = new SimulatedDisk(dice, settled);
    const first = await disk.open();
    for (const set of SETS) await disk.until(first.vault.createSet(set));
    await disk.open();
    // Set only now, so that the sets and both windows are in place before writes may fail.
    disk.failures = failures;

    const texts = new Set<string>();
    let written = 0;
    const trash: [set: string, trashPath: string, path: string][] = [];
    // The bounds add up: a roll from 0.25 up to 0.4 renames, which is 15 in 100. Without a source
    // to pick, it imports one.
    const act = async ({ vault }: Page): Promise<unknown> => {
      const set = dice.pick(SETS);
      const [name, folder, other] = [dice.pick(NAMES), dice.pick(FOLDERS), dice.pick(FOLDERS)];
      const source = dice.pick(vault.sets.get(set)?.sources ?? []) as SourceEntry | undefined;
      const way = dice.roll();
      if (way < 0.25 || !source) {
        const text = `text ${written++}`;
        const added = await vault.importSource(
          set,
          name,
          new TextEncoder().encode(text),
          dice.pick([undefined, folder]),
        );
        // Noted only once the import has succeeded, so a failed one is not expected on disk.
        texts.add(text);
        const notes = joinPath(set, annotationPath(added.path));
        await vault.fs.writeText(notes, `notes of ${text}`);
        texts.add(`notes of ${text}`);
        return vault.edit('Cite', (overlay) => createCard(overlay, { set, kind: 'excerpt', source: added.path }));
      }
      if (way < 0.4) return vault.renameSource(set, source.path, name);
      if (way < 0.5) return vault.moveSource(set, source.path, folder);
      if (way < 0.6) return vault.moveSourceToSet(set, source.path, dice.pick(SETS));
      if (way < 0.7) return trash.push([set, await vault.deleteSource(set, source.path), source.path]);
      if (way < 0.8) {
        // The entry leaves the list even if restoring fails; its text must still be found
        // somewhere.
        const [last] = trash.splice(-1);
        return last && vault.restoreSource(...last);
      }
      if (way < 0.85) return vault.createSourceFolder(set, folder);
      if (way < 0.9) return vault.moveSourceFolder(set, folder, other);
      if (way < 0.95) return vault.renameSourceFolder(set, folder, other.slice(-1));
      return vault.deleteSourceFolder(set, folder);
    };
    // Rejections are swallowed, as refusals and failed writes belong to the run; only the final
    // state counts.
    for (let step = 0; step < 150; step++) {
      // Only one of them works at a time, but hears late of what the other did.
      await disk.until(act(dice.pick(disk.pages)).catch(() => {}));
      if (dice.chance(0.3)) await disk.until(disk.deliver(dice.pick(disk.pages)));
    }
    await disk.settle();

    const decode = (content: string | Uint8Array) =>
      typeof content === 'string' ? content : new TextDecoder().decode(content);
    const there = [...disk.files.files.values()].map(decode);
    // Exactly one copy must exist: none means a loss, two a duplicate. Deleted sources count too,
    // as all files on the disk are searched.
    expect([...texts].filter((text) => there.filter((other) => other === text).length !== 1)).toEqual([]);
    const listed = (vault: Vault) =>
      [...vault.sets.values()].flatMap((set) => set.sources.map((source) => joinPath(set.id, source.path))).sort();
    // Leaves out paths with a part that begins with a dot, which `scanSources` does not list
    // either.
    const onDisk = [...disk.files.files.keys()].filter((path) => /^\w+\/sources\//.test(path) && !/\/\./.test(path));
    for (const { vault } of disk.pages) expect(listed(vault)).toEqual(onDisk.filter(sourceKindOf).sort());
  });
});
