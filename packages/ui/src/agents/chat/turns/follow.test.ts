/*
 * Tests how several pages that show one conversation stay in step: who runs a turn, what the
 * others see of it, what the file holds in the end, and where words go that nobody has answered.
 * The pages of a test share one fakeHost, which plays the main process, the agent and the disk. A
 * turn starts with begin or sendTurn, and events then reach a page through emit, or come from the
 * host. Replacing a page's changed or op handler makes it miss news. Unsent messages lie in
 * localStorage, which the pages share, so it is emptied before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { fakeHost, KEY, PATH, replied, SAVED } from '../fake-host.ts';

// What an earlier test's phone has sent may not be saved yet.
beforeEach(() => localStorage.clear());

/**
 * Real time, for spacing out events and for checks that something does not happen, which no
 * waitUntil could prove.
 */
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

it('tells the main process nothing that was just read, and in the only window no more often than it saves', async () => {
  const host = fakeHost();
  const only = await host.openChat();
  const { ended } = await host.begin(only);
  // Counted once the turn is under way, so the 30 pieces below, spread over at least 150 ms, may
  // not add a single change call while no other page is open.
  const told = only.sync.change.mock.calls.length;
  for (let piece = 0; piece < 30; piece++) {
    await only.emit({ type: 'delta', text: `${piece} ` });
    await sleep(5);
  }
  expect(only.sync.change).toHaveBeenCalledTimes(told);
  await only.emit({ type: 'done' });
  await ended;
  const second = await host.openChat();
  // A belated publication would need a moment to show. Opening the conversation must leave the
  // second page's list of change calls empty.
  await sleep(100);
  expect([second.sync.change.mock.calls, second.texts()]).toEqual([[], only.texts()]);
});

it('lets a window join a running answer and change options, at no cost to the answer', async () => {
  // Saved with a cap so that setting it to undefined is a real change. It has to arrive as a
  // removal, and not get lost as a field that is merely absent.
  const host = fakeHost({ ...SAVED, ctxCap: 1000 });
  const first = await host.openChat();
  const { ended } = await host.begin(first);
  await first.emit({ type: 'delta', text: 'early ' });
  const second = await host.openChat();
  // SAVED has two messages, "one" and "first". The turn adds its question at index 2 and its
  // answer at index 3, which is why the tests here look at texts()[3].
  await vi.waitUntil(() => second.texts()[3] === 'early ');

  const words = Array.from({ length: 60 }, (_, index) => `${index} `);
  for (const [index, text] of words.entries()) {
    await first.emit({ type: 'delta', text });
    // Falls in the middle of the stream, after piece 20 of 60, and is not awaited, so the option
    // change and the remaining pieces overlap.
    if (index === 20) void second.setChatOptions(KEY, { perm: 'auto', ctxCap: undefined });
    await sleep(5);
  }
  await first.emit({ type: 'done' });
  await ended;
  await vi.waitUntil(() => !second.session().running);
  // Both windows and the file must agree: the text has "early " and all 60 pieces in order, and
  // the options are those that the second window set.
  for (const chat of [first.session(), second.session(), await host.file()]) {
    expect([chat.messages[3].text, chat.perm, chat.ctxCap]).toEqual([`early ${words.join('')}`, 'auto', undefined]);
  }
  // The window that runs the turn may not have passed on any message pieces through change, even
  // though a second window was watching.
  expect(first.sync.change.mock.calls.flatMap(([, { messages }]) => messages?.pieces ?? [])).toEqual([]);
});

it('takes no answer for broken off whose end the window that has it is still saving', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  await host.begin(first);
  await vi.waitUntil(() => second.session().running);
  // Holds back the first window's next save until the test resolves it. Later saves go straight
  // through, as the implementation is replaced just once.
  const disk = Promise.withResolvers<void>();
  const save = first.sync.save.getMockImplementation()!;
  first.sync.save.mockImplementationOnce(async (...args) => disk.promise.then(() => save(...args)));
  host.state.history!.push(replied('whole'));
  await first.emit({ type: 'delta', text: 'whole' }, { type: 'done' });
  await vi.waitUntil(() => !second.session().running && second.texts()[3] === 'whole');
  // Has the pages look at the file while the held save keeps the end of the answer out of it. The
  // second window must stay with the whole text and set no error.
  window.dispatchEvent(new CustomEvent('kq:files-changed', { detail: [PATH] }));
  await sleep(50);
  expect([second.texts()[3], second.session().messages[3]!.error]).toEqual(['whole', undefined]);
  // Lets the held save finish, so that it does not hang on beyond the test.
  disk.resolve();
});

