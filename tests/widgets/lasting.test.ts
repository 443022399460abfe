/*
 * Has a model draw interactive widgets in a chat, in the reading assistant and on a whiteboard,
 * and checks that what the user sets in them lasts. The first test runs one conversation through a
 * streamed, a rejected, a broken, a stopped and a forbidden widget, then a rewind, a second window
 * and a restart. Replies are queued in advance and used up one per request, so their order has to
 * match the requests of the application. The amount in the `stat` tells which way the switch
 * stands.
 */
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { book, openBook } from '../assistant/book.ts';
import { items } from '../boards/steps.ts';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { clickInFrame, createSandbox, startApplication } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { openChat, startWithWidgets, widget } from './steps.ts';

const soon = { timeout: 15_000 };

/**
 * Both the amount and the question depend on `on`: 11000 and 单利 while it is off, as at the start,
 * 12500 and 复利 once it is on.
 */
const children = [
  { type: 'toggle', bind: 'on', label: '复利' },
  { type: 'stat', label: '本息', value: 'on ? 12500 : 11000', format: 'money0' },
  { type: 'button', label: '追问', action: { prompt: '为什么是 {on ? "复利" : "单利"}？' } },
];
const spec = { v: 1, state: { on: false }, layout: { type: 'stack', children } };
const show = (title: string, holds?: Record<string, Promise<void>>) => ({
  tools: [{ name: 'show_widget', args: { title, fallback: '会变多。', spec }, holds }],
});
/**
 * The key is a piece of the streamed call, which pauses there until its gate opens. The toggle
 * comes before the stat, so it can already be used while the rest is held back. Each call makes a
 * new gate.
 */
const held = () => ({ '"type":"stat"': gate() });
const total = (page: Page, title: string) => expect.poll(() => widget(page, title).textContent(), soon);

it.each(['Revazez', 'Dudor'])(
  '%s streams widgets, which outlast a broken reply, a rewind and a restart',
  async (engine) => {
    await using model = await startFakeModel();
    const sandbox = createSandbox();
    const files = { 'home/bank/notes.txt': '' };
    const app = await startApplication({ sandbox, files, env: model.env, answers: [[sandbox.path('home/bank')]] });
    const { page } = app;
    await openZarize(page);
    await chooseFolder(page);
    const dial = page.getByRole('button', { name: /^引擎/ });
    await dial.click();
    await page.getByRole('menuitemradio', { name: engine }).click();
    await dial.getByText(engine).waitFor();

    const rest = held();
    // One reply per request: the guide, a call with no title and its spec as a string, a widget
    // whose reply breaks off, the good widget and the closing words. The requests at 1 and 2
    // therefore carry the results of the first two calls.
    model.reply(
      { tools: [{ name: 'read_widget_guide', args: { modules: 'core' } }] },
      { tools: [{ name: 'show_widget', args: { fallback: '', spec: JSON.stringify(spec) } }] },
      { ...show('断了'), end: 'drop' },
      show('利息', rest),
      '就是这样。',
    );
    await say(page, '讲讲利息');
    // Switched while the widget is still arriving. The amount of ¥12,500 below shows that the rest
    // of the stream did not set it back.
    await widget(page, '利息').getByRole('switch').click();
    rest['"type":"stat"'].open();
    await answered(page, '就是这样。');
    expect(model.requests[1]!.last).toContain('# 组件规范 · core');
    expect(model.requests[2]!.last).toMatch(/title: 缺少标题.*spec: 应为对象/s);
    await total(page, '利息').toContain('¥12,500');
    // Neither the rejected call nor the broken reply may leave a widget behind.
    expect(await page.locator('.gw').count()).toBe(1);

    // This gate is never opened, so the reply hangs until the stop button ends it, and the
    // half-drawn widget must then disappear.
    model.reply(show('没写完', held()));
    await widget(page, '利息').getByRole('button', { name: '追问' }).click();
    await widget(page, '没写完').getByRole('switch').waitFor();
    // The expression in the prompt is worked out on the click, when the switch is on.
    expect(model.requests.at(-1)!.last).toContain('为什么是 复利？');
    await page.locator('.composer-go.stop').click();
    await answered(page, '已停止');
    await widget(page, '没写完').waitFor({ state: 'detached' });

    // With the tool denied, the model is told so and goes on in words, and the count of widgets
    // stays at one.
    await page.evaluate(() => window.kq.agent.permRules({ op: 'add', list: 'deny', rule: 'show_widget' }));
    model.reply(show('不许'), '不让画。');
    await say(page, '再画一个');
    await answered(page, '不让画。');
    expect(model.requests.at(-1)!.last).toContain('show_widget');
    expect(await page.locator('.gw').count()).toBe(1);

    const question = page.locator('[data-message]', { hasText: '再画一个' }).last();
    await question.hover();
    await question.getByRole('button', { name: '回到这条消息之前' }).click();
    await page.getByRole('button', { name: '回退', exact: true }).click();
    // Going back returns the question to the input field and leaves the earlier widget with its
    // value.
    await expect.poll(() => composer(page).inputValue(), soon).toBe('再画一个');
    await total(page, '利息').toContain('¥12,500');

    const other = await app.newWindow();
    await openZarize(other);
    await other.locator('.vibe-row-open', { hasText: '讲讲利息' }).click();
    // The same conversation in a second window. Switching off there must show as ¥11,000 in the
    // first one.
    await widget(other, '利息').getByRole('switch').click();
    await total(page, '利息').toContain('¥11,000');
    // `void` keeps the call from waiting for an answer out of a window that is closing.
    await other.evaluate(() => void window.kq.closeWindow());
    await app.windows(1);
    // Switched on again, so that the value after the restart differs from the initial one and can
    // only come from what was saved.
    await widget(page, '利息').getByRole('switch').click();
    await total((await app.restart()).page, '利息').toContain('¥12,500');
  },
);

