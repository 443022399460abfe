/*
 * Tests the chat list, its groups, the choice of a project for a new chat, the project list and
 * the end marks. The file tests run against a file system in memory that gives each write a new
 * time and records which chat files are read, so that they can tell a reused entry from a fresh
 * read. The tests of the list and the marks go through the real stores and look at what these hold
 * afterwards.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { patchSession, setActiveChat, useChatStore, VIBE } from '../../chat/index.ts';
import { reloadChatList, useSideChatList, useVibeStore, watchChatList } from './chat-list.ts';
import { useChatEnds, watchChatNotices } from './end-marks.ts';
import { chatScopes, EVERYDAY, groupChats, recentChats } from './groups.ts';
import { newChatAction } from './new-chat.ts';
import { addProject, PROJECTS_FILE, readProjects } from './projects.ts';
import { CHATS, type ChatEntry, readChatIndex } from './reader.ts';

/**
 * A counter in place of real time. It runs on through all tests, so a file written in a later test
 * never has the time of an earlier one, even if a stored index has survived.
 */
let clock = 0;

class TimedFS extends MemoryFS {
  times = new Map<string, number>();
  reads: string[] = [];
  /**
   * An arrow function, because `fs.heads` is handed over as a bare function and still needs
   * `this`. Text that does not end with a brace, such as `{"id":`, gives 'damaged' instead of a
   * parse error.
   */
  heads = async (paths: string[]) => {
    this.reads.push(...paths);
    return paths
      .map((path) => this.files.get(path) as string)
      .map((text) => (text.trim().endsWith('}') ? JSON.parse(text) : 'damaged'));
  };
  override writeText(path: string, text: string, expected?: string | null) {
    this.times.set(path, ++clock);
    return super.writeText(path, text, expected);
  }
  override async list(path: string) {
    return (await super.list(path)).map((entry) => ({ ...entry, mtime: this.times.get(`${path}/${entry.name}`) }));
  }
}

let fs: TimedFS;
const pathOf = (id: string) => `${CHATS}/${id}.json`;
/**
 * The id ends the `updated` text, so by default a later letter is a newer chat: c comes before b,
 * and b before a.
 */
const write = (id: string, fields: object = {}) =>
  fs.writeText(pathOf(id), JSON.stringify({ id, title: id, updated: `2026-01-01T${id}`, messages: [], ...fields }));
const listed = () => useVibeStore.getState().chats.map(({ title }) => title);

// The new vault matters, since the list keeps its index per vault. The chat list, the side chats
// and the end marks are not reset and carry over from test to test.
beforeEach(() => {
  fs = new TimedFS();
  const platform = { agent: { chatHeads: fs.heads } } as Platform;
  useAppStore.setState({ platform, vault: new Vault(fs), mode: 'zarize' });
  useChatStore.setState({ sessions: {}, active: {} });
});
// Done here and not in the test, so that a failed expectation can't leave fake timers to the next
// one.
afterEach(() => void vi.useRealTimers());

