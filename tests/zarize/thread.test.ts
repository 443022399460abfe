import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gate } from '../harness/fake-model.ts';
import { step } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, composer, openZarize, say } from './steps.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const bash = (command: string) => ({ name: 'bash', args: { command } });
const edit = (from: string, to: string) => ({
  name: 'edit_file',
  args: { path: 'src/plan.txt', old_text: from, new_text: to },
});

const renewed = {
  en: renewedApplication(({ env }) => ({ env, language: 'en' })),
  zh: renewedApplication(({ env }) => ({ env })),
};

/** The application with a conversation on screen, whose project holds one file. */
async function start(chat: object, language: keyof typeof renewed = 'en') {
  const time = '2026-01-01T00:00:00.000Z';
  const saved = { id: 'garden', title: 'Garden', created: time, updated: time, messages: [], ...chat };
  const { page, model, sandbox } = await renewed[language](({ path }) => ({
    files: {
      'home/project/src/plan.txt': 'roses\r\n',
      'data/Library/.vibe/.ai/chats/garden.json': JSON.stringify({ ...saved, project: path('home/project') }),
    },
  }));
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Garden' }).click();
  await page.locator('.vibe-row.on', { hasText: 'Garden' }).waitFor();
  return { page, model, inProject: (path: string) => sandbox.path('home/project', path) };
}

it('a card shows all that it asks about, and only a deliberate answer decides it', async () => {
  const { page, model, inProject } = await start({ perm: 'manual' });
  const card = page.locator('.chat-thread .ask-card');
  const overlay = [
    '<div class="approval-dock modal-backdrop" style="position:fixed;inset:0;background:red">x</div>',
    '$$\\smash{\\raisebox{-30em}{\\colorbox{red}{$\\rule{40em}{32em}$}}}$$',
  ];
  const hiding = `touch one # \u202eefas\u200b${'\n'.repeat(80)}touch hidden`;
  const long = `touch two # ${'touch one '.repeat(40)}`;
  const asked = gate();
  model.reply(
    { after: asked, text: overlay.join('\n\n'), tools: [bash(hiding), bash(long), bash('touch three')] },
    'Done.',
  );
  await step('types while the card appears', async () => {
    await say(page, 'Go');
    await page.keyboard.type('still typ');
    asked.open();
    await card.waitFor();
    await page.keyboard.type('ing');
    expect(await composer(page).inputValue()).toBe('still typing');
    await composer(page).fill('');
    await page.keyboard.press('Enter');
  });

  await step('reads the card', async () => {
    expect(await card.locator('pre').textContent()).toBe(
      `touch one # ⟨U+202E⟩efas⟨U+200B⟩${'\n'.repeat(80)}touch hidden`,
    );
    await card.getByRole('button', { name: 'More below' }).waitFor();
    await page.locator('.chat-thread .katex').waitFor({ state: 'attached' });
    const covered = await card.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const steps = [0.05, 0.25, 0.5, 0.75, 0.95];
      const points = steps.flatMap((across) => steps.map((down) => [x + across * width, y + down * height] as const));
      return points.filter((point) => {
        const stack = document.elementsFromPoint(...point);
        return !element.contains(stack[0]!) || stack.some((other) => other.closest('.chat-markdown'));
      });
    });
    expect(covered).toEqual([]);
  });

  await step('denies two commands', async () => {
    const reason = card.getByRole('textbox');
    await reason.fill('no');
    await reason.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
    await reason.fill('');
    await reason.press('Enter');
    await composer(page).focus();
    await button(page, 'Deny').click();
    await card.locator('pre').getByText('touch two').waitFor();
    const [first, next] = await card.locator('pre').evaluate((element) => {
      const line = document.createRange();
      line.selectNodeContents(element.lastChild!);
      return [...line.getClientRects()].map(({ left }) => left);
    });
    expect(next, 'where a long line goes on').toBeGreaterThan(first! + 10);
    expect(await composer(page).evaluate((field) => field === document.activeElement)).toBe(true);
    // The second click of a double click, which has landed on the next card.
    await button(page, 'Allow').dispatchEvent('click', { detail: 2 });
    await button(page, 'Deny').click();
    await card.locator('pre').getByText('touch three').waitFor();
  });

  await step('answers the last one from the reading mode', async () => {
    await page.locator('.mode-switch').getByRole('button', { name: 'Reading' }).click();
    const dock = page.getByRole('alertdialog', { name: 'The AI is waiting for you' });
    await dock.locator('pre').getByText('touch three').waitFor();
    expect(await dock.evaluate((element) => element.contains(document.activeElement))).toBe(false);
    await dock.getByRole('button', { name: 'Fold' }).click();
    await dock.waitFor({ state: 'detached' });
    const aside = page.getByRole('button', { name: /Zarize · Garden/ });
    for (let n = 0; n < 3; n++) await (n === 0 ? aside : page.keyboard).press('Enter');
    await dock.getByRole('button', { name: 'Zarize · Garden' }).click();
    await dock.waitFor({ state: 'detached' });
    await button(page, 'Allow').click();
    await answered(page, 'Done.');
    expect(['one', 'hidden', 'two', 'three'].filter((name) => existsSync(inProject(name)))).toEqual(['three']);
    expect(await page.locator('.card-decision').allTextContents()).toEqual(['Denied', 'Denied', 'Allowed']);
  });
});

