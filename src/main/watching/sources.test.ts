/*
 * Drives the source watch with a fake clock and a fake disk, to check batching and the telling
 * apart of own and foreign changes. The helper records each start with its callbacks; a test sets
 * times on the disk, sends paths as a watcher would, and moves the clock past the batch delay to
 * read what came through.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createSourceWatch, sourceFolders } from './sources.ts';

// Date is faked as well, so marks and disk times share one clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function sourceWatch() {
  const starts: { root: string; report: (path: string) => void; fail: () => void; close: () => void }[] = [];
  // Change times by path; a path without an entry counts as gone.
  const disk = new Map<string, number>();
  const watch = createSourceWatch({
    start(root, report, fail) {
      const close = vi.fn();
      starts.push({ root, report, fail, close });
      return { close };
    },
    toLibraryPath: (path) => path,
    changedAt: async (_, path) => disk.get(path) ?? null,
  });
  const changed = vi.fn();
  watch.watchSources('/library', changed);
  const report = (path: string) => starts.at(-1)!.report(path);
  const write = (...paths: string[]) => {
    for (const path of paths) disk.set(path, Date.now());
    paths.forEach(report);
  };
  // Waits out one batch delay and empties the recorded calls, so each reading holds only what is
  // new since the last.
  const reported = async () => {
    await vi.advanceTimersByTimeAsync(400);
    return changed.mock.calls.splice(0).flat(2).sort();
  };
  return { ...watch, starts, disk, changed, report, write, reported };
}

it('reports sources in batches and nothing else', async () => {
  const { report, changed } = sourceWatch();
  // These fail for a second segment other than "sources", or for a segment that starts with a dot.
  const others = ['set/cards/a.md', 'set/sources/.DS_Store', '.trash/sources/a.pdf', 'set', 'sources'];
  for (const path of ['set/sources/a.pdf', ...others, 'set/sources/a.pdf', 'set/sources']) report(path);
  await vi.advanceTimersByTimeAsync(399);
  expect(changed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(changed.mock.calls).toEqual([[['set/sources/a.pdf', 'set/sources']]]);
});

it('leaves out what the application has written, moved or removed', async () => {
  const { markOwn, disk, write, report, reported } = sourceWatch();
  write('set/sources', 'set/sources/x', 'set/sources/x/a.pdf');
  // Marking the file also notes the folders above it as made, which keeps their reports out.
  markOwn(['set/sources/x/a.pdf']);
  expect(await reported()).toEqual([]);

  disk.set('moved', Date.now());
  // "set" is not on the disk, so its mark holds null and covers the removed paths below it. The
  // mark of "moved" covers the file below, whose time is 1000 ms older.
  markOwn(['set', 'moved']);
  ['set/sources/x/a.pdf', 'set/sources/x'].forEach((path) => void disk.delete(path));
  for (const path of ['set/sources/x/a.pdf', 'set/sources/x']) report(path);
  disk.set('moved/sources/x/a.pdf', Date.now() - 1000);
  report('moved/sources/x/a.pdf');
  expect(await reported()).toEqual([]);
});

it('reports what others do right after the application, and right where it was', async () => {
  const { markOwn, disk, write, report, reported } = sourceWatch();
  // A folder marked as made covers itself but nothing inside it, so the file still comes through.
  markOwn(['new/sources'], true);
  write('new/sources', 'new/sources/a.pdf');
  expect(await reported()).toEqual(['new/sources/a.pdf']);

  disk.set('set', Date.now());
  write('set/sources/own.md');
  markOwn(['set', 'set/sources/own.md']);
  // Both files now get times 10 ms later than the marks hold, so neither passes as the
  // application's own.
  await vi.advanceTimersByTimeAsync(10);
  write('set/sources/copied.pdf', 'set/sources/own.md');
  expect(await reported()).toEqual(['set/sources/copied.pdf', 'set/sources/own.md']);
  // The marks hold times, not null, so a file that has vanished was removed by someone else.
  disk.delete('set/sources/own.md');
  report('set/sources/own.md');
  expect(await reported()).toEqual(['set/sources/own.md']);
});

it('follows one library at a time and tries a failed one again', () => {
  const { starts, changed, report, watchSources } = sourceWatch();
  watchSources('/library', changed);
  expect(starts.length).toBe(1);
  report('set/sources/a.pdf');
  // Changing the library drops the batch still waiting for the old one.
  watchSources('/other', changed);
  expect(starts[0]!.close).toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(changed).not.toHaveBeenCalled();
  // A failure forgets the root, so asking for the same one starts a new watch instead of returning
  // early.
  starts[1]!.fail();
  watchSources('/other', changed);
  expect(starts.map(({ root }) => root)).toEqual(['/library', '/other', '/other']);
});

it('looks only into folders that can hold sources', () => {
  const folders = ['set', 'set/sources', 'set/sources/x/y', 'set/cards', 'set/sources/.git', '.vibe', '.vibe/sources'];
  expect(folders.filter((folder) => sourceFolders.test(folder))).toEqual(['set', 'set/sources', 'set/sources/x/y']);
});
