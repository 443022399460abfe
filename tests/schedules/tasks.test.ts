/*
 * Lets scheduled tasks fall due, has them run against a fake model, and reads the outcome back
 * from the task's `last`. A test starts either with a `schedules.json` written beforehand or with
 * an application cleared of earlier tasks. `fallDue` brings a task to its moment without the
 * scheduler's tick. The model's list of requests then shows how often a task really ran and with
 * which words.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ScheduledTask } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { type Files, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';

const patiently = { timeout: 20_000 };
const tasks = (page: Page) => page.evaluate(() => window.kq.schedules.list());
/**
 * Looks at the first task in the list. Before its first run `last` is undefined, which does not
 * match, so the poll goes on.
 */
const lastRunIs = (page: Page, last: Partial<ScheduledTask['last']>) =>
  expect.poll(async () => (await tasks(page))[0]?.last, patiently).toMatchObject(last!);

const quiet = () => 'All quiet.';

/** On a device that has these tasks, some of which may be due at once. */
async function startWith(files: Files) {
  const model = await startFakeModel(quiet);
  onTestFinished(model.close);
  return { model, app: await startApplication({ language: 'en', env: model.env, files }) };
}

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

async function start() {
  const app = await renewed();
  app.model.always(quiet);
  // A task left from an earlier test could fall due in this one, and it would take the first place
  // in the list, where `lastRunIs` looks.
  await app.page.evaluate(async () => {
    for (const { id } of await window.kq.schedules.list()) await window.kq.schedules.remove(id);
  });
  return { model: app.model, app };
}

/** Saves a task that is due at once, and has the scheduler look without waiting for its next tick. */
const fallDue = (page: Page, fields: Partial<ScheduledTask> = {}) =>
  page.evaluate(async (fields) => {
    const { schedules } = window.kq;
    // `save` returns the task without `next` if its moment had passed. What it returned is then
    // saved again with twice the lead: 500 ms, 1000, 2000 and so on.
    let task: Partial<ScheduledTask> = { name: 'Once', prompt: 'Look', ...fields };
    // On a busy machine the moment may have passed before the task is saved, which switches it off.
    for (let lead = 500; !task.next; lead *= 2)
      task = await schedules.save({ ...task, enabled: true, spec: { kind: 'once', at: Date.now() + lead } });
    // The 50 ms more put the look behind the due moment and not right on it.
    await new Promise((resolve) => setTimeout(resolve, task.next! - Date.now() + 50));
    // Subscribing is what makes the scheduler look. The function it returns is called at once, so
    // this listener does not stay.
    schedules.onDue(() => {})();
  }, fields);

it('runs a daily task that was missed for three days once, in reading mode', async () => {
  const task = {
    id: 'a',
    name: 'News',
    prompt: 'Read the news',
    enabled: true,
    spec: { kind: 'daily', time: '07:00' },
  };
  // Three days are 3 × 86,400,000 ms, so a daily task has missed several runs. It has to make up
  // for them with a single one and then get a `next` in the future.
  const stored = { tasks: [{ ...task, next: Date.now() - 3 * 86_400_000 }] };
  const { model, app } = await startWith({ 'data/schedules.json': JSON.stringify(stored) });
  await lastRunIs(app.page, { status: 'ok' });
  expect((await tasks(app.page))[0]!.next).toBeGreaterThan(Date.now());
  expect(await app.page.locator('.vibe-text').count()).toBe(0);

  // After a restart the chat of the run can only come from what was stored. The task must not run
  // again either, so the model still has one request in the end.
  const { page } = await app.restart();
  await openZarize(page);
  await page.locator('.vibe-row', { hasText: 'News ·' }).click();
  await answered(page, 'All quiet.');
  expect(model.requests.map(({ last }) => last)).toEqual(['Read the news']);
});

it('runs once with two windows, and gets its outcome although its window closes', async () => {
  const { model, app } = await start();
  const second = await app.newWindow();
  await openZarize(second);
  // Holds the reply after `Half`, which keeps the run going until the first window is closed.
  const held = gate();
  model.reply({ text: ['Half', held, ' done.'] });
  await fallDue(second);
  // Closing makes sense only once the run has reached the model.
  await model.request(0);
  await second.locator('li.vibe-row').waitFor();
  // `void` drops the promise, since the page that would answer is about to go.
  await app.page.evaluate(() => void window.kq.closeWindow());
  await app.windows(1);
  held.open();
  await lastRunIs(second, { status: 'ok' });
  await second.locator('li.vibe-row').click();
  await answered(second, 'Half done.');
  // Neither the second window nor the closing of the first may start the task again.
  expect(model.requests).toHaveLength(1);
});