it('shows a message from a watching window where the engine takes it', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  await host.begin(first);
  await vi.waitUntil(() => second.session().running);
  await second.sendTurn(KEY, 'three');
  await sleep(5);
  // The engine names the queued message by its id at the moment it takes it. The message then
  // leaves the queue and stands second to last, with one more message below it.
  await first.emit({ type: 'injected', id: second.session().queued[0]!.id });
  await vi.waitFor(() => expect([second.texts().at(-2), second.session().queued]).toEqual(['three', []]));
});

it('queues what a phone has written without a line, and nothing that has left the queue meanwhile', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  await host.begin(first);
  await vi.waitUntil(() => second.session().running);
  const queue = async (text: string) => {
    await first.sendTurn(KEY, text);
    await vi.waitUntil(() => second.session().queued.at(-1)?.text === text);
    // The first page's own item, handed out once the second page shows the same text, so both
    // queues agree before the next step.
    return first.session().queued.at(-1)!;
  };
  const old = await queue('old');
  await first.unqueueMessage(KEY, old.id);
  await queue('meanwhile');
  // Puts back an item that was withdrawn, together with a copy under a new id. The known id has to
  // stay out, and the new one lines up behind "meanwhile".
  await second.sync.changeQueue(KEY, { put: [{ ...old }, { ...old, id: 'new', text: 'new' }], left: [] });
  const texts = (page: typeof first) => page.session().queued.map(({ text }) => text);
  await vi.waitFor(() => expect([first, second].map(texts)).toEqual([first, second].map(() => ['meanwhile', 'new'])));
});

it('looks for what it has missed when it hears of a change that follows another one', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  const { changed } = second.handlers;
  // The title change goes past the second window unheard. Its handler is put back before the next
  // change.
  second.handlers.changed = () => {};
  await first.setChatOptions(KEY, { title: 'Missed' });
  await sleep(20);
  second.handlers.changed = changed;
  // Touches another field on purpose: news about `pinned` does not carry the title, so the second
  // window has to notice the gap and fetch what it lacks.
  await first.setChatOptions(KEY, { pinned: true });
  await vi.waitUntil(() => second.session().pinned);
  expect(second.session().title).toBe('Missed');
});

it('lets one of two windows go first that send at the same moment, and loses no words', async () => {
  const host = fakeHost();
  const pages = [await host.openChat(), await host.openChat()];
  // Neither call is awaited, so both windows send before either can know of the other's message.
  for (const [at, page] of pages.entries()) void page.sendTurn(KEY, `from ${at}`);
  // The window that came second is known by the words it got back. If that is window 0, the file
  // must have "from 1" as its third message, and the other way round.
  const later = await vi.waitUntil(() => pages.find((page) => page.session().restore));
  const at = pages.indexOf(later);
  await vi.waitFor(async () => expect((await host.file()).messages[2].text).toBe(`from ${1 - at}`));
  await sleep(50);
  // One file in the folder means that the clash made no second copy of the conversation.
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
  expect(later.takeRestored(KEY)?.text).toBe(`from ${at}`);
});

it('gives the words of a refused question back also where the end of another turn comes first', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  // Without this the second window would learn of the running turn and queue its message, and its
  // question would not be refused.
  second.handlers.changed = () => {};
  await host.begin(first);
  void second.sendTurn(KEY, 'three');
  // The end of the first window's turn, given straight to the event handler. It must not pass for
  // the end of the refused question, whose words still have to come back.
  second.handlers.event!(KEY, { type: 'done' });
  await vi.waitUntil(() => second.session().restore === 'three');
});

