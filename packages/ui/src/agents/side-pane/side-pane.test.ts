/*
 * Exercises the pane's tabs, previews, notes and drafts through the real stores, with an in-memory
 * file system in place of a disk. Tab kinds and the pane host are registered once for the whole
 * file, and each test starts with empty panes for chat 'a'. The app store isn't reset between
 * tests, so a test sets the mode or vault that it needs, and the phone tests put the earlier state
 * back themselves.
 */
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { Plus } from 'lucide-react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { patchSession, VIBE } from '../chat/index.ts';
import {
  chatNotesSet,
  closePaneTab,
  collapsePane,
  openPaneTab,
  paneOf,
  registerPaneTabKind,
  repointPaneTabs,
  setPaneHost,
  shownTabOf,
  usePaneStore,
} from '../pane-tabs/index.ts';
import { openChatMap } from '../thread/index.ts';
import { previewAgentFile } from './files/agent-files.ts';
import { type KeptEntry, nextKept } from './kept.ts';
import { openMapInPane } from './maps/open-map.ts';
import { MOST_NOTE_LENGTH, notesAsContext } from './notes/context.ts';
import { loadDraft, openDraft } from './notes/drafts.ts';
import { createQuickNote, noteExists } from './notes/notes.ts';
import { KEPT_VERSIONS, listNoteVersions, saveNoteVersion } from './notes/versions.ts';
import { registerOpeners } from './open.ts';
import { groupByRepo, withoutFolders } from './overview/repositories.ts';

/**
 * Enough to register a kind: the tests look at the state of the tabs and never render a view.
 */
const plain = { icon: Plus, label: () => '', view: () => null };
const onClose = vi.fn();
registerPaneTabKind({ ...plain, kind: 'note', keep: 2, onClose });
// Of the files only 'page' may stay alive, and only while its own chat is the current one. The
// test of kept tabs relies on both.
registerPaneTabKind({ ...plain, kind: 'file', keep: 2, keeps: ({ arg }) => arg === 'page', onlyInCurrentChat: true });
const coversChat = vi.fn(() => false);
// A key such as 'side of a' belongs to the pane of 'a', so a side chat opens its tabs there. By
// default the pane doesn't cover the chat; a test that wants it to says so for a single call.
setPaneHost({ ownerOf: (key) => key.replace('side of ', ''), isRunning: () => true, coversChat });

/**
 * Writes a pane as its tabs' arguments in order, with the active one in brackets. A tab without an
 * argument goes by its kind, hence '[new]'.
 */
const strip = (chat = 'a') =>
  paneOf(chat).tabs.map(({ id, kind, arg = kind }) => (id === paneOf(chat).active ? `[${arg}]` : arg));
const open = (kind: string, arg?: string, more = {}) => openPaneTab({ kind, arg, ...more })!;

// Only the tabs are cleared. Calls counted by onClose go on adding up from test to test.
beforeEach(() => usePaneStore.setState({ chat: 'a', panes: {} }));

it('opens each thing once, in place of the new-tab page, and closes towards the neighbour', () => {
  const [one, two] = [open('note', 'one'), open('note', 'two', { chatKey: 'side of a' })];
  open('new');
  // Without focus the tab is merely added, so the new-tab page stays active and isn't replaced.
  open('note', 'quiet', { focus: false });
  expect(strip()).toEqual(['one', 'two', '[new]', 'quiet']);
  // This one takes the focus, and with it the place of the new-tab page.
  const three = open('note', 'three');
  open('new');
  // 'two' is open already, so its tab comes back with the same id, and the second new-tab page
  // goes.
  expect(open('note', 'two').id).toBe(two.id);
  // Now two tabs would show 'quiet'. The repointed one stays in its place at the front and the
  // other is dropped.
  repointPaneTabs('note', 'one', 'quiet');
  expect(strip()).toEqual(['quiet', '[two]', 'three']);

  // The active tab sits between 'quiet' and 'three'; the one after it takes over.
  closePaneTab('a', two.id);
  expect(strip()).toEqual(['quiet', '[three]']);
  for (const { id } of [three, one]) closePaneTab('a', id);
  // Closing the last note leaves a new-tab page in a pane that is still open. The three calls are
  // those for two, three and one, so the duplicate dropped by repointing isn't reported as closed.
  expect([strip(), paneOf('a').open, onClose.mock.calls.length]).toEqual([['[new]'], true, 3]);
  // Closing the new-tab page when it stands alone is what shuts the pane.
  closePaneTab('a', paneOf('a').active!);
  expect(paneOf('a').open).toBe(false);
});

