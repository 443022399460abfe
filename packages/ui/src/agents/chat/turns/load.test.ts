/*
 * Runs pages against a fake host and checks how a conversation gets from its file into a page's
 * session and back again. Pages opened from the same host share its files and its agent, so a
 * second one plays a reload or another window. Most tests open the saved conversation, change the
 * file, the agent or the browser's storage without the page's doing, and then compare the session
 * with what is stored. Promises that never settle, or settle late, hold a step open so that
 * something else can happen in the middle of it.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { fakeHost, KEY, PATH, SAVED, said } from '../fake-host.ts';

/**
 * The notice carries only the path, so a test has to write the new content to the file before
 * calling this.
 */
const changeFromOutside = () => window.dispatchEvent(new CustomEvent('kq:files-changed', { detail: [PATH] }));

beforeEach(() => localStorage.clear());

// The file holds a field that no code knows, and one message has an extra field too. After an
// option is changed, the whole file is compared, so that just the pin and the time of the update
// may differ.
it('keeps through a save what it does not know, the time of creation and the history', async () => {
  const unknown = { harness: { shell: 's', session: 'x' }, goal: { text: 'g' }, forkBase: 2, future: [1] };
  const messages = [{ ...SAVED.messages[0], kvrHead: 'h' }, SAVED.messages[1]];
  const host = fakeHost({ ...SAVED, ...unknown, messages });
  const page = await host.openPage();
  await page.setChatOptions(KEY, { pinned: true });
  expect(await host.file()).toEqual({ ...SAVED, ...unknown, messages, pinned: true, updated: expect.any(String) });
  // The file is a single line of JSON closed by one line break.
  expect(await host.fs.readText(PATH)).toMatch(/^[^\n]+\n$/);
});

// The agent refuses the stored history, so it has none to give back when the conversation is
// saved. The transcript must then come through from the file unchanged instead of being replaced
// by an empty one.
it('keeps the stored history when it could not be handed over', async () => {
  const host = fakeHost();
  host.agent.load.mockRejectedValue(new Error('busy'));
  const page = await host.openChat();
  expect(await page.saveChat(KEY)).toBe(true);
  expect((await host.file()).transcript).toEqual(SAVED.transcript);
});

// Four ways in which a file can't be taken for this conversation: broken JSON, a foreign id,
// messages that are no list, and a list with a null in it.
it.each([
  ['cut short', JSON.stringify(SAVED).slice(0, 80)],
  ['of another id', JSON.stringify({ ...SAVED, id: 'other' })],
  ['without a list of messages', JSON.stringify({ ...SAVED, messages: {} })],
  ['with a hole in its messages', JSON.stringify({ ...SAVED, messages: [null] })],
])('never writes over a file that is %s', async (_, text) => {
  const host = fakeHost(text);
  const page = await host.openPage();
  expect(await page.openChat('.vibe', 'chat1')).toBe(false);
  expect(page.toast()).toContain(PATH);
  // Events of an answer, a new question, a changed option and a direct save are each a chance to
  // write. After all of them the text must still be what it was, down to the character, and the
  // save must report false.
  await page.emit({ type: 'perm', perm: 'auto' }, { type: 'delta', text: 'fragment' }, { type: 'done' });
  await page.sendTurn(KEY, 'two');
  await page.setChatOptions(KEY, { pinned: true });
  expect([await page.saveChat(KEY), await host.fs.readText(PATH)]).toEqual([false, text]);
});

// Damage is cut out as narrowly as possible. Of the three tools the null and the one with a number
// for a name go, while the third loses only its bad fields and remains as the plain call. A
// negative side base counts as wrong too, and a queue holding just null becomes an empty one.
it('leaves out the fields of a file that are of the wrong kind, and keeps the rest', async () => {
  const call = { id: 'c', name: 'bash', status: 'ok' };
  const tools = [null, { name: 5 }, { ...call, kvr: 'x', sub: { tools: 1 } }];
  const messages = [SAVED.messages[0], { ...SAVED.messages[1], tools, approvals: 'x', plans: 7, error: {} }];
  const host = fakeHost({ ...SAVED, project: {}, model: 'x', changed: 5, sideBase: -3, queued: [null], messages });
  const session = (await host.openChat()).session();
  expect(session).toMatchObject({ project: undefined, model: undefined, changed: undefined, sideBase: undefined });
  expect([session.queued, session.messages[1]]).toEqual([[], { ...SAVED.messages[1], tools: [call] }]);
});

