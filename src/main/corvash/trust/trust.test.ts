/*
 * Tests the trust store on real files in a sandbox, because its answers depend on links, file
 * times and folders above the project. `project` lays out the files, points the home folder into
 * the sandbox and creates the store. The tests then follow one pattern: trust, change something,
 * and ask again. The others look at the scan alone and at the store of acknowledgements.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import { afterEach, expect, it, vi } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { createAckStore, createTrustStore } from './index.ts';

// The home folder is set through the environment, which would otherwise reach into the next test.
afterEach(() => vi.unstubAllEnvs());

function project(files: Record<string, string>, configDir?: string) {
  const box = createSandbox();
  // The extra file makes sure that the root exists even when a test puts nothing into it.
  box.write({ 'home/repo/app/a.txt': '', ...files });
  vi.stubEnv('HOME', box.home);
  // Passing undefined keeps the store's default list of files for each shell.
  const store = createTrustStore(box.path('data/hub/trust.json'), undefined, () => configDir && box.path(configDir));
  return { box, store, root: box.path('home/repo/app') };
}

it('trusts a folder for one shell, under all its names, as long as its configuration stays', async () => {
  const { box, store, root } = project({ 'home/repo/app/.mcp.json': '1', 'data/hub/trust.json': 'damaged' });
  symlinkSync(root, box.path('link'));
  // Each round ends with a change, which the first check of the next round must notice, and the
  // check after the loop covers the last one. The third path lies above the root.
  for (const change of ['app/.mcp.json', 'app/.claude/settings.local.json', '.mcp.json']) {
    expect(await store.has(root, 'claude')).toBe(false);
    // Trust is given through the link and asked for by the real folder, which works because the
    // key holds the resolved path. The shell is part of the key too, so `codex` stays untrusted.
    await store.add(box.path('link'), 'claude');
    expect([await store.has(root, 'claude'), await store.has(root, 'codex')]).toEqual([true, false]);
    box.write({ [`home/repo/${change}`]: '2' });
  }
  expect(await store.has(root, 'claude')).toBe(false);
});

it.each([
  ['a script that a hook runs', '.claude/hooks/check.sh', 0],
  ['a file behind hundreds of others', '.claude/skills/z/SKILL.md', 300],
  ['the end of a huge file', '.claude/settings.json', 0, 'x'.repeat(2_000_000)],
  ['a file deep below', '.claude/skills/a/b/c/d/e/f/run.sh', 0],
])('asks again after a change in %s', async (_, changed, others, text = 'a') => {
  const { box, store, root } = project({ [`home/repo/app/${changed}`]: text });
  // With 300 files sorted before it, `z` lies beyond the 200 whose content is read, so its change
  // must show in the file's state instead.
  box.write(Object.fromEntries(Array.from({ length: others }, (_, at) => [`home/repo/app/.claude/skills/a${at}`, ''])));
  await store.add(root, 'claude');
  expect(await store.has(root, 'claude')).toBe(true);
  // The new text is as long as the old one, so the size gives nothing away. For the huge file,
  // which is over the limit for reading, only the change time differs.
  box.write({ [`home/repo/app/${changed}`]: `${text.slice(1)}b` });
  expect(await store.has(root, 'claude')).toBe(false);
});

it("finds configuration above the root, but neither the user's own nor an empty folder", () => {
  const above = ['home/repo/.claude/settings.local.json', 'home/.mcp.json'];
  // The first two lie in the home's own shell folders, and the third in the folder that is passed
  // as the configured one.
  const own = ['home/.claude/settings.json', 'home/.codex/config.toml', '.codex/sessions/1'];
  const files = [...above, ...own, 'home/repo/app/.mcp.json'];
  const { box, store, root } = project(Object.fromEntries(files.map((file) => [file, '{}'])), '.codex');
  mkdirSync(`${root}/.codex`);
  // What is in the root comes first, by its relative name, followed by absolute paths from the
  // nearest folder upwards. `.mcp.json` in the home counts, as it is a file and no shell's folder.
  expect(store.scan(root, 'claude')).toEqual(['.mcp.json', ...above.map((file) => box.path(file))]);
  expect(store.scan(root, 'codex')).toEqual([]);
});

it('is not held up by devices, pipes and circles of links', async () => {
  const { box, store, root } = project({ 'home/repo/app/.cursor/z.json': '1' });
  // Reading this device would never end, and opening the pipe below would wait for a writer.
  // Neither is a regular file, so neither is read.
  symlinkSync('/dev/zero', `${root}/.cursorrules`);
  execFileSync('/usr/bin/mkfifo', [`${root}/.cursorignore`]);
  // Each link leads back to its own folder. A folder is entered once by its real path, so a link
  // adds just its name, where following them all would multiply at every level.
  for (let link = 0; link < 100; link++) symlinkSync('.', `${root}/.cursor/${link}`);
  await store.add(root, 'cursor');
  expect(await store.has(root, 'cursor')).toBe(true);
  // `z.json` sorts behind all the links, so this also shows that the walk gets past them.
  box.write({ 'home/repo/app/.cursor/z.json': '2' });
  expect(await store.has(root, 'cursor')).toBe(false);
});

it('remembers an acknowledgement on disk', () => {
  const file = createSandbox().path('data/hub/ack.json');
  createAckStore(file).add('terms');
  // A fresh store has to take the answer from the file. `constructor` exists on every plain object
  // by inheritance, so only a check for own keys gives false.
  expect(['terms', 'constructor'].map(createAckStore(file).has)).toEqual([true, false]);
});