it('loads no chat code without a task, and loses none that falls due while the page reloads', async () => {
  const { model, app } = await start();
  const { page } = app;
  const scripts: string[] = [];
  // Listens before the reload, so that the new page's first scripts are in the list too.
  page.on('request', (request) => scripts.push(request.url()));
  await page.reload();
  await page.locator('.mode-switch').waitFor();
  // Nothing announces a script that is not loaded, so the page gets half a second to ask for one.
  await page.waitForTimeout(500);
  expect(scripts.filter((url) => /run-task|timers|receiver/.test(url))).toEqual([]);

  // The page has been given the task, but will not get to run it.
  await page.route(/run-task/, () => {});
  // The route neither answers nor aborts the request for the code that runs a task. The request
  // hangs, and the task stays at `running`.
  await fallDue(page);
  await lastRunIs(page, { status: 'running' });
  // Reloads once with that code still held back and once with it free. The task has to outlast
  // both and reach the model a single time.
  await page.reload();
  await page.unroute(/run-task/);
  await page.reload();
  await lastRunIs(page, { status: 'ok' });
  expect(model.requests).toHaveLength(1);
});

it('stays in the background for a task, whose text the review takes as the wish of the user', async () => {
  const { model, app } = await start();
  onTestFinished(app.kill);
  // This task is not due for an hour, but it gives the application a reason to go on without a
  // window. It also takes the first place in the list, so the one that falls due below is at 1.
  await app.page.evaluate(() => window.kq.schedules.save({ name: 'Later', spec: { kind: 'every', minutes: 60 } }));
  await app.page.evaluate(() => void window.kq.closeWindow());
  await expect.poll(() => app.output(), patiently).toContain('goes on in the background');

  // Three answers in turn: the chat asks for a command, the review allows it, and the next request
  // fails. Request 1 is therefore the review's, and the failure has to end up in the task's
  // `last`.
  model.reply({ tools: [{ name: 'bash', args: { command: 'node -v' } }] }, '{"verdict":"allow","reason":"ok"}', {
    error: { status: 400, message: 'Out of luck' },
  });
  await fallDue(app.page, { prompt: 'Tell the version', perm: 'auto' });
  expect(JSON.parse((await model.request(1)).last).userSaid).toEqual(['Tell the version']);
  await expect
    .poll(async () => (await tasks(app.page))[1]?.last, patiently)
    .toMatchObject({ status: 'error', error: expect.stringContaining('Out of luck') });
});

it('runs a task only in the library where it was made, until it is moved', async () => {
  // Both tasks get the same overdue moment, so the library alone decides which of them runs.
  const daily = { enabled: true, spec: { kind: 'daily', time: '07:00' }, next: Date.now() - 3 * 86_400_000 };
  const library = { path: '/elsewhere/Work', folder: '' };
  const stored = [
    { id: 'a', name: 'Report', prompt: 'Write the report', library, ...daily },
    { id: 'b', name: 'News', prompt: 'Read the news', ...daily },
  ];
  const { model, app } = await startWith({ 'data/schedules.json': JSON.stringify({ tasks: stored }) });
  const { page } = app;
  // Waits for the second task, after which a lone request shows that the first was passed over.
  await expect.poll(async () => (await tasks(page))[1]?.last, patiently).toMatchObject({ status: 'ok' });
  expect(model.requests.map(({ last }) => last)).toEqual(['Read the news']);

  await openZarize(page);
  await page.getByRole('button', { name: 'Scheduled tasks', exact: true }).click();
  await page.locator('.schedule-row', { hasText: 'Waits for its library' }).click();
  const runNow = page.getByRole('button', { name: 'Run now' });
  // Even by hand the task does not run here: an alert names its library until the switch has moved
  // it.
  await runNow.click();
  await page.getByRole('alert').getByText('in the library "Work"').waitFor();
  await page.getByRole('switch', { name: 'Run it in this library from now on' }).click();
  await runNow.click();
  await lastRunIs(page, { status: 'ok' });
  // Request 0 belonged to the other task.
  expect((await model.request(1)).last).toBe('Write the report');
});