describe('the chat list', () => {
  it('reads only the files that have changed', async () => {
    for (const id of ['a', 'b', 'c']) await write(id);
    await reloadChatList();
    await write('a', { title: 'renamed', updated: '2027' });
    await fs.remove(pathOf('b'));
    fs.reads = [];
    await reloadChatList();
    expect(listed()).toEqual(['renamed', 'c']);
    expect(fs.reads).toEqual([pathOf('a')]);
  });

  it('does not read what this window has just saved', async () => {
    await write('a');
    const entry = { id: 'a', title: 'from the session', updated: '' };
    // The inner call gets the saved entry, the outer one only the resulting index. No read in
    // either means that the entry was stored with the file's current time.
    const index = await readChatIndex(fs, await readChatIndex(fs, {}, new Map([['a', entry]])));
    expect([index.a?.entry, fs.reads]).toEqual([entry, []]);
  });

  it('reads a file again whose stored entry belongs to no chat', async () => {
    await write('a');
    // The time is the file's own, so only the blank entry can be the reason to read it again.
    const nameless = { a: { mtime: fs.times.get(pathOf('a')), entry: { id: '', title: '', updated: '' } } };
    expect((await readChatIndex(fs, nameless)).a?.entry.title).toBe('a');
  });

  it('makes a normal chat of a side chat whose main chat is gone, but not of one whose main chat is damaged', async () => {
    await fs.writeText(pathOf('damaged'), '{"id":');
    await write('kept', { side: true, parent: '.vibe::damaged' });
    // `transcript` stands for the fields that the rewrite does not name: it must survive, while
    // `side`, `parent` and `sideBase` go.
    await write('orphan', { side: true, parent: '.vibe::gone', sideBase: 2, transcript: [1] });
    await reloadChatList();
    expect(listed()).toEqual(['orphan', 'damaged.json']);
    expect(JSON.parse((await fs.readText(pathOf('orphan')))!)).toEqual({
      id: 'orphan',
      title: 'orphan',
      updated: '2026-01-01Torphan',
      messages: [],
      transcript: [1],
    });
    const sides = useSideChatList.getState();
    expect(sides.map(({ id }) => id)).toEqual(['kept']);
    await reloadChatList();
    // Compares identity: an unchanged set of side chats must not replace the stored array.
    expect(useSideChatList.getState()).toBe(sides);
  });

  it('stays as it was when the folder can’t be listed', async () => {
    await write('a');
    await reloadChatList();
    vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
    vi.spyOn(fs, 'list').mockRejectedValue(new Error('gone'));
    await reloadChatList();
    expect(listed()).toEqual(['a']);
  });

  it('reloads once for a burst of changes, and never for the text of an answer', async () => {
    vi.useFakeTimers();
    const stop = watchChatList();
    // Lets the first load finish, so that the spy counts only what follows.
    await vi.advanceTimersByTimeAsync(0);
    const list = vi.spyOn(fs, 'list');
    const say = (text: string) => patchSession('.vibe::a', { messages: [{ role: 'assistant', text, tools: [] }] });
    say('');
    // The changes come 20 ms apart, and each restarts the wait of 150 ms. The last one comes at 80
    // ms, so the single reload starts at 230 ms, within the 300 ms that pass before the next text.
    for (const title of 'abcde') {
      patchSession('.vibe::a', { title });
      await vi.advanceTimersByTimeAsync(20);
    }
    await vi.advanceTimersByTimeAsync(200);
    say('more');
    await vi.advanceTimersByTimeAsync(200);
    expect(list).toHaveBeenCalledTimes(1);
    stop();
  });
});

describe('groups', () => {
  const chat = (title: string, fields: Partial<ChatEntry> = {}): ChatEntry => ({
    id: title,
    title,
    updated: '',
    ...fields,
  });
  // The first chat has a folder but is expected among the everyday ones. The third is archived and
  // pinned, to show that archived wins; the fourth shows that pinned wins over its project.
  const chats = [
    chat('Quick', { project: 'C:\\Library\\.vibe\\files\\03-07 Quick' }),
    chat('Coupons', { project: '/code/shop', opening: 'Add a discount' }),
    chat('Old', { project: '/code/shop', archived: true, pinned: true }),
    chat('Build', { project: '/code/shop', pinned: true }),
  ];
  const projects = [{ path: '/code/blog', name: 'My blog' }];
  const shown = (query?: string, scope?: string) =>
    groupChats(chats, projects, { query, scope }).map(
      ({ kind, name, chats }) => `${name ?? kind}: ${chats.map(({ title }) => title)}`,
    );

  it('puts each chat into one group, and shows a project without chats', () => {
    // Project groups follow the order of the chats, so shop precedes the blog, which has none and
    // is added last.
    expect(shown()).toEqual(['pinned: Build', 'shop: Coupons', 'My blog: ', 'everyday: Quick', 'archived: Old']);
  });

  it('searches titles, first words and project names, archived chats too', () => {
    // Each word may match in another place: "shop" is in the project's name, "discount" in the
    // opening. The empty blog group is left out during a search.
    expect(shown('SHOP discount')).toEqual(['shop: Coupons']);
    expect(shown('old')).toEqual(['archived: Old']);
  });

  it('can be narrowed to one project, or to the chats without one', () => {
    expect([...chatScopes(chats, projects).keys()]).toEqual(['/code/shop', '/code/blog', EVERYDAY]);
    expect(shown('', '/code/shop')).toEqual(['pinned: Build', 'shop: Coupons', 'archived: Old']);
    expect(shown('', '/code/blog')).toEqual(['My blog: ']);
    expect(shown('', EVERYDAY)).toEqual(['everyday: Quick']);
  });

  it('offers pinned chats first in the title menu, and no archived ones', () => {
    expect(recentChats(chats, 2).map(({ title }) => title)).toEqual(['Build', 'Quick']);
  });
});

