import { execFile } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { expect, it } from 'vitest';
import { createSandbox } from '../tests/harness/sandbox.ts';

const NPM = `#!/bin/sh
echo "$1" >> calls
[ "$1" = ping ] && exit
for i in $(seq 600); do [ -e both-wait ] && break; sleep 0.1; done
mkdir -p node_modules; touch node_modules/.package-lock.json
`;

it.skipIf(process.platform === 'win32')('installs the packages once for all that start at the same time', async () => {
  const { path } = createSandbox();
  const files = {
    'bin/npm': NPM,
    'my 程序/package-lock.json': '{}',
    'my 程序/scripts/lists.mjs': 'export const writeLists = () => {};',
    'my 程序/scripts/build.mjs': 'console.log("built");',
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), text);
  }
  chmodSync(path('bin/npm'), 0o755);
  const script = path('my 程序/scripts/run.mjs');
  copyFileSync(new URL('run.mjs', import.meta.url), script);

  const env = { ...process.env, PATH: `${path('bin')}:${process.env.PATH}` };
  let waiting = 0;
  const start = () => {
    const running = promisify(execFile)(process.execPath, [script, 'build'], { env });
    running.child.stdout.once('data', (text) => {
      if (text.startsWith('Another start') && ++waiting === 2) writeFileSync(path('my 程序/both-wait'), '');
    });
    return running;
  };
  const said = (await Promise.all([start(), start(), start()])).map(({ stdout }) => stdout);
  expect(said.filter((text) => text.endsWith('built\n'))).toHaveLength(3);
  expect(said.filter((text) => text.startsWith('Another start'))).toHaveLength(2);
  expect(readFileSync(path('my 程序/calls'), 'utf8')).toBe('ping\nci\n');
});
