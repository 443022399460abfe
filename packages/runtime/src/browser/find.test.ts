/*
 * Builds a tree of dummy programs, links and desktop entries in a temporary folder, points the
 * search's environment at it, and calls findBrowser as the tree grows. The steps build on one
 * another: later finds outrank earlier ones, until passOver walks back through them. What it
 * passes over stays so in the module, hence this comes last.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser, passOver } from './find.ts';

it.runIf(process.platform === 'linux')('takes a boxed browser last, and knows one by its files under any name', () => {
  const root = mkdtempSync(join(tmpdir(), 'browsers-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true });
  });
  const at = (path: string) => join(root, path);
  function write(path: string, text = ''): void {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), text);
  }
  const offer = (name: string) =>
    write(`share/applications/${name}.desktop`, `Exec=${at(`opt/${name}/run`)} %U\nMimeType=x-scheme-handler/https;\n`);
  vi.stubEnv('KQ_CHROMIUM', '');
  vi.stubEnv('PATH', at('bin'));
  vi.stubEnv('XDG_DATA_HOME', at('share'));
  vi.stubEnv('XDG_DATA_DIRS', at('nowhere'));

  // A script that stands for a box which isn't installed.
  write('bin/chromium-browser', `#!/bin/sh\nexec ${at('snap/bin/chromium')} "$@"\n`);
  // The script leads boxOf to a path in snap/bin where there is no file yet.
  expect(() => findBrowser()).toThrow('found none');
  write('usr/bin/snap');
  mkdirSync(at('snap/bin'), { recursive: true });
  symlinkSync(at('usr/bin/snap'), at('snap/bin/chromium'));
  expect(findBrowser()).toBe(at('snap/bin/chromium'));

  // Another browser, an application that is built on one, and a Chromium that nobody has heard of.
  for (const name of ['a-fox', 'b-chat', 'c-own']) {
    write(`opt/${name}/run`);
    offer(name);
  }
  // b-chat has the same pak file as c-own; app.asar is what tells them apart.
  write('opt/b-chat/resources.pak');
  write('opt/b-chat/resources/app.asar');
  write('opt/c-own/resources.pak');
  expect(findBrowser()).toBe(at('opt/c-own/run'));

  write('bin/google-chrome');
  const tried = [findBrowser()];
  // passOver says whether another browser is left, so the loop ends after the boxed one.
  while (passOver(tried.at(-1)!)) tried.push(findBrowser());
  expect(tried).toEqual([at('bin/google-chrome'), at('opt/c-own/run'), at('snap/bin/chromium')]);
});