it('sends a draft once that two windows send at the same moment, also when its turn is over at once', async () => {
  const host = fakeHost();
  const pages = [await host.openChat(), await host.openChat()];
  // Both windows send under the id "d", which marks the two as one message. Without a shared id
  // they would be two questions, as in the test of two windows above.
  for (const page of pages) void page.sendTurn(KEY, 'one draft', { id: 'd' });
  await vi.waitUntil(() => host.state.running);
  await host.hear({ type: 'delta', text: 'Done' }, { type: 'done' });
  // Both pages end with four messages, so the draft stands there once. Neither page may still be
  // running or have the words in its box.
  for (const page of pages) await vi.waitFor(() => expect(page.texts()).toEqual(['one', 'first', 'one draft', 'Done']));
  expect(pages.map((page) => [page.session().running, page.session().restore])).toEqual(
    Array(2).fill([false, undefined]),
  );
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
});

it('joins in one file, and shows, what two windows have said that did not hear of each other', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  const { changed } = second.handlers;
  second.handlers.changed = () => {};
  for (const [page, text] of [[first, 'from one'] as const, [second, 'from the other'] as const]) {
    const { ended } = await host.begin(page, text);
    // Takes effect after begin. The first round keeps the second window deaf, so it starts its own
    // turn without knowing of the other. In the second round it can hear again, just before its
    // turn ends, and so gets to see the joined conversation.
    second.handlers.changed = page === second ? changed : () => {};
    await page.emit({ type: 'delta', text: `Yes, ${text}` }, { type: 'done' });
    await ended;
  }
  // Six texts: "one", "first", "from one", "Yes, from one", "from the other", "Yes, from the
  // other". Question and answer stay together, and the turn that began first comes first.
  const texts = ['one', 'first', ...['one', 'the other'].flatMap((each) => [`from ${each}`, `Yes, from ${each}`])];
  const stored = (await host.file()).messages.map(({ text }: { text: string }) => text);
  expect(stored).toEqual(texts);
  await vi.waitFor(() => expect(second.texts()).toEqual(texts));
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
});

function actAsPhone(page: Awaited<ReturnType<ReturnType<typeof fakeHost>['openChat']>>) {
  // The platform is copied and set in this page's own store, so other pages of the same host go on
  // as windows of the computer. The page still shares their localStorage.
  const { platform } = page.useAppStore.getState();
  page.useAppStore.setState({ platform: { ...platform, viaRemote: {} } as never });
}

it.each([
  ['said', 4],
  ['taken back', 0],
])('puts what a phone has written without a line behind what was %s meanwhile', async (_, count) => {
  const host = fakeHost();
  const phone = await host.openChat();
  actAsPhone(phone);
  const meanwhile = { role: 'user', text: 'meanwhile', cp: 'x', tools: [] };
  // Four messages in all. With a count of 4 the file has a further question and answer, and with 0
  // it is empty, as after a rewind to the start.
  const messages = [...SAVED.messages, meanwhile, { role: 'assistant', text: 'Yes', tools: [] }].slice(0, count);
  // Written straight to the disk, so the phone gets no word from another page and sends with an
  // outdated idea of the conversation.
  await host.fs.writeText(PATH, JSON.stringify({ ...SAVED, updated: 'later', messages }));
  void phone.sendTurn(KEY, 'from the phone');
  // The phone's question and its answer make two more: 4 becomes 6, and 0 becomes 2. The empty
  // text at the end of the expected list is the answer that has not said anything yet.
  await vi.waitUntil(async () => (await host.file()).messages.length === count + 2);
  const texts = [...messages.map(({ text }) => text), 'from the phone', ''];
  await vi.waitFor(() => expect(phone.texts()).toEqual(texts));
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
});

/**
 * Gives the raw stored text under the kq:unsent names, whichever page wrote it, so the tests
 * search it for words instead of reading its fields.
 */
const kept = () => Object.entries(localStorage).flatMap(([name, text]) => (name.startsWith('kq:unsent') ? text : []));

it('keeps what a phone has sent until the disk has it, as said or as waiting', async () => {
  const host = fakeHost();
  const phone = await host.openChat();
  actAsPhone(phone);
  const { writeText } = host.fs;
  // While no write succeeds, localStorage is the one lasting place for the phone's words. The
  // question is already said and the second message waits, and both must be kept.
  host.fs.writeText = () => Promise.reject(new Error('The disk is full'));
  void phone.sendTurn(KEY, 'a question');
  await vi.waitUntil(() => host.state.running);
  await phone.sendTurn(KEY, 'a queued one');
  await sleep(50);
  expect(kept().sort()).toEqual([expect.stringContaining('a question'), expect.stringContaining('a queued one')]);
  host.fs.writeText = writeText;
  await phone.saveChat(KEY);
  // The notes may go once the file has both, the question as message 2 and the other in `queued`.
  await vi.waitUntil(() => kept().length === 0);
  expect(await host.file()).toMatchObject({
    messages: { 2: { text: 'a question' } },
    queued: [{ text: 'a queued one' }],
  });
});