it.each([
  ['the project that the list is narrowed to', { scope: '/a' }, '/a'],
  ['no project in a list of everyday chats', { scope: EVERYDAY }, null],
  ['the open chat’s project with Shift', { scope: '/a', shift: true }, '/b'],
  ['the only project', { usable: ['/a'] }, '/a'],
  ['whichever is chosen of several', {}, undefined],
])('a new chat belongs to %s', (_, given, project) => {
  const decision = newChatAction({ shift: false, next: '/b', usable: ['/a', '/b'], ...given });
  // `null` is a decision for no project, while `undefined` means that the decision names none.
  expect('project' in decision ? decision.project : undefined).toBe(project);
});

describe('the list of projects', () => {
  it('keeps what two windows add at once, and fields that it does not know', async () => {
    await fs.writeText(PROJECTS_FILE, JSON.stringify([{ path: '/a', name: 'A', cloning: 'job' }]));
    // The adds start without waiting for each other. New projects go to the front, and `/a`,
    // already listed, keeps its place and its fields.
    await Promise.all([addProject(fs, '/b'), addProject(fs, '/c'), addProject(fs, '/a')]);
    expect(await readProjects(fs)).toEqual([
      { path: '/c', name: 'c' },
      { path: '/b', name: 'b' },
      { path: '/a', name: 'A', cloning: 'job' },
    ]);
  });

  it('is copied aside when it can’t be read', async () => {
    await fs.writeText(PROJECTS_FILE, '[{"path": "/a"');
    await addProject(fs, '/b');
    // Looks through the contents of all files, so the name of the copy does not matter here.
    expect([...fs.files.values()]).toContain('[{"path": "/a"');
  });
});

describe('end marks', () => {
  // Two patches, because the watcher sees an end only as a change from running to not running. The
  // answer comes with the second, as the mark is made from the last message at that moment.
  const turn = (key: string, answer: object = {}) => {
    patchSession(key, { running: true });
    patchSession(key, { running: false, messages: [{ role: 'assistant', text: '', tools: [], ...answer }] });
  };

  it('mark an unseen end and any failure, until the chat comes on screen or runs again', () => {
    // A hidden document would count as showing no chat at all.
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
    watchChatNotices();
    setActiveChat(VIBE, '.vibe::open');
    turn('.vibe::open');
    turn('.vibe::other');
    turn('set::reading');
    expect(useChatEnds.getState()).toEqual({ '.vibe::other': { failed: false } });

    // Fails on screen and is marked all the same. The switch then clears only the mark of the chat
    // that comes into view.
    turn('.vibe::open', { error: 'Used up', errInfo: { kind: 'quota', resetsAt: 5 } });
    setActiveChat(VIBE, '.vibe::other');
    expect(useChatEnds.getState()).toEqual({ '.vibe::open': { failed: true, quota: true, resetsAt: 5 } });

    patchSession('.vibe::open', { running: true });
    useAppStore.setState({ mode: 'reading' });
    turn('.vibe::other');
    expect(Object.keys(useChatEnds.getState())).toEqual(['.vibe::other']);
    // The tab alone is not enough: while the inspector is not open, the chat stays unseen and
    // keeps its mark.
    useAppStore.setState({ mode: 'browser', inspectorTab: 'browser-chat' });
    expect(Object.keys(useChatEnds.getState())).toEqual(['.vibe::other']);
    useAppStore.setState({ inspectorOpen: true });
    turn('.vibe::other');
    expect(useChatEnds.getState()).toEqual({});
  });
});
