/*
 * Starts the application through `scripts/start.mjs` and follows which main process it runs: the
 * built one, or the source when the build is damaged or outdated. `dist/main.json` names the
 * folder of the current build, and the steps work on that shared folder, so their order counts:
 * the intact build is used first, then damaged, and at last replaced by a new one. Every
 * application quits before the next step.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { type ApplicationOptions, createSandbox, startApplication } from '../harness/index.ts';
import { inProject } from '../harness/project.ts';

const main = inProject('scripts/start.mjs');
/**
 * `more` is spread last, so `files` given there would replace the Sky library, not add to it.
 */
const start = (more: ApplicationOptions = {}) =>
  startApplication({ main, files: { 'data/Library/Sky/.set.json': '{"name":"Sky"}' }, ...more });

/**
 * Reads the name anew at each call, so after a build the same call gives another folder.
 */
function builtFolder(): string {
  const { name } = JSON.parse(readFileSync(inProject('dist/main.json'), 'utf8'));
  return inProject('dist/main', name);
}

/** Runs a line in a process of its own, with what builds the application as `outputs`. */
const script = (line: string) =>
  execFileSync(
    process.execPath,
    ['--input-type=module', '-e', `import * as outputs from './scripts/outputs.mjs'; ${line}`],
    {
      cwd: inProject(),
      encoding: 'utf8',
    },
  );

it('starts from the built main process, and from source when that is damaged or older than a source', async () => {
  const app = await start();
  await app.page.getByText('Sky').first().waitFor();
  // The running process marks the folder as in use by a file with its pid, and takes it away when
  // it quits.
  const holder = join(builtFolder(), `.holder-${app.process.pid}`);
  expect(existsSync(holder)).toBe(true);
  expect(app.output()).not.toMatch(/could not start|Building/);
  await app.quit();
  expect(existsSync(holder)).toBe(false);

  // Makes one source newer than the build, prints what `currentMain` finds, and puts the old time
  // back, so that the build counts as current again for whatever runs next.
  const edited = script(`
    import { statSync, utimesSync } from 'node:fs';
    // No page is made from it: building those anew would take them from the tests beside this one.
    const file = 'src/main/open-chats/files.ts';
    const { atime, mtime } = statSync(file);
    utimesSync(file, atime, new Date());
    console.log(outputs.currentMain());
    utimesSync(file, atime, mtime);
  `);
  expect(edited).toBe('undefined\n');

  for (const file of readdirSync(builtFolder()))
    if (file.startsWith('windows-')) truncateSync(join(builtFolder(), file), 100);
  const damaged = await start();
  await damaged.page.getByText('Sky').first().waitFor();
  // The bundle had launched one before anybody knew.
  const browser = `--user-data-dir=${damaged.sandbox.data}/browser`;
  const processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n');
  // Chromium's child processes carry `--type=`, the browser itself does not, so this counts
  // browsers: the one launched by the damaged bundle must not remain beside the second.
  expect(processes.filter((args) => args.includes(browser) && !args.includes('--type='))).toHaveLength(1);
  await damaged.quit();

  // After an update, which this looks like, only one is launched.
  chmodSync(inProject('package.json'), statSync(inProject('package.json')).mode);
  const sandbox = createSandbox();
  const log = sandbox.path('launches');
  // Stands in for the browser: it adds a line to the log, then becomes the real one by `exec`. One
  // line in the log thus means one launch.
  sandbox.install({ browser: `#!/bin/sh\necho launched >> ${log}\nexec ${sandbox.env.KQ_CHROMIUM} "$@"` });
  const updated = await start({ sandbox, env: { KQ_CHROMIUM: sandbox.path('bin', 'browser') } });
  await updated.quit();
  expect(readFileSync(log, 'utf8')).toBe('launched\n');

  // Kept before the build, since `builtFolder` names the new folder afterwards.
  const before = builtFolder();
  script(`await outputs.buildOutputs({ names: ['main process'] })`);
  expect(builtFolder()).not.toBe(before);
  expect(existsSync(before)).toBe(false);
});
