/*
 * Covers the checks on variables and paths, the settings file with what is saved to and read from
 * it, and the lock on configuration folders. The store runs against real files in folders made for
 * each test, because links, file modes and torn content matter to it. The lock is tried with paths
 * that need not exist, since it compares only resolved names.
 */
import { readFileSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { metaOf } from '../catalog/index.ts';
import { checkBin, checkDir, sanitizeEnv } from './checks.ts';
import { createDirLock, createShellSettings, runEnv, settingsFingerprint } from './index.ts';

/**
 * Gives each name the harmless value `1`, so that a refusal can come only from the name.
 */
const named = (names: string) => Object.fromEntries(names.split(' ').map((name) => [name, '1']));

it.each<[string, Record<string, unknown>]>([
  ['secret', named('ANTHROPIC_API_KEY GIT_TOKEN DB_PASSWORD AUTHORIZATION bearerToken JWT CREDENTIALS_FILE')],
  ['blocked', named('PATH Home BASH_ENV GIT_SSH_COMMAND LD_PRELOAD CODEX_HOME KQ_USER_DATA node_options NODE_PATH')],
  ['blocked', named('ANTHROPIC_CUSTOM_HEADERS CODEX_UNSAFE_SANDBOX_OFF PYTHONSTARTUP BUN_OPTIONS')],
  ['secret_value', { A: 'http://me:pw@proxy:8080', B: `sk-${'a1'.repeat(12)}`, C: 'https://x.test/?auth=1' }],
  ['secret_value', { HTTPS_PROXY: 'me:pw@proxy:8080' }],
  ['invalid', { A: 'a\nb', B: 'x'.repeat(1001), C: 1, '1BAD': '', 'A B': '' }],
])('refuses variables as %s', (reason, env) => {
  // Nothing may be accepted, and the rejections must keep the order of the input.
  expect(sanitizeEnv(env)).toEqual({ env: {}, rejected: Object.keys(env).map((name) => ({ name, reason })) });
});

it('accepts twenty ordinary variables, not counting refused ones', () => {
  const usual = { ANTHROPIC_BASE_URL: 'https://gw.test/v1', HTTPS_PROXY: 'http://proxy:8080', LANG: 'zh_CN.UTF-8' };
  const more = named(Array.from({ length: 18 }, (_, n) => `V${n}`).join(' '));
  // `PATH` is refused first and is cut off by `slice(1)` below. Three usual variables and V0 to
  // V16 make twenty, so V17 is one too many.
  const { env, rejected } = sanitizeEnv({ PATH: '', ...usual, ...more });
  expect(env).toMatchObject(usual);
  expect(rejected.slice(1)).toEqual([{ name: 'V17', reason: 'too_many' }]);
});

it('tells a path of the wrong kind from one that is not there', () => {
  const folder = folderWith({ plain: '' });
  const [plain, absent, deep] = [join(folder, 'plain'), join(folder, 'absent'), join(folder, 'a', 'b')];
  const paths = [process.execPath, 'relative', folder, plain, absent, deep];
  // Wrapped in a function, since `map` would otherwise pass the index as `platform`. The file
  // `plain` is there but can't be executed, hence `missing`.
  expect(paths.map((path) => checkBin(path))).toEqual([
    undefined,
    'invalid',
    'invalid',
    'missing',
    'missing',
    'missing',
  ]);
  // `absent` passes because its parent exists, while the parent of `deep` does not. The two files
  // are `invalid`, as no folder can be made in their place.
  expect(paths.map(checkDir)).toEqual(['invalid', 'invalid', undefined, 'invalid', undefined, 'missing']);
});

it('saves what passes, and hands no secret on even when the file was edited', () => {
  // Stands for a file changed by hand. The key goes by its name, the folder goes because `cursor`
  // has no `configEnv`, and null counts as no settings.
  const edited = { codex: { env: { OPENAI_API_KEY: 'x', FOO: '1' } }, cursor: { configDir: '/c' }, deepseek: null };
  const folder = folderWith({ 'shells.json': JSON.stringify({ shells: edited }) });
  const file = join(folder, 'shells.json');
  const store = createShellSettings(file, metaOf);
  expect(store.all()).toEqual({ codex: { env: { FOO: '1' } } });

  // The spaces and the `/./` must be gone from the stored folder, as `runEnv` shows below. It does
  // not exist yet, so saving has to make it.
  const input = { bin: '/no/such', configDir: ` ${folder}/./config/ `, env: { A: '1', MY_TOKEN: 'hunter2' } };
  expect(store.set('claude', input).rejected).toEqual([
    { field: 'bin', reason: 'missing' },
    { field: 'env', name: 'MY_TOKEN', reason: 'secret' },
  ]);
  // Neither the refused name nor its value may reach the disk.
  expect(readFileSync(file, 'utf8')).not.toMatch(/MY_TOKEN|hunter2/);
  // Only the owner may read or write the file.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(statSync(join(folder, 'config')).isDirectory()).toBe(true);
  expect(runEnv(store.get('claude'), 'CONFIG')).toEqual({ A: '1', CONFIG: join(folder, 'config') });
  // `checkDir` lets the dangling link pass as a new folder, for its parent exists. Only making the
  // folder fails, and that must give the same rejection.
  symlinkSync('/no/such', join(folder, 'dangling'));
  expect(store.set('claude', { configDir: join(folder, 'dangling'), env: { B: '1' } })).toEqual({
    settings: { env: { B: '1' } },
    rejected: [{ field: 'configDir', reason: 'missing' }],
  });
  // Empty settings remove the shell's entry and leave that of `codex` alone.
  store.set('claude', {});
  expect(Object.keys(store.all())).toEqual(['codex']);
});

it('copies an unreadable file aside before it replaces it', () => {
  const torn = '{"shells":{"codex":{"bin":"/my/codex"';
  const file = join(folderWith({ 'shells.json': torn }), 'shells.json');
  // The JSON breaks off in the middle. Saving must still succeed, with the old bytes kept beside
  // the new file.
  createShellSettings(file, metaOf).set('claude', { env: { A: '1' } });
  expect(readFileSync(`${file}.broken`, 'utf8')).toBe(torn);
});

it('has a fingerprint that follows the values, not their order', () => {
  const envs = [
    { A: '1', B: '2' },
    { B: '2', A: '1' },
    { A: '2', B: '2' },
  ];
  // The first two differ only in order and share a fingerprint; the changed value of `A` gives the
  // second.
  expect(new Set(envs.map((env) => settingsFingerprint({ env }))).size).toBe(2);
});

it('lends a configured folder to one chat at a time', () => {
  const lock = createDirLock();
  const first = lock.acquire('/h/one', 's1');
  // Both spellings resolve to `/h/one`, so the second chat is refused and told who holds it.
  expect(lock.acquire('/h/x/../one', 's2')).toEqual({ ok: false, by: 's1' });
  // The holder may acquire it again, and no folder at all means nothing to lock.
  expect([lock.acquire('/h/one', 's1').ok, lock.acquire(undefined, 's2').ok]).toEqual([true, true]);
  if (first.ok) first.release();
  lock.acquire('/h/one', 's2');
  // A late second release by the former holder must not take the folder from `s2`.
  if (first.ok) first.release();
  expect(lock.holder('/h/one')).toBe('s2');
});
