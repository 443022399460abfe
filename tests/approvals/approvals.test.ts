/*
 * Checks when the agent has to ask before it acts, at each permission level used here. Every test
 * opens the same garden chat with a level of its own, queues the model's replies, sends a message
 * and answers the cards that appear. Whether a command ran is read from the files it would have
 * made or removed. Replies are used up in order and requests count from 0, so request 2 carries
 * the result of the second reply.
 */
import { existsSync, readFileSync, symlinkSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';

const bash = (command: string) => ({ tools: [{ name: 'bash', args: { command } }] });
const press = (page: Page, name: string) =>
  page.locator('.card-actions').getByRole('button', { name, exact: true }).click();

/**
 * The first test sends an invalid answer on purpose, and the error it causes mustn't fail the run.
 */
const renewed = renewedApplication(({ env }) => ({ env, expectedErrors: /wrong argument 2: 'yes'/ }));

async function openChat(perm: string) {
  const chat = { id: 'c', title: '花园', perm, created: '2026-01-01', updated: '2026-01-01', messages: [] };
  const { page, model, sandbox } = await renewed(({ path }) => ({
    files: {
      'home/project/a.txt': 'roses',
      'home/secret.txt': 'SECRET',
      'data/Library/.vibe/.ai/chats/c.json': JSON.stringify({ ...chat, project: path('home/project') }),
    },
  }));
  const project = sandbox.path('home/project');
  // The link lies inside the project but its target doesn't. The card has to name the target.
  symlinkSync('../secret.txt', `${project}/notes.txt`);
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: '花园' }).click();
  await page.locator('.vibe-row.on', { hasText: '花园' }).waitFor();
  return { page, model, sandbox, exists: (name: string) => existsSync(`${project}/${name}`) };
}

it('asks about a link that leads out, and remembers "always" beside a rule made meanwhile', async () => {
  const { page, model, sandbox, exists } = await openChat('manual');
  const readLink = { tools: [{ name: 'read_file', args: { path: 'notes.txt' } }] };
  // Only the link and the first touch get a card answered. The count before them, the repeated
  // touch and the last command have to go through or be refused without one.
  model.reply(
    bash('cat a.txt | wc -c'),
    readLink,
    bash('touch "a b"'),
    bash('touch "a b"'),
    bash('ls; rm a.txt'),
    '做完了',
  );
  await say(page, '开始');
  await page.locator('.approval-note', { hasText: sandbox.path('home/secret.txt') }).waitFor();
  const refusal = await page.evaluate(async () => {
    const [{ id }] = await window.kq.agent.pendingApprovals();
    // An unknown answer is rejected and leaves the request open, so the button below can still
    // refuse it.
    return window.kq.agent.approve(id, 'yes' as 'allow').catch((error) => error.message);
  });
  expect(refusal).toContain('不认识的回答');
  await press(page, '拒绝');
  expect((await model.request(2)).last).toContain('用户拒绝了这个操作');

  // Added while the card for touch is open. Saving "always" afterwards must not overwrite this
  // rule.
  await page.evaluate(() => window.kq.agent.permRules({ op: 'add', list: 'deny', rule: 'Bash(rm *)' }));
  await press(page, '以后都允许');
  await answered(page, '做完了');
  // The deny rule also catches rm as the second half of "ls; rm a.txt", so the file stays.
  expect([exists('a b'), exists('a.txt')]).toEqual([true, true]);
  expect(JSON.stringify((await model.request(5)).body)).not.toContain('SECRET');
  expect(JSON.parse(readFileSync(sandbox.path('data/config.json'), 'utf8')).vibePermRules).toEqual({
    deny: ['Bash(rm *)'],
    ask: [],
    allow: [`Bash(touch "a b") @ ${sandbox.path('home/project')}`],
  });
});