it('gives back what the computer had heard and not saved when it was killed', async () => {
  const host = fakeHost();
  const phone = await host.openChat();
  actAsPhone(phone);
  const { writeText } = host.fs;
  host.fs.writeText = () => Promise.reject(new Error('The disk is full'));
  void phone.sendTurn(KEY, 'a question');
  // Waits for a save attempt, so the computer has certainly heard the question before it is
  // restarted, while the failing disk has kept nothing of it.
  await vi.waitUntil(() => host.state.running && phone.sync.save.mock.calls.length > 0);
  host.restart();
  host.fs.writeText = writeText;
  // The page that sent the question has to be gone, or its note would still be its own to deal
  // with.
  phone.end();
  const anew = await host.openChat();
  await anew.returnUnsent(KEY);
  // The file knows nothing of the question, so the conversation shows two messages and the words
  // go back into the box.
  expect([anew.texts(), anew.session().restore]).toEqual([['one', 'first'], 'a question']);
});

it('shows all of an answer that a crash has cut short in the file, once a phone that has heard it comes back', async () => {
  // Breaks the answer off at "fir" and marks it unfinished, as a crash in mid-answer leaves it.
  const file = { ...SAVED, messages: [SAVED.messages[0], { ...SAVED.messages[1], text: 'fir', unfinished: true }] };
  const host = fakeHost(file);
  const window = await host.openChat();
  const phone = await host.openPage('phone');
  await phone.openChat('.vibe', 'chat1');
  const whole = { ...phone.session().messages[1]!, text: 'first', error: undefined };
  // Sets the phone's session to the full answer, as if it had heard the end before the crash. The
  // window has to take "first" over from it.
  phone.patchSession(KEY, { messages: [phone.session().messages[0]!, whole] });
  await vi.waitFor(() => expect(window.texts()).toEqual(['one', 'first']));
});

it('goes on with a conversation that could not be deleted', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.setChatOptions(KEY, { title: 'Said before' });
  host.fs.remove = () => Promise.reject(new Error('The file is locked'));
  await expect(page.deleteChat('.vibe', 'chat1')).rejects.toThrow('locked');
  // deleteChat adds the key to deletedKeys before it removes the file, and takes it out again when
  // that fails. This title reaching the file shows that saving goes on.
  await page.setChatOptions(KEY, { title: 'Said after' });
  await page.saveChat(KEY);
  expect((await host.file()).title).toBe('Said after');
});

it('stops no later turn with what a phone has asked without a line', async () => {
  const host = fakeHost();
  const [computer, phone] = [await host.openChat(), await host.openChat()];
  actAsPhone(phone);
  await host.begin(computer);
  await vi.waitUntil(() => phone.session().running);
  const line = Promise.withResolvers<boolean>();
  // Holds the phone's first look at whether a turn is running, as a lost connection would. Later
  // calls are answered normally.
  vi.spyOn(phone.useAppStore.getState().platform!.agent!, 'running').mockReturnValueOnce(line.promise);
  const stopped = phone.stopTurn(KEY);
  await host.reply('second');
  await host.endTurn();
  await vi.waitUntil(() => !computer.session().running);
  await host.begin(computer, 'three');
  await vi.waitUntil(() => phone.texts().includes('three'));
  // The answer arrives late and says that something runs, but by now that is the turn with "three"
  // and not the one the phone meant to stop.
  line.resolve(true);
  await stopped;
  expect(host.agent.abort).not.toHaveBeenCalled();
  // Asked anew with that turn in view, the same call does abort it, which proves that the earlier
  // silence was not a stop that no longer works.
  await phone.stopTurn(KEY);
  expect(host.agent.abort).toHaveBeenCalledOnce();
});

/** A phone's message for a turn that a window of the computer runs. */
async function addFromPhone() {
  const host = fakeHost();
  const [computer, phone] = [await host.openChat(), await host.openChat()];
  actAsPhone(phone);
  await host.begin(computer);
  // The phone must know of the turn before it sends. Otherwise its message would start a turn
  // instead of waiting in the computer's.
  await vi.waitUntil(() => phone.session().running);
  await phone.sendTurn(KEY, 'and this');
  return { host, computer };
}