it('stays collapsed for the agent whose turn the user collapsed it in', () => {
  open('note', 'one');
  collapsePane('a');
  open('note', 'two', { from: 'agent' });
  // The agent's tab joins the strip without becoming active, and a collapsed pane has no shown
  // tab.
  expect([strip(), shownTabOf(paneOf('a'))]).toEqual([['[one]', 'two'], undefined]);
  // The same request without `from: 'agent'` counts as the user's, and brings the pane back with
  // that tab.
  expect(open('note', 'two')).toBe(shownTabOf(paneOf('a')));
});

it('lays nothing that an agent opens over a conversation which has no room beside it', () => {
  // Holds for one call only; the opening further down gets false again.
  coversChat.mockReturnValueOnce(true);
  open('note', 'one', { from: 'agent' });
  // The tab is there and active, ready for when the pane opens, but the pane itself stays shut.
  expect([strip(), paneOf('a').open]).toEqual([['[one]'], false]);
  expect(open('note', 'one')).toBe(shownTabOf(paneOf('a')));
});

it('has a map that an agent is to show opened in the library where there is no room beside the conversation', () => {
  const chat = `${VIBE}::here`;
  usePaneStore.setState({ chat });
  useAppStore.setState({ mode: 'zarize' });
  // openChatMap reaches the pane through the openers, so they have to be registered first.
  registerOpeners();
  coversChat.mockReturnValueOnce(true);
  // False with an empty strip: the pane has not taken the map. Once there is room, the same call
  // opens the pane and returns true.
  expect([openChatMap(chat, 'Garden/one'), strip(chat)]).toEqual([false, []]);
  expect([openChatMap(chat, 'Garden/one'), paneOf(chat).open]).toEqual([true, true]);
});

it('shows what an agent’s edit tools have written, but starts no page and brings no other conversation forward', () => {
  const [here, there] = [`${VIBE}::here`, `${VIBE}::there`];
  const edit = (id: string, path: string) => ({ id, name: 'write_file', detail: '', path, status: 'ok' as const });
  // Some paths are relative and some absolute. The previews below name them all under the project
  // '/p', so 'a.md' has to match '/p/a.md'.
  const tools = ['a.md', '/p/b.png', 'index.html', 'main.ts'].map((path, at) => edit(`${at}`, path));
  // Goes in before the last user message and so belongs to a turn that is over.
  const earlier = [edit('old', 'earlier.md')];
  for (const key of [here, there])
    patchSession(key, {
      project: '/p',
      messages: [
        { role: 'user', text: '', tools: [] },
        { role: 'assistant', text: '', tools: earlier },
        { role: 'user', text: '', tools: [] },
        { role: 'assistant', text: '', tools },
      ],
    });
  usePaneStore.setState({ chat: here });
  useAppStore.setState({ mode: 'zarize' });
  // Neither path was written by a tool in the current turn: one appears in no call, the other only
  // in the earlier turn.
  previewAgentFile(here, ['/p/my-own-notes.md', '/p/earlier.md'], false);
  expect(strip(here)).toEqual([]);
  // Four paths give a single tab. Of the two that qualify, a.md and b.png, the later one is shown;
  // main.ts gets no preview although a tool wrote it.
  previewAgentFile(here, ['/p/a.md', '/p/b.png', '/p/main.ts', '/p/my-own-notes.md'], false);
  expect([strip(here), paneOf(here).open]).toEqual([['[/p/b.png]'], true]);
  previewAgentFile(here, ['/p/a.md', '/p/b.png'], true);
  // The web page gets a tab, but a.md keeps the focus.
  previewAgentFile(here, ['/p/index.html'], false);
  expect(strip(here)).toEqual(['/p/b.png', '[/p/a.md]', '/p/index.html']);
  // This conversation isn't the current one: its tab waits in its own pane, which stays closed.
  previewAgentFile(there, ['/p/a.md'], false);
  expect([strip(there), paneOf(there).open]).toEqual([['[/p/a.md]'], false]);
});

