/*
 * Launches `program.ts` as a process of its own, several times on one folder, and learns from its
 * output what the page found in local storage. The page reports `kept` first and then sets it to
 * `yes`, so a plain second run finds `yes`. Any other value has to come from the files that a test
 * writes between two runs.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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
  // The second launch does not get the instance lock and ends with 0. Its last argument travels to
  // the first, which prints it and quits.
  const second = start('note.md');
  expect(await second.ended()).toBe(0);
  expect(await first.ended()).toBe(0);
  expect(first.output()).toContain('again with note.md');

  const third = start();
  await expect.poll(third.output, { timeout: 40_000 }).toContain('found yes');
  await third.kill();
  // The folder in the arguments tells this browser from others on the machine.
  const browsers = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).includes(`--user-data-dir=${folder}`);
  await expect.poll(browsers, { timeout: 5000 }).toBe(false);
}, 120_000);

it('gives pages back what they stored right before everything was killed', { timeout: 120_000 }, async () => {
  const sandbox = createSandbox();
  const copy = join(sandbox.data, 'page-storage.json');
  const start = () => launch(sandbox, { main: join(import.meta.dirname, 'program.ts'), args: [sandbox.data] });
  const killed = start();
  // Gives false until the file exists, which makes the poll ask again.
  await expect.poll(() => existsSync(copy) && readFileSync(copy, 'utf8'), { timeout: 40_000 }).toContain('"yes"');
  await killed.kill();
  // The browser has written down what came before, and no more.
  const { number, entries, mark } = JSON.parse(readFileSync(copy, 'utf8'));
  // Writes a copy that is `at` numbers ahead, with the mark unchanged. If the number found is 7,
  // the copy gets 8 and the spare file 9, and the page has to find the words of number 9.
  const keep = (place: string, at: number, kept: string) =>
    writeFileSync(place, JSON.stringify({ mark, number: number + at, entries: { ...entries, kept } }));
  keep(copy, 1, 'words');
  // The disk had no other room left.
  keep(`${copy}.spare`, 2, 'last words');
  const next = start();
  await expect.poll(next.output, { timeout: 40_000 }).toContain('found last words');
  await next.kill();
});

it('gives pages back what a browser has lost of their storage to a full disk', { timeout: 120_000 }, async () => {
  const { data: folder, ...sandbox } = createSandbox();
  const copy = join(folder, 'page-storage.json');
  const finds = async (found: string) => {
    const program = launch(
      { data: folder, ...sandbox },
      { main: join(import.meta.dirname, 'program.ts'), args: [folder] },
    );
    // The line break keeps a longer text that merely begins with the expected one from passing.
    await expect.poll(program.output, { timeout: 40_000 }).toContain(`found ${found}\n`);
    expect(await program.quit()).toBe(0);
  };
  await finds('undefined');
  // After some failures to write, the browser throws all of it away.
  rmSync(join(folder, 'browser/Default/Local Storage'), { recursive: true });
  await finds('yes');
  // After the first one, it no longer finds what came later.
  const { entries } = JSON.parse(readFileSync(copy, 'utf8'));
  // The browser itself still holds `yes` from the last run. This copy has another mark and no
  // number, and its `later` has to win.
  writeFileSync(copy, JSON.stringify({ mark: 'full', entries: { ...entries, kept: 'later' } }));
  await finds('later');
  // The page set `yes` after it had reported `later`, so the copy must not be put back a second
  // time.
  await finds('yes');
});
