/*
 * Runs the chat search and the folder check against real temporary folders, since both depend on
 * what is on disk. The first test rewrites and deletes one chat file between queries to show that
 * answers follow the file; the second sets allowed paths beside near misses.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readChatHeads } from '../chat-list/heads.ts';
import { remoteChatList } from './chat-list.ts';
import { knownRemoteProject } from './projects.ts';

it('finds chats by what was said in them, as their files are now', async () => {
  // One file that is not JSON and one with no messages; neither may appear in the list or make it
  // fail.
  const folder = folderWith({ 'bad.json': '{', 'none.json': '{"id":"none"}' });
  const said = (text: string) =>
    writeFileSync(
      join(folder, 'one.json'),
      JSON.stringify({ id: 'one', title: 'Title', engine: 'harness', harness: { shell: 'x' }, messages: [{ text }] }),
    );
  const list = (query?: string) => remoteChatList(folder, query, readChatHeads);
  // The first letter becomes two characters in lower case, which would shift the cut if places
  // were taken from a plainly lowered text. The private-use characters enclose a mark that must
  // not show up in passages.
  said('İstanbul, early \uE000gw:w1\uE001words');
  expect(await list()).toMatchObject([{ id: 'one', title: 'Title', shell: 'x', text: '' }]);
  expect(await list(' ')).toHaveLength(1);
  // "missing" occurs nowhere and adds nothing. The other two words each give a passage, in the
  // query's order, and the text is so short that both passages hold all of it.
  expect(await list('EARLY missing title')).toMatchObject([
    { text: 'Title\nİstanbul, early words … Title\nİstanbul, early words' },
  ]);
  said('edited contents');
  // The old word must no longer match, which shows that the remembered text was replaced after the
  // edit.
  expect([await list('early'), await list('edited')]).toMatchObject([[], [{ id: 'one' }]]);
  rmSync(join(folder, 'one.json'));
  expect([await list('edited'), await remoteChatList(join(folder, 'missing'), '', readChatHeads)]).toEqual([[], []]);
});

it('lets a phone name only folders that this computer knows', async () => {
  const folder = folderWith({ 'library/.vibe-projects/a/x': '', 'secret/x': '', 'projects/b/x': '' });
  const library = join(folder, 'library');
  symlinkSync(join(folder, 'secret'), join(library, '.vibe-projects/link'));
  // Shares its beginning with the projects folder, so a bare prefix comparison would let it in.
  mkdirSync(join(library, '.vibe-projects-evil'));
  const places = {
    known: async () => new Set(['/p/known']),
    browsed: async (device: string, path: string) => device === 'phone' && path === '/m/browsed',
    projectsRoot: () => join(folder, 'projects'),
  };
  const may = (path: string, device = 'phone') => knownRemoteProject(path, device, library, places);
  const inside = (name: string) => join(library, name);
  for (const path of ['/p/known', '/m/browsed', inside('.vibe-projects/a'), join(folder, 'projects/b')])
    expect([path, await may(path)]).toEqual([path, true]);
  // Spellings that are not exact, a way out through `..`, a link to a folder outside, and the
  // lookalike folder are all refused.
  for (const path of [
    ...['/p/unknown', '/p/known/', '/m/browsed/..', '/p//known', 'rel/x'],
    `${inside('.vibe-projects')}/../../secret`,
    inside('.vibe-projects/link'),
    inside('.vibe-projects-evil'),
  ])
    expect([path, await may(path)]).toEqual([path, false]);
  // A folder browsed on one device is not open to another.
  expect(await may('/m/browsed', 'other')).toBe(false);
});
