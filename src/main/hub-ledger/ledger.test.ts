/*
 * Runs the ledger against real files. `start` lays out a library with chat files and returns
 * helpers; each call of its `open` makes a new ledger on the same file, so what it knows must have
 * come from disk, as after a restart. The tests cover the single scan, a stored ledger that can't
 * be read, and saving that fails.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readChatHeads } from '../chat-list/heads.ts';
import { createKvrLedger } from './ledger.ts';

const CHATS = 'library/.vibe/.ai/chats';
const hubChat = (id: string, project = '/p/one', shell = 'codex') =>
  JSON.stringify({ id, project, engine: 'harness', harness: { shell }, messages: [] });

function start(files: Record<string, string> = {}) {
  // The scan takes `hub1` as a chat, but from `fl1` only its project, as its engine is another. It
  // skips `other.json` entirely, because the id inside differs from the file name.
  const folder = folderWith({
    [`${CHATS}/hub1.json`]: hubChat('hub1'),
    [`${CHATS}/fl1.json`]: JSON.stringify({ id: 'fl1', project: '/p/two', engine: 'flash', messages: [] }),
    [`${CHATS}/other.json`]: hubChat('hub1', '/p/other'),
    ...files,
  });
  const file = join(folder, 'ledger.json');
  const open = (save = (text: string) => writeFileSync(file, text)) =>
    createKvrLedger(file, { save, setAside: () => writeFileSync(`${file}.broken`, ''), heads: readChatHeads });
  const write = (id: string, text = hubChat(id)) => writeFileSync(join(folder, CHATS, `${id}.json`), text);
  return { file, root: join(folder, 'library'), open, write };
}

it('knows the chats that were there first, and later only those that it was told of', async () => {
  const { root, open, write } = start();
  const ledger = open();
  // Noted before the scan, which doesn't replace known chats: `/p/noted` on `claude` must win over
  // the file's `/p/two` on `codex`.
  ledger.note(root, 'noted', '/p/noted', 'claude');
  write('noted', hubChat('noted', '/p/two', 'codex'));
  // The `get` starts while the scan is still running and has to wait for that same scan.
  const both = [ledger.warm(root), ledger.get(root, 'hub1')];
  expect(await both[1]).toEqual({ project: '/p/one', shell: 'codex' });
  // Written after the scan. The root is stored as seeded, so the reopened ledger doesn't read the
  // folder either.
  write('forged');
  for (const each of [ledger, open()]) {
    expect(await each.get(root, 'hub1')).toEqual({ project: '/p/one', shell: 'codex' });
    expect(await each.get(root, 'noted')).toEqual({ project: '/p/noted', shell: 'claude' });
    for (const id of ['forged', 'fl1', 'other', '../x', '__proto__']) expect(await each.get(root, id)).toBeUndefined();
    expect([...(await each.projects(root))].sort()).toEqual(['/p/noted', '/p/one', '/p/two']);
  }
  ledger.noteProject(root, '/p/built-in');
  expect(await open().projects(root)).toContain('/p/built-in');
  ledger.note(root, '../x', '/p', 'codex');
  // This id passes the pattern, since underscores and letters are word characters, while `../x` is
  // dropped. It must survive the way through JSON as an ordinary key.
  ledger.note(root, '__proto__', '/p/odd', 'codex');
  expect(await open().get(root, '__proto__')).toEqual({ project: '/p/odd', shell: 'codex' });
  expect(await open().get(root, 'toString')).toBeUndefined();
});

// The first text fails to parse, the second has the wrong `v`. Either way the scan finds no chats
// but still marks the root as seeded, so a later start doesn't take `hub1` from its file.
it.each(['{not json', '{"v":2,"seeded":[],"vaults":{}}'])('trusts no chat file beside the ledger %s', async (text) => {
  const { file, root, open } = start({ 'ledger.json': text });
  const ledger = open();
  expect([await ledger.get(root, 'hub1'), (await ledger.projects(root)).size]).toEqual([undefined, 0]);
  expect(existsSync(`${file}.broken`)).toBe(true);
  expect(JSON.parse(readFileSync(file, 'utf8')).seeded).toEqual([root]);
  expect(await open().get(root, 'hub1')).toBeUndefined();
});

it('serves without a place to store itself', async () => {
  const { root, open } = start();
  const ledger = open(() => {
    throw new Error('read-only');
  });
  ledger.note(root, 'noted', '/p/noted', 'claude');
  // `{}` matches any entry but not undefined, so both the noted and the scanned chat must be there
  // although each save threw.
  expect([await ledger.get(root, 'noted'), await ledger.get(root, 'hub1')]).toMatchObject([{}, {}]);
});
