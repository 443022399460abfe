/*
 * Checks that a note in the side pane and its Markdown file keep the same text, whatever happens
 * to either of them. Every test begins with startWithNote, which leaves the focus in the editor so
 * that keys can be sent to the page directly. Saving runs behind the typing, so the file is mostly
 * polled through stored; where it is read just once, an earlier step has already shown that
 * writing is over. Replies of the model are queued before the message that uses them.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gate, textOf } from '../harness/fake-model.ts';
import { answered, say } from '../zarize/steps.ts';
import { mainChat, newTab, row, showChat, shown, startInGarden, tab } from './steps.ts';

const soon = { timeout: 15_000 };
const editor = (page: Page) => shown(page).locator('.cm-content');
const button = (page: Page, name: string) => shown(page).getByRole('button', { name, exact: true });

/**
 * Opens a new note and waits for its focus. The returned stored reads the file anew at each call
 * and gives an empty string when there is none, so a file that was renamed away reads as empty.
 */
async function startWithNote() {
  const run = await startInGarden();
  await newTab(run.page, 'Quick note');
  await shown(run.page).locator('.cm-focused').waitFor();
  const file = join(run.app.sandbox.library, 'Chat notes/sources/Quick note.md');
  return { ...run, file, stored: () => (existsSync(file) ? readFileSync(file, 'utf8') : '') };
}

it('sends an attached note to the model, and restores an old version', async () => {
  const run = await startWithNote();
  const { page, model, file, stored } = run;
  await page.keyboard.press('Control+A');
  await page.keyboard.type('# Beds & "rows"\nWater at dawn');
  await button(page, 'Attach to message').click();
  model.reply('Noted.');
  await say(mainChat(page), 'When?');
  await answered(mainChat(page), 'Noted.');
  // The tab takes its title from the first line, but the file keeps its name. In the message the
  // title is escaped inside the tag's attribute, while the sentence before and the note's text
  // stay as typed.
  expect(textOf(model.requests.at(-1)!.body.messages.at(-1)!)).toContain(
    `(The user attached the note "Beds & "rows"", stored at ${file}. Full text:)\n` +
      '<note title="Beds &amp; &quot;rows&quot;">\n# Beds & "rows"\nWater at dawn\n</note>\n\nWhen?',
  );

  // Closes the tab, so that the note has to be opened again from the message it was attached to.
  await tab(page, 'Beds & "rows"').press('Delete');
  await page.locator('.user-attachments').getByRole('button').click();
  await shown(page).locator('.cm-focused').waitFor();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('All gone');
  await button(page, 'Version history').click();
  await page.locator('.note-versions .pane-row').nth(1).click();
  await page.locator('.note-history').getByText('Water at dawn').waitFor();
  await button(page, 'Restore this version').click();
  await expect.poll(stored, soon).toBe('# Beds & "rows"\nWater at dawn');
  // Restoring must not lose the text it replaces: the second row, which held the old text a moment
  // ago, now holds "All gone".
  await button(page, 'Version history').click();
  await page.locator('.note-versions .pane-row').nth(1).click();
  await page.locator('.note-history').getByText('All gone').waitFor();

  await newTab(page, 'Quick note');
  // The first note still holds the file name, so the new one is numbered.
  await editor(page).getByText('Quick note 2').waitFor();
  await button(page, 'More').click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => page.getByRole('tab').count(), soon).toBe(1);
});

