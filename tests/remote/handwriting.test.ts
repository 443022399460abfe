/*
 * Pairs a phone with the running application, opens one empty ink file on both screens and draws
 * on each side in turn, then on both at once. Strokes are counted on the opposite screen as they
 * arrive and at the end in the file on disk, while the phone's live pushes are recorded to see
 * what they carry.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { handOn, line, strokesOn } from '../ink/hand.ts';
import { patient } from '../ink/steps.ts';
import { pairedPhone, startForPhones } from './steps.ts';

it('shows what is written on the phone on the computer, and the other way round, also at the same moment', {
  timeout: 180_000,
}, async () => {
  const { app, port, sandbox } = await startForPhones(bookWith({ 'sources/c.inkcanvas': JSON.stringify({ ink: [] }) }));
  const { page } = app;
  const phone = await pairedPhone(app, port, 'operate');
  const pushes: string[] = [];
  // The listener has to stand before the first stroke, since the check further down expects
  // exactly one push for it.
  phone.on('request', (request) => {
    if (request.url().endsWith('/live/push')) pushes.push(request.postData() ?? '');
  });
  await openBook(page, 'c.inkcanvas');
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.locator('.ink-stage').waitFor();
  const here = await handOn(page.locator('.ink-stage'));
  const there = await handOn(phone.locator('.ink-stage'));
  await there.write(line([0.2, 0.4], [0.7, 0.5]));
  await expect.poll(() => strokesOn(page), patient).toBe(1);
  // Only what is new travels.
  expect(pushes.map((push) => Object.keys(JSON.parse(push)))).toEqual([['cid', 'path', 'delta', 'base']]);
  await here.write(line([0.2, 0.2], [0.4, 0.2]));
  await expect.poll(() => strokesOn(phone), patient).toBe(2);
  for (const y of [0.3, 0.35, 0.4]) {
    await Promise.all([here.write(line([0.3, y], [0.5, y])), there.write(line([0.3, 1 + y], [0.8, 1 + y]))]);
  }
  // One stroke from the phone, one from the computer and three rounds of two make 1 + 1 + 6 = 8.
  for (const place of [page, phone]) await expect.poll(() => strokesOn(place), patient).toBe(8);
  const stored = JSON.parse(readFileSync(sandbox.path('data/Library/Book/sources/c.inkcanvas'), 'utf8'));
  expect(stored.ink).toHaveLength(8);
});
