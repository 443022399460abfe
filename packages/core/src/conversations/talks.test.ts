/*
 * Runs `createTalks` against ports that keep files in a map, so that joining, saving and recovery
 * can be followed without a disk. Pages speak through `change` and agents through `edit`; `save`
 * then puts the joined conversation into the map. The mocks `tell` and `noteSaid` record what the
 * pages and the application hear of it. Each test starts with file `a` holding the exchange `q1`,
 * and makes its own talks, so nothing is remembered from one test to the next.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { createTalks, type Placed, type SaidChange, type TalkPorts } from './index.ts';

interface Said extends Placed {
  text: string;
}

const ask = (cp: string, answer = `${cp}!`): Said[] => [
  { role: 'user', text: cp, cp },
  { role: 'assistant', text: answer },
];
const question = (cp: string, answer?: string) => ({ id: cp, at: 0, rest: ask(cp, answer), isNew: true });
/**
 * Number 0 is not refused by `refusalOf`, so a test can change a conversation without having
 * looked at it first.
 */
const change = (said: Partial<SaidChange>): SaidChange => ({ number: 0, ...said });
const asked = (cp: string, said: Partial<SaidChange> = {}) =>
  change({ messages: { pieces: [question(cp)], gone: [] }, ...said });

const files = new Map<string, string>();
/**
 * Takes both damaged files and copies, so tests count the two together.
 */
const aside: string[] = [];
const tell = vi.fn();
const noteSaid = vi.fn();
beforeEach(() => {
  aside.length = 0;
  tell.mockClear();
  noteSaid.mockClear();
  files.clear();
  files.set('a', JSON.stringify({ title: 'T', updated: '1', messages: ask('q1') }));
});

const parsed = (text: string) => {
  try {
    return JSON.parse(text);
  } catch {
    return 'damaged' as const;
  }
};
const ports: TalkPorts<Said, string> = {
  reading: { read: (message) => message, keep: (message) => message as Said },
  catchUp: async () => null,
  recall: async () => {},
  // With null, `contentOf` falls back on the `queued` field that came from the file.
  queue: () => null,
  limit: (change) => change,
  noteSaid,
  fileOf: (_, key) => key,
  // The whole text serves as the version, so any write from outside that alters the text shows up
  // as a new one.
  versionOf: async (file) => files.get(file) ?? null,
  async read(file) {
    const version = files.get(file);
    if (version === undefined) return null;
    const stored = parsed(version);
    if (stored === 'damaged') return stored;
    const { messages, ...fields } = stored;
    return { version, fields, messages };
  },
  async write(_, key, compose) {
    // `compose` returns null when the text found is not the version it knows. The file then stays
    // as it is, and the null sends `write` in talks.ts into its next try.
    const content = compose(files.get(key) ?? null);
    if (!content) return null;
    const text = JSON.stringify({ ...content.fields, messages: content.messages });
    files.set(key, text);
    return text;
  },
  async setAside(_, key) {
    aside.push(files.get(key)!);
    files.delete(key);
  },
  async keepCopy(_, key) {
    aside.push(files.get(key)!);
  },
  tell,
};

const stored = () => JSON.parse(files.get('a')!);
const texts = () => stored().messages.map(({ text }: Said) => text);
/**
 * As the `known` of a save this passes `refusalOf`, and in `look` it matches no conversation,
 * since numbers count up from the current time.
 */
const known = 0;

it('joins what two pages change that do not know of each other, and tells each of the other', async () => {
  const talks = createTalks(ports);
  const [first, second] = await Promise.all([
    talks.change('one', 'a', asked('q2', { fields: { title: 'New', gone: null } })),
    talks.change('two', 'a', change({ messages: { pieces: [question('q3')], gone: ['q1'] } })),
  ]);
  // Both changes queue up for the same file, so the second is applied to what the first left. Its
  // `before` is the first one's number, which its page has not seen.
  expect([first, second]).toMatchObject([{ isOther: false }, { before: (first as { number: number }).number }]);
  expect(tell.mock.calls.map(([, , sayer]) => sayer)).toEqual(['one', 'two']);
  // `q1` is gone by now, so `fitting` drops the id, `put` finds nothing to change, and `noteSaid`
  // is not called a third time.
  await talks.change('three', 'a', change({ messages: { pieces: [], gone: ['q1'] } }));
  // Who was first to take it away has it.
  expect(noteSaid.mock.calls).toEqual([
    ['one', 'a', ['q2'], []],
    ['two', 'a', ['q3'], ['q1']],
  ]);
  expect(await talks.save('one', 'a', known)).toBe(true);
  expect([stored().title, texts()]).toEqual(['New', ['q2', 'q2!', 'q3', 'q3!']]);
});