it('follows a note that is renamed while it is typed in, with its versions', async () => {
  const run = await startWithNote();
  const { app, page, model, stored } = run;
  await page.keyboard.type('Water at dawn');
  await expect.poll(stored, soon).toContain('dawn');
  const typing = gate();
  const args = { set: 'Chat notes', source: 'Quick note.md', name: 'Beds' };
  model.reply({ after: typing, tools: [{ name: 'app_rename_source', args }] }, 'Renamed.');
  await say(mainChat(page), 'Rename it');
  await editor(page).click();
  await page.keyboard.press('Control+End');
  // Lets the model's rename go ahead just as the typing starts. The 39 characters at 60
  // milliseconds take over two seconds, so the file changes its name in the middle of them.
  typing.open();
  const words = ', and again at dusk when the sun is low';
  await page.keyboard.type(words, { delay: 60 });
  await answered(mainChat(page), 'Renamed.');
  const notes = join(app.sandbox.library, 'Chat notes');
  const file = join(notes, 'sources/Beds.md');
  await expect.poll(() => readFileSync(file, 'utf8'), soon).toContain(`Water at dawn${words}`);
  await button(page, 'Version history').click();
  await page.locator('.note-versions .pane-row').nth(1).waitFor();
  // Nothing may be left under the old name: no file written again by a late save, and no second
  // history beside the one that moved along.
  expect([stored(), readdirSync(join(notes, '.ai/notes'))]).toEqual(['', ['Beds.md']]);

  await button(page, 'Close').click();
  await editor(page).click();
  await page.keyboard.press('Control+End');
  const more = '. Then look at the roots in the morning';
  // As the file manager does it.
  const renamed = sleep(1000).then(() => renameSync(file, join(notes, 'sources/Rows.md')));
  await page.keyboard.type(more, { delay: 60 });
  // Waiting here also lets a failed rename fail the test.
  await renamed;
  const here = () => readFileSync(join(notes, 'sources/Rows.md'), 'utf8');
  await expect.poll(here, soon).toContain(`Water at dawn${words}${more}`);
  expect(readdirSync(join(notes, 'sources'))).toEqual(['Rows.md']);
  expect(readdirSync(join(notes, '.ai/notes'))).toEqual(['Rows.md']);
});

it('keeps what two windows type at once, and what is typed as the window closes', async () => {
  const run = await startWithNote();
  const { app, page, stored } = run;
  await page.keyboard.type('first\nsecond');
  await expect.poll(stored, soon).toContain('second');
  const other = await app.newWindow();
  await other.setViewportSize({ width: 1400, height: 860 });
  await showChat(other, 'Shed');
  await newTab(other, 'Files');
  await other.locator('.pane-head > .icon-btn').click();
  await row(shown(other), 'Quick note').click();
  await shown(other).locator('.cm-focused').waitFor();
  // Moves from the end of the second line to the end of the first, so that each window types in a
  // line of its own and the expected text doesn't depend on whose keys come first.
  await other.keyboard.press('ArrowUp');
  await other.keyboard.press('End');

  // Repeated three times, each text takes about four seconds to type, long enough for the two
  // windows to overlap.
  const [mine, theirs] = [' roses need water', ' tulips need sun'].map((words) => words.repeat(3)) as [string, string];
  await Promise.all([page.keyboard.type(mine, { delay: 80 }), other.keyboard.type(theirs, { delay: 80 })]);
  const whole = `# Quick note\nfirst${theirs}\nsecond${mine}`;
  await expect.poll(stored, soon).toBe(whole);
  for (const window of [page, other])
    await expect.poll(() => editor(window).innerText(), soon).toContain(`${theirs}\nsecond${mine}`);

  await other.close();
  await page.keyboard.type(' at last');
  // The window is closed right after the last key, without waiting for a save. Void keeps evaluate
  // from waiting for an answer out of a page that is going away.
  await page.evaluate(() => void window.kq.closeWindow());
  await app.ended();
  // Read once without polling, since after the application has ended nothing could still write the
  // file.
  expect(stored()).toBe(`${whole} at last`);
});

it.runIf(process.platform === 'linux')('keeps words that the disk refuses, or whose file was deleted', async () => {
  const run = await startWithNote();
  const { app, page, file, stored } = run;
  // Limits how large a file the running application may write. The colon at the end sets the soft
  // limit only; the hard one stays, so the limit can be lifted again later.
  const limitFiles = (size: string) => execFileSync('prlimit', [`--pid=${app.process.pid}`, `--fsize=${size}:`]);
  limitFiles('10');
  await page.keyboard.type('precious');
  await page.locator('.unsaved-notice').waitFor();
  // The stored heading has 13 bytes, more than the 10 allowed, so no version of the note can be
  // written. The old file has to stay whole, not cut off.
  expect(stored()).toBe('# Quick note\n');
  // Closing the tab and opening the note again must bring back the unsaved word, which the disk
  // doesn't have.
  await tab(page, 'Quick note').press('Delete');
  await row(shown(page), 'Quick note').click();
  await editor(page).getByText('precious').waitFor();
  // The file goes while the limit still holds, so the next save that succeeds has to create it
  // anew with the full text.
  rmSync(file);
  limitFiles('unlimited');
  await page.locator('.unsaved-notice').waitFor({ state: 'detached' });
  expect(stored()).toBe('# Quick note\nprecious');
  await editor(page).getByText('precious').waitFor();
});
