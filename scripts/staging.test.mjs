/*
 * Tries the staging functions on real files in fresh temporary folders. One test moves the clock
 * between builds and looks at which replaced files remain; the other leaves an old lock behind and
 * expects the job to run all the same.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { buildStaged, holdFolder, pruneReplaced, withLock } from './staging.mjs';

const HOUR = 3_600_000;

afterEach(() => void vi.useRealTimers());

it('keeps what a build replaces for a while, and for applications that had begun with it', async () => {
  const pages = mkdtempSync(join(tmpdir(), 'pages-'));
  const build = async (name) => {
    const made = await buildStaged(pages, (folder) => {
      mkdirSync(folder);
      writeFileSync(join(folder, name), name);
    });
    pruneReplaced(pages, made);
  };
  const there = () => ['1.js', '2.js', '3.js', '4.js'].filter((name) => existsSync(join(pages, name)));
  // Only the date is faked, so promises and timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  const later = (hours) => vi.setSystemTime(Date.now() + hours * HOUR);

  await build('1.js');
  holdFolder(pages);
  later(24);
  await build('2.js');
  later(24);
  await build('3.js');
  expect(there()).toEqual(['1.js', '2.js', '3.js']);

  // Without the holder only the grace of 30 minutes counts: 1.js, replaced 24 hours ago, goes,
  // while 2.js and 3.js were replaced at this very hour and stay until the next.
  rmSync(join(pages, `.holder-${process.pid}`));
  await build('4.js');
  expect(there()).toEqual(['2.js', '3.js', '4.js']);
  later(1);
  await build('4.js');
  expect(there()).toEqual(['4.js']);
});

it('does not wait for a build that a power cut has ended, though its number belongs to another process now', async () => {
  const lock = join(mkdtempSync(join(tmpdir(), 'lock-')), '.lock');
  writeFileSync(lock, String(process.ppid));
  // One second after 1970 lies before the machine's start, so the lock counts as abandoned
  // although the parent process runs.
  utimesSync(lock, 1, 1);
  expect(await withLock(lock, () => 'built')).toBe('built');
});
