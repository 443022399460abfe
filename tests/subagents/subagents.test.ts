/*
 * Plays whole conversations in which the main agent hands work to subagents and workflows, against
 * a scripted model. `start` gives the application a repository and a chat, and `playParts` gives
 * every agent its own queue of replies, found by the first line of its task. Gates hold single
 * replies back, so a test can close, reload or switch something at a known moment. Results are
 * read from the page, from the requests the model received, or from the chat's file when no window
 * is left.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate } from '../harness/fake-model.ts';
import { folderWith } from '../harness/folder.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, chosenHere, openZarize, say } from '../zarize/steps.ts';
import { call, playParts, taskOf } from './parts.ts';
import { repositoryWith, shell } from './repository.ts';

/**
 * For polls that wait on several processes; the default of one second would be too short.
 */
const PATIENT = { timeout: 30_000 };
/**
 * The chat that `start('bypass')` writes; the name of the file is the permission level.
 */
const CHAT = 'data/Library/.vibe/.ai/chats/bypass.json';
/**
 * A reply that never comes: its agent keeps running until it is stopped or the application is
 * killed.
 */
const never = { after: new Promise(() => {}) };

const subagent = (page: Page, title: string) => page.locator('.subagent', { hasText: title });
const workflow = (page: Page, state: string) => page.locator(`.workflow[data-state="${state}"]`);
const card = (page: Page, title: string) => page.locator('.chat-thread').getByRole('region', { name: title });
/**
 * The pattern is anchored, so a button whose name merely contains “Allow” is not pressed.
 */
const allow = (page: Page, title: string) =>
  card(page, title)
    .getByRole('button', { name: /^Allow$/ })
    .click();

/**
 * Waits until the row is marked as open, so that later steps do not act on another chat.
 */
async function openGarden(page: Page): Promise<void> {
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Garden' }).click();
  await page.locator('.vibe-row.on', { hasText: 'Garden' }).waitFor();
}

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

/** Each level has a chat of its own, since the device remembers what a chat was given. */
async function start(perm: 'manual' | 'bypass', answers?: unknown[]) {
  const project = repositoryWith({ 'plan.txt': 'roses\n' });
  const chat = { id: perm, title: 'Garden', project, perm, created: '2026-01-01T00:00:00.000Z', messages: [] };
  const files = {
    [`data/Library/.vibe/.ai/chats/${perm}.json`]: JSON.stringify(chat),
    ...chosenHere('bypass', 'bypass'),
  };
  const app = await renewed({ files, answers });
  const { page, model } = app;
  await openGarden(page);
  return { app, model, project, page };
}

it('runs two subagents at once, one of them in a working copy', async () => {
  const { page, model, project } = await start('manual');
  // Holds back the last reply of the survey, so both subagents are surely still running when they
  // are counted.
  const read = gate();
  // Both calls stand in one reply, which is what lets them run side by side. Only the first asks
  // for a working copy.
  const tools = [
    { name: 'task', args: { title: 'Add tulips', prompt: 'add', isolation: 'worktree' } },
    { name: 'task', args: { title: 'Survey', prompt: 'survey', type: 'explore' } },
  ];
  playParts(model, {
    main: [{ tools }, 'Both are back.'],
    add: [
      call('read_file', { path: 'plan.txt' }),
      call('write_file', { path: 'plan.txt', content: 'tulips\n' }),
      'Tulips added.',
    ],
    survey: [call('read_file', { path: 'plan.txt' }), { after: read, text: 'Only roses.' }],
  });
  await say(page, 'Tend the garden');
  await allow(page, 'Subagent · Add tulips');
  // The first subagent now waits for permission to write and the survey for its gate, so neither
  // can finish before the count of 2.
  await card(page, 'Add tulips · Write').waitFor();
  await subagent(page, 'Survey').getByText('plan.txt').waitFor();
  expect(await page.locator('.subagent[data-status="run"]').count()).toBe(2);

  read.open();
  await allow(page, 'Add tulips · Write');
  await answered(page, 'Both are back.');
  expect(await page.locator('.subagent[data-status="ok"]').count()).toBe(2);
  // The last request carries the report on the working copy. The pattern takes the branch from it,
  // and the path that follows `remove --force`.
  const [, branch, copy] = /(lumivane\/sub-\w+).* remove --force (\S+)/.exec(
    JSON.stringify(model.requests.at(-1)!.body),
  )!;
  expect(shell(copy!, 'git branch --show-current')).toBe(branch);
  // The same file read in both places: the change is in the copy, while the user's own folder
  // still has its roses.
  expect([copy!, project].map((root) => readFileSync(join(root, 'plan.txt'), 'utf8'))).toEqual(['tulips\n', 'roses\n']);
  expect(shell(project, 'git status --porcelain')).toBe('');
});

