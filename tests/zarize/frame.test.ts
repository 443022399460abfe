/*
 * Tests the chat window around the conversation: drafts, the list of chats and its menus,
 * attachments, side chats, split view and settings. Most tests call `start`, which writes saved
 * chats into a fresh library before the page opens, and then work with the page through `row`,
 * `item` and `fromRowMenu`. Results are checked in three places: on the page, in the files below
 * `.vibe`, and in the requests that reached the fake model.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { gate, textOf } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, composer, openZarize, say } from './steps.ts';

const soon = { timeout: 15_000 };

const renewed = () => renewedApplication(({ env }) => ({ env, language: 'en' }));
/** New chats begin in the project that was open last. */
const [withProject, withoutProject] = [renewed(), renewed()];

/** Opens Zarize in English, with a saved chat of each title in the project `shop`. */
async function start(...titles: string[]) {
  // A test without titles gets an application in which these tests have opened no project, so its
  // new chat does not begin in `shop`.
  const begin = titles.length > 0 ? withProject : withoutProject;
  const app = await begin(({ path }) => {
    const files: Record<string, string> = { 'home/shop/a.txt': 'a' };
    for (const [at, title] of titles.entries()) {
      const messages = [
        { role: 'user', text: `About ${title}`, tools: [], cp: title },
        { role: 'assistant', text: `${title} it is.`, tools: [] },
      ];
      // Each further title is dated a day earlier, so the first one is the newest:
      // `start('Coupons', 'Build')` dates them 20 and 19 January.
      const created = new Date(2026, 0, 20 - at).toISOString();
      const chat = { id: title, title, created, updated: created, project: path('home/shop'), messages };
      // The id and the file name are the title given here. Renaming a chat later changes its title
      // but not its file, so tests go on reading `Build.json`.
      files[`data/Library/.vibe/.ai/chats/${title}.json`] = JSON.stringify(chat);
    }
    return { files };
  });
  const { page, model, sandbox } = app;
  model.always('Fine.');
  await page.setViewportSize({ width: 1480, height: 860 });
  await openZarize(page);
  const inVibe = (path: string) => join(sandbox.library, '.vibe', path);
  return { app, page, model, inVibe };
}

/**
 * `hasText` looks for a part of the row's text and ignores case, so `Build` would also find `Slow
 * build`. Titles within a test must differ enough to match one row.
 */
const row = (page: Page, title: string) => page.locator('li.vibe-row', { hasText: title });
const item = (page: Page, name: string) => page.getByRole('menu').getByText(name, { exact: true });

async function fromRowMenu(page: Page, title: string, action: string): Promise<void> {
  await row(page, title).click({ button: 'right' });
  await item(page, action).click();
}

it('keeps what is typed right after the click on a very large chat', async () => {
  const { page, inVibe } = await start('Tea', 'Tulips');
  const path = inVibe('.ai/chats/Tulips.json');
  const chat = JSON.parse(readFileSync(path, 'utf8'));
  // 4000 messages with 2000 letters each make about 8 million characters, so that loading takes
  // long enough for the typing to begin before the chat is there.
  const old = Array.from({ length: 4000 }, () => ({ ...chat.messages[1], thinkText: 'x'.repeat(2000) }));
  writeFileSync(path, JSON.stringify({ ...chat, messages: [...old, ...chat.messages], transcript: [] }));
  await row(page, 'Tulips').click();
  // Typed without waiting for the chat to open. The letters must end up in the composer of
  // `Tulips`, neither lost nor left in the chat shown before.
  for (const letter of 'Go on') await page.keyboard.press(letter);
  await page.locator('.vibe-row.on', { hasText: 'Tulips' }).waitFor();
  await expect.poll(() => composer(page).inputValue(), soon).toBe('Go on');
  // Shows that the composer still has the focus once the chat is loaded, with the caret after the
  // text already typed.
  await page.keyboard.type('!');
  expect(await composer(page).inputValue()).toBe('Go on!');
  await row(page, 'Tea').click();
  await page.locator('.vibe-row.on', { hasText: 'Tea' }).waitFor();
  // The text belongs to `Tulips`, so another chat must open with an empty composer.
  expect(await composer(page).inputValue()).toBe('');
});

