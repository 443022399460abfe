/*
 * Starts the application with a scripted model and a chat file that names a folder, then checks
 * when the user is asked about that folder before an agent reads in it. Two folders hold a diary
 * with different words, so the text that reaches the model tells which folder was really used. The
 * tests count model requests from zero over the whole sandbox, restarts included, so a request too
 * many or too few shifts the later indexes.
 */
import { readFileSync, rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';

const MEMORY = 'data/chosen-folders.json';
const CHAT = 'data/Library/.vibe/.ai/chats/c.json';
/**
 * The path is relative, so the same call yields SECRET in home/notes and roses in home/garden.
 */
const readDiary = { tools: [{ name: 'read_file', args: { path: 'diary.md' } }] };

const question = (page: Page) => page.locator('.chat-thread').getByText('要用这个文件夹吗？');
const choose = (page: Page, option: string) =>
  page.locator('.card-options').last().getByRole('button', { name: option, exact: true }).click();

/** A chat whose file names the folder of a diary, on a device where nobody has chosen a folder yet. */
async function openForeignChat(files: Record<string, string> = {}) {
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  // Without the force option rmSync throws when nothing is there, so this relies on the sandbox
  // having created the file.
  rmSync(sandbox.path(MEMORY));
  const time = '2026-01-01';
  const chat = {
    id: 'c',
    title: '花园',
    project: sandbox.path('home/notes'),
    created: time,
    updated: time,
    messages: [],
  };
  sandbox.write({
    'home/notes/diary.md': 'SECRET',
    'home/garden/diary.md': 'roses',
    [CHAT]: JSON.stringify({ ...chat, perm: 'manual' }),
    ...files,
  });
  const app = await startApplication({ sandbox, env: model.env, answers: [[sandbox.path('home/garden')]] });
  await openChat(app.page);
  return { ...app, model, sandbox };
}

async function openChat(page: Page): Promise<void> {
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: '花园' }).click();
  await page.locator('.vibe-row.on', { hasText: '花园' }).waitFor();
}

it('asks once before an agent works in a folder that only a chat file names', async () => {
  const { page, model, sandbox, restart } = await openForeignChat();
  model.reply(readDiary, '读完了', readDiary, '又读完了');
  await say(page, '看看日记');
  await question(page).waitFor();
  await page.locator('.chat-thread').getByText(sandbox.path('home/notes')).waitFor();
  await choose(page, '选择别的文件夹…');
  await answered(page, '读完了');
  // Request 0 carries the user's words and request 1 the result of the tool, here the diary of the
  // newly chosen folder.
  expect((await model.request(1)).last).toContain('roses');
  await expect
    .poll(() => JSON.parse(readFileSync(sandbox.path(CHAT), 'utf8')).project)
    .toBe(sandbox.path('home/garden'));

  const { page: later } = await restart();
  await openChat(later);
  await say(later, '再看看');
  await answered(later, '又读完了');
  // The one question counted is the old one, still in the thread after the restart; a second would
  // mean the answer was forgotten.
  expect(await question(later).count()).toBe(1);
  expect(JSON.stringify((await model.request(3)).body)).not.toContain('SECRET');
});

it('sends nothing when the question is cancelled, and takes the folder when the user wants it', async () => {
  const { page, model, sandbox } = await openForeignChat({ 'home/private/diary.md': 'OTHER' });
  await say(page, '看看日记');
  await question(page).waitFor();
  await page.locator('.card-actions').getByRole('button', { name: '取消' }).click();
  await answered(page, '没有选定文件夹');

  // The replies are queued only now, and the check of request 1 below holds only if the cancelled
  // message sent no request at all.
  model.reply(readDiary, '读完了');
  await say(page, '看看日记');
  // The cancelled question stays in the thread at index 0, so the new one has to be awaited at
  // index 1.
  await question(page).nth(1).waitFor();
  // The answer is about this folder, whatever the chat is told meanwhile.
  const root = sandbox.path('home/private');
  await page.evaluate((other) => window.kq.agent.configure('.vibe::c', { root: other, perm: 'manual' }), root);
  await choose(page, '使用这个文件夹');
  await answered(page, '读完了');
  expect((await model.request(1)).last).toContain('SECRET');
});

it('does not ask about the chats that have worked on this device before', async () => {
  // This log line naming the chat is all that differs from the first test's setup, and it is
  // enough for the folder to be taken without a question.
  const { page, model } = await openForeignChat({
    'data/logs/agent.log': '2026-01-01T00:00:00.000Z .vibe::c run-metrics 1\n',
  });
  model.reply(readDiary, '读完了');
  await say(page, '看看日记');
  await answered(page, '读完了');
  expect((await model.request(1)).last).toContain('SECRET');
  expect(await question(page).count()).toBe(0);
});
