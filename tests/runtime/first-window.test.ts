/*
 * Kills the browser's network process twice, once while the application starts and once after its
 * first window was asked for, and expects the page to show its text all the same. The new folder
 * ties this together: it appears in the browser's arguments, which tells this browser from others
 * in the process list.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openWindow, quit } from '@lumivane/runtime';
import { afterAll, expect, it, vi } from 'vitest';
import { inPage, startSmallApplication } from '../harness/runtime.ts';

const folder = mkdtempSync(join(tmpdir(), 'runtime-'));

afterAll(async () => {
  // `quit` ends in `process.exit`, which would take the test's own process with it.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0), 10_000);
});

async function endNetworkProcess(): Promise<void> {
  const ofBrowser = (line: string) => line.includes(folder) && line.includes('network.mojom.NetworkService');
  // Asked every 5 ms to catch the process soon after it appears. A line begins with the pid, and
  // `parseInt` skips spaces before it and stops after its digits.
  const found = await vi.waitUntil(
    () => execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n').find(ofBrowser),
    { timeout: 20_000, interval: 5 },
  );
  process.kill(Number.parseInt(found, 10), 'SIGKILL');
}

it.runIf(process.platform === 'linux')(
  'opens the first window though the browser’s network process dies before it and under it',
  { timeout: 60_000 },
  async () => {
    await Promise.all([endNetworkProcess(), startSmallApplication('Here', folder)]);
    const window = openWindow({ address: '/index.html' });
    await endNetworkProcess();
    // A page that cannot answer yet counts as empty text and is asked again.
    await expect
      .poll(() => inPage(window, 'document.body.innerText').catch(() => ''), { timeout: 20_000 })
      .toBe('Here');
  },
);
