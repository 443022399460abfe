import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { bundleOf, swapScript } from './replace-bundle.ts';

it('finds the application that a program belongs to', () => {
  expect(bundleOf('/Applications/Lumi vane.app/Contents/MacOS/x')).toBe('/Applications/Lumi vane.app');
  expect(bundleOf('/usr/bin/node')).toBeNull();
});

it.skipIf(process.platform === 'win32').each([
  ['copies', 'cp -R "$1" "$2"', 'new'],
  ['fails halfway', 'mkdir "$2"; exit 1', 'old'],
])('opens one whole application when copying %s', async (_, ditto, opened) => {
  // The quote, the dollar sign and the spaces break the script if a path in it isn't quoted
  // properly.
  const folder = mkdtempSync(join(tmpdir(), "it's $HOME "));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = (...parts: string[]) => {
    const path = join(folder, ...parts);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const [bundle, next, tools] = [place('apps', 'X.app'), place('update', 'unzipped', 'X.app'), place('tools')];
  writeFileSync(join(bundle, 'version'), 'old');
  writeFileSync(join(next, 'version'), 'new');
  const tool = (name: string, line: string) =>
    writeFileSync(join(tools, name), `#!/bin/bash\n${line}\n`, { mode: 0o755 });
  tool('ditto', ditto);
  tool('xattr', 'true');
  // The path stands in double quotes here, where bash would expand $HOME, so its dollar sign is
  // escaped.
  tool('open', `cat "$1/version" > "${tools.replaceAll('$', '\\$')}/opened"`);

  // Plays the running application: the script waits until this process has ended before it moves
  // anything.
  const running = spawn('sleep', ['0.2']);
  const script = swapScript({ pid: running.pid as number, bundle, next, folder: join(folder, 'update') });
  const env = { ...process.env, PATH: `${tools}:${process.env.PATH}` };
  await once(spawn('/bin/bash', ['-c', script], { env }), 'close');
  expect(readFileSync(join(tools, 'opened'), 'utf8')).toBe(opened);
  // Neither X.app.old nor the update folder may remain. After the failed copy, the half-made X.app
  // must go first, or mv would put the old bundle inside it.
  expect([readdirSync(folder).sort(), readdirSync(join(folder, 'apps'))]).toEqual([['apps', 'tools'], ['X.app']]);
});
