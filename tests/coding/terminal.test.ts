/*
 * Drives a terminal tab in the side pane from the keyboard and judges it by the text of its rows,
 * or by files that the shell writes into the project folder. The tests start their own application
 * through startInGarden, open a tab and wait for a prompt before the first command. Between
 * commands they wait for a sign that the last program has finished, because input that comes too
 * early goes to the wrong program.
 */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { needPeer } from '../harness/index.ts';
import { newTab, showChat, startInGarden, tab } from '../side-pane/steps.ts';
import { composer, openZarize } from '../zarize/steps.ts';
import { enter, prompted, screenOf, soon } from './steps.ts';

it('runs full-screen programs and Chinese, follows its size, outlasts a reload and ends with the application', async (test) => {
  const [vi, top] = [needPeer(test, 'vi'), needPeer(test, 'top')];
  const garden = await startInGarden();
  const { app, page, project } = garden;
  const screen = () => screenOf(page).innerText();
  const shows = (text: string | RegExp) => expect.poll(screen, soon).toMatch(text);
  // A redirection creates its file before the command has written into it, so existence proves
  // nothing. The poll treats a missing file as empty text and waits for the closing newline, which
  // the returned text no longer has.
  const written = async (name: string) => {
    const read = () => (existsSync(`${project}/${name}`) ? readFileSync(`${project}/${name}`, 'utf8') : '');
    await expect.poll(read, soon).toMatch(/\n$/);
    return read().trim();
  };
  await newTab(page, 'Terminal');
  await prompted(page);

  await enter(page, `${vi} note.txt`);
  // vi marks lines past the end of the text with a tilde. Three in a row show that it has drawn
  // its screen and will take the next key.
  await shows(/~\s+~\s+~/);
  await page.keyboard.type('i');
  await page.keyboard.insertText('你好，花园');
  await page.keyboard.press('Escape');
  await enter(page, ':wq');
  expect(await written('note.txt')).toBe('你好，花园');
  // What is typed before the shell is back is lost.
  await shows(/note\.txt\s+.*[$#]/);
  await enter(page, top);
  await shows('PID');
  await page.keyboard.type('q');
  // The header of top must be gone first, or the next command would be typed into top.
  await expect.poll(screen, soon).not.toMatch('load average');

  await enter(page, 'clear; stty size > before');
  const before = await written('before');
  // Two sides of the size are compared: the rows the page draws, and what stty reads from the
  // terminal device. The page must have shrunk before stty is asked again.
  const rows = await screenOf(page).locator('> div').count();
  await page.setViewportSize({ width: 1400, height: 600 });
  await expect.poll(() => screenOf(page).locator('> div').count(), soon).toBeLessThan(rows);
  // The typed line holds on""ce, which the shell joins to once. Only the output can therefore
  // match, not the echo of the command.
  await enter(page, 'stty size > after; echo on""ce');
  expect(await written('after')).not.toBe(before);
  await shows('once');

  // String.raw leaves the backslashes to printf. The first sequence opens a hyperlink and the one
  // with an empty address closes it. Li''nk is split so that the exact text Link occurs in the
  // output alone.
  await enter(page, String.raw`printf '\e]8;;https://example.org/\aLi''nk\e]8;;\a\n'`);
  const link = screenOf(page).getByText('Link', { exact: true });
  await link.hover({ force: true });
  await page.locator('.vt-host[title="https://example.org/"]').waitFor();
  await link.click({ force: true });
  expect(await written('../opened')).toBe('https://example.org/');

  await page.reload();
  await shows('once');
  // The click gives the terminal the keyboard again after the reload.
  await screenOf(page).click({ force: true });
  await enter(page, 'exit 3');
  await shows('has ended (3)');
  // Exactly one match shows that the output from before the reload was brought back without being
  // doubled.
  expect((await screen()).match(/once/g)).toHaveLength(1);

  // Enter on an ended terminal starts a new shell in the same tab.
  await page.keyboard.press('Enter');
  await shows(/terminal\s+.*[$#]/s);
  // $$ is the shell and $! the sleep in its background, so the file holds two ids with a space
  // between.
  await enter(page, 'sleep 600 & echo $$ $! > pids');
  const pids = (await written('pids')).split(' ');
  await app.quit();
  // A process that has ended but was not yet collected keeps its folder in /proc, while its cwd no
  // longer resolves. Looking at cwd counts it as gone.
  const isAlive = (pid: string) => existsSync(`/proc/${pid}/cwd`);
  await expect.poll(() => pids.filter(isAlive), soon).toEqual([]);
});

it('comes back to a new chat after a look at another and after a reload, and says when its project folder is gone', async () => {
  const garden = await startInGarden();
  const { page, project } = garden;
  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  // With no row marked, the new chat has replaced the selected one, and the terminal opened next
  // belongs to it.
  await page.locator('.vibe-row.on').waitFor({ state: 'detached' });
  await newTab(page, 'Terminal');
  await prompted(page);
  await enter(page, 'echo still""here; pwd');
  await expect.poll(() => screenOf(page).innerText(), soon).toMatch(/stillhere\s+.*garden/);
  await showChat(page, 'Shed');
  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await expect.poll(() => screenOf(page).innerText(), soon).toContain('stillhere');
  await composer(page).fill('Not sent yet');

  await page.reload();
  await expect.poll(() => screenOf(page).innerText(), soon).toContain('stillhere');
  await page.getByText('Not sent yet').waitFor();

  // The folder moves away while the application runs, so only the second terminal meets the
  // missing path. Its tab must still appear, with the message in it.
  renameSync(project, `${project}-moved`);
  await newTab(page, 'Terminal');
  await expect.poll(() => screenOf(page).innerText(), soon).toContain('was not found');
  await tab(page, 'Terminal 2').waitFor();
});

it('can be opened beside any chat once its window has closed, or its new chat went with a reload', async () => {
  const garden = await startInGarden();
  const { app, page } = garden;
  const left = (program: string) => page.getByRole('region', { name: 'Terminals still running' }).getByText(program);
  // Starts a command in the terminal of a chat that has no message yet, and returns once the
  // command is on the screen.
  const leave = async (place: Page, command: string) => {
    await place.getByRole('button', { name: 'New chat', exact: true }).first().click();
    await place.locator('.vibe-row.on').waitFor({ state: 'detached' });
    await newTab(place, 'Terminal');
    await prompted(place);
    await enter(place, command);
    await expect.poll(() => screenOf(place).innerText(), soon).toContain(command);
  };
  const other = await app.newWindow();
  await other.setViewportSize({ width: 1400, height: 860 });
  await openZarize(other);
  await leave(other, 'sleep 600');
  await page.keyboard.press('Control+Shift+Backslash');
  await page.locator('.new-tab').waitFor();
  // While the other window is open, its terminal is not offered here.
  expect(await left('sleep').count()).toBe(0);
  await other.evaluate(() => void window.kq.closeWindow());
  await app.windows(1);
  // The list is expected to have caught up with the closed window after this focus event.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await left('sleep').click();
  await expect.poll(() => screenOf(page).innerText(), soon).toContain('sleep 600');

  await leave(page, 'tail -f /dev/null');
  await showChat(page, 'Shed');
  await page.reload();
  await page.locator('.side-pane').waitFor({ state: 'attached' });
  await page.keyboard.press('Control+Shift+Backslash');
  await left('tail').click();
  await expect.poll(() => screenOf(page).innerText(), soon).toContain('tail -f');
});

it('stays out of the way of what is typed when the user turns to its chat', async () => {
  const garden = await startInGarden();
  const { page } = garden;
  await newTab(page, 'Terminal');
  await prompted(page);
  await showChat(page, 'Shed');
  await page.getByRole('button', { name: 'Split view' }).click();
  await page.getByRole('menu').getByText('Two side by side', { exact: true }).click();
  await showChat(page, 'Garden');
  // Nothing is clicked before typing, so the text lands wherever turning to Garden has put the
  // focus: in the second of the two boxes, not in the terminal.
  await page.keyboard.type('To Garden');
  const typed = () => composer(page).evaluateAll((boxes) => boxes.map((box) => (box as HTMLTextAreaElement).value));
  await expect.poll(typed, soon).toEqual(['', 'To Garden']);
  expect(await page.locator('.side-pane').isVisible()).toBe(false);
});