it('joins what a page does in an answer with what an agent goes on to say there', async () => {
  const talks = createTalks(ports);
  const seen = ask('q1', 'Half')[1]!;
  const edit = (change: (answer: Said) => Said) =>
    talks.edit('agent', 'a', ({ messages }) => ({ messages: messages.with(1, change(messages[1]!)) }));
  await edit(() => seen);
  const { number } = tell.mock.lastCall![1];
  await edit((answer) => ({ ...answer, text: 'Half of it' }));
  expect(tell.mock.lastCall![1].messages.pieces).toMatchObject([
    { edits: { 1: { in: { text: { more: ' of it' } } } } },
  ]);
  // The edit names only the field `pressed`, so the text that the agent has added since `number`
  // is kept.
  const pressed = {
    pieces: [{ id: 'q1', edits: { 1: { in: { pressed: { is: true } } } }, rest: [], isNew: false }],
  };
  await talks.edit('agent', 'a', ({ messages }) => ({ messages: [...messages, { role: 'assistant', text: 'More' }] }));
  // `running` is among `TURN_FIELDS`, which `sayable` removes from whatever a page says.
  await talks.change('page', 'a', change({ number, messages: { ...pressed, gone: [] }, shown: { running: true } }));
  await talks.save('page', 'a', known);
  expect(stored().messages.slice(1)).toEqual([
    { role: 'assistant', text: 'Half of it', pressed: true },
    { role: 'assistant', text: 'More' },
  ]);
  expect(await talks.look('late', 'a', known)).toMatchObject({ shown: {} });
});

it('keeps what two add to one answer, and takes what comes again once', async () => {
  const talks = createTalks(ports);
  const added = (text: string) => ({ id: 'q1', at: 2, rest: [{ role: 'assistant', text }], isNew: false });
  // The second `q2` is dropped by its id in `fitting`, although its text is shorter, so "All of
  // it" stays.
  for (const piece of [added('More'), added('Note'), added('More'), question('q2', 'All of it'), question('q2', 'All')])
    await talks.change('page', 'a', change({ messages: { pieces: [piece], gone: [] } }));
  await talks.save('page', 'a', known);
  expect(texts()).toEqual(['q1', 'q1!', 'More', 'Note', 'q2', 'All of it']);
});

it('goes on with what a shell has said after the last save, and puts that down', async () => {
  const missed = { messages: ask('q1', 'whole') as Said[], shown: { interrupted: true } };
  // What `catchUp` gives counts as one edit that is not saved yet (`edits` 1, `saved` 0). That is
  // why `unsaved` finds it until `saveHeard` has written it.
  const talks = createTalks({ ...ports, catchUp: async () => missed });
  expect(await talks.look('page', 'a')).toMatchObject(missed);
  expect(await talks.unsaved('page', 'a')).toMatchObject({ messages: missed.messages });
  await talks.saveHeard('page', 'a');
  expect([await talks.unsaved('page', 'a'), texts()]).toEqual([undefined, ['q1', 'whole']]);
});

it('takes a question for said only where it stands in the conversation', async () => {
  const noteSaid = vi.fn();
  const talks = createTalks({ ...ports, noteSaid });
  await talks.change('one', 'a', change({ messages: { pieces: [], gone: ['q1'] } }));
  // This answers an exchange that was taken away just before. It must neither bring `q1` back nor
  // have it noted as said.
  const answer = { id: 'q1', at: 1, rest: [{ role: 'assistant', text: 'late' }], isNew: false };
  await talks.change('other', 'a', change({ messages: { pieces: [answer, question('q2')], gone: [] } }));
  expect(noteSaid.mock.calls).toEqual([
    ['one', 'a', [], ['q1']],
    ['other', 'a', ['q2'], []],
  ]);
});

it('takes what it has just written for its own, before it hears that all is written', async () => {
  const told = Promise.withResolvers<void>();
  const write: typeof ports.write = async (...file) => {
    const version = await ports.write(...file);
    // The file is already new here, while the saving code has not yet learned its version.
    await told.promise;
    return version;
  };
  const talks = createTalks({ ...ports, write });
  await talks.look('page', 'a', known);
  const saving = talks.save('page', 'a', known);
  await vi.waitUntil(() => stored().updated !== '1');
  // `isWriting` makes `present` return the conversation it has. Otherwise the unknown version
  // would look like somebody else's, and a new object would replace the one being saved.
  await talks.read('other', 'a', () => {});
  told.resolve();
  expect(await saving).toBe(true);
  const { number } = tell.mock.lastCall![1];
  expect(await talks.look('page', 'a', number)).toBeNull();
});

it('has a page look first that speaks of another conversation than there is', async () => {
  const talks = createTalks(ports);
  // Lies below any `since`, so it stands for a page that knows an earlier conversation under the
  // same key.
  const old = 1;
  expect(await talks.change('page', 'a', asked('q2', { number: old }))).toBe('changed');
  expect(await talks.look('page', 'a', old)).toMatchObject({ messages: ask('q1') });
  expect(await talks.save('page', 'missing', old)).toBe('missing');
  expect(await talks.look('page', 'missing', old)).toBe('gone');
});

