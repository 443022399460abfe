/*
 * Runs the application with the real Claude Code and Codex programs and looks at their rows on the
 * Corvash settings page. The first test puts noting wrappers in front of both programs, so that
 * the number of version queries tells a restart from a new detection. The second takes one row
 * through refused settings, accepted ones and a change made from outside the page. The tests share
 * no state, since each starts its own application.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox, needShells, realShells, startApplication } from '../harness/index.ts';
import { openHubSettings } from './steps.ts';

it('shows the two real shells and the others as missing, and asks for no version after a restart', async (test) => {
  const { KQ_CORVASH_CLAUDE, KQ_CORVASH_CODEX, ...env } = needShells(test);
  const sandbox = createSandbox();
  // The wrapper adds its arguments as one line to the shared `runs` file and then becomes the real
  // program through `exec`, so output and exit status stay the real ones.
  const noting = (real?: string) => `#!/bin/sh\necho "$@" >> "${sandbox.path('runs')}"\nexec "${real}" "$@"`;
  const programs = { claude: noting(KQ_CORVASH_CLAUDE), codex: noting(KQ_CORVASH_CODEX) };
  const versionRuns = () => readFileSync(sandbox.path('runs'), 'utf8').match(/--version/g)?.length;
  let app = await startApplication({ sandbox, env, programs });
  let row = await openHubSettings(app.page);
  await row('Claude Code').getByText('claude auth login').waitFor();
  expect(await row('Claude Code').innerText()).toMatch(/2\.1\.330\s+可以使用\s+还没有登录/);
  expect(await row('Codex').innerText()).toMatch(/0\.171\.0\s+可以使用\s+还没有登录/);
  for (const name of ['Antigravity', 'DeepSeek Harness', 'Cursor']) await row(name).getByText('未找到').waitFor();
  await row('Antigravity').getByText('antigravity.google/cli/install.sh').waitFor();

  await row('Codex').getByRole('button', { name: '设置' }).click();
  const small = () => row('Codex').getByRole('combobox', { name: '小模型' });
  expect(await small().inputValue()).toMatch(/luna/);
  await small().selectOption('none');
  // One query for each of the two wrapped programs; the missing shells have nothing to run.
  expect(versionRuns()).toBe(2);

  app = await app.restart({ programs: {} });
  row = await openHubSettings(app.page);
  await row('Codex').getByText('0.171.0').waitFor();
  await row('Codex').getByRole('button', { name: '设置' }).click();
  expect(await small().inputValue()).toBe('none');
  // Still 2, so the version on the row after the restart was shown without another query.
  expect(versionRuns()).toBe(2);
  await app.page.getByRole('button', { name: '重新检测' }).first().click();
  // The click returns before the queries have run, so the count is polled until both programs were
  // asked again: 2 + 2.
  await expect.poll(versionRuns).toBe(4);
});

it('refuses wrong settings with their reasons and uses the right ones, though a start file hangs', async (test) => {
  // The missing path comes after the spread, so it overrides the one from `needShells` and Claude
  // Code begins as not found.
  const { page, sandbox } = await startApplication({
    language: 'en',
    env: { ...needShells(test), SHELL: '/bin/bash', KQ_CORVASH_CLAUDE: '/no/such/claude' },
    files: { 'home/.bash_profile': 'sleep 600' },
  });
  const row = await openHubSettings(page);
  const claude = row('Claude Code');
  await claude.getByRole('button', { name: 'Settings' }).click();
  await row('Codex').getByText('0.171.0').waitFor();
  await claude.getByText('Not found').waitFor();

  await claude.getByLabel('Executable').fill('/no/such/file');
  await claude.getByLabel('Config folder').fill('relative');
  await claude.getByLabel('Extra environment').fill('MY_TOKEN=hunter2\nPATH=/x\nLANG=C');
  await claude.getByRole('button', { name: 'Save' }).click();
  await expect
    .poll(() => claude.getByRole('alert').allInnerTexts())
    .toEqual([
      'This file does not exist, or it can’t be run',
      'Enter the full (absolute) path',
      expect.stringMatching(/^Not saved: MY_TOKEN\. .* token or key/),
      expect.stringMatching(/^Not saved: PATH\. Not allowed/),
    ]);
  // A refused field does not hold back the rest: of the three environment lines `LANG` is stored,
  // and the two refused paths leave no key behind.
  const saved = JSON.parse(readFileSync(sandbox.path('data/corvash/corvash-shells.json'), 'utf8'));
  expect(saved).toEqual({ shells: { claude: { env: { LANG: 'C' } } } });

  await claude.getByLabel('Config folder').fill('');
  await claude.getByLabel('Extra environment').fill('ANTHROPIC_BASE_URL=http://gw.localhost:9\nANTHROPIC_MODEL=fable');
  await claude.getByLabel('Executable').fill(realShells.claude);
  await page.keyboard.press('Enter');
  await claude.getByText('Through gw.localhost').waitFor();
  expect(await claude.innerText()).toMatch(/2\.1\.330\s+Ready/);
  expect(await claude.getByRole('combobox', { name: 'Medium model' }).inputValue()).toBe('fable');

  // As another window would.
  await page.evaluate(async () => {
    // Empty settings drop the saved executable, so the missing path from the start environment
    // counts again.
    await window.kq.agent!.corvash.setSettings('claude', {});
    window.dispatchEvent(new Event('focus'));
  });
  await claude.getByText('Not found').waitFor();
});