// The file doesn't have the half answer yet, so reading it again now would lose the last words.
// Opening the conversation a second time must leave all four messages in place.
it('does not read the file over a running turn', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  await page.emit({ type: 'delta', text: 'half' });
  await page.openChat('.vibe', 'chat1');
  expect(page.texts()).toEqual(['one', 'first', 'two', 'half']);
});

it('saves the question for the model too, even before the turn is set up', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // The agent only notes that it is running and never takes the question into its history. The
  // question found there after the restart must therefore have come from the saved file.
  host.agent.prompt.mockImplementationOnce(async () => void Object.assign(host.state, { running: true }));
  await host.begin(page);
  host.restart();

  const restarted = await host.openChat();
  await restarted.readHistory(KEY);
  expect(restarted.session()).toMatchObject({
    running: false,
    messages: { 3: { error: expect.stringContaining('中断') } },
  });
  expect(host.state.history?.at(-1)).toMatchObject({ content: [{ text: 'two' }] });
});

// The queue entry has the same id as the question's checkpoint, t2, which shows that the model got
// it before the crash. It has to leave the queue without returning to the message box, or it could
// be sent twice.
it('shows after a crash what the model had heard already, and does not give it back', async () => {
  const question = { role: 'user', text: 'two', tools: [], cp: 't2' };
  const host = fakeHost({
    ...SAVED,
    messages: [...SAVED.messages, question, { role: 'assistant', text: '', tools: [], unfinished: true }],
    queued: [{ id: 't2', text: 'two', mode: 'followUp' }],
  });
  const page = await host.openChat();
  expect(page.texts()).toEqual(['one', 'first', 'two', '']);
  expect(page.session()).toMatchObject({ queued: [], running: false });
  // That something does not happen can't be waited for, so this gives a late return of the words
  // time to show up.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(page.session().restore).toBeUndefined();
});

it.each(['goes on', 'has ended'])('completes an answer that %s after a reload', async (moment) => {
  const host = fakeHost();
  const first = await host.openChat();
  await host.begin(first);
  first.close();
  // No page listens at this moment. The next one can't get these words from an event and has to
  // ask the host for what it missed.
  await host.reply('missed, ');
  if (moment === 'has ended') {
    await host.reply('then seen');
    await host.endTurn();
  }
  const page = await host.openChat();
  if (moment === 'goes on') {
    await vi.waitUntil(() => page.texts()[3] === 'missed, ');
    expect(page.session().running).toBe(true);
    await page.emit({ type: 'delta', text: 'then seen' }, { type: 'done' });
  }
  await vi.waitFor(async () => expect((await host.file()).messages[3].text).toBe('missed, then seen'));
  // Neither way of completing the answer may leave a note of an interruption on one of the four
  // messages.
  expect(page.session().messages.map(({ error }) => error)).toEqual(Array(4).fill(undefined));
});

it('saves again after a failure, and meanwhile takes no older file for its own', async () => {
  const host = fakeHost({ ...SAVED, updated: 'earlier' });
  const page = await host.openChat();
  // Only the first write fails. The page then holds a title that the file lacks, and the file
  // written next must not replace it, although a notice announces it as a change.
  vi.spyOn(host.fs, 'writeBinary').mockRejectedValueOnce(new Error('Disk full'));
  await page.setChatOptions(KEY, { title: 'New' });
  await host.fs.writeText(PATH, JSON.stringify(SAVED));
  changeFromOutside();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect([await page.saveChat(KEY), (await host.file()).title]).toEqual([true, 'New']);
});

it('hears of a turn that ends while its conversation is read, which is the first that the page shows', async () => {
  const host = fakeHost();
  const other = await host.openChat();
  const { ended } = await host.begin(other);
  const page = await host.openPage(undefined, true);
  const look = page.sync.look;
  // Lets the turn end after the file was looked up but before the page gets the result, so what it
  // receives is already out of date. The condition keeps a repeated look from ending the turn
  // twice, and the wait makes sure that the other page has stored the finished answer.
  page.sync.look = async (...known) => {
    const found = await look(...known);
    if (other.session().running) other.emit({ type: 'done' });
    await ended;
    await vi.waitUntil(async () => !(await host.file()).messages.at(-1).unfinished);
    return found;
  };
  await page.openChat('.vibe', 'chat1');
  await vi.waitFor(() => expect(page.session().running).toBe(false));
});

