/*
 * Plays agent events into chat pages on a fake host and checks what becomes of the widgets in the
 * reply. Events go in through `page.emit`, changes of a widget's own state through
 * `setWidgetState`, and results are read from the page's session or from the conversation's file.
 * One group of tests follows a widget from its first piece to the end of its call. Another has
 * several pages or a rewritten file compete over the same widget state, and the last sends a
 * button's sentence.
 */
import type { ChatMessage } from '@lumivane/ai/chat';
import { splitAtWidgetMarkers, stripWidgetMarkers } from '@lumivane/ai/widgets';
import type { AgentEvent } from '@lumivane/core/channels';
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, PATH, SAVED } from '../fake-host.ts';

const name = 'show_widget';
const args = { title: 'Rate', fallback: 'f', spec: { v: 1, layout: { type: 'text', md: 'a' } } };
const delta = (text: string): AgentEvent => ({ type: 'delta', text });
/**
 * Carries only the title, as a piece does while the arguments are still being written, so a widget
 * known from this alone has no spec yet.
 */
const writing = (id: string): AgentEvent => ({ type: 'widget_delta', id, args: { title: 'Rate' } });
const shown = (id: string, isError = false): AgentEvent[] => [
  { type: 'tool_start', id, name, args },
  { type: 'tool_end', id, name, isError, output: 'the answer' },
];

/**
 * `answer` reads the session anew at each call, so a test sees the reply as the latest events left
 * it.
 */
async function running() {
  const host = fakeHost();
  const page = await host.openChat();
  return { host, page, answer: () => page.session().messages[3]!, ...(await host.begin(page)) };
}

it('keeps a widget where it began, with its own state, also when call ids repeat', async () => {
  const { host, page, answer, ended } = await running();
  // Two pieces with the same call id make one widget, which stays partial until its call starts.
  await page.emit(delta('Look:'), writing('a'), writing('a'));
  const { id = '', partial } = answer().tools[0]?.widget ?? {};
  expect(partial).toBe(true);
  page.setWidgetState(KEY, id, { state: { r: 1 } });
  // The first `shown('a')` completes the widget that is there, so its state stays. The second
  // repeats the id of a finished call and must make a new widget with an id of its own and no
  // state.
  await page.emit(writing('a'), ...shown('a'), delta('And:'), ...shown('a'), { type: 'done' });
  await ended;
  expect(answer().tools.map(({ widget }) => widget?.state)).toEqual([{ r: 1 }, undefined]);
  const second = answer().tools[1]?.widget?.id;
  expect(second).not.toBe(id);
  // The markers hold each widget's place in the text. Without them the two pieces of text are
  // still separate paragraphs, and nothing is left at the end.
  expect(splitAtWidgetMarkers(answer().text)).toEqual(['Look:\n\n', { id }, '\n\nAnd:\n\n', { id: second }]);
  expect(stripWidgetMarkers(answer().text)).toBe('Look:\n\nAnd:');

  // Reports are merged: the height that comes second must not wipe out the state set just before.
  page.setWidgetState(KEY, id, { state: { r: 2 } });
  page.setWidgetState(KEY, id, { h: 90 });
  const saved = async () => (await host.file()).messages[3].tools[0].widget;
  // No test step saves here, so the wait is long enough for the page's own delayed save.
  await vi.waitFor(async () => expect(await saved()).toEqual({ ...args, v: 1, id, state: { r: 2 }, h: 90 }), 10_000);
});

/**
 * A finished call whose widget already has state. It replaces the tools of the second saved
 * message, so the tests below start from `r` = 1.
 */
const call = { id: 'a', name, status: 'ok', widget: { ...args, v: 1, id: 'w_a', state: { r: 1 } } };
const saved = { ...SAVED, messages: [SAVED.messages[0], { ...SAVED.messages[1], tools: [call] }] };
const state = ({ messages }: { messages: ChatMessage[] }) => messages[1]?.tools[0]?.widget?.state;

it('keeps what another device has set in a widget during a turn', async () => {
  const host = fakeHost(saved);
  const page = await host.openChat();
  await host.begin(page).then(() => page.saveChat(KEY));
  // Stands for another device: the same conversation with another `updated` and `r` raised from 1
  // to 2 in the raw JSON, while this page still holds 1.
  await host.fs.writeText(PATH, JSON.stringify({ ...saved, updated: 'later' }).replace('"r":1', '"r":2'));
  await page.saveChat(KEY);
  const chats = await host.fs.list('.vibe/.ai/chats');
  // Looks through all files of the folder, as it is enough that the other device's value survives
  // in one of them.
  const texts = await Promise.all(chats.map(({ name }) => host.fs.readText(`.vibe/.ai/chats/${name}`)));
  expect(texts.join()).toContain('"r":2');
});