it('keeps the most recently shown tabs alive, and web pages only in their own conversation', () => {
  let kept: KeptEntry[] = [];
  // nextKept works from its own last result, so it has to see every state in turn. Subscribing
  // after the tabs were opened would lose the order in which they were shown.
  const stop = usePaneStore.subscribe((state) => {
    kept = nextKept(kept, state, false);
  });
  const alive = () => kept.map(({ tab }) => tab.arg);
  for (const arg of ['one', 'two', 'one', 'three']) open('note', arg);
  for (const arg of ['page', 'text']) open('file', arg);
  // Two notes may stay, and 'one' was shown again after 'two', so 'two' falls out when 'three'
  // comes. 'text' is refused by `keeps` even though it is the active tab.
  expect(alive()).toEqual(['one', 'three', 'page']);
  usePaneStore.setState({ chat: 'b' });
  expect(alive()).toEqual(['one', 'three']);
  repointPaneTabs('note', 'one', 'renamed');
  // The kept entry was for 'one'; under its new argument the tab doesn't count as the same, and it
  // isn't shown at the moment, so it is let go.
  expect(alive()).toEqual(['three']);
  stop();
});

it('groups changed files by their innermost repository, or else by their folder', () => {
  const files = [
    { path: 'C:\\site\\lib\\a.ts', added: 2, removed: 1 },
    { path: 'C:/site/b.ts' },
    { path: 'C:/site/lib/deep' },
    { path: 'C:/site/lib/deep/c.ts', added: 3 },
    { path: 'C:/site2/d.ts' },
    { path: 'loose' },
    { path: 'C:/site/.lumivane/worktrees/a1/e.ts' },
  ];
  // 'C:/site/lib/deep' drops out as the folder of c.ts. The lib group then has a.ts and c.ts, 2 +
  // 3 lines added and 1 removed, with both kinds of slash treated alike. d.ts must not fall under
  // 'C:/site' just because 'C:/site2' begins with the same letters, and e.ts goes to the worktree,
  // which lies deeper than the site around it.
  const groups = groupByRepo(withoutFolders(files), ['C:\\site\\', 'C:/site/lib', 'C:/site/.lumivane/worktrees/a1']);
  expect(
    groups.map(({ name, files, added, removed, counted }) => [name, files.length, added, removed, counted]),
  ).toEqual([
    ['lib', 2, 5, 1, true],
    ['site', 1, 0, 0, false],
    ['site2', 1, 0, 0, false],
    ['loose', 1, 0, 0, false],
    ['site 的工作副本 a1', 1, 0, 0, false],
  ]);
});

it('opens the map that holds a node, and the chooser for an unknown target', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.createSet('Birds');
  useAppStore.setState({ vault });
  const { id, root } = vault.allMaps()[0]!;
  // A node's id is enough: the map that holds it is looked up, and the node goes along as the
  // target to show.
  expect(openMapInPane(root.node)).toMatchObject({ arg: `Birds/${id}`, request: { target: root.node } });
  expect(openMapInPane('nobody')).toMatchObject({ kind: 'nodes', arg: undefined });
});

const note = 'Notes/sources/a.md';