it('shows the conversation that was asked for last, and a side chat beside its parent', async () => {
  const host = fakeHost();
  await host.fs.writeText(
    '.vibe/.ai/chats/side.json',
    JSON.stringify({ ...SAVED, id: 'side', side: true, parent: KEY }),
  );
  const page = await host.openPage();
  const opening = page.openChat('.vibe', 'chat1');
  // Asked for while the first opening is still under way. When that one finishes, it must not push
  // the newer conversation out of view.
  const fresh = page.newVibeChat('/other');
  await opening;
  expect(page.useChatStore.getState().active['.vibe']).toBe(fresh);

  const show = vi.fn();
  // A side chat doesn't become the active conversation. Its parent does, and the host is told to
  // show the side chat next to it.
  page.setSideChatHost({ show, sideChatsOf: async () => [] });
  await page.openChat('.vibe', 'side');
  expect([page.useChatStore.getState().active['.vibe'], show.mock.calls]).toEqual([KEY, [[KEY, '.vibe::side']]]);
  // The new conversation is still empty, so asking for another in the same project gives the same
  // key back.
  expect(page.newVibeChat('/other')).toBe(fresh);
});

it('shows the end of a very large conversation until all of it is read, and keeps it out of the session', async () => {
  const host = fakeHost();
  await host.fs.writeText(PATH, JSON.stringify(SAVED));
  const { messages, transcript: _, ...fields } = SAVED;
  const last = new TextEncoder().encode(JSON.stringify(messages[1]));
  const rest = Promise.withResolvers<null>();
  Object.assign(host.agent, {
    chatEnd: async () => ({ fields: JSON.stringify({ ...fields, messages: [] }), messages: [last] }),
  });
  const page = await host.openPage();
  const { look } = page.sync;
  // Holds back the full reading until the promise resolves, while the end of the conversation is
  // available at once.
  page.sync.look = async (...known) => rest.promise.then(() => look(...known));
  const former = page.newVibeChat();
  // Gives three things to compare: the texts of the end on display, the active conversation, and
  // the texts in the session. While the reading is held up, the end shows but the former
  // conversation stays active and the session stays empty.
  const state = () => {
    const { shown } = page.useChatEnd.getState();
    return [shown?.messages.map(({ text }) => text), page.useChatStore.getState().active['.vibe'], page.texts()];
  };
  const opening = page.openChat('.vibe', 'chat1');
  await vi.waitFor(() => expect(state()).toEqual([['first'], former, []]));
  // What is asked for meanwhile takes its place.
  page.newVibeChat('/other');
  expect(state()[0]).toBeUndefined();
  const again = page.openChat('.vibe', 'chat1');
  await vi.waitFor(() => expect(state()[0]).toEqual(['first']));
  const { followComposing } = await import('../../../kit/controls/index.ts');
  followComposing();
  // Marks a word as being composed before the reading is released. The full messages may then
  // enter the session, but the end stays on display until the composition is over.
  document.dispatchEvent(new InputEvent('input', { isComposing: true }));
  rest.resolve(null);
  // Nor does a word break off that is being composed below the end.
  await vi.waitFor(() => expect(page.texts()).toEqual(['one', 'first']));
  expect(state()[0]).toEqual(['first']);
  document.dispatchEvent(new CompositionEvent('compositionend'));
  await Promise.all([opening, again]);
  expect(state()).toEqual([undefined, KEY, ['one', 'first']]);
});

