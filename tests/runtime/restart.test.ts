import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createSandbox, launch } from '../harness/index.ts';

it('keeps local storage, hands over a second launch, and leaves no browser behind', async () => {
  const sandbox = createSandbox();
  const folder = sandbox.data;
  const start = (...args: string[]) =>
    launch(sandbox, { main: join(import.meta.dirname, 'program.ts'), args: [folder, ...args] });
  const first = start();
  await expect.poll(first.output, { timeout: 40_000 }).toContain('found undefined');
  const second = start('note.md');
  expect(await second.ended()).toBe(0);
  expect(await first.ended()).toBe(0);
  expect(first.output()).toContain('again with note.md');

  const third = start();
  await expect.poll(third.output, { timeout: 40_000 }).toContain('found yes');
  await third.kill();
  const browsers = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).includes(`--user-data-dir=${folder}`);
  await expect.poll(browsers, { timeout: 5000 }).toBe(false);
}, 120_000);