it('refuses changes until the plan is approved, and then lets the review decide', async () => {
  const { page, model, exists } = await openChat('plan');
  // The reviewer draws on the same queue, so each verdict stands right after the command it
  // judges. The early touch comes before a plan is approved and is refused.
  model.reply(
    bash('touch early'),
    { tools: [{ name: 'exit_plan_mode', args: { plan: '先种玫瑰' } }] },
    { tools: [{ name: 'exit_plan_mode', args: { plan: '先松土' } }] },
    bash('env touch reviewed'),
    '{"verdict": "allow"}',
    bash('env touch doubted'),
    '{"verdict": "ask", "reason": "没有要求这样做"}',
    '做完了',
  );
  await say(page, '规划一下花园');
  const card = (plan: string) => page.getByRole('region', { name: '方案好了' }).filter({ hasText: plan });
  await card('先种玫瑰').getByRole('textbox').fill('先松土');
  await card('先种玫瑰').getByRole('button', { name: '继续规划' }).click();
  await card('先松土').getByRole('button', { name: '批准，用自动模式做' }).click();
  // A verdict of "ask" hands the decision back to the user, whereas "allow" let the command before
  // it run without a card.
  await page.locator('.approval-note', { hasText: '自动审查：没有要求这样做' }).waitFor();
  await press(page, '拒绝');
  await answered(page, '做完了');
  expect(['early', 'reviewed', 'doubted'].map(exists)).toEqual([false, true, false]);
  expect((await model.request(2)).last).toContain('They said: 先松土');
  // The review is shown the user's own request along with the command.
  expect((await model.request(4)).last).toMatch(/规划一下花园.*env touch reviewed/s);
});

it('shows at the permission menu that everything is allowed, until a level is chosen, be it the same', async () => {
  const { page, model, exists } = await openChat('manual');
  const levels = page.getByRole('button', { name: /^权限: / });
  model.reply(bash('touch one'), bash('touch two'), '做完了');
  await say(page, '开始');
  // One press covers the second command too, as no other card is answered.
  await press(page, '允许本次对话里的一切');
  await answered(page, '做完了');
  expect([exists('two'), await levels.innerText()]).toEqual([true, '允许一切']);
  await page.reload();
  await page.getByRole('button', { name: '权限: 允许一切' }).click();
  // The chat's own level was manual all along. Choosing it again still has to end the blanket
  // permission, so the next command asks.
  await page.getByRole('menuitemradio', { name: /^手动/ }).click();
  await page.getByRole('button', { name: '权限: 手动' }).waitFor();

  model.reply(bash('touch three'), '停下了');
  await say(page, '继续');
  await press(page, '拒绝');
  await answered(page, '停下了');
  expect(exists('three')).toBe(false);
});

it('does not take "never asks" from a chat file, and keeps it where it was chosen here', async () => {
  // The level stands only in the chat file here, so the chat falls back to manual and the command
  // gets a card.
  const { page, model, exists } = await openChat('bypass');
  await page.locator('.toast', { hasText: '这台设备没有这样选过' }).waitFor();
  model.reply(bash('touch foreign'), '停下了');
  await say(page, '看看花园');
  await press(page, '拒绝');
  await answered(page, '停下了');
  expect(exists('foreign')).toBe(false);

  await page.getByRole('button', { name: '权限: 手动' }).click();
  await page.getByRole('menuitemradio', { name: /^跳过权限确认/ }).click();
  await page.getByRole('button', { name: '权限: 跳过权限确认' }).waitFor();
  // The reload must not come before the choice has been recorded as made on this device.
  await page.waitForFunction(() => window.kq.agent.isOwnLevel('.vibe::c', 'bypass'));
  await page.reload();
  await page.getByRole('button', { name: '权限: 跳过权限确认' }).waitFor();
});

it('asks in front of a side pane that covers the chat', async () => {
  const { page, model, exists } = await openChat('manual');
  // In a window this narrow the pane opened below lies over the chat and its card.
  await page.setViewportSize({ width: 700, height: 600 });
  model.reply(bash('touch b.txt'), '做完了');
  await say(page, '开始');
  await page.locator('.card-actions').waitFor();
  await page.keyboard.press('Control+Shift+O');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Zarize · 花园' }).click();
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await press(page, '允许');
  // The click returns before the command has run, so the file is polled for.
  await expect.poll(() => exists('b.txt')).toBe(true);
});
