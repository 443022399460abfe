import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { composer, openZarize, say } from './steps.ts';

const soon = { timeout: 15_000 };

async function reload(page: Page): Promise<void> {
  page.once('dialog', (question) => question.accept());
  await page.reload();
}

it('keeps in each pane what was written and sent there, also when the window is reloaded at once', async () => {
  const rest = gate();
  const model = await startFakeModel({ text: ['Begun', rest, ' and done.'] });
  onTestFinished(model.close);
  const { page } = await startApplication({ language: 'en', env: model.env });
  await page.setViewportSize({ width: 1480, height: 860 });
  await openZarize(page);
  await page.getByRole('button', { name: 'Split view' }).click();
  await page.getByRole('menu').getByText('Two side by side').click();
  const panes = page.locator('.vibe-cell');
  const written = () => composer(page).evaluateAll((boxes) => boxes.map((box) => (box as HTMLTextAreaElement).value));
  await composer(panes.nth(0)).fill('first');
  await composer(panes.nth(1)).fill('second');
  await reload(page);
  await expect.poll(written, soon).toEqual(['first', 'second']);

  await say(panes.nth(0), 'My question');
  await reload(page);
  await panes.nth(0).locator('.chat-thread').getByText('My question').waitFor();
  rest.open();
  await panes.nth(0).getByText('Begun and done.').waitFor();
  await expect.poll(written, soon).toEqual(['', 'second']);
  await page.locator('li.vibe-row', { hasText: 'My question' }).waitFor();
});
