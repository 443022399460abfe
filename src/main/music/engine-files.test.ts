/*
 * Tries the choice of engine on a temporary folder and the reading of settings on plain objects,
 * so the developer's own environment variables play no part in either.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findEngine, isThere, settingsFrom } from './engine-files.ts';

it('takes a native engine where both its files are, and its own everywhere else', () => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const built = join(folder, 'target', 'node');
  mkdirSync(built, { recursive: true });
  const find = (packaged = false) =>
    findEngine(packaged, { TESSIK_ENGINE_DIR: folder }, { platform: 'darwin', arch: 'arm64' });
  // With the worker still absent the lookup falls back to our own engine, so `isThere` also proves
  // that the engine's source lies where its path says.
  writeFileSync(join(built, 'tessik_node.darwin-arm64.node'), '');
  expect([isThere(find()), find().pluginWorker]).toEqual([true, undefined]);
  writeFileSync(join(built, 'tessik-plugin-worker'), '');
  expect(find().nativePath).toBe(join(built, 'tessik_node.darwin-arm64.node'));
  // Packaged, the variable is ignored although both files are now in that folder.
  expect(find(true).pluginWorker).toBeUndefined();
});

// The third column is what a packaged application keeps; left out, it means nothing beyond the
// default idle time.
it.each<[Record<string, string>, object, object?]>([
  [{}, {}],
  [{ KQ_MUSIC_IDLE_MS: '400', KQ_MUSIC_MAX_GAIN_DB: 'abc', KQ_MUSIC_TRUSTED_KEYS: ' , ' }, {}],
  [{ KQ_MUSIC_MAX_GAIN_DB: '-3' }, { maxOutputGainDb: -3 }, { maxOutputGainDb: -3 }],
  [
    { KQ_MUSIC_IDLE_MS: '1000', KQ_MUSIC_ALLOW_CRASH: '1', KQ_MUSIC_TRUSTED_KEYS: 'a, b', KQ_MUSIC_CATALOG_DIR: '/c' },
    { idleExitMs: 1000, allowCrash: true, libraryDev: { trustedKeys: ['a', 'b'], catalogDir: '/c' } },
  ],
])('reads the environment %j', (env, developing, packaged = {}) => {
  // The row is spread last, so its own `idleExitMs` replaces the 60 000.
  expect(settingsFrom(false, env)).toEqual({ idleExitMs: 60_000, ...developing });
  expect(settingsFrom(true, env)).toEqual({ idleExitMs: 60_000, ...packaged });
});