it.each(['goes on', 'has ended', 'never began'])(
  'brings back what was sent first in a conversation before its first save, when its turn %s',
  async (turn) => {
    const host = fakeHost();
    await host.fs.remove(PATH);
    const page = await host.openPage();
    expect(page.newVibeChat('/project', 'chat1')).toBe(KEY);
    // The first save never settles, so the file can't be what brings the words back. The page has
    // to find them elsewhere after the reload.
    page.sync.save.mockReturnValueOnce(new Promise(() => {}));
    if (turn === 'never began') host.agent.prompt.mockReturnValueOnce(new Promise(() => {}));
    void page.sendTurn(KEY, 'My first words');
    await vi.waitUntil(() => host.agent.prompt.mock.calls.length > 0);
    if (turn !== 'never began') host.reply('Do');
    if (turn === 'has ended') host.reply('ne');
    if (turn === 'has ended') await host.endTurn();

    page.close();
    const reloaded = await host.openPage();
    await reloaded.restoreVibeChat();
    if (turn === 'goes on') {
      await vi.waitUntil(() => reloaded.texts()[1] === 'Do');
      await reloaded.emit({ type: 'delta', text: 'ne' }, { type: 'done' });
    }
    const answer = turn === 'never began' ? '' : 'Done';
    await vi.waitFor(() => expect(reloaded.texts()).toEqual(['My first words', answer]));
    expect(reloaded.session().project).toBe('/project');
    await vi.waitFor(async () => expect((await host.file())?.messages[0].text).toBe('My first words'));
    // The note in the session storage is needed only until the file has the first words, and has
    // to be gone after that.
    await vi.waitFor(() => expect(sessionStorage.getItem(`kq:begun:${KEY}`)).toBeNull());
  },
);

it('returns to the last conversation, or for an empty one to its project', async () => {
  const host = fakeHost();
  await host.openChat();
  const second = await host.openPage();
  await second.restoreVibeChat('/default');
  expect(second.useChatStore.getState().active['.vibe']).toBe(KEY);
  // This conversation has no file yet, but a reload in the same window still returns to its key.
  const unbegun = second.newVibeChat('/other');
  const reloaded = await host.openPage();
  await reloaded.restoreVibeChat();
  expect(reloaded.useChatStore.getState().active['.vibe']).toBe(unbegun);

  // Its file may have stayed in another library.
  const moved = await host.openPage();
  (await import('../../../frame/app/index.ts')).useLibraryFolder.setState({ path: '/other' });
  await moved.restoreVibeChat();
  expect(moved.useChatStore.getState().active['.vibe']).not.toBe(unbegun);

  // Without the session storage the page is like a new window and knows only what the local
  // storage kept. The empty conversation isn't resumed, but its project wins over the default, and
  // no error is shown.
  sessionStorage.clear();
  const third = await host.openPage();
  await third.restoreVibeChat('/default');
  expect([third.session(third.useChatStore.getState().active['.vibe']).project, third.toast()]).toEqual([
    '/other',
    undefined,
  ]);

  // The folder that was made for a conversation stays with it, in the other library.
  sessionStorage.clear();
  // This project is a folder inside another library's own files, so unlike an ordinary project it
  // isn't taken over, and the default is used.
  localStorage.setItem('kq:vibe-last', JSON.stringify({ chatId: 'gone', project: '/left/.vibe/files/01-02 Said' }));
  const fourth = await host.openPage();
  await fourth.restoreVibeChat('/default');
  expect(fourth.session(fourth.useChatStore.getState().active['.vibe']).project).toBe('/default');
});

it('begins nothing under the id of a conversation that was deleted while the page was away', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  await host.fs.remove(PATH);
  // With both the file and the agent's history gone, nothing is left to restore, and the page must
  // choose a fresh id rather than revive the old one.
  host.state.history = null;
  const reloaded = await host.openPage();
  await reloaded.restoreVibeChat();
  expect(reloaded.useChatStore.getState().active['.vibe']).not.toBe(KEY);
});

it('deletes side chats before their parent, and no late save brings it back', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const side = await page.copyChat(KEY, { side: true, parent: KEY });
  expect(page.session(side)).toMatchObject({ sideBase: 2, project: '/project' });
  await host.begin(page);
  const remove = vi.spyOn(host.fs, 'remove');
  // This save is deliberately not awaited, so the deletion overtakes it. The end of the turn and
  // one more save follow, and none of the three may create the file again.
  void page.saveChat(KEY);
  await page.deleteChat('.vibe', 'chat1');
  await page.emit({ type: 'done' });
  await page.saveChat(KEY);
  // The order matters here: the side chat's file goes first, then the parent's, and nothing else
  // is removed.
  expect(remove.mock.calls).toEqual([[page.chatPath(side)], [PATH]]);
  expect([await host.file(), page.session().loaded]).toEqual([null, false]);
});

