/*
 * Runs the default adapters and the whole shells view against scripted programs that log what they
 * are asked. Each test builds a view with `start`, points the settings at such a program with
 * `saveSettings`, and then reads states, models or logins. Counting the logged calls shows when a
 * program was really run and when an answer came from memory or disk. Starting again on the same
 * folder drops the memory and keeps the files.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { scriptedShell } from '../../../../tests/harness/scripted-shell.ts';
import { createRegistry } from '../adapter/index.ts';
import { createDefaultAdapters } from './adapters.ts';
import { createShells } from './view.ts';

/** On the same folder again, it is a restart. Shells are found only where the settings say: see the overrides. */
const start = (folder = folderWith(), version = '1.0.0') => ({
  folder,
  ...createShells({ registry: createRegistry(createDefaultAdapters(folder)), folder, version, isPackaged: false }),
});

const claude = (version: string) => scriptedShell({ prints: { '--version': version } });

it('asks a shell for its version again only when something changed, or at a focus after ten minutes', async () => {
  const { path, heard } = claude('2.1.330');
  const { folder, saveSettings } = start();
  await saveSettings('claude', { bin: path });
  const restarted = start(folder);
  expect(await restarted.shell('claude')).toMatchObject({ state: 'ok', path });
  restarted.recheckOnFocus();
  await restarted.listShells(false);
  // Still one call, the one from `saveSettings`: the restarted view took the result from disk, and
  // its time was too recent for a focus to matter.
  expect(heard()).toHaveLength(1);

  const upgraded = start(folder, '1.0.1');
  // A new application version makes the stored result invalid. The two simultaneous calls share
  // one detection, hence one more call and not two.
  await Promise.all([upgraded.shell('claude'), upgraded.shell('claude')]);
  expect(heard()).toHaveLength(2);

  // Without fake timers this moves only the date, so the polling below still runs in real time.
  vi.setSystemTime(Date.now() + 600_000);
  onTestFinished(() => void vi.useRealTimers());
  const later = start(folder, '1.0.1');
  await later.shell('claude');
  later.recheckOnFocus();
  await expect.poll(heard, { timeout: 20_000 }).toHaveLength(3);
});

it('lets no slow detection overwrite that of newer settings', async () => {
  // This program prints its version only once a file named like itself plus `.go` exists, which
  // lets the test decide when it ends.
  const slow = join(
    folderWith({ claude: '#!/bin/sh\nuntil [ -e "$0.go" ]; do sleep 0.05; done; echo 2.0.0' }),
    'claude',
  );
  chmodSync(slow, 0o755);
  const { saveSettings, shell, folder } = start();
  // Not awaited: the slow detection has to be still under way when the second save starts its own.
  const first = saveSettings('claude', { bin: slow });
  await saveSettings('claude', { bin: claude('2.1.330').path });
  writeFileSync(`${slow}.go`, '');
  await first;
  expect((await shell('claude')).version).toBe('2.1.330');
  expect(readFileSync(join(folder, 'corvash-detect.json'), 'utf8')).not.toContain('2.0.0');
});

it('answers for a shell that it does not know, or can’t use', async () => {
  const { saveSettings, settings, shell, shellModels, remoteKvrChoices, shellCommands } = start();
  expect(await saveSettings('nope', { env: { A: '1' } })).toEqual({ settings: {}, rejected: [] });
  expect(settings.all()).toEqual({});
  await expect(shell('nope')).rejects.toThrow('未知外壳');
  // An unknown id and shells with no program set here alike get a list of just the default model.
  for (const id of ['nope', 'codex', 'cursor'])
    expect((await shellModels(id)).models).toMatchObject([{ id: 'default' }]);
  expect(await shellCommands('codex', '/tmp')).toEqual([]);
  await saveSettings('claude', { bin: claude('2.0.0').path });
  await expect(remoteKvrChoices('claude')).rejects.toThrow('外壳不可用');
});

it('learns an agent’s models from one empty session, and keeps them across a restart', async () => {
  // One plain entry, and one group whose `null` is skipped; a missing name falls back to the
  // value, as with `x-flash`.
  const options = [
    { value: 'neon', name: 'Neon' },
    { group: 'G', options: [{ value: 'x-flash' }, null] },
  ];
  const configOptions = [
    { id: 'm', category: 'model', currentValue: 'neon', options },
    { id: 'effort', options: [{ value: 'low' }] },
  ];
  const agy = scriptedShell({
    prints: { '--version': 'agy 0.9.0', 'acp --help': 'ACP: --sandbox --disable-telemetry' },
    results: { 'session/new': [{ sessionId: 's', configOptions }] },
  });
  const dsh = scriptedShell({
    prints: { '--version': '0.1.5', 'acp --help': 'acp' },
    results: { 'session/new': [{ models: { currentModelId: 'q', availableModels: [{ modelId: 'q', name: 'Q' }] } }] },
  });
  const { folder, saveSettings, shellModels, listShells } = start();
  await saveSettings('antigravity', { bin: agy.path });
  await saveSettings('deepseek', { bin: dsh.path });
  expect((await listShells(false))[2]).toEqual({
    ...{ id: 'antigravity', name: 'Antigravity', state: 'ok', path: agy.path },
    ...{ version: '0.9.0', tested: false, badges: [] },
  });

  // Two requests at once for one agent open a single session, as the log at the end shows.
  const [list] = await Promise.all(['antigravity', 'antigravity', 'deepseek'].map(shellModels));
  expect(list).toMatchObject({
    models: [{ id: 'default', name: 'Neon', resolved: 'neon', efforts: ['low'] }, { id: 'neon' }, { name: 'x-flash' }],
    defaultTiers: { small: 'x-flash', medium: 'default' },
  });
  const restarted = start(folder);
  expect(await restarted.shellModels('antigravity')).toEqual(list);
  expect((await restarted.shellModels('deepseek')).models[0]?.name).toBe('Q');
  // The first two calls were detection's. The rest is one session, opened once and closed, with
  // nothing added by the restart.
  expect(agy.heard().slice(2)).toEqual(['acp --disable-telemetry', 'initialize', 'session/new', 'session/close']);
});

it.each([
  ['acp, of another agent', 'noacp', 'unknown'],
  ['Cursor Agent as an ACP server', 'ok', 'out'],
])('takes a help of "%s" for %s, and opens no session without a login', async (help, state, login) => {
  const { path, heard } = scriptedShell({
    prints: { '--version': '1.2.3', 'acp --help': help, 'status --format json': '{"isAuthenticated":false}' },
  });
  const { saveSettings, shell, logins, shellModels } = start();
  await saveSettings('cursor', { bin: path });
  expect(await shell('cursor')).toMatchObject({ state, version: '1.2.3' });
  // Both rows report no login, yet the first gives `unknown`, since the login of a shell that
  // isn't `ok` is not asked for.
  expect((await logins()).at(-1)).toEqual({ id: 'cursor', state: login });
  await shellModels('cursor');
  expect(heard()).not.toContain('authenticate');
});