it('saves before closing what was set in a widget during a save', async () => {
  const host = fakeHost(saved);
  const page = await host.openChat();
  page.setWidgetState(KEY, 'w_a', { state: { r: 2 } });
  // Bound before the spy takes its place, so that the replacement can still do the real write.
  const write = host.fs.writeBinary.bind(host.fs);
  vi.spyOn(host.fs, 'writeBinary').mockImplementationOnce(async (path, bytes) => {
    // The bytes to write were made while `r` was 2, so this 3 is missing from them. Only a further
    // save, which `saveAll` has to see to, can bring it to the file.
    page.setWidgetState(KEY, 'w_a', { state: { r: 3 } });
    await write(path, bytes);
  });
  await page.saveChat(KEY);
  const { saveAll } = await import('../../../frame/app/index.ts');
  expect(await saveAll()).toBe(true);
  await vi.waitFor(async () => expect(state(await host.file())).toEqual({ r: 3 }));
});

it('keeps what was just set in a widget when another window saves the conversation', async () => {
  const host = fakeHost(saved);
  const page = await host.openChat();
  page.setWidgetState(KEY, 'w_a', { state: { r: 2 } });
  // The other window's file still has `r` = 1. The page must take over the new title but keep its
  // own 2, and then write that back.
  await host.fs.writeText(PATH, JSON.stringify({ ...saved, title: 'Theirs', updated: 'later' }));
  window.dispatchEvent(new CustomEvent('kq:files-changed', { detail: [PATH] }));
  await vi.waitUntil(() => page.session().title === 'Theirs');
  expect(state(page.session())).toEqual({ r: 2 });
  await vi.waitFor(async () => expect(state(await host.file())).toEqual({ r: 2 }), 10_000);
});

it('goes on in one window from what another has saved as it closed', async () => {
  const host = fakeHost(saved);
  // Both pages share one host, so what is set in the first has to reach the second without a save.
  const [closing, page] = [await host.openChat(), await host.openChat()];
  closing.setWidgetState(KEY, 'w_a', { state: { r: 2 } });
  await vi.waitFor(() => expect(state(page.session())).toEqual({ r: 2 }));
  await closing.saveChat(KEY);
  // Gives the second page time for a save of its own. It must make none, since the page where the
  // change was made has saved it.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect([closing.sync.save.mock.calls.length, page.sync.save.mock.calls]).toEqual([1, []]);
  closing.end();

  page.setWidgetState(KEY, 'w_a', { state: { r: 3 } });
  await page.saveChat(KEY);
  expect(state(await host.file())).toEqual({ r: 3 });
  // A second file would mean that the page took the closed one's save for a conflict.
  expect(await host.fs.list('.vibe/.ai/chats')).toHaveLength(1);
});

it('keeps a widget whole when its last piece comes after the call has started', async () => {
  const { page, answer, ended } = await running();
  const [start, end] = shown('a');
  // The late piece has the title alone. It must not replace the full arguments that came with the
  // start of the call.
  await page.emit(writing('a'), start!, writing('a'), end!, { type: 'done' });
  await ended;
  expect(answer().tools.map(({ widget }) => [widget?.spec, widget?.err])).toEqual([[args.spec, undefined]]);
});

it('drops a half-written widget with its broken reply, and draws none that was refused or stopped', async () => {
  const { page, answer, ended } = await running();
  // 6 is the length of "Broken", so the whole text is taken back, and the widget begun after it
  // goes too.
  await page.emit(delta('Broken'), writing('a'), { type: 'retract', text: 6, thinking: 0 });
  expect(answer()).toMatchObject({ text: '', tools: [] });
  // Call `b` fails, so its output becomes the error. Call `c` never starts before the turn is
  // done, so it gets the message for an unfinished widget. Neither keeps a spec or stays partial.
  await page.emit(...shown('b', true), writing('c'), { type: 'done' });
  await ended;
  expect(answer().tools.map(({ widget }) => [widget?.err, widget?.spec, widget?.partial])).toEqual([
    ['the answer', undefined, undefined],
    ['组件没有写完', undefined, undefined],
  ]);
});

it("sends a button's sentence after the running turn, marked as the widget's", async () => {
  const { page, answer } = await running();
  await page.emit(...shown('a'));
  const id = answer().tools[0]?.widget?.id ?? '';
  // A space and a direction mark leave nothing to show once cleaned, so this call queues nothing
  // and the list below has a single item.
  page.widgetPrompt(KEY, id, ' \u202e');
  // What is sent begins with the note on the widget's origin, not with the slash, while the user
  // sees just "/more".
  page.widgetPrompt(KEY, id, '/more');
  expect(page.session().queued).toMatchObject([
    { text: '/more', mode: 'followUp', via: { widget: id }, send: expect.stringMatching(/^（.*《Rate》.*\n\n\/more$/) },
  ]);
});
