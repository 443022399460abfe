/*
 * Starts an application whose library holds the given source files, and offers the steps that ink
 * tests repeat on it. `start` opens the first source and hands back the application's own members
 * together with readers of the sandbox's disk. The other steps act on a page passed to them,
 * except `turnedPages`, which makes a PDF to be used as a source. `exportSource` relies on
 * `start`, whose scripted dialog answers decide the name of the exported file.
 */
import { existsSync, readFileSync } from 'node:fs';
import { degrees, PDFDocument, rgb } from '@cantoo/pdf-lib';
import type { Page } from 'playwright-core';
import { type BookCard, bookWith, openBook } from '../harness/book.ts';
import type { Files } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

export const SLOW = 150_000;
export const patient = { timeout: 20_000 };
export const notebook = JSON.stringify({ v: 1, aspect: Math.SQRT2, pages: [{ id: 'p', bg: 'blank', ink: [] }] });

const renewed = renewedApplication(({ env }) => ({ env }));

export async function start(sources: Files, cards?: BookCard[]) {
  const files = bookWith(
    Object.fromEntries(Object.entries(sources).map(([name, bytes]) => [`sources/${name}`, bytes])),
    cards,
  );
  // The same path five times over answers up to five dialogs, so repeated exports all go to one
  // file.
  const application = await renewed(({ path }) => ({ files, answers: Array(5).fill(path('home/out.pdf')) }));
  // The first key decides what is opened, so `sources` must not be empty and its order matters.
  await openBook(application.page, Object.keys(sources)[0]!);
  const { sandbox } = application;
  const file = sandbox.path('home/out.pdf');
  const folder = sandbox.path('data/Library/Book/sources');
  // A file that does not exist yet reads as empty text, so this can be polled before the first
  // save.
  const stored = (name: string) => (existsSync(`${folder}/${name}`) ? readFileSync(`${folder}/${name}`, 'utf8') : '');
  return {
    ...application,
    file,
    folder,
    stored,
    // Two strokes leave two `"pts"` keys, which split the text into three pieces, giving 2. Empty
    // text is one piece and gives 0.
    storedStrokes: (name: string) => stored(name).split('"pts"').length - 1,
  };
}

/** Lets fingers write from the next load on. An open sheet of paper keeps its settings once it has taken the pen. */
export async function letFingersWrite(page: Page, isPaper = true): Promise<void> {
  if (isPaper) await page.getByRole('button', { name: '钢笔', pressed: true }).waitFor();
  await page.evaluate(() => localStorage.setItem('kq:ink', '{"finger":true}'));
  await page.reload();
}

/**
 * Names must match in full, and the last match wins where several buttons share one.
 */
export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click();

export async function exportSource(page: Page, name: string, entry = '导出 PDF…'): Promise<void> {
  await page.locator(`[data-source="sources/${name}"]`).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry }).click();
  // This click is also the wait for the export to end. The name in it must match the path that
  // `start` answers with.
  await page.getByRole('button', { name: '已导出：out.pdf' }).click({ timeout: 90_000 });
}

/** Pages that are 600 by 800 as they are shown, with a blue square at 0.5 to 0.6 of their width, across and down. */
export async function turnedPages(...turns: number[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  for (const turn of turns) {
    // Sides are swapped for quarter turns: a page of 800 by 600 turned by 90 is shown as 600 by
    // 800.
    const [width, height] = turn % 180 ? [800, 600] : [600, 800];
    const page = pdf.addPage([width + 50, height + 70]);
    // The visible part starts at 20, 30 inside a larger sheet, so positions that leave out this
    // offset come out wrong.
    page.setCropBox(20, 30, width, height);
    page.setRotation(degrees(turn));
    // Corners count from the bottom left of the unturned page. With no turn, 440 + 60 = 500 is the
    // top edge, 300 below the top of 800, which is half the width of 600. Only these four turns
    // have an entry; any other throws here.
    const [x, y] = { 0: [300, 440], 90: [300, 300], 180: [240, 300], 270: [440, 240] }[turn]!;
    page.drawRectangle({ x: 20 + x!, y: 30 + y!, width: 60, height: 60, color: rgb(0, 0, 1) });
    page.drawText(`Turned by ${turn}`, { x: 80, y: height - 40, size: 14 });
    if (turn === 0) page.drawText('Near the end', { x: 80, y: 150, size: 14 });
  }
  return pdf.save();
}