// At rest the foreign file is simply read, and `q2` follows `q9`. While a turn runs, memory wins:
// `q2` goes before the running `q1`, and the save has to make room. `holdsAll` fails for `q9`, so
// a copy is kept, but holds for an empty list, so none is.
it.each([
  ['follows at rest', false, { messages: ask('q9') }, ['q9', 'q9!', 'q2', 'q2!'], 0],
  ['sets aside what has gone on elsewhere', true, { messages: ask('q9') }, ['q2', 'q2!', 'q1', 'q1!'], 1],
  ['replaces what says no more', true, { messages: [] }, ['q2', 'q2!', 'q1', 'q1!'], 0],
])('%s when something else writes the file', async (_, running, theirs, expected, copies) => {
  const talks = createTalks(ports);
  // This also loads the conversation before the file is replaced, so there is something in memory
  // to compare with.
  await talks.edit('agent', 'a', () => ({ shown: { running } }));
  files.set('a', JSON.stringify({ updated: 'elsewhere', ...theirs }));
  await talks.change('page', 'a', asked('q2'));
  await talks.save('page', 'a', known);
  expect([texts(), aside.length]).toEqual([expected, copies]);
});

it('keeps a damaged file under another name, and then has the page say all', async () => {
  const talks = createTalks(ports);
  files.set('a', '{"cut');
  expect(await talks.save('page', 'a', 1)).toBe('missing');
  expect(aside).toEqual(['{"cut']);
  files.set('b', '{"cut');
  // `look` does not mend: it throws and leaves the file in place, whereas `save` sets it aside.
  await expect(createTalks(ports).look('page', 'b')).rejects.toThrow();
  expect(files.get('b')).toBe('{"cut');
  await talks.change('page', 'a', asked('q1'));
  expect([await talks.save('page', 'a', known), texts()]).toEqual([true, ['q1', 'q1!']]);
});

it('brings no deleted conversation back, not even with a save that has begun', async () => {
  const talks = createTalks(ports);
  await talks.change('page', 'a', asked('q2'));
  const saved = talks.save('page', 'a', known);
  // Runs before the first step of the save, which is only queued so far. The save then finds the
  // file in `deleted` and gives false.
  talks.forget('page', 'a', true);
  files.delete('a');
  await talks.change('other', 'a', asked('q3'));
  expect([await saved, await talks.save('other', 'a', known), files.has('a')]).toEqual([false, false, false]);
});

it('saves a deleted conversation that has come back, whoever has asked for it meanwhile', async () => {
  const talks = createTalks(ports);
  talks.forget('page', 'a', true);
  // A read alone does not keep a conversation marked as deleted. If it did, `look` would find it
  // in memory and skip the step that lifts the mark.
  await talks.read('late', 'a', () => {});
  await talks.look('page', 'a', known);
  await talks.change('page', 'a', asked('q2'));
  expect(await talks.save('page', 'a', known)).toBe(true);
  expect(texts()).toEqual(['q1', 'q1!', 'q2', 'q2!']);
});

it('has pages look where an exchange has moved', async () => {
  const talks = createTalks(ports);
  let count = 0;
  const edit = (...ids: string[]) =>
    talks.edit('', 'a', () => ({ messages: ids.flatMap((id) => ask(id, `${count++}`)) }));
  await edit('q1', 'q2', 'q3');
  // The last exchange changes from `q3` to `q2` with neither added nor removed. No change can
  // express that, so `before` is -1 and pages must look.
  await edit('q1', 'q3', 'q2');
  await edit('q1', 'q3');
  expect(tell.mock.calls.map(([, { before }]) => before > 0)).toEqual([true, false, true]);
});

it('forgets with the next save what a crash had left waiting in the file', async () => {
  files.set('a', JSON.stringify({ ...stored(), queued: [{ id: 'w', text: 'taken back since' }] }));
  const talks = createTalks({ ...ports, queue: () => [] });
  await talks.change('one', 'a', asked('q2'));
  await talks.save('one', 'a', known);
  // Leaves an unsaved edit, so `look` answers from memory and not from the file. The old `queued`
  // must be gone there too.
  await talks.change('one', 'a', asked('q3'));
  const now = await talks.look('late', 'a');
  expect(now).toMatchObject({ messages: [...ask('q1'), ...ask('q2'), ...ask('q3')], fields: { queued: undefined } });
});

it('tells of a full disk, and has everything in the file at the next try', async () => {
  const write = vi.fn(ports.write).mockRejectedValueOnce(new Error('The disk is full'));
  const talks = createTalks({ ...ports, write });
  await talks.change('page', 'a', asked('q2'));
  // The failed write leaves `saved` behind `edits`, so the next save writes all three exchanges,
  // six messages.
  await expect(talks.save('page', 'a', known)).rejects.toThrow('full');
  await talks.change('page', 'a', asked('q3'));
  expect([await talks.save('page', 'a', known), texts().length]).toEqual([true, 6]);
});

it('writes nothing into another library that the page has opened meanwhile', async () => {
  let library = '';
  const talks = createTalks({ ...ports, fileOf: (_, key) => library + key });
  await talks.change('page', 'a', asked('q2'));
  const before = files.get('a');
  const saved = talks.save('page', 'a', known);
  // `save` has already settled on file `a`. `fileOf` now gives another name, so `isWanted` is
  // false and nothing is written to either.
  library = 'other ';
  expect([await saved, files.get('a'), files.size]).toEqual([false, before, 1]);
});
