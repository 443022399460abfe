/*
 * Checks two ties between the application and its desktop tool: the switch in the settings must
 * reach the stored settings, and changes of the displays must lead to a restart of the tool's
 * host, which is looked for in the log.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';
import { asOnMac } from './as-on-a-mac.ts';

it('is switched off in the settings, where the system has it', { timeout: 120_000 }, async (test) => {
  const programs = await startPrograms(test);
  const { page } = await startApplication({ env: programs.env });
  await asOnMac(page);
  await page.keyboard.press('Meta+Comma');
  await page.getByRole('button', { name: '电脑操作' }).click();
  await page.getByText('agent-desktop 1.0.2').waitFor();
  await page.getByRole('switch', { name: '让 Zarize 和 Bot 操作电脑' }).click();
  // Asks for the stored value through the page's bridge instead of trusting how the switch looks.
  const stored = () => page.evaluate(() => window.kq.desktop?.quickStatus().then(({ settings }) => settings.enabled));
  await expect.poll(stored).toBe(false);
});

it('has the tool look anew at the displays once they have changed', { timeout: 120_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const { page, sandbox } = await startApplication({ env: programs.env });
  await asOnMac(page);
  await page.evaluate(() => window.kq.desktop!.status());
  const log = sandbox.path('data/logs/desktop.log');
  // Without a log the count is 0, and a log without a match gives undefined. Neither equals 1, so
  // the poll goes on in both cases.
  const restarts = () => (existsSync(log) ? readFileSync(log, 'utf8').match(/host-restart/g)?.length : 0);
  sandbox.write({ [`tmp/jx-ad/agent-desktop-host-${process.getuid!()}/1.owner.lock`]: '' });
  // Two changes in quick succession, for which exactly one restart is expected.
  for (const mode of ['1440x900', '1280x800'])
    execFileSync('xrandr', ['--output', 'DUMMY0', '--mode', mode], { env: programs.toolEnv });
  await expect.poll(restarts, { timeout: 10_000 }).toBe(1);
});
