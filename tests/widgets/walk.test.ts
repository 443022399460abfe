/*
 * Walks one chat through the life of two widgets that a fake model writes with `show_widget`: a
 * chart with a slider made from a spec, and a page of its own made from HTML. The steps form a
 * single test and build on each other, so their order matters: the 20% and the `asked 1` left by
 * the earlier steps are what the later ones look for after the reload. Gates stop the model in the
 * middle of a widget, so that it can be used while half written.
 */
import { readFileSync } from 'node:fs';
import { widgetExamples } from '@lumivane/ai/widget-tools';
import { expect, it, onTestFinished } from 'vitest';
import { items } from '../boards/steps.ts';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { clickInFrame, step } from '../harness/index.ts';
import { answered, say } from '../zarize/steps.ts';
import { openChat, startWithWidgets, widget } from './steps.ts';

const soon = { timeout: 15_000 };

/**
 * `+` binds tighter than `&&`, so the whole sentence stands to the right of the colour check: if
 * the chart's colour differs from the theme's, the paragraph reads `false` and the wait for
 * `light, asked 0` fails. The first `p` is the heading, which `tell` overwrites, so `Rain by
 * month` has to be looked for before the script runs. One click sends the same prompt three times.
 */
const pageWidget = `<p>Rain by month</p><canvas height="80"></canvas><p id="formula">$x^2$</p><button>Ask</button><script>
  const chart = new Chart(document.querySelector('canvas'), { type: 'bar', data: { labels: ['May'], datasets: [{ label: 'mm', data: [3] }] } });
  renderMathInElement(document.body);
  const tell = () => d3.select('p').text(Chart.defaults.color === widget.theme.text2 && (widget.dark ? 'dark' : 'light') + ', asked ' + (widget.state?.asked ?? 0));
  tell();
  widget.on('theme', tell);
  document.querySelector('button').onclick = () => {
    widget.saveState({ asked: 1 });
    for (let times = 0; times < 3; times++) sendPrompt('Why May?');
  };
</script>`;

it('widgets appear while they are written, answer the user and keep their state, also on a whiteboard', async () => {
  const model = await startFakeModel();
  onTestFinished(model.close);
  const { page, sandbox } = await startWithWidgets({ Savings: {} }, { env: model.env });
  const stored = (path: string) => readFileSync(sandbox.path('data/Library', path), 'utf8');
  await openChat(page, 'Savings');

  const { spec } = widgetExamples().find(({ module, title }) => module === 'core' && title !== module)!;
  const [body, chart, script] = [gate(), gate(), gate()];
  // Each key of `holds` is a piece of the arguments' text, paired with the gate at which the
  // writing pauses there.
  const show = (args: object, holds?: Record<string, Promise<void>>) => ({
    tools: [{ name: 'show_widget', args, holds }],
  });
  const interest = { title: 'Interest', loading: ['Adding up'], fallback: 'It grows.', spec };
  // Used in order within one turn, since the model is asked again after each tool call. The first
  // spec binds its slider to a name it does not define, so the second request must carry the
  // error.
  model.reply(
    show({ title: 'Broken', fallback: 'No.', spec: { v: 1, layout: { type: 'slider', bind: 'missing' } } }),
    { text: 'See for yourself.', ...show(interest, { 'It grows.': body, '"type":"chart"': chart }) },
    show({ title: 'Rain', fallback: 'May is wet.', html: pageWidget }, { renderMath: script }),
    'That is all.',
  );
  const savings = widget(page, 'Interest');
  await step('moves a slider while the widget is written', async () => {
    await say(page, 'How do savings grow?');
    await savings.getByText('Adding up').waitFor();
    expect(model.requests[1]!.last).toContain('spec.layout.bind');
    body.open();
    // The chart is still held back here; the value set now must outlast the arrival of the rest of
    // the spec.
    await savings.getByRole('slider').fill('0.15');
    chart.open();
    await savings.getByText('15%').waitFor();
    const axis = () => savings.locator('.gw-plot').textContent();
    await expect.poll(axis, soon).toContain('15,000');
    await savings.getByRole('slider').fill('0.2');
    await expect.poll(axis, soon).toContain('40,000');
  });

  const rain = widget(page, 'Rain').frameLocator('iframe');
  await step('sees a page of its own', async () => {
    await rain.getByText('Rain by month').waitFor();
    script.open();
    await answered(page, 'That is all.');
    await rain.getByText('light, asked 0').waitFor();
    await rain.locator('#formula .katex').waitFor();
    expect(await page.locator('.gw').count()).toBe(2);
    expect(await page.locator('.chat-thread').textContent()).not.toContain('gw:');
    await page.emulateMedia({ colorScheme: 'dark' });
    await rain.getByText('dark, asked 0').waitFor();
  });

  await step('asks from the widget', async () => {
    model.reply('Because of the wind.');
    await clickInFrame(rain.getByRole('button'));
    await answered(page, 'Because of the wind.');
    const sent = page.locator('.user-message', { hasText: 'Why May?' });
    // Three calls of `sendPrompt` may lead to one message, with no question left open.
    expect([await sent.count(), await page.locator('.gw-question').count()]).toEqual([1, 0]);
    await sent.getByRole('button', { name: 'Widget' }).click();
    await widget(page, 'Rain').and(page.locator('.gw-flash')).waitFor();
  });

  await step('reloads', async () => {
    // The state must be on disk before the reload, or the test would depend on how fast it is
    // saved.
    await expect.poll(() => stored('.vibe/.ai/chats/Savings.json'), soon).toMatch(/"asked": ?1/);
    await page.reload();
    await openChat(page, 'Savings');
    await savings.getByText('20%').waitFor({ state: 'attached' });
    await rain.getByText('asked 1').waitFor({ state: 'attached' });
  });

  await step('puts it on the whiteboard', async () => {
    await page.keyboard.press('Control+Shift+O');
    await page
      .locator('.task-row', { hasText: 'Interest' })
      .getByRole('button', { name: 'Put on the whiteboard' })
      .click();
    const onBoard = items(page, 'widget');
    await onBoard.getByText('20%').waitFor();
    await onBoard.getByRole('button', { name: 'Enlarge' }).click();
    await page.locator('.board-enlarged').getByRole('slider').fill('0.03');
    await page.keyboard.press('Escape');
    await onBoard.getByText('3%').waitFor();
    await expect.poll(() => stored('Chat notes/sources/Savings · Whiteboard.inkcanvas'), soon).toMatch(/0\.03\b/);
    // The board has its own state: 3% there leaves the 20% in the chat alone.
    await savings.getByText('20%').waitFor({ state: 'attached' });
  });
});
