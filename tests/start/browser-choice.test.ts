/*
 * Checks how the start deals with browsers that are too old, missing or suddenly gone. Fake
 * programs in the sandbox stand in for old browsers and for the system's dialog and link opener,
 * which write their arguments to files. The tests then read the output, the exit code and those
 * files.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, readlinkSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';
import { inProject } from '../harness/project.ts';

/** Answers the first question, which is for its version, and then nothing. */
const OLD = String.raw`#!/bin/sh
printf '{"id":1,"result":{"product":"Chrome/100.0.1","userAgent":"Chrome/100.0.0.0"}}\000' >&4
exec cat <&3 >/dev/null`;

// The old browser answers the version question and then swallows all input, so the start has to
// judge by that one answer and go on to the next browser.
it.runIf(process.platform === 'linux')('passes over a browser that is too old', { timeout: 120_000 }, async () => {
  const sandbox = createSandbox();
  sandbox.install({ chromium: OLD, 'google-chrome': sandbox.env.KQ_CHROMIUM! });
  // Empty, so that the browser is looked for among the installed programs.
  const app = await startApplication({ sandbox, env: { KQ_CHROMIUM: '' } });
  await app.page.getByRole('button').first().waitFor();
  expect(app.output()).toContain('Yours is Chrome 100.0.1');
});

it.runIf(process.platform === 'linux').each([
  { fault: 'no browser', programs: {} as Record<string, string>, says: 'this computer has none of them', leads: true },
  { fault: 'an old one', programs: { chromium: OLD }, says: 'this computer has Chrome 100.0.1', leads: true },
  {
    fault: 'no data folder',
    programs: {} as Record<string, string>,
    env: { KQ_USER_DATA: '/sys/none' },
    says: 'can’t write to /sys/none',
    leads: false,
  },
])('says in a window that it can’t start: $fault', { timeout: 120_000 }, async ({ programs, env, says, leads }) => {
  const sandbox = createSandbox();
  // Builds a script that leaves its arguments in a file; the file exists only if the script was
  // run.
  const told = (name: string) => `#!/bin/sh\necho "$@" > ${sandbox.path(name)}`;
  sandbox.install({
    ...programs,
    ...{ sh: '/bin/sh', cat: '/bin/cat', locale: '/usr/bin/locale' },
    ...{ zenity: told('shown'), 'xdg-open': told('opened') },
  });
  // No browser but those above.
  const only = { KQ_CHROMIUM: '', PATH: sandbox.path('bin'), XDG_DATA_DIRS: sandbox.path('nowhere') };
  const seen = { KQ_WINDOW_QUIET: '', DISPLAY: ':0', LANG: 'en_US.UTF-8' };
  // Later entries win, so a case can replace the sandbox's own data folder.
  const start = spawn(process.execPath, [inProject('scripts/start.mjs')], {
    env: { ...sandbox.env, ...only, ...seen, ...env },
  });
  // Both are awaited together: the output is read while the program runs, and its exit cannot pass
  // unnoticed.
  const [said, [code]] = await Promise.all([text(start.stderr), once(start, 'exit')]);
  expect(code).toBe(1);
  expect(said).toContain(says);
  expect(readFileSync(sandbox.path('shown'), 'utf8')).toContain(says);
  // The link is opened only where another browser would help, not for a folder that can't be
  // written.
  expect(existsSync(sandbox.path('opened'))).toBe(leads);
});

it.runIf(process.platform === 'linux')('says so when its browser dies soon after the start', async () => {
  const app = await startApplication({ language: 'en' });
  // The lock is a symbolic link to the host name and process id. The last part is taken because a
  // host name may have hyphens itself: "my-host-4711" gives 4711.
  const holder = readlinkSync(`${app.sandbox.data}/browser/SingletonLock`);
  process.kill(Number(holder.split('-').at(-1)), 'SIGKILL');
  expect(await app.ended()).toBe(1);
  expect(app.output()).toMatch(/ended unexpectedly soon after the start.*\s+SIGKILL/);
  // A browser that dies after starting must not be reported as a failed start, nor be started
  // again.
  expect(app.output()).not.toMatch(/could not start|starts again/);
});
