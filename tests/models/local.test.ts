/*
 * Takes a local model through its whole life against a fake hub and a fake engine: search, broken
 * download, loading, chat, deletion, and the end of the application by quitting and by a crash.
 * The steps of the first test build on one another and share the page, the sandbox and the queue
 * of mishaps, so they can't be reordered or run alone. A second fake model stands for a provider
 * in the cloud and has to stay without requests. The other test checks the same for subagents.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { fakeEngine, isRunning, startFakeHub } from '../harness/fake-hub.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication, step } from '../harness/index.ts';
import { answered, chosenHere, openZarize, say } from '../zarize/steps.ts';

const patient = { timeout: 40_000 };

it('finds and downloads a model, talks with it, and leaves no engine behind', { timeout: 180_000 }, async () => {
  const weights = randomBytes(300 * 1024);
  const hub = await startFakeHub({
    'maker/Tiny-GGUF': { 'Tiny-Q4_K_M.gguf': weights, 'Tiny-Q8_0.gguf': randomBytes(600 * 1024) },
    'maker/Other-GGUF': {},
  });
  const model = await startFakeModel();
  const provider = await startFakeModel();
  for (const { close } of [model, provider]) onTestFinished(close);
  // This title would appear on the page if the provider were ever asked for one, and the deletion
  // step looks for it.
  provider.titles('Seen by the provider');
  const app = await startApplication({ env: { HF_ENDPOINT: hub.url, ...provider.env } });
  const { page, sandbox } = app;
  const folder = sandbox.path('home/.lmstudio/models/maker/Tiny-GGUF');
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last();
  // Each start of the engine leaves a line that begins with its process id. The result has one
  // entry for each start, oldest first, and tells whether that process is still alive.
  const engines = () =>
    readFileSync(sandbox.path('home/engine-starts'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => isRunning(Number.parseInt(line, 10)));
  async function download(variant: string): Promise<void> {
    await button('查找模型…').click();
    await page.getByRole('searchbox', { name: '搜索模型' }).fill('Tiny');
    // The other model has to leave the list first: only then are the results those of the search,
    // and the row clicked next will not be swapped out.
    await page.getByText('Other-GGUF').waitFor({ state: 'detached' });
    await page.getByRole('button', { name: /^Tiny-GGUF/ }).click();
    await page.locator('.row', { hasText: variant }).getByRole('button', { name: '下载' }).click();
  }

  await step('cancels a download', async () => {
    await page.getByRole('button', { name: /^设置/ }).first().click();
    await page.getByText('AI 模型', { exact: true }).first().click();
    // A transfer that hangs after 1024 bytes can't finish, so there is time to cancel it.
    hub.mishaps.push({ stallAfter: 1024 });
    await download('Tiny-Q8_0');
    await expect.poll(() => readdirSync(folder), patient).toContain('Tiny-Q8_0.gguf.part.etag');
    await button('取消').click();
    // Cancelling removes the partial data together with the note kept beside it.
    await expect.poll(() => readdirSync(folder), patient).toEqual([]);
  });

  await step('downloads over a broken line', async () => {
    // The line breaks after 100 KB and again after 50 KB more, then hangs after a single byte. If
    // each attempt goes on where the last one stopped, the pause finds 150 of 300 KB; starting
    // over would show less.
    hub.mishaps.push({ cutAfter: 100 * 1024 }, { cutAfter: 50 * 1024 }, { stallAfter: 1 });
    await download('推荐');
    await page.getByText(/^1\d\d KB \/ 300 KB · .*\/s/).waitFor();
    // An empty queue means that the third connection has been made, so the pause hits the hanging
    // transfer and not an earlier one.
    await expect.poll(() => hub.mishaps, patient).toEqual([]);
    await button('暂停').click();
    await page.getByText('已暂停 · 150 KB / 300 KB').waitFor();
    await button('继续').click();
    // The sandbox has no llama-server yet, so the finished model leads to a hint about installing
    // it. The next step puts a fake one in place.
    await page.getByText('运行 GGUF 模型需要 llama.cpp').waitFor();
    await page.getByRole('link', { name: 'llama.cpp' }).waitFor();
    // Compares all bytes, since a wrongly joined piece could still give the right size.
    expect(readFileSync(`${folder}/Tiny-Q4_K_M.gguf`).equals(weights)).toBe(true);
  });

  await step('loads the model', async () => {
    sandbox.install({ 'llama-server': fakeEngine(model.url) });
    await button('加载').click();
    await page.getByText(/^已加载/).waitFor();
    // Written while the engine runs, this tiny idle time has to take effect without a restart and
    // unload the model.
    sandbox.write({ 'data/local-models.json': '{"idle": 0.001}' });
    await button('加载').waitFor(patient);
    // Exactly one start, and that process has ended.
    await expect.poll(engines, patient).toEqual([false]);
    // Without this the short idle time would go on unloading the model during the steps that
    // follow.
    await page.getByLabel('闲置多久后卸载').selectOption('从不');
    await page.keyboard.press('Escape');
  });

  await step('chats with it', async () => {
    // This file is there while loading has to last long enough for a message and a cancellation,
    // and is removed before the real conversation.
    sandbox.write({ 'home/engine-slow': '' });
    await openZarize(page);
    await page.locator('.model-dial').click();
    await page.getByRole('menuitemradio', { name: /^Tiny/ }).click();
    await page.getByText('正在加载 Tiny…').waitFor();
    await say(page, 'Too early');
    await page.locator('.composer-go.stop').waitFor();
    await page.locator('.local-loading').getByRole('button', { name: '取消' }).click();
    await page.locator('.composer-go.stop, .local-loading').first().waitFor({ state: 'detached' });
    // Not polled: when the notice of loading has gone, the engine must be gone too.
    expect(engines()).not.toContain(true);
    rmSync(sandbox.path('home/engine-slow'));
    model.reply('From this computer');
    await say(page, 'Hello');
    await answered(page, 'From this computer');
    // A single request in all, so the message sent too early never reached the model after the
    // cancellation.
    expect(model.requests.map(({ body }) => body.model)).toEqual(['tiny']);
  });

  await step('deletes it', async () => {
    await page.evaluate(() => window.kq.local.delete('maker/Tiny-GGUF/Tiny-Q4_K_M.gguf'));
    await say(page, 'Still there?');
    await answered(page, '本地模型不见了：tiny');
    // With its model deleted the chat has to say so, and not turn to the provider, which has a key
    // and would have answered.
    expect([provider.requests, await page.getByText('Seen by the provider').count()]).toEqual([[], 0]);
  });

  await step('quits', async () => {
    sandbox.write({ 'home/.lmstudio/models/by/hand/spare.gguf': 'weights' });
    // A failed load is turned into text, so the poll tries again until the new file has been
    // noticed and the call gives undefined.
    await expect.poll(() => page.evaluate(() => window.kq.local.load('spare').catch(String)), patient).toBeUndefined();
    expect(engines().at(-1)).toBe(true);
    await app.quit();
    await expect.poll(engines, patient).not.toContain(true);
  });

  await step('crashes', async () => {
    const again = await app.restart();
    await again.page.evaluate(() => window.kq.local.load('spare'));
    expect(engines().at(-1)).toBe(true);
    // The application gets no chance to clean up after this signal, so the engine has to end
    // without its help.
    again.process.kill('SIGKILL');
    await expect.poll(engines, patient).not.toContain(true);
  });
});

it('keeps subagents on this computer too, whatever model they are asked for', async () => {
  const [model, provider] = [await startFakeModel(), await startFakeModel()];
  for (const { close } of [model, provider]) onTestFinished(close);
  const chat = { id: 'roses', title: 'Roses', perm: 'bypass', model: { provider: 'local', model: 'spare' } };
  const { page } = await startApplication({
    env: provider.env,
    programs: { 'llama-server': fakeEngine(model.url) },
    files: {
      'home/.lmstudio/models/by/hand/spare.gguf': 'weights',
      'data/Library/.vibe/.ai/chats/roses.json': JSON.stringify({ ...chat, messages: [] }),
      ...chosenHere('bypass', 'roses'),
    },
  });
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Roses' }).click();
  await page.locator('.vibe-row.on', { hasText: 'Roses' }).waitFor();
  // The model asks for a subagent of another size, which could lead to the provider if the request
  // were followed.
  const task = { name: 'task', args: { title: 'Count', prompt: 'Count the roses', model: 'medium' } };
  // The replies are taken in order: the chat calls the tool, the subagent says Twelve, and the
  // chat sums up. That makes the three requests counted at the end.
  model.reply({ tools: [task] }, 'Twelve', 'There are twelve');
  await say(page, 'How many are there?');
  await answered(page, 'There are twelve');
  expect([model.requests.length, provider.requests]).toEqual([3, []]);
});