it('has what a phone adds to a turn of the computer in the file at once', async () => {
  const { host } = await addFromPhone();
  // No done event has come, so the queue reaches the file while the turn is still running.
  await vi.waitUntil(async () => (await host.file()).queued?.length === 1);
  expect((await host.file()).queued).toMatchObject([{ text: 'and this' }]);
});

it('gives a phone that is loaded anew nothing back that waits in the turn of the computer', async () => {
  const { host, computer } = await addFromPhone();
  await vi.waitUntil(() => computer.session().queued.length === 1);
  const anew = await host.openChat();
  // The message has a note in localStorage and a place in the queue. As the queue has it, it may
  // not be put into the box as well, where it could be sent twice.
  await anew.returnUnsent(KEY);
  expect([anew.session().restore, anew.session().queued]).toMatchObject([undefined, [{ text: 'and this' }]]);
});

it('hands over what a phone has queued whose page ended before the turn had it', async () => {
  const host = fakeHost();
  const [computer, phone] = [await host.openChat(), await host.openChat()];
  actAsPhone(phone);
  await host.begin(computer);
  await vi.waitUntil(() => phone.session().running);
  // A steer call that never settles leaves the phone without an answer, as when its page ends in
  // the middle of the call.
  host.agent.steer.mockReturnValueOnce(new Promise(() => {}));
  void phone.sendTurn(KEY, 'and this');
  await vi.waitUntil(() => computer.session().queued.length === 1 && host.agent.steer.mock.calls.length === 1);
  const anew = await host.openChat();
  await anew.returnUnsent(KEY);
  await vi.waitUntil(() => host.agent.steer.mock.calls.length === 2);
  // Handed over with the same arguments, so it is the same message once more and not a new one.
  // After that nothing is left in the box or in localStorage.
  expect(host.agent.steer.mock.calls[1]).toEqual(host.agent.steer.mock.calls[0]);
  expect([anew.session().restore, kept()]).toEqual([undefined, []]);
});

it('tells whoever comes second to take a queued message back that it was not sent', async () => {
  const { host, computer } = await addFromPhone();
  const second = await host.openChat();
  await vi.waitUntil(() => [computer, second].every((page) => page.session().queued.length === 1));
  const { id } = second.session().queued[0]!;
  // The agent gives the message to whoever asks first and tells the second that it is gone.
  // Promise.all starts the computer's call first, so the computer gets the words and the other
  // page gets the toast.
  host.agent.unqueue.mockResolvedValueOnce(true).mockResolvedValueOnce(false);
  expect(await Promise.all([computer, second].map((page) => page.withdrawQueued(KEY, id)))).toEqual([true, false]);
  expect([computer.session().restore, second.toast()]).toEqual(['and this', expect.stringContaining('没有发送')]);
});

it('completes an answer whose end went to a phone that slept, which leaves it alone when it wakes up', async () => {
  const host = fakeHost();
  const [computer, phone] = [await host.openChat(), await host.openChat()];
  await host.begin(phone);
  await vi.waitUntil(() => computer.session().running);
  await host.reply('second');
  // Ends the turn on the host without an emit to the phone that began it, so the computer has to
  // find out by itself.
  await host.endTurn();
  // More than Vitest's default of one second, since no event announces the end to this page.
  await vi.waitUntil(() => !computer.session().running, 3000);
  // The phone still has its half of the turn when it saves. Both saves must succeed, and neither
  // may shorten the answer in the file or add a second file.
  for (const page of [computer, phone]) expect(await page.saveChat(KEY)).toBe(true);
  expect((await host.file()).messages[3].text).toBe('second');
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
});

it('keeps an answer whole of which a page has heard the end alone', async () => {
  const host = fakeHost();
  await host.begin(await host.openChat());
  const page = await host.openChat();
  // Cuts the page off from the other page's changes, so it hears none of the answer's text.
  page.handlers.changed = () => {};
  await host.reply('second');
  await host.endTurn();
  // A done without any text before it. The page has to fetch the answer before it saves, or it
  // would write an empty one over "second".
  page.handlers.event!(KEY, { type: 'done' });
  await vi.waitUntil(() => !page.session().running);
  await page.saveChat(KEY);
  expect([page.texts()[3], (await host.file()).messages[3].text]).toEqual(['second', 'second']);
});

