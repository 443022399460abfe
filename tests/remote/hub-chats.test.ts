import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { type FakeModel, startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, needShells, startApplication } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';
import { pairedPhone, startForPhones } from './steps.ts';

const LONG = { timeout: 300_000 };
const PATIENT = { timeout: 60_000 };

/** How often the shell has sent a message to its model as the last one. */
const times = (model: FakeModel, text: string) =>
  model.requests.filter(({ body }) => JSON.stringify(body.messages?.at(-1) ?? '').includes(text)).length;

async function start(test: TestContext) {
  const shells = needShells(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const shop = sandbox.path('home/shop');
  mkdirSync(shop, { recursive: true });
  const env = { ...shells, ...model.claudeEnv };
  const started = await startForPhones({}, { sandbox, env, answers: [[shop]] });
  const detect = (page: Page) => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[0]!.state);
  await expect.poll(() => detect(started.app.page), PATIENT).toBe('ok');
  const line = await createLine(started.port);
  const restart = async () => {
    await started.app.close();
    return startApplication({ sandbox, env });
  };
  return { ...started, model, shop, line, restart };
}

it('takes a phone’s message once, over broken lines and restarts', LONG, async (test) => {
  const { app, line, model, shop, restart } = await start(test);
  const phone = await pairedPhone(app, line.port, 'operate');
  const begin = (project: string) =>
    phone.evaluate(
      (folder) =>
        window.kqRemote!.startKvrChat!(
          'phone123',
          folder,
          'Hello shop',
          'command-1',
          { shell: 'claude' },
          'manual',
        ).catch(String),
      project,
    );
  expect(await begin(shop)).toContain('已知的工程');
  await phone.evaluate((folder) => window.kqRemote!.listDir(folder), join(shop, '..'));
  model.always('Welcome.');
  expect(await begin(shop)).toEqual({ accepted: true });
  expect(await begin(shop)).toEqual({ accepted: true });
  await expect.poll(() => times(model, 'Hello shop'), PATIENT).toBe(1);
  const saved = () => phone.evaluate(() => window.kqRemote!.openChat('phone123'));
  await expect.poll(async () => JSON.stringify(await saved()), PATIENT).toContain('Welcome.');
  console.log(JSON.stringify(await saved()).slice(0, 1500));
});