it('keeps a limited number of versions, with growing names and no repeats', async () => {
  const fs = new MemoryFS();
  await Promise.all(['one', 'one', ' \n', 'two'].map((text) => saveNoteVersion(fs, note, text, 999)));
  // All four saves start at once with the time 999. The repeated 'one' and the blank text are
  // skipped, and 'two' finds 999 taken and becomes 1000. The newest comes first.
  expect((await listNoteVersions(fs, note)).map(({ id }) => id)).toEqual(['1000.md', '999.md']);
  // A clock that has gone back to 5 must not put new versions behind old ones, so names go on
  // above 1000. With the two from before this makes one version too many, and 999 is the one to
  // go.
  for (let count = 1; count < KEPT_VERSIONS; count++) await saveNoteVersion(fs, note, `text ${count}`, 5);
  const versions = await listNoteVersions(fs, note);
  expect([versions.length, versions.at(-1)?.at]).toEqual([KEPT_VERSIONS, 1000]);
});

it('saves what is being typed in a note under the name that it gets meanwhile', async () => {
  const vault = new Vault(new MemoryFS());
  await vault.createSet('Notes');
  await vault.addSource('Notes', 'a.md', (file) => vault.fs.writeText(file, 'one'));
  const draft = (await loadDraft(vault, note))!;
  draft.type('one two');
  // The file has moved before the library has taken note of it.
  const renamed = vault.renameSource('Notes', 'sources/a.md', 'b');
  // Waits for the moment between the two steps of a rename: the old path is empty, but the rename
  // itself hasn't finished. The save has to cope with exactly this state.
  await vi.waitFor(async () => expect(await vault.fs.readText(note)).toBeNull());
  await draft.save();
  await renamed;
  // A save under the old name would have brought a.md back beside b.md.
  expect([...(vault.fs as MemoryFS).files.keys()].filter((path) => path.startsWith('Notes/sources/'))).toEqual([
    'Notes/sources/b.md',
  ]);
  expect(await vault.fs.readText('Notes/sources/b.md')).toBe('one two');
  // The draft is now found under the new name. A second draft for the same file would hold a text
  // of its own.
  expect(openDraft(vault, 'Notes/sources/b.md')).toBe(draft);

  await vault.createSet('Garden');
  draft.type('one two three');
  await vault.moveSourceToSet('Notes', 'sources/b.md', 'Garden');
  await draft.save();
  expect([await vault.fs.readText('Garden/sources/b.md'), vault.sets.get('Notes')?.sources]).toEqual([
    'one two three',
    [],
  ]);
});

// Each row has the files that appear once the note is gone, then the texts expected after saving.
// The draft follows a file only if it is the single newcomer with the note's last saved text. With
// other words, with two candidates or with none, it writes to the old path again and leaves the
// others untouched.
it.each([
  ['another name', { 'b.md': 'one' }, { 'b.md': 'one two' }],
  ['another folder', { 'old/a.md': 'one' }, { 'old/a.md': 'one two' }],
  ['another name, and other words', { 'b.md': 'won' }, { 'a.md': 'one two', 'b.md': 'won' }],
  ['another name, and a copy', { 'b.md': 'one', 'c.md': 'one' }, { 'a.md': 'one two', 'b.md': 'one', 'c.md': 'one' }],
  ['the trash', {}, { 'a.md': 'one two' }],
])('saves what is being typed in a note that another program gives %s', async (_, files, saved) => {
  const fs = new MemoryFS();
  const vault = new Vault(fs);
  await vault.createSet('Notes');
  // The second file has the same text but was there before the note vanished, so it must not pass
  // for the moved note.
  for (const name of ['a.md', 'like-a.md']) await vault.importSource('Notes', name, new TextEncoder().encode('one'));
  const draft = (await loadDraft(vault, note))!;
  draft.type('one two');
  await fs.remove(note);
  for (const [name, text] of Object.entries(files)) await fs.writeText(`Notes/sources/${name}`, text);
  await draft.save();
  // Cuts off the 14 characters of 'Notes/sources/' and takes only entries held as text, so files
  // held as bytes stay out of the comparison.
  const texts = [...fs.files].flatMap(([path, text]) =>
    path.startsWith('Notes/sources/') && typeof text === 'string' ? [[path.slice(14), text]] : [],
  );
  expect(Object.fromEntries(texts)).toEqual(saved);
});