it('makes the text larger from the menu of a chat, and in a narrow window leads to its turns', async () => {
  const { page } = await start('Tea');
  const answer = page.locator('.chat-thread .md', { hasText: 'Tea it is.' });
  const size = () => answer.evaluate((element) => Number.parseFloat(getComputedStyle(element).fontSize));
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await row(page, 'Tea').click();
  await answer.waitFor();
  const before = await size();
  await button('Chat menu').click();
  await button('Larger text').click();
  await expect.poll(size, soon).toBeGreaterThan(before);
  await page.keyboard.press('Escape');

  // About 10,000 characters push the first turn far up, out of view.
  await say(page, `A long question${' word'.repeat(2000)}`);
  await answered(page, 'Fine.');
  await page.setViewportSize({ width: 420, height: 700 });
  await button('Chat menu').click();
  await page.getByRole('menuitem', { name: 'Go to turn' }).click();
  await page.getByText('Turn 1 · About Tea').click();
  // At the end of the thread the answer lies above the window and its top is negative. A positive
  // value means that the thread has scrolled back to the first turn.
  await expect.poll(() => answer.evaluate((element) => element.getBoundingClientRect().top > 0), soon).toBe(true);
});

it('leads to the settings while there is no model, and keeps what was typed', async () => {
  // Started directly rather than through `start`, since this test needs an application in which no
  // model is set up.
  const { page } = await startApplication({ language: 'en' });
  await openZarize(page);
  await page.getByRole('button', { name: 'Set up a model' }).waitFor();
  await say(page, 'Hello');
  await page.getByRole('heading', { name: 'AI models' }).waitFor();
  expect(await composer(page).inputValue()).toBe('Hello');
});

it('keeps unsent text, tells of other chats, and pins, renames, archives and finds them', async () => {
  const { app, page, model, inVibe } = await start('Coupons', 'Build');
  const newChat = page.locator('.chat-sidebar').getByRole('button', { name: 'New chat', exact: true });
  await row(page, 'Coupons').click();
  await page.getByText('Coupons it is.').waitFor();
  const working = gate();
  // The answer stops after `Working` until the gate opens, which leaves time to type a draft and
  // move to a new chat while it runs.
  model.reply({ text: ['Working', working] });
  await say(page, 'Go on');
  await composer(page).fill('half a thought');
  await newChat.click();
  await page.getByRole('heading', { name: /shop/ }).waitFor();
  // Goes to whatever has the focus, so this also requires the new chat to have put the caret into
  // its composer.
  await page.keyboard.type('a new idea');
  // The list has to show the progress of a chat that is not open, and `Done` once its answer is
  // complete.
  await row(page, 'Coupons').getByText('Working').waitFor();
  working.open();
  await row(page, 'Coupons').getByText('Done').click();
  // Each chat gets back its own draft, the running one as well as the new one.
  await expect.poll(() => composer(page).inputValue(), soon).toBe('half a thought');
  await newChat.click();
  await expect.poll(() => composer(page).inputValue(), soon).toBe('a new idea');
  expect(await row(page, 'Coupons').innerText()).toContain('Draft');

  await fromRowMenu(page, 'Build', 'Pin');
  await page.getByRole('region', { name: 'Pinned' }).getByText('Build').waitFor();
  await fromRowMenu(page, 'Build', 'Rename');
  // The line break is typed as Enter, which confirms the new name.
  await page.keyboard.type('Slow build\n');
  await fromRowMenu(page, 'Slow build', 'Archive');
  await row(page, 'Slow build').waitFor({ state: 'detached' });
  const saved = JSON.parse(readFileSync(inVibe('.ai/chats/Build.json'), 'utf8'));
  // Archiving sets a flag and leaves both messages in the file. `messages` is compared by its
  // length alone.
  expect(saved).toMatchObject({ title: 'Slow build', archived: true, messages: { length: 2 } });

  await composer(page).press('Escape');
  await page.keyboard.press('ControlOrMeta+k');
  // The search has to find an archived chat too, though its row has left the list.
  await page.keyboard.type('slow\n');
  await page.getByText('Build it is.').waitFor();

  // The folder disappears while its chat is open, so the button has to tell of it instead of
  // opening anything.
  rmSync(app.sandbox.path('home/shop'), { recursive: true });
  await page.locator('.vp-buttons').getByRole('button', { name: 'Open folder' }).click();
  await page.getByText('The folder no longer exists').waitFor();
});