it('wakes the main agent with a report from the background, also after a reload', async () => {
  const { page, model } = await start('manual');
  const finish = gate();
  const tools = ['Count', 'Dawdle'].map((title) => ({
    name: 'task',
    args: { title, prompt: title, background: true },
  }));
  // The third reply of `main` has no message of the user to go with it; it can only be fetched
  // when a report wakes the agent.
  playParts(model, {
    main: [{ tools }, 'They are at it.', 'There are 12.'],
    Count: [{ after: finish, text: 'Twelve.' }],
    Dawdle: [never],
  });
  await say(page, 'Count the roses');
  await answered(page, 'They are at it.');
  // Both tasks are still open here, so they have to live on outside the page that started them.
  await page.reload();
  await openGarden(page);

  // Dawdle is stopped before Count may finish. The stop adds no automatic message, so the single
  // one counted at the end is Count's report.
  await subagent(page, 'Dawdle').getByRole('button', { name: 'Stop', exact: true }).click();
  await subagent(page, 'Dawdle').getByText('Stopped').waitFor();
  finish.open();
  await answered(page, 'There are 12.');
  expect(model.requests.at(-1)!.last).toMatch(/^Background subagent "Count" \(id \w+\) finished. Report:\n\nTwelve.$/);
  expect(await page.locator('.automatic-message').count()).toBe(1);
});

it('loses no report that comes while the page loads', async () => {
  const { page, model } = await start('manual');
  const finish = gate();
  playParts(model, {
    main: [call('task', { title: 'Count', prompt: 'Count', background: true }), 'It is at it.', 'There are 12.'],
    Count: [{ after: finish, text: 'Twelve.' }],
  });
  await say(page, 'Count the roses');
  await answered(page, 'It is at it.');
  // This load never comes to handle what it is sent, not even when the next one begins.
  let isHeld = true;
  // A held request is neither continued nor aborted; it stays pending, and the script it asks for
  // never runs in that load.
  await page.route(/receiver/, async (route) => {
    if (!isHeld) await route.continue();
  });
  await page.reload();
  finish.open();
  // Asks the application itself, since the page cannot show anything yet. An empty list means that
  // the subagent has ended and its report was sent to a page that could not take it.
  const running = () => page.evaluate(async () => (await window.kq.agent.delegated('.vibe::manual')).subs);
  await expect.poll(running, PATIENT).toEqual([]);
  // Lifted only now, so that just the second reload gets its script and has to fetch the missed
  // report.
  isHeld = false;
  await page.reload();
  await openGarden(page);
  await answered(page, 'There are 12.');
  await page.locator('.subagent[data-status="ok"]').waitFor();
  expect(await page.locator('.automatic-message').count()).toBe(1);
});

it('goes on with its library tools when its window closes, and after the last one', async () => {
  const { app, page, model } = await start('bypass');
  // The test ends with the application running and no window open, so it has to be killed.
  onTestFinished(app.kill);
  // `first` holds the tool call until the chat's own window is closed, `last` holds the final text
  // until there is no window at all.
  const [first, last] = [gate(), gate()];
  playParts(model, {
    main: [call('task', { title: 'File', prompt: 'file', background: true }), 'It is at it.', 'It is filed.'],
    file: [
      { after: first, ...call('app_create_set', { name: 'Roses' }) },
      { after: last, text: 'Filed.' },
    ],
  });
  await say(page, 'File the roses');
  await answered(page, 'It is at it.');
  // Opened before the first one closes, so that the application still has a window to run the
  // library tool in.
  const second = await app.newWindow();
  await openZarize(second);
  // With `void` the call returns at once; otherwise it would wait for an answer from a page that
  // is just closing.
  await page.evaluate(() => void window.kq.closeWindow());
  await app.windows(1);
  first.open();
  await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toContain('Created the collection');

  await second.evaluate(() => void window.kq.closeWindow());
  await expect.poll(() => app.output(), PATIENT).toContain('goes on in the background');
  last.open();
  // No page is left to look at, so the main agent's last words are looked for in the saved chat.
  await expect.poll(() => readFileSync(app.sandbox.path(CHAT), 'utf8'), PATIENT).toContain('"text":"It is filed."');
});

