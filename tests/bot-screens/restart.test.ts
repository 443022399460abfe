/*
 * Launches `program.ts` as a real application and looks at what remains once it has ended. The
 * first test runs it twice on one sandbox: once with a secret, ending in a regular quit, then
 * without, to find the screen still held. In between it searches the processes and the data folder
 * for leftovers. The second test kills the program shortly after somebody has taken the screen.
 * Both follow the program through the lines it prints.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createSandbox, launch, type Sandbox } from '../harness/index.ts';
import { startSite } from '../harness/site.ts';

const patiently = { timeout: 60_000 };

/** In either of the ways in which programs write text. */
function filesWith({ data }: Sandbox, text: string): string[] {
  // The letter `A` is the byte 41 in the first form and 41 00 in the second, so a search for one
  // would miss the other.
  const forms = [Buffer.from(text), Buffer.from(text, 'utf16le')];
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return paths.filter((path) => forms.some((form) => readFileSync(path).includes(form)));
}

/**
 * Recognises processes by the sandbox's data folder in their command line. `-ww` keeps `ps` from
 * cutting long lines, which could hide it.
 */
const processes = ({ data }: Sandbox) =>
  String(execFileSync('ps', ['-eo', 'args', '-ww']))
    .split('\n')
    .filter((line) => line.includes(data));

it('leaves no process and no secret behind, and keeps the screen for the person who held it', async () => {
  const sandbox = createSandbox();
  // The second page spreads the password as widely as a page can: title, text, dialog, console and
  // an uncaught error.
  const site = await startSite({
    '/': '<title>Sign in</title><form action=/welcome><input type=password name=pw aria-label=Password></form>',
    '/welcome': `<title>Hi</title><p id=said></p><script>const pw = new URLSearchParams(location.search).get('pw');
      document.title = said.textContent = 'You are ' + pw; document.cookie = 'seen=1'; alert(pw); console.error(pw); throw pw</script>`,
  });
  const start = (...args: string[]) =>
    launch(sandbox, { main: join(import.meta.dirname, 'program.ts'), args: [sandbox.data, site.url(), ...args] });
  const first = start('hunter2');
  await expect.poll(first.output, patiently).toContain('held {');
  expect(first.output()).toMatch(/read .*You are •••/);
  expect(await first.quit()).toBe(0);
  // Shows that the real password did reach the site, without which the checks for its absence
  // would prove nothing.
  expect(site.requests).toContain('site.test/welcome?pw=hunter2');
  expect(first.output()).not.toContain('hunter2');
  expect(processes(sandbox)).toEqual([]);
  // Searched after the quit, when what was written on the way out is on disk as well.
  expect(filesWith(sandbox, 'hunter2')).toEqual([]);

  const second = start();
  await expect.poll(second.output, patiently).toContain('read ');
  // The order matters: the screen comes back asleep, Ada still holds it, the bot's read waits, and
  // after the release it succeeds with the password still masked.
  expect(second.output()).toMatch(
    /restored .*"asleep"[\s\S]*holder .*"Ada"[\s\S]*bot "waits"[\s\S]*read .*You are •••/,
  );
  await second.kill();
  await expect.poll(() => processes(sandbox), patiently).toEqual([]);
}, 180_000);

it('keeps the screen also when the application is killed as soon as somebody holds it', async () => {
  const sandbox = createSandbox();
  const site = await startSite({ '/': '<title>Sign in</title><input type=password aria-label=Password>' });
  const program = { main: join(import.meta.dirname, 'program.ts'), args: [sandbox.data, site.url(), 'hunter2'] };
  const app = launch(sandbox, program);
  const file = join(sandbox.data, 'bots', 'screens.json');
  await expect.poll(app.output, { ...patiently, interval: 10 }).toContain('held {');
  // The holder must be on disk within half a second, because a kill leaves the program no chance
  // to save anything.
  await expect.poll(() => readFileSync(file, 'utf8'), { timeout: 500, interval: 10 }).toContain('Ada');
  await app.kill();
}, 120_000);