it('sends no word that is being composed, shrinks a photo, uploads a file, and cleans up after a deleted chat', async () => {
  const { page, model, inVibe } = await start();
  const devtools = await page.context().newCDPSession(page);
  await composer(page).focus();
  await devtools.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  // 229 is the key code browsers report while an input method handles the key. This Enter belongs
  // to the composition and must not send the message.
  await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await devtools.send('Input.insertText', { text: '你好' });
  expect(await composer(page).inputValue()).toBe('你好');

  const png = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: 'teal' } })
      .png()
      .toBuffer();
  const attach = async (entry: string, ...files: { name: string; mimeType: string; buffer: Buffer }[]) => {
    await page.getByRole('button', { name: 'Add pictures or files' }).click();
    // The wait has to begin before the click: an event that came between two separate awaits would
    // be missed.
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), item(page, entry).click()]);
    await chooser.setFiles(files);
    // Waits for the first file only, so a file that is expected to fail must not come first.
    await page.getByRole('button', { name: `Remove ${files[0]!.name}` }).waitFor();
  };
  const small = await png(1200, 800);
  // Three cases in one choice: a photo that is too large, a picture that may go out unchanged, and
  // one cut off after 60 bytes, which begins like a PNG but cannot be decoded.
  await attach(
    'Add a picture',
    { name: 'photo.png', mimeType: 'image/png', buffer: await png(4000, 3000) },
    { name: 'small.png', mimeType: 'image/png', buffer: small },
    { name: 'broken.png', mimeType: 'image/png', buffer: small.subarray(0, 60) },
  );
  await page.getByText('broken.png can’t be opened').waitFor();
  await attach('Upload a file', { name: 'sales.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b') });
  await page.keyboard.press('Enter');
  // The second Enter follows at once and must not send the message again; one request is expected
  // below.
  await page.keyboard.press('Enter');
  await answered(page, 'Fine.');

  expect(model.requests).toHaveLength(1);
  const { last, body } = model.requests[0]!;
  expect(last).toMatch(/uploads\/sales\.csv.*你好/s);
  const content = body.messages.at(-1)!.content as { image_url?: { url: string } }[];
  // Takes the bytes out of the data URLs, where they follow the comma. Parts without a picture
  // give an empty list and so drop out.
  const [photo, unchanged] = content.flatMap(({ image_url }) =>
    image_url ? [Buffer.from(image_url.url.split(',')[1]!, 'base64')] : [],
  );
  // The longer side is brought down to 1600: 4000 by 3000 becomes 1600 by 1200, at 0.4 of its
  // size. The small picture has to arrive byte for byte.
  expect(await sharp(photo).metadata()).toMatchObject({ format: 'jpeg', width: 1600, height: 1200 });
  expect(unchanged).toEqual(small);
  const [folder] = readdirSync(inVibe('files'));
  expect(readFileSync(inVibe(`files/${folder}/uploads/sales.csv`), 'utf8')).toBe('a,b');

  await fromRowMenu(page, '你好', 'Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  // Chat file, pictures and uploads must all go. The folders can become empty because this test
  // started without saved chats.
  await expect
    .poll(() => ['.ai/chats', '.ai/images', 'files'].flatMap((path) => readdirSync(inVibe(path))), soon)
    .toEqual([]);
});

it('asks on the side without the main chat learning of it, and deletes side chats with their main chat', async () => {
  const { app, page, model, inVibe } = await start();
  const [main, side] = [page.locator('.vibe-area'), page.locator('.side-pane .pane-view:visible')];
  const lastRequest = () => model.requests.at(-1)!.body.messages.map(textOf).join('\n');
  // One answer for each of the four questions below, in the order in which they are asked,
  // whichever chat asks.
  model.reply('The secret is 42.', 'Blank answer.', 'Knowing answer.', 'Main again.');
  await say(main, 'First question');
  await answered(main, 'The secret is 42.');

  await page.getByRole('button', { name: 'Side chat' }).click();
  await say(side, 'Aside one');
  await answered(side, 'Blank answer.');
  // A side chat opened with the button learns the first question of the main chat as a hint, but
  // not what was answered, hence no `42.` in the request.
  expect(lastRequest()).toMatch(/side chat opened next to .*- First question\)\n\nAside one/s);
  expect(lastRequest()).not.toContain('42.');

  await say(main, '/side Aside two');
  await answered(side, 'Knowing answer.');
  // Opened with `/side`, the chat is given the main conversation so far, including the answer.
  expect(lastRequest()).toContain('The secret is 42.');
  await say(main, 'Second question');
  await answered(main, 'Main again.');
  expect(lastRequest()).not.toContain('Aside');
  // The side chats are not listed, although each has a file: one main chat and two side chats make
  // three files.
  expect(await page.locator('li.vibe-row').count()).toBe(1);
  await expect.poll(() => readdirSync(inVibe('.ai/chats')), soon).toHaveLength(3);

  await side.getByRole('button', { name: 'More' }).click();
  await item(page, 'Turn into a normal chat').click();
  await main.getByText('Knowing answer.').waitFor();
  const other = await app.newWindow();
  await other.locator('li.vibe-row').nth(1).waitFor();
  await fromRowMenu(page, 'First question', 'Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  for (const window of [page, other]) await row(window, 'First question').waitFor({ state: 'detached' });
  // The main chat takes the first side chat with it. The second one has become a normal chat and
  // stays.
  expect(readdirSync(inVibe('.ai/chats'))).toHaveLength(1);
  // The chat that stays works in the same folder.
  expect(existsSync(inVibe(`files/${readdirSync(inVibe('files'))[0]}`))).toBe(true);
});