it('keeps its hands off another library that the user opens meanwhile', async () => {
  const other = [folderWith()];
  // Answers in the order they are needed: the folder and `0` for the first `choose`, which then
  // gives null, and the folder again for the second.
  const { app, page, model } = await start('bypass', [other, 0, other]);
  onTestFinished(app.kill);
  // `asked` keeps the main agent's turn open during the first `choose`; `held` keeps the
  // subagent's tool call back until the library has changed.
  const [held, asked] = [gate(), gate()];
  playParts(model, {
    main: [{ after: asked, ...call('task', { title: 'File', prompt: 'file', background: true }) }, 'It is at it.'],
    file: [{ after: held, ...call('app_create_set', { name: 'Roses' }) }, never],
  });
  await say(page, 'File the roses');
  // The turn must have reached the model, or there would be nothing yet to wait for.
  await expect.poll(() => model.requests.length, PATIENT).toBeGreaterThan(0);
  // The user rather waits for the answer.
  expect(await page.evaluate(() => window.kq.vault.choose())).toBeNull();
  asked.open();
  await answered(page, 'It is at it.');
  await page.evaluate(() => window.kq.vault.choose());
  // The call now meets another library and has to be refused, not create its collection there.
  held.open();
  await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toContain('has opened another library');
});

it('outlives a script that loops or eats memory without end', async () => {
  const { page, model } = await start('bypass');
  const run = (script: string) => call('workflow', { title: 'Runaway', script });
  // Keeps every block of a million bytes, so nothing can be collected and the memory only grows.
  const eat = run('const all = []; for (;;) all.push(new Uint8Array(1e6))');
  // Two replies answer “Loop”, one “Hello?”, two “Eat”. The sixth is fetched by the report of the
  // failure, without a message from the user.
  playParts(model, {
    main: [run('log("spinning"); for (;;);'), 'Started.', 'Still here.', eat, 'Started again.', 'It failed.'],
  });
  await page.getByRole('button', { name: 'Ruzov Azir' }).click();
  await say(page, 'Loop');
  await answered(page, 'Started.');
  await workflow(page, 'running').getByText('spinning').waitFor();
  // Sent while the script still spins: an answer shows that the loop holds up neither the page nor
  // the agent.
  await say(page, 'Hello?');
  await answered(page, 'Still here.');
  await workflow(page, 'running').getByRole('button', { name: 'Stop', exact: true }).click();
  await workflow(page, 'stopped').waitFor();

  await say(page, 'Eat');
  await workflow(page, 'failed').getByText('The script ran out of memory').waitFor();
  await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toContain('has failed');
});

it('shows work as interrupted after a kill, and continues a workflow where it was', async () => {
  const { app, page, model } = await start('bypass');
  // The second agent starts only when the first has answered, so a run interrupted at `plant`
  // already has the result `dug`.
  const script =
    "phase('Dig'); const a = await agent('dig'); phase('Plant'); return a + ' ' + (await agent('plant', { isolation: 'worktree' }));";
  const tools = [
    { name: 'workflow', args: { title: 'Beds', script } },
    { name: 'task', args: { title: 'Dawdle', prompt: 'dawdle', background: true, isolation: 'worktree' } },
  ];
  playParts(model, { main: [{ tools }, 'Started.'], dig: ['dug'], plant: [never], dawdle: [never] });
  await page.getByRole('button', { name: 'Ruzov Azir' }).click();
  await say(page, 'Make beds');
  await answered(page, 'Started.');
  // A request for `plant` proves that `dig` is done. The next two polls wait until the answer and
  // a working copy are saved; a kill before that would leave nothing to show after the restart.
  await expect.poll(() => model.requests.map(taskOf), PATIENT).toContain('plant');
  await expect.poll(() => readFileSync(app.sandbox.path(CHAT), 'utf8'), PATIENT).toContain('"text":"Started."');
  await expect.poll(() => readFileSync(app.sandbox.path(CHAT), 'utf8'), PATIENT).toContain('"copy":');
  // Read before the kill, as the resumed call has to name this very run.
  const run = await workflow(page, 'running').getAttribute('data-task');
  await app.kill();

  const again = (await app.restart()).page;
  await openGarden(again);
  await subagent(again, 'Dawdle').getByText('It was interrupted').waitFor();
  await subagent(again, 'Dawdle')
    .getByText(/in its working copy .*worktrees/)
    .waitFor();
  await workflow(again, 'interrupted')
    .getByText(/^lumivane\/sub-/)
    .waitFor();
  // There is no reply for `dig` now: asked again, it would get an error instead of `dug`.
  playParts(model, {
    main: [call('workflow', { title: 'Beds', resume: run }), 'Resumed.', 'All planted.'],
    plant: ['planted'],
  });
  await workflow(again, 'interrupted').getByRole('button', { name: 'Continue' }).click();
  await workflow(again, 'done').waitFor();
  await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toContain('dug planted');
  // Counts the requests from before and after the kill together, so one means that the first
  // result was reused.
  expect(model.requests.filter((request) => taskOf(request) === 'dig')).toHaveLength(1);
  expect(await again.locator('.workflow').count()).toBe(1);
});