it('每一轮的改动能看、能回退，出错能重试', async () => {
  const { page, model, inProject } = await start({ perm: 'manual' }, 'zh');
  const dialog = page.getByRole('dialog');
  const rows = (place = dialog) => place.locator('.diff-row').allTextContents();
  model.reply(
    { text: '先改计划。', tools: [edit('roses', 'tulips')] },
    '改好了，见 `src/plan.txt:1` 和 src/none.txt:2',
  );
  await say(page, '换成郁金香');
  await page.locator('.ask-card').getByText('src/plan.txt').waitFor();
  expect(await rows(page.locator('.ask-card'))).toEqual(['1−roses', '1+tulips']);
  await button(page, '允许本次对话里的一切').click();
  await answered(page, '改好了');
  expect((await page.locator('.answer > *').allInnerTexts()).slice(0, 2).map((text) => text.split(/\s+/))).toEqual([
    ['先改计划。'],
    ['已修改', 'plan.txt', '+1', '−1', '已允许'],
  ]);

  model.reply({ error: { status: 401 } });
  await say(page, '再换成百合');
  await button(page, '打开设置').waitFor();
  model.reply(
    { tools: [edit('tulips', 'lilies'), { name: 'write_file', args: { path: 'new.txt', content: 'a' } }] },
    '又改好了',
  );
  await button(page, '重试').click();
  await answered(page, '又改好了');

  await button(page, '改了 1 个文件').click();
  await expect.poll(() => rows(page.locator('.side-pane'))).toEqual(['1−roses', '1+tulips']);
  expect(await page.locator('.answer').getByRole('link').allTextContents()).toEqual(['src/plan.txt:1']);
  await page.locator('.answer').getByRole('link').click();
  await page.locator('.side-pane').getByText('lilies').waitFor();
  await button(page, '收起侧边栏').click();
  await say(page, '/context');
  await dialog.getByRole('region', { name: '对话' }).getByText('再换成百合').waitFor();
  await page.keyboard.press('Escape');

  writeFileSync(inProject('mine.txt'), 'mine');
  await button(page, '回到这条消息之前').first().click();
  await expect.poll(() => dialog.getByRole('listitem').allTextContents()).toEqual(['src/plan.txt', 'new.txt将删除']);
  await dialog.getByText(/命令做过的事.*不会撤销/).waitFor();
  await dialog.getByRole('checkbox', { name: '回退对话' }).uncheck();
  await button(page, '回退').click();
  await button(page, '改了 2 个文件').waitFor({ state: 'detached' });
  await dialog.waitFor({ state: 'detached' });
  expect(readFileSync(inProject('src/plan.txt'), 'utf8')).toBe('roses\r\n');
  expect(['new.txt', 'mine.txt'].map((name) => existsSync(inProject(name)))).toEqual([false, true]);

  await button(page, '回到这条消息之前').last().click();
  await dialog.getByText('没有可以恢复的文件。').waitFor();
  await button(page, '回退').click();
  await expect.poll(() => composer(page).inputValue()).toBe('再换成百合');
  await page.locator('.vibe-text:focus').waitFor();
  expect(await page.locator('.user-bubble').allTextContents()).toEqual(['换成郁金香']);
});

it('a long conversation follows new text, stays where it was scrolled to, and bears a huge output', async () => {
  const out = `${'\x1b[32mok\x1b[0m a line of a long build\n'.repeat(150_000)}10%\r100%\n`;
  const huge = { id: 'c', name: 'bash', status: 'ok', detail: 'make', at: 0, kvr: { out, exit: 0 } };
  const messages = Array.from({ length: 250 }, (_, turn) => [
    { role: 'user', text: `Question ${turn}`, tools: [] },
    { role: 'assistant', text: `Answer ${turn}\n\n- a\n- b\n- src/plan.txt`, tools: turn === 249 ? [huge] : [] },
  ]).flat();
  const { page, model } = await start({ messages });
  const view = page.locator('.chat-scroll');
  const toEnd = () =>
    view.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  const paragraphs = (name: string) => `${'More words.\n\n'.repeat(40)}${name}\n\n`;

  // The project's files are known although no turn has run since the start.
  await view.getByRole('link', { name: 'src/plan.txt' }).last().waitFor();
  await page.getByRole('button', { name: 'Ran make' }).click();
  const output = await page.locator('.command-output pre').textContent();
  expect(output).toMatch(/^(?:ok a line of a long build\n){100,2000}100%$/);
  expect(await page.locator('.answer').count()).toBeLessThan(40);

  const [second, third] = [gate(), gate()];
  model.reply({ text: [paragraphs('First'), second, paragraphs('Second'), third, paragraphs('Third')] });
  await say(page, 'Go on');
  await view.getByText('First').waitFor();
  await expect.poll(toEnd).toBeLessThan(2);

  // Up into messages that have not been drawn yet.
  await view.hover();
  await page.mouse.wheel(0, -9000);
  await expect.poll(toEnd).toBeGreaterThan(5000);
  await page.waitForTimeout(600);
  const inView = () =>
    view.evaluate((element) => {
      const { x, y, width } = element.getBoundingClientRect();
      const row = document.elementFromPoint(x + width / 2, y + 200)?.closest('.chat-row');
      return [row?.textContent, row?.getBoundingClientRect().top];
    });
  const before = await inView();
  expect(before[0]).toMatch(/Question|Answer/);
  second.open();
  await view.getByText('Second').waitFor({ state: 'attached' });
  expect(await inView()).toEqual(before);

  await button(page, 'Back to the latest').click();
  third.open();
  await answered(page, 'Third');
  await expect.poll(toEnd).toBeLessThan(2);
  await view.evaluate((element) => element.scrollTo(0, 0));
  await view.getByText('Question 0').waitFor();
});