it('follows a file that another computer went on with', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // The agent now holds the older history of two entries. After the notice a save must store the
  // three from the other computer and not write the older ones over them.
  await page.readHistory(KEY);
  const transcript = [...SAVED.transcript, said('there')];
  const messages = [...SAVED.messages, { role: 'user', text: 'there' }];
  await host.fs.writeText(PATH, JSON.stringify({ ...SAVED, updated: 'later', messages, transcript }));
  changeFromOutside();
  await vi.waitUntil(() => page.texts().length === 3);
  await page.saveChat(KEY);
  expect((await host.file()).transcript).toHaveLength(3);
});

it('leaves the history alone when only an option was changed elsewhere', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  // Reading the history above has already called this, so the count starts anew. A different title
  // and time with the same transcript must not cause another handover.
  host.agent.load.mockClear();
  await host.fs.writeText(PATH, JSON.stringify({ ...SAVED, updated: 'later', title: 'New' }));
  changeFromOutside();
  await vi.waitUntil(() => page.session().title === 'New');
  await page.readHistory(KEY);
  expect(host.agent.load).not.toHaveBeenCalled();
});

// The page still has the good conversation in memory and may save it, but the unreadable text is
// kept under a name of its own, which the message mentions.
it('sets a file aside that was damaged while its conversation was open', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.fs.writeText(PATH, '{"edited by hand');
  changeFromOutside();
  await new Promise((resolve) => setTimeout(resolve, 20));
  await page.saveChat(KEY);
  const aside = (await host.fs.list('.vibe/.ai/chats')).find(({ name }) => name.includes('damaged'))!;
  expect(await host.fs.readText(`.vibe/.ai/chats/${aside.name}`)).toBe('{"edited by hand');
  expect(page.toast()).toContain(aside.name);
});

it('makes a conversation of its own of what another computer wrote before any notice of it came', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // Saves in the middle of a turn, so this page has four messages: the two old ones, the question
  // and the open answer.
  await host.begin(page).then(() => page.saveChat(KEY));
  const write = (file: object) => host.fs.writeText(PATH, JSON.stringify(file));
  const copies = async () => (await host.fs.list('.vibe/.ai/chats')).filter(({ name }) => name !== 'chat1.json');
  // Another window of this computer has saved what this one knows.
  await write({ ...SAVED, updated: 'later' });
  await page.saveChat(KEY);
  expect(await copies()).toEqual([]);

  const messages = [...SAVED.messages, { role: 'user', text: 'there', tools: [] }];
  const theirs = { ...SAVED, updated: 'even later', messages, transcript: [...SAVED.transcript, said('there')] };
  // Now the file has a message that this page has never seen, and no notice is sent. The save
  // finds it by itself, moves that version to a file with a new id and a marked title, and keeps
  // its own four messages under the old one.
  await write(theirs);
  await page.saveChat(KEY);
  const copy = (await copies())[0]!;
  const id = copy.name.replace('.json', '');
  const stored = JSON.parse((await host.fs.readText(`.vibe/.ai/chats/${copy.name}`))!);
  expect(stored).toEqual({ ...theirs, id, title: 'Old（另一台设备）' });
  expect([page.toast(), (await host.file()).messages.length]).toEqual([expect.stringContaining('另一台设备'), 4]);
});

it('carries no conversation into another library', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // The save is started but not awaited, so the library changes while it is under way. It must
  // give up and report false, and the sessions must be empty.
  const saving = page.saveChat(KEY);
  page.useAppStore.setState({ vault: { subscribe: () => () => {} } as never });
  expect([await saving, page.useChatStore.getState().sessions]).toEqual([false, {}]);
});

it('saves no stopped answer into the library that is being opened', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  const { openLibrary } = await import('../../../frame/app/index.ts');
  const before = await host.fs.readText(PATH);
  // Listing the files never finishes, which keeps the new library half open while the old turn
  // delivers its last words. Neither the end of the turn nor a direct save may write during that
  // time.
  const list = vi.spyOn(host.fs, 'list').mockReturnValue(new Promise(() => {}));
  void openLibrary('/other');
  await vi.waitUntil(() => list.mock.calls.length > 0);
  await page.emit({ type: 'delta', text: 'late' }, { type: 'done' });
  expect([await page.saveChat(KEY), await host.fs.readText(PATH)]).toEqual([false, before]);
});
