/*
 * Tests the file work that pages ask of the main process: change notices, switching libraries,
 * import and export, interrupted writes, seeking in media and printing to PDF. Most tests share
 * one application started in `beforeAll`, so its library keeps what earlier tests wrote, and its
 * two scripted dialog answers are meant for the import test. The tests that switch the library or
 * kill the process start an application of their own, since either would spoil the shared one.
 */
import { spawnSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { type Application, createSandbox, startApplication } from '../harness/index.ts';

declare global {
  interface Window {
    heard: { paths: string[]; at: number }[];
  }
}

let application: Application;
let page: Page;
/**
 * Filled in by `beforeAll`, once the sandbox exists. The import test writes the two files to be
 * picked just before it needs them.
 */
const picked = { film: '', paper: '', out: '' };

beforeAll(async () => {
  const sandbox = createSandbox();
  // Must be there before the start, because the very first page is expected in this language.
  sandbox.write({ 'data/lang.json': '{"lang":"ja"}' });
  for (const [name, file] of [
    ['film', 'film.mp4'],
    ['paper', 'paper.pdf'],
    ['out', 'out.txt'],
  ] as const) {
    picked[name] = join(sandbox.home, file);
  }
  // The open dialog takes the first answer, a list, and the save dialog the second, a single path.
  // Another dialog opened earlier in this application would use them up.
  application = await startApplication({ sandbox, answers: [[picked.film, picked.paper], picked.out] });
  page = application.page;
});

it('shows its first page in the language of the main process', async () => {
  expect(await page.evaluate(() => document.documentElement.lang)).toBe('ja');
});

const listen = (page: Page) =>
  page.evaluate(() => {
    window.heard = [];
    // Times come from `Date.now()` because they are compared between two windows, and
    // `performance.now()` counts from a different origin in each.
    window.kq.onVaultChanged((paths) => window.heard.push({ paths, at: Date.now() }));
  });

it('tells the other window of a write, once and after about 120 ms', async () => {
  const reader = await application.newWindow();
  const pages = [page, reader];
  for (const each of pages) await listen(each);

  const started = await page.evaluate(async () => {
    const now = Date.now();
    // Both writes start together, and the test leaves open whether one notice or several report
    // them. That is why the paths are flattened and sorted before they are compared.
    await Promise.all(['a', 'b'].map((card) => window.kq.fs.writeText(`set/cards/${card}.md`, '一')));
    return now;
  });
  await reader.waitForFunction(() => window.heard.length > 0);
  // A repeated notice would arrive during this pause and show up as a duplicate path.
  await wait(800);
  const heard = await reader.evaluate(() => window.heard);
  expect(heard.flatMap(({ paths }) => paths).sort()).toEqual(['set/cards/a.md', 'set/cards/b.md']);
  expect(heard[0]!.at - started).toBeGreaterThanOrEqual(115);
  expect(heard[0]!.at - started).toBeLessThan(1000);
  // The window that wrote is not told of its own change.
  expect(await page.evaluate(() => window.heard)).toEqual([]);

  // Another program, on the other hand, is news to both.
  mkdirSync(join(application.sandbox.library, 'set/sources'), { recursive: true });
  // Written by the test process, not through a window, so no window counts as its author.
  writeFileSync(join(application.sandbox.library, 'set/sources/dropped.pdf'), '%PDF');
  for (const each of pages) {
    await each.waitForFunction(() => window.heard.at(-1)?.paths.includes('set/sources/dropped.pdf'));
  }
});

it('moves every window to the chosen library, and last words to the former one', async () => {
  const sandbox = createSandbox();
  const other = join(sandbox.home, 'Other');
  mkdirSync(other);
  // The empty list stands for a dialog closed without a choice, for which `choose` gives null. The
  // second answer picks the folder.
  const moved = await startApplication({ sandbox, answers: [[], [other]] });
  const chooser = moved.page;
  const second = await moved.newWindow();
  // `pagehide` fires as the switch reloads this window. What it writes then must still go to the
  // library the page belonged to.
  await second.evaluate(() => addEventListener('pagehide', () => void window.kq.fs.writeText('last.md', 'words')));

  expect(await chooser.evaluate(() => window.kq.vault.choose())).toBeNull();
  // Listening starts before the choice, or the load could be over before anyone waits for it.
  const reloaded = second.waitForEvent('load');
  expect(await chooser.evaluate(() => window.kq.vault.choose())).toBe(other);
  await reloaded;
  expect(await second.evaluate(() => window.kq.vault.current())).toBe(other);
  expect(readFileSync(join(moved.sandbox.library, 'last.md'), 'utf8')).toBe('words');
  expect(existsSync(join(other, 'last.md'))).toBe(false);
});

it('imports picked files and exports to a chosen place', async () => {
  writeFileSync(picked.film, 'film');
  writeFileSync(picked.paper, 'paper');
  const answers = await page.evaluate(async () => {
    // The film arrives as a path to be copied, the paper as bytes already read.
    const [media, document] = (await window.kq.openFiles()) as { path?: string; data?: Uint8Array }[];
    await window.kq.copyIn(media!.path!, 'set/sources/film.mp4');
    // No dialog gave out this path, so the copy is refused. The `catch` turns the refusal into its
    // message and lets the rest run.
    const refused = await window.kq.copyIn('/etc/hostname', 'set/sources/x').catch((error: Error) => error.message);
    return [
      new TextDecoder().decode(document!.data),
      refused,
      await window.kq.exporter.save('out.txt', document!.data!),
    ];
  });
  expect(answers[0]).toBe('paper');
  expect(answers[1]).toMatch(/^Error invoking remote method 'fs:copyIn': Error: /);
  expect(answers[2]).toBe(picked.out);
  expect(readFileSync(picked.out, 'utf8')).toBe('paper');
  expect(readFileSync(join(application.sandbox.library, 'set/sources/film.mp4'), 'utf8')).toBe('film');
});

it('leaves the former file whole when it is killed while it writes', async () => {
  const doomed = await startApplication();
  const writer = doomed.page;
  await writer.evaluate(() => window.kq.fs.writeText('notes/long.md', 'former'));
  const folder = join(doomed.sandbox.library, 'notes');
  // Deliberately not awaited, as the process is killed in the middle. At 3 bytes a character this
  // is 24 MB, enough to be caught while writing. The `catch` takes the rejection that comes when
  // the page dies.
  writer.evaluate(() => window.kq.fs.writeText('notes/long.md', '新'.repeat(8_000_000))).catch(() => {});
  // The new text goes to a `.partial` file in the same folder first. Its appearance means that the
  // write has begun, and the poll is short so as not to miss it.
  while (!readdirSync(folder).some((name) => name.endsWith('.partial'))) await wait(1);
  await doomed.kill();
  expect(readFileSync(join(folder, 'long.md'), 'utf8')).toBe('former');
});

/** A silent recording of 3 GB that takes no room on the disk. */
function longRecording(path: string): void {
  // The size fits the unsigned 32-bit fields of a WAV header, which end at 4,294,967,295, but
  // exceeds the signed limit of 2,147,483,647.
  const [size, rate] = [3_000_000_000, 48_000];
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(size - 8, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(2, 22);
  header.writeUInt32LE(rate, 24);
  // Two channels of 2 bytes make 4 bytes a frame, so 48,000 × 4 = 192,000 bytes a second. The
  // whole file lasts about 15,625 seconds.
  header.writeUInt32LE(rate * 4, 28);
  header.writeUInt16LE(4, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(size - 44, 40);
  const file = openSync(path, 'w');
  writeSync(file, header);
  // Extends the file past its 44 written bytes. The rest reads as zeros, which are silence in
  // 16-bit samples.
  ftruncateSync(file, size);
  closeSync(file);
}

/**
 * `rss=` prints the figure without a heading, so the output converts straight to a number, in
 * kilobytes.
 */
const memoryOf = (pid: number) =>
  Number(spawnSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' }).stdout);

it('seeks in a 3 GB recording at once, with flat memory', async () => {
  mkdirSync(join(application.sandbox.library, 'set/sources'), { recursive: true });
  longRecording(join(application.sandbox.library, 'set/sources/long.wav'));
  const before = memoryOf(application.process.pid!);
  const seeks = await page.evaluate(async () => {
    // The symbol is found by its description, as the test has no reference to the symbol itself.
    const link = Object.getOwnPropertySymbols(window).find((symbol) => symbol.description === 'lumivane.page')!;
    const { addresses } = (window as unknown as Record<symbol, { addresses: Record<string, string> }>)[link]!;
    const audio = new Audio(`${addresses['kq-media']}/vault/set/sources/long.wav`);
    const times: number[] = [];
    // Near the end, back to the start, then the middle: at 192,000 bytes a second, 15,000 lies
    // 2.88 GB into the file.
    for (const target of [15_000, 200, 9000]) {
      const start = performance.now();
      // The handlers are in place before the time is set, so the event cannot be missed. A failed
      // load rejects instead of leaving the test waiting.
      const sought = new Promise((resolve, reject) => {
        audio.onseeked = resolve;
        audio.onerror = () => reject(new Error(audio.error?.message));
      });
      audio.currentTime = target;
      await sought;
      times.push(performance.now() - start);
    }
    return times;
  });
  // Reading up to there would take far longer, also on a busy machine.
  for (const time of seeks) expect(time).toBeLessThan(6000);
  // Less than about 60 MB of growth, so the process cannot have kept the recording in memory.
  expect(memoryOf(application.process.pid!) - before).toBeLessThan(60_000);
});

it('prints HTML to a PDF whose text can be selected', async () => {
  // The image does not exist, and the PDF has to come out all the same.
  const html = '<!doctype html><meta charset="utf-8"><h1>可选的 words</h1><img src="missing.png">';
  const bytes = await page.evaluate(async (text) => [...(await window.kq.exporter.pdf(text))], html);
  const pdf = await getDocument({ data: new Uint8Array(bytes), verbosity: 0 }).promise;
  const { items } = await (await pdf.getPage(1)).getTextContent();
  // A PDF may break one line into several text items, so they are joined before the search. Items
  // without `str` carry no text.
  expect(items.map((item) => ('str' in item ? item.str : '')).join('')).toContain('可选的 words');
});