it('gives what was queued back in one window alone when the end of the turn went to a phone that slept', async () => {
  const last = new Map<string, Promise<unknown>>();
  // Imitates the exclusive locks of the Web Locks API: work under one name waits for the work
  // before it, so two windows that ask for the same name take turns.
  const request = async (name: string, work: () => unknown) => {
    last.set(name, (last.get(name) ?? Promise.resolve()).then(work));
    return last.get(name);
  };
  const locks = { request, query: async () => ({}) };
  // Configurable, because a later test defines navigator.locks again and would otherwise throw.
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
  const host = fakeHost();
  const [first, second, phone] = [await host.openChat(), await host.openChat(), await host.openChat()];
  await host.begin(phone);
  await phone.sendTurn(KEY, 'and this');
  await vi.waitUntil(() => [first, second].every((page) => page.session().queued.length === 1));
  await host.endTurn();
  await vi.waitUntil(() => [first, second].every((page) => !page.session().running), 5000);
  // Gives the slower window time to put the message into its box too, which would make two and
  // fail the check below.
  await sleep(200);
  expect([first, second].filter((page) => page.session().restore === 'and this')).toHaveLength(1);
});

/** A turn of the computer that a phone shows too. */
async function runBesidePhone() {
  const host = fakeHost();
  // Opened as a device of its own and not through actAsPhone, since the tests that use this depend
  // on whose device wrote a message.
  const [computer, phone] = [await host.openChat(), await host.openPage('phone')];
  await phone.openChat('.vibe', 'chat1');
  await host.begin(computer);
  await vi.waitUntil(() => phone.session().running);
  return { host, computer, phone };
}

it('gives what a turn has not said back to its writer alone, also one that comes later, who is told', async () => {
  const { host, computer, phone } = await runBesidePhone();
  await phone.sendTurn(KEY, 'of the phone');
  await computer.sendTurn(KEY, 'of the computer');
  // Both messages must be in the file before the phone's page ends, because its next page has
  // nothing else to learn from.
  await vi.waitUntil(async () => (await host.file()).queued?.length === 2 && computer.session().queued.length === 2);
  phone.end();
  await computer.stopTurn(KEY);
  await computer.emit({ type: 'done' });
  // The computer gets its own words back at once. The phone's message may not land here, though
  // this window is the one that ended the turn.
  await vi.waitUntil(() => computer.session().restore);
  const anew = await host.openPage('phone');
  await anew.openChat('.vibe', 'chat1');
  await vi.waitUntil(() => anew.session().restore);
  // Each writer has its own words and an empty queue. The toast goes to the phone alone, which was
  // away when its message missed the turn.
  expect([computer, anew].map((page) => [page.session().restore, page.session().queued, page.toast()])).toEqual([
    ['of the computer', [], undefined],
    ['of the phone', [], expect.stringContaining('没有赶上')],
  ]);
  // Once both writers have their words, the file drops the field altogether and no unsent note
  // stays behind.
  await vi.waitUntil(async () => (await host.file()).queued === undefined);
  expect(kept()).toEqual([]);
});

it('has the other device take a message that waits back on purpose, and tells its writer', async () => {
  const { computer, phone } = await runBesidePhone();
  await phone.sendTurn(KEY, 'and this');
  await vi.waitUntil(() => computer.session().queued.length === 1);
  const { id } = computer.session().queued[0]!;
  // The same message is another's on the computer and the phone's own on the phone.
  expect([computer.isOthers(KEY, id), phone.isOthers(KEY, id)]).toEqual([true, false]);
  expect(await computer.withdrawQueued(KEY, id)).toBe(true);
  await vi.waitUntil(() => phone.toast()?.includes('另一台设备'));
  // Whoever takes the message back gets the words. Its writer gets a toast instead, so they do not
  // stand in two boxes.
  expect([computer, phone].map((page) => page.session().restore)).toEqual(['and this', undefined]);
});

