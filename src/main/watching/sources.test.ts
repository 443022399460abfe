import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createSourceWatch, sourceFolders } from './sources.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function sourceWatch() {
  const starts: { root: string; report: (path: string) => void; fail: () => void; close: () => void }[] = [];
  const watch = createSourceWatch(
    (root, report, fail) => {
      const close = vi.fn();
      starts.push({ root, report, fail, close });
      return { close };
    },
    (path) => path,
  );
  const changed = vi.fn();
  watch.watchSources('/library', changed);
  return { ...watch, starts, changed, report: (path: string) => starts.at(-1)!.report(path) };
}

it('reports sources in batches and nothing else', () => {
  const { report, changed } = sourceWatch();
  const others = ['set/cards/a.md', 'set/sources/.DS_Store', '.trash/sources/a.pdf', 'set', 'sources'];
  for (const path of ['set/sources/a.pdf', ...others, 'set/sources/a.pdf', 'set/sources']) report(path);
  vi.advanceTimersByTime(399);
  expect(changed).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(changed.mock.calls).toEqual([[['set/sources/a.pdf', 'set/sources']]]);
});

it.each(['set/sources/x/a.pdf', 'set/sources', 'set/sources/x/a.pdf/inside'])(
  'takes %s for its own for 3 s after a mark, before or after the event',
  (path) => {
    const { report, changed, markOwn } = sourceWatch();
    report(path);
    markOwn(['set/sources/x/a.pdf']);
    vi.advanceTimersByTime(400);
    report(path);
    vi.advanceTimersByTime(2600);
    expect(changed).not.toHaveBeenCalled();
    report(path);
    vi.advanceTimersByTime(400);
    expect(changed).toHaveBeenCalledTimes(1);
  },
);

it('reports what others put into a folder that was just made', () => {
  const { report, changed, markOwn } = sourceWatch();
  markOwn(['set/sources'], false);
  for (const path of ['set/sources', 'set/sources/a.pdf']) report(path);
  vi.advanceTimersByTime(400);
  expect(changed.mock.calls).toEqual([[['set/sources/a.pdf']]]);
});

it('follows one library at a time and tries a failed one again', () => {
  const { starts, changed, report, watchSources } = sourceWatch();
  watchSources('/library', changed);
  expect(starts.length).toBe(1);
  report('set/sources/a.pdf');
  watchSources('/other', changed);
  expect(starts[0]!.close).toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(changed).not.toHaveBeenCalled();
  starts[1]!.fail();
  watchSources('/other', changed);
  expect(starts.map(({ root }) => root)).toEqual(['/library', '/other', '/other']);
});

it('looks only into folders that can hold sources', () => {
  const folders = ['set', 'set/sources', 'set/sources/x/y', 'set/cards', 'set/sources/.git', '.vibe', '.vibe/sources'];
  expect(folders.filter((folder) => sourceFolders.test(folder))).toEqual(['set', 'set/sources', 'set/sources/x/y']);
});
