import { spawnSync } from 'node:child_process';
import {
  closeSync,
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
import { expect, it } from 'vitest';
import { ended, isolatedData, startApplication } from './application.ts';

interface Bridge {
  newWindow(): Promise<void>;
  onVaultChanged(listener: (paths: string[]) => void): void;
  fs: { writeText(path: string, text: string): Promise<void>; readText(path: string): Promise<string | null> };
  exporter: { pdf(html: string): Promise<Uint8Array> };
}

declare global {
  interface Window {
    kq: Bridge;
    heard: { paths: string[]; at: number }[];
  }
}

const listen = (page: Page) =>
  page.evaluate(() => {
    window.heard = [];
    window.kq.onVaultChanged((paths) => window.heard.push({ paths, at: Date.now() }));
  });

it('tells the other window of a write, once and after about 120 ms', async () => {
  const application = await startApplication(isolatedData());
  const [writer] = await application.pages(1);
  await writer!.evaluate(() => window.kq.newWindow());
  const pages = await application.pages(2);
  const reader = pages.find((page) => page !== writer)!;
  for (const page of pages) await listen(page);

  const started = await writer!.evaluate(async () => {
    const now = Date.now();
    await window.kq.fs.writeText('set/cards/a.md', '一');
    await window.kq.fs.writeText('set/cards/a.md', '二');
    await window.kq.fs.writeText('set/cards/b.md', '三');
    return now;
  });
  await reader.waitForFunction(() => window.heard.length > 0);
  await wait(800);
  const heard = await reader.evaluate(() => window.heard);
  expect(heard.map(({ paths }) => paths)).toEqual([['set/cards/a.md', 'set/cards/b.md']]);
  expect(heard[0]!.at - started).toBeGreaterThanOrEqual(115);
  expect(heard[0]!.at - started).toBeLessThan(400);
  expect(await writer!.evaluate(() => window.heard)).toEqual([]);

  // Another program, on the other hand, is news to both.
  mkdirSync(join(application.library, 'set/sources'));
  writeFileSync(join(application.library, 'set/sources/dropped.pdf'), '%PDF');
  for (const page of pages) {
    await page.waitForFunction(() => window.heard.at(-1)?.paths.includes('set/sources/dropped.pdf'));
  }
});

it('leaves the former file whole when it is killed while it writes', async () => {
  const application = await startApplication(isolatedData());
  const [page] = await application.pages(1);
  await page!.evaluate(() => window.kq.fs.writeText('notes/long.md', 'former'));
  const folder = join(application.library, 'notes');
  page!.evaluate(() => window.kq.fs.writeText('notes/long.md', '新'.repeat(8_000_000))).catch(() => {});
  while (!readdirSync(folder).some((name) => name.endsWith('.partial'))) await wait(1);
  application.process.kill('SIGKILL');
  await ended(application.process);
  expect(readFileSync(join(folder, 'long.md'), 'utf8')).toBe('former');
});

/** A silent recording of 3 GB that takes no room on the disk. */
function longRecording(path: string): void {
  const [size, rate] = [3_000_000_000, 48_000];
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(size - 8, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(2, 22);
  header.writeUInt32LE(rate, 24);
  header.writeUInt32LE(rate * 4, 28);
  header.writeUInt16LE(4, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(size - 44, 40);
  const file = openSync(path, 'w');
  writeSync(file, header);
  ftruncateSync(file, size);
  closeSync(file);
}

const memoryOf = (pid: number) =>
  Number(spawnSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' }).stdout);

it('seeks in a 3 GB recording at once, with flat memory', async () => {
  const application = await startApplication(isolatedData());
  const [page] = await application.pages(1);
  mkdirSync(join(application.library, 'set/sources'), { recursive: true });
  longRecording(join(application.library, 'set/sources/long.wav'));
  const before = memoryOf(application.process.pid!);
  const seeks = await page!.evaluate(async () => {
    const link = Object.getOwnPropertySymbols(window).find((symbol) => symbol.description === 'lumivane.page')!;
    const { addresses } = (window as unknown as Record<symbol, { addresses: Record<string, string> }>)[link]!;
    const audio = new Audio(`${addresses['kq-media']}/vault/set/sources/long.wav`);
    const times: number[] = [];
    for (const target of [15_000, 200, 9000]) {
      const start = performance.now();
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
  for (const time of seeks) expect(time).toBeLessThan(2000);
  expect(memoryOf(application.process.pid!) - before).toBeLessThan(60_000);
});

it('prints HTML to a PDF whose text can be selected', async () => {
  const application = await startApplication(isolatedData());
  const [page] = await application.pages(1);
  const html = '<!doctype html><meta charset="utf-8"><h1>可选的 words</h1><img src="missing.png">';
  const bytes = await page!.evaluate(async (text) => [...(await window.kq.exporter.pdf(text))], html);
  const pdf = await getDocument({ data: new Uint8Array(bytes), verbosity: 0 }).promise;
  const { items } = await (await pdf.getPage(1)).getTextContent();
  expect(items.map((item) => ('str' in item ? item.str : '')).join('')).toContain('可选的 words');
});
