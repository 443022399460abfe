import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { type ModelRequest, startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { createSandbox, needCodexSandbox, needShells, startApplication, step } from '../harness/index.ts';
import { codex } from '../harness/shell-chat.ts';
import { answered, chooseFolder, openZarize, say } from '../zarize/steps.ts';
import { gitProject, processesIn } from './through-bridge.ts';

const PATIENT = { timeout: 60_000 };

/** Our server has another name at every start. */
const library = (tool: string, args: object) => (request: ModelRequest) => ({
  tools: [{ name: `mcp__${/lumivane_kvr[\da-f]{8}/.exec(JSON.stringify(request.body))}.${tool}`, args }],
});

it('works with cards, is interjected and stopped, goes on after a restart, branches, plans and reaches a goal', {
  timeout: 600_000,
}, async (test) => {
  const env = needShells(test);
  needCodexSandbox(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'docs/a.md': 'Hello\n' });
  connectCodex(model, sandbox.path('home'));
  const app = await startApplication({ sandbox, language: 'zh', answers: [[root]], env });
  let { page } = app;
  page.setDefaultTimeout(PATIENT.timeout);
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click();
  const history = () => JSON.stringify(model.requests.at(-1)!.body.messages);
  const running = () => processesIn(root).map(({ program }) => program.split('/').at(-1));
  async function pick(dial: RegExp, item: string | RegExp): Promise<void> {
    await press(dial);
    await page.getByRole('menuitemradio', { name: item }).click();
  }
  const detect = () => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[1]!.state);
  await step('chooses Codex', async () => {
    await expect.poll(detect, PATIENT).toBe('ok');
    await openZarize(page);
    await chooseFolder(page);
    await pick(/^引擎/, 'Corvash');
    await press(/^外壳和模型/);
    await press(/^Codex/);
    await page.getByRole('menuitemradio', { name: /gpt/i }).first().waitFor();
    await page.keyboard.press('Escape');
  });

  await step('answers cards', async () => {
    model.reply(
      { ...codex.write('new.txt', '新的\n'), thinking: '想一想', text: '先写文件。' },
      codex.run('rm -r docs'),
    );
    model.reply(library('app_state', {}), library('app_create_set', { name: '海' }), '写好了。');
    await say(page, '写个文件');
    await page.locator('.ask-card', { hasText: 'new.txt' }).waitFor();
    await press('允许');
    await page.locator('.ask-card', { hasText: 'rm -r docs' }).getByLabel('写下拒绝的原因').fill('文档要留着');
    await press('拒绝');
    await page.getByText('允许 Lumivane 服务器运行工具「app_create_set」吗？').waitFor();
    await press('本对话允许');
    await answered(page, '写好了。');
    expect([readFileSync(join(root, 'new.txt'), 'utf8'), existsSync(join(root, 'docs'))]).toEqual(['新的\n', true]);
    expect([history().includes('文档要留着'), model.requests.at(-1)!.last]).toEqual([
      true,
      expect.stringContaining('海'),
    ]);
  });

  await step('interjects and stops', async () => {
    model.reply(codex.run('until [ -e go ]; do sleep 0.2; done'), {
      ...codex.run('tail -f /dev/null'),
      text: '向左了。',
    });
    await say(page, '跑个长命令');
    await press('允许');
    await expect.poll(running, PATIENT).toContain('sleep');
    await say(page, '向左转', 'Alt+Enter');
    await page.locator('.queued').waitFor();
    writeFileSync(join(root, 'go'), '');
    await expect.poll(running, PATIENT).toContain('tail');
    await press('停止（Esc）');
    await answered(page, '向左了。');
    await expect.poll(running, PATIENT).toEqual(['codex']);
    expect(readdirSync(root)).toEqual(['.git', 'docs', 'go', 'new.txt']);
  });

  await step('restarts', async () => {
    ({ page } = await app.restart());
    page.setDefaultTimeout(PATIENT.timeout);
    await expect.poll(running, PATIENT).toEqual([]);
    await page.getByText('向左了。').waitFor();
    model.reply('都记得。');
    await say(page, '还记得吗');
    await answered(page, '都记得。');
    expect(history()).toMatch(/写个文件.*跑个长命令.*向左转/);
  });

  await step('branches and asks for a plan', async () => {
    await page.locator('.answer').first().hover();
    await press('从这里分支');
    await page.locator('.vp-title', { hasText: '（分支）' }).waitFor();
    await pick(/^权限/, /^计划/);
    model.reply(codex.write('plan.txt', '不行'), '<proposed_plan>\n1. 先整理文档\n</proposed_plan>');
    await say(page, '做个方案');
    await answered(page, '先整理文档');
    expect([history().includes('写个文件'), history().includes('跑个长命令')]).toEqual([true, false]);
    expect(existsSync(join(root, 'plan.txt'))).toBe(false);
  });

  await step('sets a goal and compacts', async () => {
    await pick(/^权限/, '跳过权限确认');
    model.reply('第一步。', { tools: [{ name: 'update_goal', args: { status: 'complete' } }] }, '目标达成。');
    await say(page, '/goal 整理文档');
    await answered(page, '目标达成。');
    model.reply('摘要');
    await say(page, '/compact ');
    await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toMatch(/summary/i);
    await page.locator('.composer-go.stop').waitFor({ state: 'detached' });
    expect(await page.getByRole('alert').count()).toBe(0);
  });
});
