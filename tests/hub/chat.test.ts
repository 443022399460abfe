import { execFileSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { allow, terminal } from '../command/steps.ts';
import { gate } from '../harness/fake-model.ts';
import { step } from '../harness/index.ts';
import { answered, composer, say } from '../zarize/steps.ts';
import { bash, buttonsOf, call, openHubSettings, PATIENT, pick, startClaudeChat as start } from './steps.ts';

const LONG = { timeout: 300_000 };
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

it('works a turn with cards, shows its changes, rewinds it and undoes that, then branches', LONG, async (test) => {
  const { page, model, root, read, history, button } = await start(test, 'zh');
  await step('chooses a model', async () => {
    await button(/^外壳和模型/).click();
    await page.getByRole('menuitemradio', { name: /^Haiku/ }).waitFor();
    await page.getByLabel('模型名').fill('Sonnet');
    await page.keyboard.press('Enter');
    await button(/^外壳选项/).click();
    await page.keyboard.press('Escape');
    model.reply('你好。');
    await say(page, '先打个招呼');
    await answered(page, '你好。');
    expect(model.requests[0]!.body.model).toMatch(/sonnet/);
  });

  await step('works with cards and shows its changes', async () => {
    writeFileSync(join(root, '.env'), 'SHOP=7\n');
    const write = call('Write', { file_path: join(root, 'new.txt'), content: '新的\n' });
    model.reply(bash('rm -r docs'), write, bash('echo two >> cart.js; rm old.txt; mv .env shop.txt'), '改好了。');
    await say(page, '改三个文件');
    await page.getByLabel('写下拒绝的原因').fill('文档要留着');
    await button('拒绝').click();
    await page.locator('.ask-card', { hasText: 'new.txt' }).getByRole('button', { name: '允许', exact: true }).click();
    await page.locator('.ask-card', { hasText: 'old.txt' }).getByRole('button', { name: '允许', exact: true }).click();
    await answered(page, '改好了。');
    expect(history()).toContain('文档要留着');
    await button('改了 4 个文件').click();
    await expect
      .poll(() => page.getByRole('dialog').innerText(), PATIENT)
      .toMatch(/cart\.js\s+修改.*new\.txt\s+新建.*新的.*old\.txt\s+删除/s);
    await page.keyboard.press('Escape');
  });

  writeFileSync(join(root, 'chapter.md'), '我写的\n');
  async function askRewind(): Promise<void> {
    await page.locator('.user-message').last().hover();
    await button('回到这一轮之前').last().click();
  }
  async function rewind(): Promise<void> {
    await askRewind();
    await page.getByText('会改回 3 个文件').waitFor();
    await page.getByText('shop.txt（原来是 .env）').waitFor();
    expect(await page.getByLabel('也改回你或别的程序后来改过的文件').isChecked()).toBe(false);
    await button('还原文件并回到这里').click();
    await page.getByText('已回到这一轮之前').waitFor();
  }
  const state = async () => [read('cart.js'), existsSync(join(root, 'old.txt')), await composer(page).inputValue()];
  await step('rewinds and undoes that', async () => {
    await rewind();
    expect(await state()).toEqual(['one\n', true, '改三个文件']);
    expect([read('shop.txt'), read('chapter.md')]).toEqual(['SHOP=7\n', '我写的\n']);
    await page.locator('.hub-pill').getByRole('button', { name: '撤销' }).click();
    await answered(page, '改好了。');
    await expect.poll(state, PATIENT).toEqual(['one\ntwo\n', false, '']);
  });
  await step('rewinds the conversation alone', async () => {
    await button(/^上下文/).click();
    await page.keyboard.press('Escape');
    await askRewind();
    await button('只回退对话').click();
    await page.getByText('已回到这一轮之前').waitFor();
    model.reply('换个做法。');
    await say(page, '别改了');
    await answered(page, '换个做法。');
    expect([history().includes('先打个招呼'), history().includes('改三个文件')]).toEqual([true, false]);
  });
  await step('rewinds the files alone and undoes that after a reload', async () => {
    await askRewind();
    await page.getByLabel('也恢复不再显示的消息改过的文件').check();
    await page.getByText('会改回 3 个文件').waitFor();
    await button('只还原文件').click();
    await expect.poll(async () => (await state()).slice(0, 2), PATIENT).toEqual(['one\n', true]);
    await page.reload();
    const pill = page.locator('.hub-pill', { hasText: '文件还原过' });
    await pill.waitFor();
    await pill.getByRole('button', { name: '撤销' }).click();
    await expect.poll(async () => (await state()).slice(0, 2), PATIENT).toEqual(['one\ntwo\n', false]);
    await expect.poll(() => pill.count(), PATIENT).toBe(0);
  });

  await step('branches', async () => {
    await page.locator('.answer').first().hover();
    await button('从这里分支').first().click();
    await page.locator('.vp-title', { hasText: '（分支）' }).waitFor();
    model.reply('在分支里。');
    await say(page, '另一条路');
    await answered(page, '在分支里。');
    expect([history().includes('先打个招呼'), history().includes('别改了')]).toEqual([true, false]);
  });

  await step('deletes the chat with its checkpoints', async () => {
    const checkpoints = () =>
      execFileSync('git', ['for-each-ref'], { cwd: root, encoding: 'utf8' }).trim().split('\n').length;
    const before = checkpoints();
    await button('对话菜单').click();
    await page.getByRole('menuitem', { name: '删除' }).click();
    await page.getByRole('button', { name: '删除', exact: true }).click();
    await expect.poll(checkpoints, PATIENT).toBeLessThan(before);
  });
});

it('asks, plans and holds a secret, all through a reload', LONG, async (test) => {
  const { page, model, root, history, button } = await start(test, 'en');
  await step('completes commands and files', async () => {
    await composer(page).fill('/shi');
    await page.getByRole('option', { name: /ship.*Ships it/ }).waitFor();
    await composer(page).fill('See @READ');
    await page.getByRole('option', { name: /Read me\.md/ }).waitFor();
    await composer(page).press('Enter');
    expect(await composer(page).inputValue()).toBe('See @"docs/Read me.md" ');
  });

  await step('holds a secret back', async () => {
    const secret = `Use sk-${'aB3dE6gH9jK2mN5pQ8rS1tV4'.repeat(2)}`;
    await say(page, secret);
    await page.getByText('Not sent yet').waitFor();
    await page.reload();
    await button('Send anyway').waitFor();
    await page.locator('.hub-pill button').last().click();
    await expect.poll(() => composer(page).inputValue(), PATIENT).toBe(secret);
    expect(model.requests).toEqual([]);
  });

  await step('asks questions', async () => {
    const options = ['Red', 'Blue'].map((label) => ({ label, description: `All in ${label}` }));
    const questions = [
      { question: 'Which colour?', header: 'Colour', options, multiSelect: false },
      { question: 'Which trims?', header: 'Trims', options, multiSelect: true },
    ];
    const held = gate();
    writeFileSync(join(root, '../dot.png'), Buffer.from(DOT, 'base64'));
    model.reply(call('AskUserQuestion', { questions }), call('Read', { file_path: join(root, '../dot.png') }));
    model.reply({ text: ['One ', 'two ', held, 'three.'] });
    await pick(page, /^Permission/, /^Skip|^Bypass/);
    await say(page, 'Paint it');
    await page.getByText('Which colour?').waitFor();
    await page.reload();
    await page.getByText('Which colour?').waitFor();
    await composer(page).press('ArrowUp');
    await page.locator('.ask-card:focus').waitFor();
    await page.getByRole('radio', { name: /Blue/ }).check();
    await page.getByRole('checkbox', { name: /Red/ }).check();
    await page.getByLabel('Another answer').last().fill('Gold');
    await button('Submit').click();
    await page.getByText('One two').waitFor();
    await page.reload();
    await page.getByText('One two').waitFor();
    held.open();
    await answered(page, 'three.');
    expect(await page.locator('.answer .chat-markdown').allInnerTexts()).toEqual(['One two three.']);
    expect(history()).toMatch(/Blue.*Red, Gold/);
    await page.waitForFunction(() => document.querySelector<HTMLImageElement>('.tool-media img')?.naturalWidth === 1);
    await composer(page).press('ArrowUp');
    expect(await composer(page).inputValue()).toBe('Paint it');
  });

  await step('plans', async () => {
    await button(/^Shell options/).click();
    await page.getByRole('switch', { name: /Run the plan/ }).check();
    await page.keyboard.press('Escape');
    model.reply(
      ({ system, body }) => {
        const file_path = /[^\s"`]+\/plans\/[\w-]+\.md/.exec(system + JSON.stringify(body.messages))![0];
        return call('Write', { file_path, content: '1. Mix the paint' });
      },
      call('ToolSearch', { query: 'select:ExitPlanMode' }),
      ...[call('ExitPlanMode'), call('ExitPlanMode'), 'Ready.', 'Painted.'],
    );
    await say(page, '/plan Paint the door');
    await button('Approve and use auto mode').waitFor();
    await say(page, 'Sand it first');
    await page.getByText('Mix the paint').nth(1).waitFor();
    await button('Approve and ask before each change').click();
    await answered(page, 'Painted.');
    expect(history()).toMatch(/They said: Sand it first.*The plan is approved\. Please carry it out/);
  });

  await step('compacts', async () => {
    model.reply('A summary.');
    await say(page, '/compact ');
    await expect.poll(() => model.requests.at(-1)!.last, PATIENT).toMatch(/summary/i);
    await page.locator('.composer-go.stop').waitFor({ state: 'detached' });
    expect(await page.getByRole('alert').count()).toBe(0);
  });
});

it('keeps the queue at Stop, goes on after a restart, and works in a copy', LONG, async (test) => {
  const { app, page, model, root, read, history, button } = await start(test, 'zh');
  await step('keeps the queue at Stop', async () => {
    await pick(page, /^在哪里改/, '独立工作副本');
    await pick(page, /^权限/, '跳过权限确认');
    model.reply(bash('echo two >> cart.js'), { text: '正在想', end: 'stall' });
    await say(page, '加一行');
    await page.getByText('正在想').waitFor();
    await say(page, '第二件事');
    await say(page, '第三件事');
    await page.locator('.queued').nth(1).waitFor();
    await button('停止（Esc）').click();
    await page.getByText('队列已暂停').waitFor();
    expect(read('cart.js')).toBe('one\n');
  });

  await step('sends what is queued', async () => {
    model.reply('第二件做完了。', { text: '做到一半', end: 'stall' });
    await button('继续发送').click();
    await page.getByText('做到一半').waitFor();
  });
  const { page: again } = await app.restart();
  again.setDefaultTimeout(PATIENT.timeout);
  const press = (name: string | RegExp) => buttonsOf(again)(name).click();
  await step('goes on after a restart', async () => {
    await again.getByText('上一轮没有做完就中断了').waitFor();
    model.reply('接着做完了。');
    await press('继续');
    await answered(again, '接着做完了。');
    expect(history()).toContain('第二件做完了。');
  });

  await step('discards the copy', async () => {
    await press(/^独立工作副本/);
    await again.getByRole('menuitem', { name: /结束工作副本/ }).click();
    await again.getByText('还有没合并的改动').waitFor();
    await press('丢弃改动并移除');
    await again.getByText('工作副本已移除').waitFor();
    model.reply('回来了。');
    await say(again, '现在在哪里');
    await answered(again, '回来了。');
    expect(history()).toContain('第二件做完了。');
    expect(execFileSync('git', ['worktree', 'list'], { cwd: root, encoding: 'utf8' })).not.toContain('kvr-');
  });
});

it(
  'stops background tasks, forks a side chat, shows a spent quota in both windows, and runs from the command line',
  LONG,
  async (test) => {
    const { app, page, model, root, sandbox, history } = await start(test, 'en');
    await step('stops a background task', async () => {
      await pick(page, /^Permission/, 'Bypass');
      sandbox.write({ 'home/shop/.mcp.json': '{"mcpServers":{}}' });
      model.reply(call('Bash', { command: 'sleep 600', run_in_background: true }), 'It runs.');
      await say(page, 'Start the server');
      await page.locator('.card-options button').first().click();
      await page.getByText('It runs.').waitFor();
      await page.locator('.bg-task-bar').getByRole('button', { name: /^Stop/ }).click();
      await page.locator('.bg-task-bar').waitFor({ state: 'detached' });
      await answered(page, 'It runs.');
    });

    await step('forks a side chat', async () => {
      model.reply('Yes, a server.');
      await say(page, '/side Did you start anything?');
      await page.getByText('Yes, a server.').waitFor();
      expect(history()).toContain('Start the server');
    });

    await step('shows a spent quota in both windows', async () => {
      const other = await app.newWindow();
      await other.getByText('It runs.').waitFor(PATIENT);
      const refusal = {
        error: { status: 429, message: "You've hit your weekly limit", headers: { 'x-should-retry': 'false' } },
      };
      model.reply(refusal);
      await say(page.locator('.vibe-pane').first(), 'And now?');
      await page.locator('.hub-pill.warns').waitFor();
      await other.locator('.hub-pill.warns').waitFor(PATIENT);
      await other.close();
      model.reply('Now it works.');
      await page.locator('.vibe-pane').first().getByRole('button', { name: 'Retry', exact: true }).last().click();
      await page.getByText('Now it works.').waitFor();
      expect([history().split('And now?').length - 1, history().includes('Start the server')]).toEqual([1, true]);
    });

    await step('runs from the command line', async () => {
      await page.evaluate(() => window.kq.extAgents.installCli());
      model.reply('From the shell.');
      const run = terminal(sandbox, 'lumivane --engine corvash --shell claude -p Hi', root);
      await allow(page, 'wants to connect');
      await allow(page, 'Allow the CLI');
      expect(await run.ended).toMatchObject({ status: 0, out: expect.stringContaining('From the shell.') });
      const missing = await terminal(sandbox, 'lumivane --engine corvash --shell cursor -p Hi', root).ended;
      expect(missing).toMatchObject({ status: 1, out: expect.stringContaining('Cursor can’t be used') });
    });

    await step('takes a push server', async () => {
      await openHubSettings(page);
      await page.getByRole('combobox', { name: 'Push through' }).selectOption('custom');
      const server = page.getByRole('textbox', { name: /^Server/ });
      await server.fill('http://example.com');
      await server.press('Enter');
      await page.getByText('Enter an https address').waitFor();
      await server.fill('https://example.com/');
      await server.press('Enter');
      const push = () => page.evaluate(() => window.kq.agent.corvash.pushGet());
      await expect.poll(push, PATIENT).toMatchObject({ mode: 'custom', server: 'https://example.com' });
    });
  },
);

it('draws a widget, and goes on in another window when the one that sent the turn closes', LONG, async (test) => {
  const { app, page, model, root, button } = await start(test, 'en');
  const widget = { title: 'Tides', fallback: 'Two a day', html: '<h2>Ebb and flood</h2>' };
  model.reply(({ system }) => call(`${/mcp__lumivane_kvr\w{8}__/.exec(system)}show_widget`, widget), 'Drawn.');
  await say(page, 'Draw the tides');
  await answered(page, 'Drawn.');
  await page.locator('.answer iframe').waitFor();

  const [watching, sending] = [await app.newWindow(), await app.newWindow()];
  for (const window of [watching, sending]) {
    window.setDefaultTimeout(PATIENT.timeout);
    await window.getByText('Drawn.').waitFor();
  }
  const held = gate();
  model.reply(bash('touch made'), { text: ['Half ', held, 'way.'] }, 'Followed.');
  await say(sending, 'Make a file');
  const first = await page.locator('.ask-card').getAttribute('data-card');
  await sending.close();
  await page.locator(`.ask-card:not([data-card="${first}"])`).waitFor();
  await button('Allow').click();
  await watching.getByText('Half').waitFor();
  await say(watching, 'And then');
  await page.locator('.queued').waitFor();
  held.open();
  for (const window of [page, watching]) {
    await answered(window, 'Followed.');
    expect(await window.locator('.card-decision').allInnerTexts()).toEqual(['Allowed']);
    expect(await window.locator('.answer .chat-markdown').allInnerTexts()).toEqual([
      'Drawn.',
      'Half way.',
      'Followed.',
    ]);
  }
  expect(existsSync(join(root, 'made'))).toBe(true);
});
