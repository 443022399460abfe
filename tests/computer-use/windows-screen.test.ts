/*
 * Runs the application as if on Windows, with a script in PowerShell's place that answers its
 * questions about drivers, processor and displays. The script looks for a `driver` file on each
 * run, so a test can make the driver appear while the application is running. The first test moves
 * a real window to the monitor that the script reports as the driver's, and back. The second goes
 * through the settings page when the driver is absent and can't be had for the processor.
 */
import type { SessionConfig } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { createSandbox, type Sandbox, startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

/** Where Windows has it. Here that is a name on the path. */
const POWERSHELL = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';

/** Answers as Windows does on this desktop, whose second monitor is the display driver's once `driver` exists. */
const standIn = (folder: string) => `
const script = Buffer.from(process.argv.at(-1), 'base64').toString('utf16le');
const isThere = require('node:fs').existsSync(${JSON.stringify(folder)} + '/driver');
const vdd = { name: 'Virtual Display Driver', id: 'ROOT\\\\DISPLAY\\\\0000', status: 'OK', present: true, hw: ['Root\\\\MttVDD'] };
const source = (name, id) => ({ name, string: '', id, flags: 1, monitors: [] });
const screen = (name, x, width, height) => ({ name, x, y: 0, width, height, primary: x === 0 });
if (script.includes('Get-PnpDevice')) console.log(JSON.stringify(isThere ? [vdd] : []));
else if (script.includes('PROCESSOR_ARCHITECTURE')) console.log('MIPS');
else if (script.includes('JxWinDisplays')) console.log(JSON.stringify({
  dpi: true,
  sources: [source('A1', 'PCI'), source('A2', 'Root\\\\MttVDD')],
  screens: [screen('A1', 0, 1500, 1000), screen('A2', 1500, 1920, 1080)],
}));`;

/**
 * Passes all arguments on in their order. That matters because the script takes the last one as
 * the encoded command, which is base64 over UTF-16LE.
 */
const powershell = ({ path }: Sandbox) => `#!/bin/sh\nexec node ${path('windows.cjs')} "$@"`;

it('uses the display of the Windows driver, and leaves it there', { timeout: 180_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  // Attached by the test itself, with the size and place that the script reports for `A2`, so that
  // a window moved there really lands on a monitor.
  await programs.secondMonitor('1920x1080');
  await programs.open('galculator');
  const windows = async () =>
    (await programs.ask('list-windows')).data as { app_name: string; bounds: { x: number } }[];
  const place = async () => (await windows()).find((window) => window.app_name === 'galculator')?.bounds;
  // Kept from before the application starts, to compare with where the window ends up.
  const home = await place();
  const model = await startFakeModel('好了');
  const sandbox = createSandbox();
  // Must exist before the start, as the application's calls to PowerShell end up in this file.
  sandbox.write({ 'windows.cjs': standIn(sandbox.root) });
  const { page } = await startApplication({
    sandbox,
    files: { 'home/p/a': '' },
    env: { ...model.env, ...programs.env, KQ_DESKTOP_PLATFORM: 'win32' },
    programs: { [POWERSHELL]: powershell(sandbox) },
  });
  const call = async (args: object) => {
    const config: SessionConfig = { root: sandbox.path('home/p') };
    model.reply({ tools: [{ name: 'desktop_screen', args }] });
    await runTurn(page, '.vibe::1', config, '试试', 'allow');
    // The request holds the whole conversation, so the last tool message is the one that belongs
    // to this call.
    return textOf(model.requests.at(-1)!.body.messages.findLast(({ role }) => role === 'tool')!);
  };
  expect(await call({ action: 'status' })).toContain('没装虚拟屏驱动：请用户在 设置 › 电脑操作 里装');

  // An empty file is enough: the script checks only that it exists. The next call sees the driver
  // without a restart.
  sandbox.write({ driver: '' });
  // Size and corner are those of `A2` in the script: 1920 by 1080, starting at x 1500 where the
  // first screen ends.
  expect(await call({ action: 'move_in', app: 'galculator' })).toMatch(
    /^工作屏 \d+：1920×1080，左上角在 \(1500, 0\)\n.*移进了工作屏$/,
  );
  expect((await place())!.x).toBeGreaterThan(1500);
  expect(await call({ action: 'close' })).toBe('工作屏关了，1 个窗口放回了原位');
  // The window is back, yet there are still two monitors: closing gives up the driver's display
  // without detaching it.
  expect([await place(), await programs.monitors()]).toEqual([home, 2]);
  await model.close();
});

it('says in the settings what the display’s driver lacks', { timeout: 120_000 }, async () => {
  const sandbox = createSandbox();
  sandbox.write({ 'windows.cjs': standIn(sandbox.root) });
  const { page } = await startApplication({
    sandbox,
    env: { KQ_DESKTOP_PLATFORM: 'win32' },
    programs: { [POWERSHELL]: powershell(sandbox) },
  });
  const protocol = await page.context().newCDPSession(page);
  const userAgent = await page.evaluate(() => navigator.userAgent);
  // Makes `navigator.platform` say Win32. The command requires a user agent too, so the page's own
  // is handed back unchanged. The reload lets scripts that read the platform at their start see
  // the new value.
  await protocol.send('Emulation.setUserAgentOverride', { userAgent, platform: 'Win32' });
  await page.reload();
  await page.locator('.toolbar').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('button', { name: '电脑操作' }).click();
  await page.getByText('未安装').waitFor();
  await page.getByRole('button', { name: '安装虚拟屏驱动' }).click();
  // MIPS is what the script answers when asked for the processor, so pressing the button ends in
  // this message and not in an installation.
  await page.getByText('虚拟屏驱动没有这台电脑（MIPS）能用的版本').waitFor();
});
