/*
 * Runs a copy of run.mjs as a child process in a sandbox project, with a shell script in place of
 * npm. That script notes the first argument of each call in a file, so a test can tell from it
 * which npm commands ran and how often. The file both-wait holds back the pretended install until
 * it exists: the first test writes it once two starts are waiting, and others that get as far as
 * installing have it from the beginning.
 */
import { execFile } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, it } from 'vitest';
import { createSandbox } from '../tests/harness/sandbox.ts';

/**
 * A ping ends at once with success, which passes for a network. Anything else waits for both-wait,
 * at most 600 × 0.1 s = 60 s, then leaves the lock file by which run.mjs tells an update from a
 * first install.
 */
const NPM = `#!/bin/sh
echo "$1" >> calls
[ "$1" = ping ] && exit
for i in $(seq 600); do [ -e both-wait ] && break; sleep 0.1; done
mkdir -p node_modules; touch node_modules/.package-lock.json
`;

/** A project of nothing but the script, on a computer whose programs are `bin`. */
function createProject(more = {}) {
  const { path } = createSandbox();
  const files = {
    'bin/npm': NPM,
    'my 程序/package-lock.json': '{}',
    'my 程序/scripts/lists.mjs': 'export const writeLists = () => {};',
    'my 程序/scripts/build.mjs': 'console.log("built");',
    ...more,
  };
  // An entry in `more` replaces the default of the same path, as the last test does with
  // build.mjs.
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), text);
    if (name.includes('bin/')) chmodSync(path(name), 0o755);
  }
  // The script takes the folder above its own as the project, so the copy works on the sandbox and
  // not on this repository.
  const script = path('my 程序/scripts/run.mjs');
  copyFileSync(new URL('run.mjs', import.meta.url), script);
  // The environment holds just these two, so a KQ_CHROMIUM of the developer can't decide a test.
  const start = (task, PATH = `${path('bin')}:${process.env.PATH}`) =>
    promisify(execFile)(process.execPath, [script, task], { env: { PATH, HOME: path('home') } });
  return { path, start, calls: () => readFileSync(path('my 程序/calls'), 'utf8') };
}

describe.skipIf(process.platform === 'win32')('npm’s scripts', () => {
  it('install the packages once for all that start at the same time', async () => {
    const { path, start, calls } = createProject();
    let waiting = 0;
    const startNext = () => {
      const running = start('build');
      // The start that installs says "Installing packages" first, so it isn't counted.
      running.child.stdout.once('data', (text) => {
        if (text.startsWith('Another start') && ++waiting === 2) writeFileSync(path('my 程序/both-wait'), '');
      });
      return running;
    };
    const said = (await Promise.all([startNext(), startNext(), startNext()])).map(({ stdout }) => stdout);
    expect(said.filter((text) => text.endsWith('built\n'))).toHaveLength(3);
    expect(said.filter((text) => text.startsWith('Another start'))).toHaveLength(2);
    // The two that waited find the stamp written and call npm for nothing.
    expect(calls()).toBe('ping\nci\n');
  });

  // The lock file is "{}", so each of these stamps is out of date. The third names no system, and
  // with no Node of the project's own there it counts as foreign, hence "ci".
  it.each([
    ['another system', 'win32 x64\n{"old": 1}', 'ci'],
    ['this system', `${process.platform} ${process.arch}\n{"old": 1}`, 'install'],
    ['another one, before it was noted', '{}', 'ci'],
  ])('bring packages up to date that are for %s', async (_, stamp, order) => {
    const { start, calls } = createProject({
      'my 程序/both-wait': '',
      'my 程序/node_modules/.installed': stamp,
      'my 程序/node_modules/.package-lock.json': '',
    });
    await start('build');
    // The first start has renewed the stamp, so this one must add no call.
    await start('build');
    expect(calls()).toBe(`ping\n${order}\n`);
  });

  it('look for a browser before they fetch anything', async () => {
    const { path, start } = createProject();
    // A PATH of the sandbox alone hides installed browsers and apt-get.
    const failed = await start('start', path('bin')).catch((error) => error);
    expect(failed.stderr).toContain('https://www.google.com/chrome');
    expect(failed.stdout).toBe('');
  });

  const ownNode = `my 程序/node_modules/node-${process.platform}-${process.arch}/bin/node`.replace(
    'darwin-arm',
    'bin-darwin-arm',
  );

  it('go on with the user’s Node when the project’s own can’t start', async () => {
    const { start } = createProject({
      'my 程序/both-wait': '',
      [ownNode]: '#!/bin/sh\necho "GLIBC_2.28 not found" >&2; exit 127',
    });
    expect((await start('build')).stdout).toMatch(/built\n$/);
  });

  it('start the tools with the project’s own Node, also where npm has linked no program of it', async () => {
    const { path, start } = createProject({
      'my 程序/both-wait': '',
      'old-bin/node': '#!/bin/sh\necho old',
      [ownNode]: `#!/bin/sh\nexec "${process.execPath}" "$@"`,
      'my 程序/scripts/build.mjs': `import { execFileSync } from 'node:child_process';
        console.log(String(execFileSync('node', ['-p', '"own"'])));`,
    });
    // The old Node comes first here, so "own" appears only if run.mjs puts the project's folder
    // before it.
    const { stdout } = await start('build', [path('old-bin'), path('bin'), process.env.PATH].join(':'));
    expect(stdout).toMatch(/own\n+$/);
  });
});
