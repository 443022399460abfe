import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { composer, openZarize, say } from './steps.ts';

const soon = { timeout: 15_000 };

it('keeps in each pane what was written and sent there, also when the window is reloaded at once', async () => {
  const rest = gate();
  const model = await startFakeModel({ text: ['Begun', rest, ' and done.'] });
  onTestFinished(model.close);
  const { page } = await startApplication({ language: 'en', env: model.env });
  // The window asks before it drops what it has not saved yet.
  page.on('dialog', (question) => void question.accept().catch(() => {}));
  await page.setViewportSize({ width: 1480, height: 860 });
  await openZarize(page);
  await page.getByRole('button', { name: 'Split view' }).click();
  await page.getByRole('menu').getByText('Two side by side').click();
  const panes = page.locator('.vibe-cell');
  const written = () => composer(page).evaluateAll((boxes) => boxes.map((box) => (box as HTMLTextAreaElement).value));
  await composer(panes.nth(0)).fill('first');
  await composer(panes.nth(1)).fill('second');
  await page.reload();
  await expect.poll(written, soon).toEqual(['first', 'second']);

  await say(panes.nth(0), 'My question');
  // A browser may drop what a page has just said when it is reloaded, and the words go back into the box.
  await model.request(0);
  await page.reload();
  await panes.nth(0).locator('.chat-thread').getByText('My question').waitFor();
  rest.open();
  await panes.nth(0).getByText('Begun and done.').waitFor();
  await expect.poll(written, soon).toEqual(['', 'second']);
  await page.locator('li.vibe-row', { hasText: 'My question' }).waitFor();
});