it('gives the model a long note’s beginning under its Windows path, and nothing of other files', async () => {
  const fs = new MemoryFS();
  // One character over the limit, which is just enough to make the ellipsis appear.
  await fs.writeText(note, 'x'.repeat(MOST_NOTE_LENGTH + 1));
  await fs.writeText('Notes/secret.md', 'secret');
  useAppStore.setState({ vault: new Vault(fs), platform: { currentVault: async () => 'D:\\Library\\' } as never });
  // A missing file, a file outside sources, and a path that climbs out of sources by '..'. None
  // may reach the model.
  const others = ['Notes/sources/gone.md', 'Notes/secret.md', 'Notes/sources/../secret.md'].map((ref) => ({
    ref,
    title: '',
  }));
  expect(await notesAsContext(others)).toBeUndefined();
  // The vault's path ends in a backslash, which must not be doubled when the note's path is joined
  // on with its slashes turned round.
  expect(await notesAsContext([...others, { ref: note, title: 'A' }])).toMatch(
    /D:\\Library\\Notes\\sources\\a\.md.*\n<note title="A">\nx+\n…\n<\/note>$/,
  );
});

it('takes no note for gone, and makes no second set for notes, while a phone has yet to read its library', async () => {
  const before = useAppStore.getState();
  // `true` replaces the whole state instead of merging, so whatever init has added disappears as
  // well.
  onTestFinished(() => useAppStore.setState(before, true));
  const fs = new MemoryFS();
  const { id } = await new Vault(fs).createSet('Talks', { chatNotes: true });
  const viaRemote = { phoneNav: {} };
  await useAppStore.getState().init({ shell: 'mobile', fs, currentVault: async () => '/Library', viaRemote } as never);
  // No set has been read yet, so a note that can't be found may still exist, and the answer has to
  // be true.
  expect([useAppStore.getState().vault?.sets.size, noteExists(note)]).toEqual([0, true]);
  // Asking for the set of notes waits for the library and finds 'Talks' instead of creating
  // another. Only after that can the note be called missing.
  expect([await chatNotesSet(), noteExists(note)]).toEqual([id, false]);
});

it('gives no new note a name that cards cite, while a phone still reads them', async () => {
  const before = useAppStore.getState();
  onTestFinished(() => useAppStore.setState(before, true));
  const fs = new MemoryFS();
  const vault = new Vault(fs);
  const { id: set } = await vault.createSet('Talks', { chatNotes: true });
  const { id: slow } = await vault.createSet('Slow');
  // Cards cite this name, but no such file is ever written, so a look at the files alone would
  // find the name free.
  const source = 'sources/小笔记.md';
  for (const id of [set, slow])
    await vault.edit('', (overlay) => createCard(overlay, { set: id, kind: 'excerpt', source }));
  const readText = fs.readText.bind(fs);
  // Cards of 'Slow' never finish loading, which keeps the phone reading for the whole test.
  vi.spyOn(fs, 'readText').mockImplementation((path) =>
    path.startsWith(`${slow}/cards/`) ? new Promise(() => {}) : readText(path),
  );
  const viaRemote = { phoneNav: {} };
  await useAppStore.getState().init({ shell: 'mobile', fs, currentVault: async () => '/Library', viaRemote } as never);
  // The cited name is passed over for the next number, and the note is made without waiting for
  // the cards of 'Slow'.
  expect(await createQuickNote()).toBe(`${set}/sources/小笔记 2.md`);
});