it('the reading assistant shows widgets too', async () => {
  await using model = await startFakeModel();
  const { page } = await startApplication({ files: book({}), env: model.env, language: 'en' });
  await openBook(page);
  await page.getByRole('button', { name: 'Assistant' }).click();
  // The first two replies serve the question. The third waits for the button in the widget, whose
  // prompt is sent as a question of its own.
  model.reply(show('Interest'), 'That is all.', 'Because.');
  await say(page, 'Explain');
  await answered(page, 'That is all.');
  await widget(page, 'Interest').getByRole('switch').click();
  // The same format gives a dollar sign here, where the application runs in English.
  await total(page, 'Interest').toContain('$12,500');
  await widget(page, 'Interest').getByRole('button', { name: '追问' }).click();
  await answered(page, 'Because.');
});

it('a page on a whiteboard goes on from what was set in its large view', async () => {
  // The page saves the text it shows every 50 milliseconds, with a time that makes each state a
  // new one. A copy that still shows "Dry" would thus keep saving that, and it must not win over
  // what was set in the large view. The text is drawn only at the start and on a click.
  const html = `<button></button><script>
    const button = document.querySelector('button');
    const show = () => button.replaceChildren(widget.state?.text ?? 'Dry');
    show();
    setInterval(() => widget.saveState({ text: button.textContent, time: Date.now() }), 50);
    button.onclick = () => {
      widget.saveState({ text: 'Watered' });
      show();
    };
  </script>`;
  const { page } = await startWithWidgets({ Watering: { Beds: { html } } });
  await openChat(page, 'Watering');
  const inside = (place: Locator, text: string) => place.frameLocator('iframe').getByText(text);
  await inside(widget(page, 'Beds'), 'Dry').waitFor();
  await page.keyboard.press('Control+Shift+O');
  await page.locator('.task-row', { hasText: 'Beds' }).getByRole('button', { name: 'Put on the whiteboard' }).click();
  const onBoard = items(page, 'html');
  await inside(onBoard, 'Dry').waitFor();
  await onBoard.getByRole('button', { name: 'Enlarge' }).click();
  const large = page.getByRole('dialog', { name: 'Beds' });
  await clickInFrame(inside(large, 'Dry'));
  await inside(large, 'Watered').waitFor();
  await large.getByRole('button', { name: 'Close' }).click();
  // Nobody clicked in this copy, so it can show the new text only by having started again from the
  // saved state.
  await inside(onBoard, 'Watered').waitFor();
});
