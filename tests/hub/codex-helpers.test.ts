import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { type ModelRequest, type Reply, startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { createSandbox, needCodexSandbox, needShells, startApplication, step } from '../harness/index.ts';
import { codex } from '../harness/shell-chat.ts';
import { answered, chooseFolder, openZarize, say } from '../zarize/steps.ts';
import { gitProject } from './through-bridge.ts';

const PATIENT = { timeout: 60_000 };

/** Our server has another name at every start, and the history still holds the earlier one. */
const servers = new Set<string>();
const createSet = (name: string) => (request: ModelRequest) => {
  for (const [server] of JSON.stringify(request.body).matchAll(/lumivane_kvr[\da-f]{8}/g)) servers.add(server);
  return { tools: [{ name: `mcp__${[...servers].at(-1)}.app_create_set`, args: { name } }] };
};

it('asks for a sub-agent, remembers an allowed tool over a restart, and shares its working copy with a branch', {
  timeout: 400_000,
}, async (test) => {
  const env = needShells(test);
  needCodexSandbox(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'a.txt': 'a\n' });
  connectCodex(model, sandbox.home);
  const app = await startApplication({ sandbox, language: 'en', answers: [[root]], env });
  let { page } = app;
  page.setDefaultTimeout(PATIENT.timeout);
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click();
  async function pick(dial: RegExp, item: RegExp): Promise<void> {
    await press(dial);
    await page.locator('.dial-item', { hasText: item }).click();
  }
  await step('chooses Codex', async () => {
    const detect = () => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[1]!.state);
    await expect.poll(detect, PATIENT).toBe('ok');
    await openZarize(page);
    await chooseFolder(page);
    await pick(/^Engine/, /Corvash/);
    await press(/^Shell and model/);
    await press(/^Codex/);
    await page.getByRole('menuitemradio', { name: /luna/i }).first().waitFor();
    const roomBelow = () =>
      page.getByRole('menu').evaluate((menu) => innerHeight - menu.getBoundingClientRect().bottom);
    await expect.poll(roomBelow, PATIENT).toBeGreaterThanOrEqual(0);
    await page.keyboard.press('Escape');
    await pick(/: In the project$/, /^Separate working copy/);
  });

  await step('sends a sub-agent', async () => {
    const main: Reply[] = [
      { tools: [{ name: 'collaboration.spawn_agent', args: { task_name: 'scout', message: 'Mark the spot' } }] },
      { tools: [{ name: 'collaboration.wait_agent', args: { timeout_ms: 120_000 } }] },
    ];
    const child: Reply[] = [codex.run('touch spot'), { text: 'Marked it.' }];
    const next = ({ headers }: ModelRequest) => (headers['x-openai-subagent'] ? child : main).shift()!;
    model.reply(next, next, next, next, createSet('Tides'), 'All set.');
    await say(page, 'Send a scout');
    await page.locator('.ask-card', { hasText: /scout.*touch spot/s }).waitFor();
    await press('Allow');
    await press('Allow in this chat');
    await answered(page, 'All set.');
  });

  await step('restarts', async () => {
    ({ page } = await app.restart());
    page.setDefaultTimeout(PATIENT.timeout);
    await page.getByText('All set.').waitFor();
    model.reply(createSet('Ports'), 'Made another.');
    await say(page, 'One more');
    await answered(page, 'Made another.');
    expect(model.requests.at(-1)!.last).toContain('Ports');
  });

  await step('branches and removes the working copy', async () => {
    const copies = join(root, '.lumivane/worktrees');
    const spot = join(copies, readdirSync(copies)[0]!, 'spot');
    await page.locator('.answer').first().hover();
    await press('Branch from here');
    await page.locator('.vp-title', { hasText: /branch/i }).waitFor();
    await page.locator('.vibe-row-open[title="Send a scout"]').click();
    await page.getByText('Made another.').waitFor();
    await pick(/^Separate working copy/, /^Finish/);
    await page.getByText('Another chat still uses the working copy').waitFor();
    expect(existsSync(spot)).toBe(true);
    await page.locator('.vibe-row-open', { hasText: /branch/i }).click();
    await pick(/^Separate working copy/, /^Finish/);
    await press('Discard and remove');
    await expect.poll(() => existsSync(spot), PATIENT).toBe(false);
  });
});
