/*
 * Runs the watch against real temporary folders and its real thread, so expected reports are
 * polled for up to five seconds. The helper builds a tree, starts the watch and waits until it has
 * proved that it reports; tests then change the disk and look at the set of relative paths
 * gathered so far.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { watchDirectory } from './directory.ts';

async function watched() {
  const parent = mkdtempSync(join(tmpdir(), 'lumivane-watch-'));
  const root = join(parent, 'root');
  mkdirSync(join(root, 'set/sources'), { recursive: true });
  const seen = new Set<string>();
  const failed = vi.fn();
  // Separators become slashes, so that the same expectations hold on Windows.
  const watch = watchDirectory(root, (path) => seen.add(path.replaceAll('\\', '/')), failed);
  // Closed before the folder goes, since losing the root while watched can itself count as a
  // failure.
  onTestFinished(() => {
    watch.close();
    rmSync(parent, { recursive: true, force: true });
  });
  const put = (path: string) => writeFileSync(join(root, path), 'x');
  // The thread opens the watch at an unknown moment, so each try writes the file again until one
  // write is reported.
  await vi.waitFor(() => {
    put('ready');
    expect(seen).toContain('ready');
  }, 5000);
  // Further paths, such as parent folders, may be among the reports; only a missing one fails.
  const expectSeen = (...paths: string[]) =>
    vi.waitFor(() => expect([...seen]).toEqual(expect.arrayContaining(paths)), 5000);
  return { parent, root, seen, failed, watch, put, expectSeen };
}

it('sees files in folders that came later, in any way', async () => {
  const { parent, root, seen, put, expectSeen } = await watched();
  mkdirSync(join(root, 'made/sources'), { recursive: true });
  await expectSeen('made/sources');
  put('made/sources/a.pdf');
  mkdirSync(join(parent, 'elsewhere/deep'), { recursive: true });
  writeFileSync(join(parent, 'elsewhere/deep/b.pdf'), 'x');
  cpSync(join(parent, 'elsewhere'), join(root, 'copied'), { recursive: true });
  renameSync(join(parent, 'elsewhere'), join(root, 'moved'));
  await expectSeen('made/sources/a.pdf', 'copied/deep/b.pdf', 'moved/deep/b.pdf');

  renameSync(join(root, 'moved'), join(parent, 'gone'));
  // Lets the reports of the move arrive before the set is emptied.
  await wait(100);
  seen.clear();
  writeFileSync(join(parent, 'gone/deep/c.pdf'), 'x');
  // Written after c.pdf, this marks the point by which a report of c.pdf would be expected too.
  put('set/sources/last');
  await expectSeen('set/sources/last');
  expect([...seen].filter((path) => path.endsWith('c.pdf'))).toEqual([]);
});

it('goes on seeing a file that editors replace', async () => {
  const { root, seen, put, expectSeen } = await watched();
  // Twice, because a watch tied to the file instead of its folder would lose it with the first
  // replacement.
  for (const _ of [1, 2]) {
    seen.clear();
    put('set/new');
    renameSync(join(root, 'set/new'), join(root, 'set/sources/a.md'));
    await expectSeen('set/sources/a.md');
  }
});

it('says nothing after it was closed', async () => {
  const { seen, failed, watch, put } = await watched();
  seen.clear();
  // The thread holds paths back for 40 ms, so closing right away comes before this one is
  // delivered.
  put('late');
  watch.close();
  watch.close();
  await wait(200);
  expect([seen.size, failed.mock.calls.length]).toEqual([0, 0]);
});

it('reports a missing folder once, and not during the call', async () => {
  const failed = vi.fn();
  watchDirectory(join(tmpdir(), 'lumivane-missing'), () => {}, failed);
  expect(failed).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(failed).toHaveBeenCalledTimes(1), 5000);
});

it('tells what changed before the watch stood', async () => {
  const root = mkdtempSync(join(tmpdir(), 'lumivane-watch-'));
  writeFileSync(join(root, 'old'), 'x');
  // Puts the old file clearly before the start time, which is set back by 10 ms; only the later
  // file may be told.
  await wait(50);
  const seen = new Set<string>();
  const watch = watchDirectory(root, (path) => seen.add(path), vi.fn());
  onTestFinished(() => {
    watch.close();
    rmSync(root, { recursive: true });
  });
  writeFileSync(join(root, 'early'), 'x');
  await vi.waitFor(() => expect([...seen]).toEqual(['early']), 5000);
});
