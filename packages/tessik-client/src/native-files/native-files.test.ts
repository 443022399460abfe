/*
 * Checks the paths made from a repo and from given directories, and the refusal when neither is
 * enough.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { resolveEnginePaths } from './index.ts';

it('looks for a native engine where it is built or shipped', () => {
  const linux = { platform: 'linux', arch: 'x64' };
  const built = join('/repo', 'target', 'node');
  // Nothing is built under this path, so both files also count as missing.
  expect(resolveEnginePaths({ ...linux, devRepoRoot: '/repo' })).toEqual({
    nativePath: join(built, 'tessik_node.linux-x64.node'),
    pluginWorker: join(built, 'tessik-plugin-worker'),
    missing: [join(built, 'tessik_node.linux-x64.node'), join(built, 'tessik-plugin-worker')],
  });
  const shipped = { platform: 'win32', arch: 'x64', nativeDir: '/a', workerDir: '/b' };
  expect(resolveEnginePaths(shipped).pluginWorker).toBe(join('/b', 'tessik-plugin-worker.exe'));
  // The workers have no directory here, and no repo to fall back on.
  expect(() => resolveEnginePaths({ ...linux, nativeDir: '/a' })).toThrow('devRepoRoot');
});