/** The locks by which pages know of each other, and nothing unsent. */
function noOpenPages(): Set<string> {
  const pages = new Set<string>();
  const query = async () => ({ held: [...pages].map((name) => ({ name })) });
  // A page's own lock is noted as held and its work is not run, so the page counts as open until
  // the set is cleared. Work under other names runs at once, without waiting its turn.
  const request = async (name: string, work: () => unknown) =>
    name.startsWith('kq:page:') ? void pages.add(name) : work();
  const locks = { request, query };
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
  localStorage.clear();
  return pages;
}

it('returns no message that another open page is still sending, and takes over that of one that is gone', async () => {
  const pages = noOpenPages();
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  // Begun before the note exists and awaited after it, so the second page may come upon a message
  // that the first is just storing.
  const looking = second.returnUnsent(KEY);
  first.keepUnsent(KEY, 'x', 'with a picture that is still being stored', true);
  await looking;
  await second.returnUnsent(KEY);
  expect(second.session().restore).toBeUndefined();
  // With no page lock held any more, the first page counts as gone and its message is free to be
  // taken over.
  pages.clear();
  const third = await host.openChat();
  await third.returnUnsent(KEY);
  await vi.waitFor(() => {
    // Either of the two pages may be the one that takes it, but exactly one. The picture did not
    // survive, so the toast asks for it to be attached again.
    const takers = [second, third].filter((page) => page.session().restore);
    const words = takers.map((page) => [page.session().restore, page.toast()]);
    expect(words).toEqual([['with a picture that is still being stored', expect.stringContaining('要再附一次')]]);
  });
  expect(kept().join()).not.toContain('picture');
});

it('puts no message into the box again that another window has just put there', async () => {
  noOpenPages();
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  await host.begin(first);
  void first.sendTurn(KEY, 'and this');
  // A copy from the time when the message was still noted as unsent. Written back after the
  // withdrawal, it gives the first window the outdated view that a delayed localStorage would.
  const before = Object.entries(localStorage);
  await vi.waitUntil(() => second.session().queued.length > 0);
  expect(await second.withdrawQueued(KEY, second.session().queued[0]!.id)).toBe(true);
  // A window sees a moment later what another one has noted.
  for (const [name, text] of before) localStorage.setItem(name, text);
  await first.returnUnsent(KEY);
  // The first window still finds the note but has to see that the message was taken back, so the
  // words stay in the second window alone.
  expect([first, second].map((page) => page.session().restore)).toEqual([undefined, 'and this']);
});

it('gives what a page that is gone had sent to a deleted conversation to the next new one', async () => {
  const pages = noOpenPages();
  const host = fakeHost();
  // This page notes a message and does nothing more. Clearing the locks makes it count as gone,
  // and removing the file takes away the conversation that the message was for.
  (await host.openChat()).keepUnsent(KEY, 'x', 'from under way');
  pages.clear();
  await host.fs.remove(PATH);
  const next = await host.openPage();
  const key = next.newChat('.vibe');
  // Asked for the new conversation's key, though the note was made under KEY. With that file gone,
  // the words belong in the box that is open now.
  await next.returnUnsent(key);
  expect([next.session(key).restore, next.toast()]).toEqual(['from under way', expect.stringContaining('放回输入框')]);
});

it('does not bring back a message that was dropped before the disk had it', async () => {
  const pages = noOpenPages();
  const host = fakeHost();
  const first = await host.openChat();
  await host.begin(first);
  // Nothing gets saved, so the note in localStorage is the sole lasting trace of the message, and
  // taking it off the queue has to delete that trace too.
  host.fs.writeText = () => Promise.reject(new Error('The disk is full'));
  void first.sendTurn(KEY, 'not this one');
  await vi.waitUntil(() => first.session().queued.length > 0);
  expect(kept().join()).toContain('not this one');
  expect(await first.unqueueMessage(KEY, first.session().queued[0]!.id)).toBe(true);
  pages.clear();
  const second = await host.openChat();
  await second.returnUnsent(KEY);
  expect([second.session().restore, kept().join()]).toEqual([undefined, expect.not.stringContaining('not this one')]);
});

