/*
 * Runs real commands to check that they wait for the search path of the user's terminal, but only
 * briefly, and that a late answer still helps later ones.
 */
import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { askUserPathBy, startCommand, wsRun } from './index.ts';

it.skipIf(process.platform === 'win32')(
  'finds the programs of the user’s terminal from the first command on',
  async () => {
    const root = folderWith({ 'tools/mine': '#!/bin/sh\necho found' });
    chmodSync(join(root, 'tools/mine'), 0o755);
    const run = async () => (await wsRun('mine', { root })).exitCode;

    askUserPathBy(() => Promise.reject(new Error('no shell')));
    // 127 is the shell's code for a command not found: a failed answer leaves the search path as
    // it was.
    expect(await run()).toBe(127);

    // A shell that hangs holds the first command for a moment only.
    const { promise, resolve } = Promise.withResolvers<string>();
    askUserPathBy(() => promise);
    const stopped = Promise.withResolvers<number | null>();
    // Stopped at once, while the path is still awaited, so the line never starts and `onEnd` gets
    // null.
    startCommand({ line: 'touch ran', folder: root, onOutput: () => {}, onEnd: stopped.resolve })();
    const before = performance.now();
    expect(await run()).toBe(127);
    expect(performance.now() - before).toBeLessThan(5000);
    expect([await stopped.promise, existsSync(join(root, 'ran'))]).toEqual([null, false]);

    resolve(`${join(root, 'tools')}:/usr/bin:/bin`);
    // The handler that stores the path was attached before this one, so it has run by the next
    // line.
    await promise;
    expect(await run()).toBe(0);
  },
);
