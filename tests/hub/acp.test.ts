/*
 * Leads one long conversation with an ACP agent through the application, while a fake model's
 * replies decide what the agent does. The steps share the project folder and the conversation, and
 * each builds on what the former ones left, so they can't be reordered or run alone. Replies are
 * set before the message that uses them is sent. Gates hold a reply back where the test has to act
 * in the middle of it, and the processes in the project's folder show whether something has really
 * ended.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { acpAgent, acpDoes } from '../harness/acp-agent.ts';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { gitProject, processesIn } from './through-bridge.ts';

const PATIENT = { timeout: 60_000 };

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

async function pick(page: Page, dial: RegExp, item: string | RegExp): Promise<void> {
  await button(page, dial).click();
  await page.getByRole('menuitemradio', { name: item }).click();
}

const plan = (status: string) =>
  acpDoes.update({ sessionUpdate: 'plan', entries: [{ content: '写下清单', priority: 'high', status }] });
/**
 * The task is also the text by which a sub-agent's card is found again after the restart.
 */
const helper = (toolCallId: string, task: string) => ({
  ...{ sessionUpdate: 'tool_call', toolCallId, title: 'invoke_subagent', rawInput: { name: 'scout', task } },
});

it('chats with an ACP agent: cards, our tools, a stop, sub-agents, a restart', { timeout: 420_000 }, async (test) => {
  const model = await startFakeModel();
  onTestFinished(model.close);
  const agent = acpAgent(test, model);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'cart.js': 'one\n' });
  const app = await startApplication({ sandbox, answers: [[root]], env: agent.env });
  let { page } = app;
  // The last request carries the conversation so far. As JSON it is a single line, with line
  // breaks escaped, so one pattern can check the order of messages across it.
  const history = () => JSON.stringify(model.requests.at(-1)!.body.messages);
  const allow = (hasText: string) =>
    page.locator('.ask-card', { hasText }).getByRole('button', { name: '允许', exact: true }).click();
  const stateOfShell = async () =>
    (await page.evaluate(() => window.kq.agent.corvash.detect(true))).find(({ id }) => id === 'antigravity')!.state;

  // This covers the page's own actions and waits, but not `expect.poll`, which is given `PATIENT`
  // each time. It belongs to this page object, so the page after the restart needs it again.
  page.setDefaultTimeout(PATIENT.timeout);
  await step('chooses the shell', async () => {
    // On a busy machine the version query can run out of time.
    await expect.poll(stateOfShell, PATIENT).toBe('ok');
    await openZarize(page);
    await chooseFolder(page);
    await pick(page, /^引擎/, 'Corvash');
    await button(page, /^外壳和模型/).click();
    await page.getByRole('menuitemradio', { name: /Flash/ }).first().waitFor();
    await page.getByRole('menuitemradio', { name: /Flash/ }).first().click();
    await composer(page).fill('/shi');
    await page.getByRole('option', { name: /ship.*Ships it/ }).waitFor();
  });

  await step('works with cards and our tools', async () => {
    model.reply(plan('in_progress'), {
      thinking: '想想',
      text: '先写。',
      ...acpDoes.write(join(root, 'list.md'), '牛奶\n'),
    });
    // The command will be refused and the tool allowed, so that one turn shows both outcomes.
    model.reply(acpDoes.run('rm cart.js'), acpDoes.mcp('app_create_set', { name: '购物' }), '写好了。');
    await say(page, '写个清单');
    await page.getByText('使用 Antigravity 前请先了解').waitFor();
    await page.locator('.ask-card').getByRole('button', { name: /继续/ }).click();
    await allow('list.md');
    await page.locator('.ask-card', { hasText: 'rm cart.js' }).waitFor();
    await page.locator('.ask-card', { hasText: 'rm cart.js' }).getByRole('button', { name: '拒绝' }).click();
    await allow('购物');
    await answered(page, '写好了。');
    await button(page, '改了 1 个文件').waitFor();
    await page.locator('.chip[data-status=err]', { hasText: 'rm cart.js' }).waitFor();
    // The allowed file was written, and the refused `rm` left `cart.js` as it was.
    expect(['list.md', 'cart.js'].map((name) => readFileSync(join(root, name), 'utf8'))).toEqual(['牛奶\n', 'one\n']);
    expect([model.requests[0]!.body.model, model.requests.at(-1)!.last]).toEqual([
      'flash',
      expect.stringContaining('购物'),
    ]);
  });

  await step('is interjected and stopped', async () => {
    // Holds the reply after its first words, so the turn is certain to be running when the next
    // message is sent.
    const rest = gate();
    model.reply({ text: ['正在想', rest], ...plan('completed') }, acpDoes.run('tail -f /dev/null'));
    await say(page, '再想想');
    await page.getByText('正在想').first().waitFor();
    await say(page, '盯着日志', 'Alt+Enter');
    // Opened before the agent has the message, the gate could let the turn end, and nothing would
    // be interjected.
    await expect.poll(agent.prompts, PATIENT).toContain('盯着日志');
    rest.open();
    // `tail -f` doesn't end by itself, so going from 1 to 0 shows that the stop has ended it.
    // Without the wait for 1, the 0 could be seen before it had even started.
    const tails = () => processesIn(root).filter(({ program }) => program.endsWith('tail')).length;
    await expect.poll(tails, PATIENT).toBe(1);
    await page.locator('.composer-go.stop').click();
    await expect.poll(tails, PATIENT).toBe(0);
  });

  await step('waits for sub-agents', async () => {
    const found = gate();
    // Bears the id of the first helper only. The second never reports, and so is still there to be
    // stopped.
    const report = { sessionUpdate: 'tool_call_update', toolCallId: 'a', status: 'completed', rawOutput: '三块钱' };
    model.reply(acpDoes.update(helper('a', '查价格'), helper('b', '查库存')), acpDoes.later(), '派出去了。');
    model.reply(
      { after: found, ...acpDoes.update(report) },
      acpDoes.write(join(root, 'price.md'), '3\n'),
      '价格有了。',
    );
    await say(page, '去查');
    await answered(page, '派出去了。');
    // The page forgets everything here, so both sub-agents must come back from outside it.
    await page.reload();
    await button(page, '停止后台任务').waitFor();
    // `count` doesn't wait, unlike the button before it.
    expect(await page.locator('.subagent[data-status=run]').count()).toBe(2);
    // The report now arrives without a new message from the user, and the agent goes on to ask for
    // a permission.
    found.open();
    await allow('price.md');
    await answered(page, '价格有了。');
    await button(page, '停止后台任务').click();
    // Nothing may remain in the folder, the agent's own process included.
    await expect.poll(() => processesIn(root), PATIENT).toEqual([]);
  });

  const again = await app.restart();
  ({ page } = again);
  page.setDefaultTimeout(PATIENT.timeout);
  await step('only plans after a restart', async () => {
    await expect.poll(stateOfShell, PATIENT).toBe('ok');
    // The helper that never reported must not look as if it were still running.
    await page.locator('.subagent', { hasText: '查库存' }).getByText('已停止').waitFor();
    await pick(page, /^权限/, /计划/);
    // No card is answered this time: in this mode the write is refused, and the model hears of it.
    model.reply(acpDoes.write(join(root, 'cart.js'), 'two\n'), '只能先规划。');
    await say(page, '改购物车');
    await answered(page, '只能先规划。');
    expect(history()).toMatch(/写个清单.*盯着日志.*改购物车.*refused/);
    expect(agent.heard('session/set_mode').at(-1)!.params.modeId).toBe('plan');
  });
  await step('leaves no process behind', async () => {
    // The application from the restart is the one that runs now, so it is the one to quit.
    await again.quit();
    await expect.poll(() => processesIn(root), PATIENT).toEqual([]);
  });
});
