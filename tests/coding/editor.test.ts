import { existsSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { clickInFrame } from '../harness/index.ts';
import { newTab, shown, startInGarden } from '../side-pane/steps.ts';
import { openZarize } from '../zarize/steps.ts';
import { processesWith, soon } from './steps.ts';

const FAKE = new URL('fake-editor.mjs', import.meta.url).pathname;

it('shows the project in the installed editor, which gets nothing of the application but gives its keys back', async () => {
  const garden = await startInGarden();
  const { app, page } = garden;
  const { sandbox } = app;
  const servers = () => processesWith(`${sandbox.data}/vscode-server`);
  await page.keyboard.press('Control+Comma');
  await page.getByText('Coding (').click();
  await page.keyboard.press('Escape');
  await newTab(page, 'VS Code');
  await page.getByRole('button', { name: 'Download VS Code' }).waitFor();

  sandbox.install({ code: `#!/bin/sh\n"${process.execPath}" "${FAKE}" "$@"\n` });
  sandbox.write({ 'home/.vscode/argv.json': '// Settings\n{ "locale": "zh-CN", }' });
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.getByRole('button', { name: 'Accept and start' }).click();
  const editor = page.frameLocator('.coding iframe');
  await editor.getByText('plan.txt in zh-cn').waitFor();
  await editor.getByText('connected').waitFor();

  const reached = await editor.locator('body').evaluate(() =>
    [window, parent].map((place) => {
      try {
        return 'kq' in place;
      } catch {
        return 'refused';
      }
    }),
  );
  expect(reached).toEqual([false, 'refused']);
  const token = readFileSync(`${sandbox.data}/vscode-server.token`, 'utf8');
  expect(processesWith(token)).toEqual([]);

  await clickInFrame(editor.getByText('Help'));
  const opened = sandbox.path('home/opened');
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8'), soon).toBe('https://example.org/help\n');

  process.kill(Number(readFileSync(`${sandbox.data}/vscode-server.pid`, 'utf8')));
  await shown(page).getByText('VS Code has stopped').waitFor();
  expect(await page.locator('.coding-log').innerText()).toContain('?tkn=…');
  await expect.poll(servers, soon).toEqual([]);
  await page.locator('.coding .empty').getByRole('button').click();

  await editor.locator('input').fill('unsaved');
  await editor.locator('input').press('Alt+1');
  await page.locator('.zarize').waitFor({ state: 'hidden' });
  await openZarize(page);
  expect(await editor.locator('input').inputValue()).toBe('unsaved');
  await page.locator('.pane-tabs').getByRole('button', { name: /Close/ }).click();
  await expect.poll(() => page.locator('iframe').count(), soon).toBe(0);
  expect(servers()).not.toEqual([]);
  await app.quit();
  await expect.poll(servers, soon).toEqual([]);
});
