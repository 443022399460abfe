/*
 * Checks how scripts and values are encoded for PowerShell, how its error output is cut down to a
 * sentence, and how a run ends. For the runs, small shell scripts take the place of PowerShell
 * through the `bin` option, so they need a system with `/bin/sh`.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { powershellPath } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { PS_PRELUDE, psArgs, psError, psQuote, runPowerShell } from './powershell.ts';

/** A program in PowerShell's place. */
function program(text: string): string {
  const bin = createSandbox().path('powershell');
  writeFileSync(bin, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  return bin;
}

it('finds the program and hands scripts and values over unharmed', () => {
  // An empty `SystemRoot` counts as unset, so `windir` decides.
  expect(powershellPath({ SystemRoot: '', windir: 'D:\\Win' })).toBe(
    'D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  );
  const script = "[Console]::Out.Write('屏幕')";
  expect(Buffer.from(psArgs(script).at(-1)!, 'base64').toString('utf16le')).toBe(`${PS_PRELUDE}\n${script}`);
  expect(psQuote("C:\\Temp\\it's\\李’$x.zip")).toBe("'C:\\Temp\\it''s\\李’’$x.zip'");
});

/**
 * `psError` trims each line before it tests it, so the indented `+ CategoryInfo` lines are dropped
 * as well.
 */
const POSITION = `At line:1 char:1
+ Get-PnpDevice
+ ~~~~~~~~~~~~~
    + CategoryInfo          : PermissionDenied
    + FullyQualifiedErrorId : HRESULT 0x80070005`;

it.each([
  ['a plain error', `Get-PnpDevice : 拒绝访问。\r\n${POSITION}`, 'Get-PnpDevice : 拒绝访问。'],
  [
    'a serialised one',
    '#< CLIXML\n<Objs><S S="Error">a &lt;b&gt; : 无法添加类型。_x000D__x000A_</S><S S="Error">At line:1 char:1_x000D__x000A_</S><S S="Warning">w</S></Objs>',
    'a <b> : 无法添加类型。',
  ],
  ['nothing', '', ''],
])('finds the sentence in %s', (_, text, sentence) => {
  expect(psError(text)).toBe(sentence);
});

it('gives the output, or what went wrong', async () => {
  // `$7` is the switch just before the encoded script. The note on standard error stays out of the
  // result, as exit code 0 gives standard output alone.
  expect(await runPowerShell('x', { bin: program('echo "$7 屏"; echo note >&2') })).toBe('-EncodedCommand 屏\n');
  await expect(runPowerShell('x', { bin: program('echo "没有" >&2; exit 1') })).rejects.toThrow(/^没有$/);
  await expect(runPowerShell('x', { bin: program('exit 3') })).rejects.toThrow('PowerShell exit 3');
  await expect(runPowerShell('x', { bin: '/nowhere/powershell' })).rejects.toMatchObject({ code: 'ENOENT' });
});

it('ends a script that never does', async () => {
  // `exec` lets `sleep` keep the shell's process id. Without it the kill would end only the shell,
  // and `sleep` would hold the pipes open and delay `close`.
  const bin = program('echo $$ >"$0.pid"; exec sleep 60');
  await expect(runPowerShell('x', { bin, timeoutMs: 500 })).rejects.toThrow('PowerShell 超时了');
  const pid = Number(readFileSync(`${bin}.pid`, 'utf8'));
  // Signal 0 sends nothing and only asks whether the process exists.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
});
