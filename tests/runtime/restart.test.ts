import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, it } from 'vitest';

const program = fileURLToPath(new URL('program.ts', import.meta.url));

function start(folder: string, ...args: string[]) {
  const child = spawn(process.execPath, [program, folder, ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.on('data', (data) => {
    output += data;
  });
  const ended = new Promise<number | null>((resolve) => child.on('exit', resolve));
  return { child, ended, said: () => output };
}

it('keeps local storage, hands over a second launch, and leaves no browser behind', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'restart-'));
  const first = start(folder);
  await expect.poll(first.said, { timeout: 40_000 }).toContain('found undefined');
  const second = start(folder, 'note.md');
  expect(await second.ended).toBe(0);
  expect(await first.ended).toBe(0);
  expect(first.said()).toContain('again with note.md');

  const third = start(folder);
  await expect.poll(third.said, { timeout: 40_000 }).toContain('found yes');
  third.child.kill('SIGKILL');
  const browsers = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).includes(`--user-data-dir=${folder}`);
  await expect.poll(browsers, { timeout: 5000 }).toBe(false);
  rmSync(folder, { recursive: true, force: true });
}, 120_000);
