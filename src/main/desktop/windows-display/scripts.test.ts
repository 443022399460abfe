/*
 * Checks the PowerShell scripts as text, without running them for their effect. Each goes through
 * `faultsIn`, which must find nothing, and the launcher is also unpacked to look at the command it
 * carries inside.
 */
import { powershellPath } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { faultsIn } from '../../../../tests/harness/powershell.ts';
import { PNP_PS } from './devices.ts';
import { DISPLAYS_PS } from './display-query.ts';
import { ARCH_PS, installScript, launcherScript } from './install-scripts.ts';
import { PS_PRELUDE, psArgs, psQuote } from './powershell.ts';
import { WINDOW_AT_PS } from './window-at-query.ts';

const SHA = 'ab'.repeat(32);
/**
 * Mixes a typographic quote, a straight one, double quotes, a space and `$(calc)`, so a script
 * that puts the path in unquoted would break or expand it.
 */
const ZIP = 'C:\\Users\\O’Brien 李\\it\'s "x" $(calc)\\vdd.zip';

it.each([
  ['of the prelude', PS_PRELUDE],
  ['of the devices', PNP_PS],
  ['of the displays', DISPLAYS_PS],
  ['of the windows at a point', WINDOW_AT_PS],
  ['of the architecture', ARCH_PS],
  ['of the installation', installScript(ZIP, SHA, 'jx-vdd-x.log')],
  ['of its launcher', launcherScript(ZIP, SHA)],
])('closes what it opens in the script %s', async (_, script) => {
  expect(await faultsIn(script)).toEqual([]);
});

it('runs as administrator only the text of its digest', async () => {
  const [, encoded = ''] = /-EncodedCommand ([\w+/=]+)'/.exec(launcherScript(ZIP, SHA))!;
  const command = Buffer.from(encoded, 'base64').toString('utf16le');
  expect(await faultsIn(command)).toEqual([]);
  expect(command).toContain(`$digest -ne '${SHA}'`);
  expect(command).toContain(`ReadAllBytes(${psQuote(ZIP)})`);
  // Windows takes at most 32,767 characters in a command line. Base64 over UTF-16 makes 8
  // characters of every 3 ASCII ones, so a script of about 11,000 characters already reaches this
  // limit.
  for (const script of [WINDOW_AT_PS, launcherScript(ZIP, SHA)])
    expect([powershellPath(), ...psArgs(script)].join(' ').length).toBeLessThan(30_000);
});