it('shows three chats side by side, again after a restart, and one in a narrow window', async () => {
  const { app, page } = await start('Coupons', 'Build');
  await row(page, 'Coupons').click();
  await page.getByText('Coupons it is.').waitFor();
  await page.getByRole('button', { name: 'Split view' }).click();
  await item(page, 'Three side by side').click();
  await row(page, 'Build').click();
  await page.getByText('Build it is.').waitFor();

  const again = (await app.restart()).page;
  const titles = () => again.locator('.vp-title').allInnerTexts();
  await again.setViewportSize({ width: 1480, height: 860 });
  // The third pane was never given a chat, so it comes back as a new one.
  await expect.poll(titles, soon).toEqual(['Coupons', 'Build', 'New chat']);
  const divider = again.locator('.vibe-divider').first();
  await divider.hover();
  await again.mouse.down();
  // Dragged to the very edge, the divider stops at 20, its lower limit.
  await again.mouse.move(0, 400, { steps: 3 });
  await again.mouse.up();
  expect(await divider.getAttribute('aria-valuenow')).toBe('20');
  await divider.hover();
  await again.mouse.down();
  await again.mouse.move(700, 400, { steps: 3 });
  // Escape during the drag cancels it, so the divider returns to 20 although the pointer is at 700
  // when the button is released.
  await again.keyboard.press('Escape');
  await again.mouse.up();
  expect(await divider.getAttribute('aria-valuenow')).toBe('20');
  await again.setViewportSize({ width: 700, height: 860 });
  // With room for one pane, the chat opened last stays.
  await expect.poll(titles, soon).toEqual(['Build']);
});

it('changes the level and the engine from the composer, and rules and profiles in the settings', async () => {
  const { app, page, model } = await start('Coupons');
  await row(page, 'Coupons').click();
  await page.getByText('Coupons it is.').waitFor();
  await composer(page).press('Shift+Tab');
  await page.locator('.perm-dial').and(page.getByLabel('Permissions: Accept edits')).waitFor();
  await page.keyboard.type('/perm\n');

  const deny = page.getByRole('textbox', { name: 'Deny' });
  await deny.waitFor();
  // Saved elsewhere while the page shows the former rules.
  await page.evaluate(() => window.kq.agent.permRules({ op: 'add', list: 'allow', rule: 'Bash(ls)' }));
  // The spaces around the rule must not be saved; the one within it must.
  await deny.fill(' Bash(git push *) ');
  await deny.press('Enter');
  await page.locator('.perm-rules.allow').getByText('Bash(ls)').waitFor();
  const config = JSON.parse(readFileSync(join(app.sandbox.data, 'config.json'), 'utf8'));
  // Saving the new rule must not bring back the former list: the rule added elsewhere is still
  // there beside it.
  expect(config.vibePermRules).toEqual({ deny: ['Bash(git push *)'], ask: [], allow: ['Bash(ls)'] });

  await page.getByRole('button', { name: 'New profile' }).click();
  await page.keyboard.type('Terse\n');
  await page.getByRole('option', { name: 'Terse' }).waitFor({ state: 'attached' });
  // Takes the tool away from the new profile; `bash` is accordingly missing from the tools of the
  // request below.
  await page.getByRole('checkbox', { name: /bash/ }).click();
  await page.getByRole('checkbox', { name: /bash/, checked: false }).waitFor();
  await page.getByRole('textbox', { name: 'System prompt' }).fill('Be terse in {{project folder}}.');
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Engine: Revazez' }).click();
  await item(page, 'Reruvovid').click();
  await say(page, 'Hello');
  await answered(page, 'Fine.');
  const { system, tools } = model.requests[0]!;
  // The system prompt is exactly the profile's text, with the placeholder replaced by the path of
  // the project and nothing added.
  expect(system).toBe(`Be terse in ${app.sandbox.path('home/shop')}.`);
  expect(tools).toEqual(['read_file', 'write_file', 'edit_file', 'read_widget_guide', 'show_widget']);
});