it('makes a task from a chat after its card, edits and deletes it, and keeps an unreadable file', async () => {
  // The text breaks off in the middle, so it cannot be parsed. It has to be set aside unchanged
  // under another name, and new tasks must still be possible.
  const { model, app } = await startWith({ 'data/schedules.json': '{"tasks":[{"id"' });
  const { page } = app;
  await openZarize(page);
  const args = { name: 'Standup', prompt: 'Sum up', mode: 'thread', when: { kind: 'daily', time: '09:30', days: [1] } };
  const call = (changes = {}) => ({ tools: [{ name: 'schedule_task', args: { ...args, ...changes } }] });
  // The first call asks for every minute and is turned down with a text that names 5 as the least.
  // The second is acceptable and brings up the card. So request 1 carries the refusal, request 2
  // leads to `Planned.`, and request 3 is the later run by hand.
  model.reply(call({ when: { kind: 'every', minutes: 1 } }), call(), 'Planned.');
  await say(page, 'Every Monday');
  await page.getByText('Standup · Every Monday at 09:30').waitFor();
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await answered(page, 'Planned.');
  expect((await model.request(1)).last).toContain('at least 5');
  expect(readFileSync(join(app.sandbox.data, 'schedules.json.broken'), 'utf8')).toBe('{"tasks":[{"id"');

  const edit = async () => {
    await page.getByRole('button', { name: 'Scheduled tasks', exact: true }).click();
    await page.locator('.schedule-row').click();
  };
  await edit();
  await page.getByLabel('What to do each time').fill('Sum up briefly');
  await page.getByRole('button', { name: 'Fri' }).click();
  await page.getByRole('button', { name: 'Run now' }).click();
  await answered(page, 'All quiet.');
  // The run by hand already uses the new words, although no separate step saved them.
  expect((await model.request(3)).last).toBe('Sum up briefly');
  // Monday is 1 and Friday 5, so the click on Friday turns `[1]` into `[1, 5]`.
  expect((await tasks(page))[0]!.spec).toEqual({ kind: 'daily', time: '09:30', days: [1, 5] });

  await edit();
  // Opens a dialog whose button has the same name, so the second click is looked up inside the
  // dialog.
  await page.getByRole('button', { name: 'Delete' }).click();
  await page
    .getByRole('dialog', { name: /Delete the/ })
    .getByRole('button', { name: 'Delete' })
    .click();
  await expect.poll(() => tasks(page)).toEqual([]);
});

it('notifies of a reminder and of the end of a run, by a toast where it may not', async () => {
  const { model, app } = await start();
  const { page } = app;
  await page.evaluate(() => {
    // Takes the place of the browser's notifications. It keeps the one just made in `window.shown`
    // and then withdraws the permission, so the first message becomes a notification and the later
    // one has to appear as a toast.
    class Recorded {
      static permission = 'granted';
      constructor(title: string, { body }: { body: string }) {
        Object.assign(window, { shown: Object.assign(this, { title, body }) });
        Recorded.permission = 'denied';
      }
    }
    Object.assign(window, { Notification: Recorded });
  });
  // The task names a chat that does not exist. The run has to find another one and store it in the
  // task, which is checked below.
  await fallDue(page, { mode: 'thread', chat: 'deleted' });
  // Gives a handle to the object inside the page, whose text and click handler are then used
  // there.
  const shown = await page.waitForFunction(() => (window as unknown as { shown: Notification }).shown);
  expect(await shown.evaluate(({ title, body }: Notification) => [title, body])).toEqual([
    'Scheduled task "Once" is done',
    'All quiet.',
  ]);
  // There is no real notification to click, so its handler is called directly and has to open the
  // chat.
  await shown.evaluate((notification) => notification.onclick?.(new Event('click')));
  await answered(page, 'All quiet.');
  expect((await tasks(page))[0]!.chat).not.toBe('deleted');

  await fallDue(page, { name: 'Tea', prompt: 'It is ready', remind: true });
  await page.getByText('Tea · It is ready').waitFor();
  // A reminder just shows its text: the one request is that of the earlier run.
  expect(model.requests).toHaveLength(1);
});