it.each(['in the same moment', 'before, unheard'])(
  'puts a question into the next message box whose conversation was deleted %s',
  async (when) => {
    const host = fakeHost();
    const [page, other] = [await host.openChat(), await host.openChat()];
    if (when !== 'in the same moment') {
      // Makes the page deaf to the deletion, so it sends into a conversation that it still
      // believes to exist.
      page.handlers.op = () => {};
      await other.deleteChat('.vibe', 'chat1');
    }
    const ended = page.sendTurn(KEY, 'two', { attach: { files: ['a.txt'] } });
    // In the unheard case the conversation is already gone and this deletes it a second time,
    // which must do no harm. In the other case it meets the question on its way.
    await Promise.all([other.deleteChat('.vibe', 'chat1'), ended]);
    const shown = page.useChatStore.getState().active['.vibe']!;
    expect([shown === KEY, page.session(shown).running]).toEqual([false, false]);
    // The attached file has to come back along with the text, and in the conversation that is
    // shown now, not in the deleted one.
    expect(page.takeRestored(shown)).toMatchObject({ text: 'two', files: ['a.txt'] });
  },
);

it('gives each page back what it has said and nobody has answered when others delete the conversation', async () => {
  const host = fakeHost();
  const [page, phone, other] = [await host.openChat(), await host.openPage('phone'), await host.openChat()];
  await phone.openChat('.vibe', 'chat1');
  await host.begin(page);
  void phone.sendTurn(KEY, 'three');
  await vi.waitUntil(async () => (await host.file()).queued?.length === 1);
  await vi.waitUntil(() => page.session().queued.length === 1);
  await other.deleteChat('.vibe', 'chat1');
  // Reads the box of whatever conversation the page shows now, since the deletion has put another
  // in the place of KEY.
  const boxOf = ({ useChatStore, takeRestored }: typeof page) => takeRestored(useChatStore.getState().active['.vibe']!);
  await vi.waitUntil(() => !page.session().loaded && !phone.session().loaded);
  // "two" is what begin asks when it is given no text. The page that deleted the conversation had
  // said nothing there, so it gets nothing.
  expect([page, phone, other].map((each) => boxOf(each)?.text)).toEqual(['two', 'three', undefined]);
});

it('does not bring back a conversation that another window deleted in mid-turn', async () => {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  const { ended } = await host.begin(first);
  await second.deleteChat('.vibe', 'chat1');
  await ended;
  // The end of the turn arrives after the deletion. A save at this point would write the file anew
  // and bring the conversation back.
  await first.emit({ type: 'done' });
  await sleep(20);
  expect([await host.file(), first.session().loaded]).toEqual([null, false]);
});

it('shows no window what has left a shell’s queue, here or on another computer', async () => {
  const queued = ['q1', 'q2', 'q3'].map((id) => ({ id, text: id, mode: 'followUp' }));
  // A conversation whose engine is a shell, here with three messages waiting in its saved queue.
  const file = { ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' }, transcript: undefined };
  const host = fakeHost({ ...file, queued });
  const waiting = ({ session }: { session: typeof first.session }) => session().queued.map(({ id }) => id);
  const first = await host.openChat();
  expect(waiting(first)).toEqual(['q1', 'q2', 'q3']);
  expect(await first.withdrawQueued(KEY, 'q1')).toBe(true);
  // The file may still have it.
  const second = await host.openChat();
  // The second page may have read a file that still lists q1, so it shows three at first and has
  // to learn that one has left.
  await vi.waitUntil(() => waiting(second).length < 3);
  // Until all of that is saved.
  await sleep(100);
  expect([waiting(first), waiting(second)]).toEqual(Array(2).fill(['q2', 'q3']));
  first.end();
  second.end();
  // Written past all pages, as another computer would do it, and now without q2 as well. A new
  // page has to go by this file and not bring q2 back from what was known here before.
  await host.fs.writeText(PATH, JSON.stringify({ ...file, updated: 'elsewhere', queued: [queued[2]] }));
  const third = await host.openChat();
  await sleep(50);
  expect(waiting(third)).toEqual(['q3']);
});

it('sees the end of a turn of which it has missed all but the question that it sent', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const { changed } = page.handlers;
  // The page hears nothing while the answer is written. Its handler returns just before the end,
  // so of the whole turn it knows its own question and then the end.
  page.handlers.changed = () => {};
  const ended = page.sendTurn(KEY, 'two');
  await vi.waitUntil(() => host.state.running);
  await host.reply('second');
  page.handlers.changed = changed;
  await host.endTurn();
  // Settles only if the page notices that the turn is over, and the answer's text must have been
  // fetched by then.
  await ended;
  expect([page.session().running, page.texts()[3]]).toEqual([false, 'second']);
});
