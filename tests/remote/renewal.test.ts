/*
 * Restarts the computer, or changes its library, while somebody is typing on a phone. An open page
 * has to be loaded anew at some point, but neither words nor cursor may be lost by it. Notes are
 * therefore checked in the file on the computer, and messages in the composer. The moment of the
 * reload is caught by a listener set up before whatever may cause it.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { bookWith } from '../harness/book.ts';
import type { Sandbox } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';
import { composer } from '../zarize/steps.ts';
import { pairedPhone, renewForPhones } from './steps.ts';

const LONG = { timeout: 180_000 };
const noteIn = (sandbox: Sandbox) => readFileSync(sandbox.path('data/Library/Book/cards/c0.md'), 'utf8');

/** A phone with the cursor in the note "Known". */
async function phoneInNote(answers?: Parameters<typeof renewForPhones>[1]) {
  const { app, port, sandbox } = await renewForPhones(bookWith({}, [{ title: 'Book', note: 'Known' }]), answers);
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.getByRole('button', { name: '笔记', exact: true }).tap();
  await phone.locator('.outline-note').first().tap();
  return { app, sandbox, line, phone };
}

it('takes no field from somebody who pauses in it after the computer has started anew', LONG, async () => {
  const { app, sandbox, phone } = await phoneInNote();
  await phone.keyboard.type(' and more');
  await app.restart();
  const renewed = phone.waitForEvent('load', { timeout: 60_000 });
  await phone.keyboard.type(' at once');
  await expect.poll(() => noteIn(sandbox), { timeout: 30_000 }).toContain('Known and more at once');
  // A reload during this pause would take the cursor away, and the words typed next would miss the
  // note.
  await phone.waitForTimeout(5000);
  await phone.keyboard.type(' and after a pause');
  // Leaving the field is what lets the awaited reload happen.
  await phone.evaluate(() => (document.activeElement as HTMLElement).blur());
  await renewed;
  expect(noteIn(sandbox)).toContain('Known and more at once and after a pause');
});

it('goes on with a message where the computer has started anew', LONG, async () => {
  const { app, port } = await renewForPhones();
  const phone = await pairedPhone(app, port, 'operate');
  await composer(phone).tap();
  await phone.keyboard.type('Half a');
  const renewed = phone.waitForEvent('load', { timeout: 60_000 });
  await app.restart();
  await renewed;
  // The focus has to be back without a tap, because the next words go to whatever element has it.
  await expect.poll(() => composer(phone).evaluate((box) => box === document.activeElement)).toBe(true);
  await phone.keyboard.type(' message');
  expect(await composer(phone).inputValue()).toBe('Half a message');
});

it('says where the words are when the computer has opened another library meanwhile', LONG, async () => {
  // The answer gives the folder that `vault.choose` opens further down.
  const { app, sandbox, line, phone } = await phoneInNote(({ path }) => [[path('home/Other')]]);
  line.cut();
  await phone.keyboard.type(' in a tunnel');
  await app.page.evaluate(() => window.kq.vault.choose());
  line.mend();
  // `noteIn` still reads the first library: the words must land there, although the computer has
  // another one open.
  await expect.poll(() => noteIn(sandbox), { timeout: 60_000 }).toContain('Known in a tunnel');
  // The notice is awaited only after the cursor has left the note.
  await phone.evaluate(() => (document.activeElement as HTMLElement).blur());
  const notice = phone.getByText('都在原来的书库「Library」里');
  await notice.waitFor({ timeout: 60_000 });
  await phone.getByRole('button', { name: '知道了' }).tap();
  await notice.waitFor({ state: 'detached' });
});
