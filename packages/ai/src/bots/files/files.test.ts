/*
 * Tests bot and memory files through their index: round trips, hand-written input, changing and
 * restoring entries, limits, prompts and merging. Many cases write a value and read it back, since
 * texts that look like the format's own marks are where the two sides could disagree. The small
 * builders make core entries written by the bot unless told otherwise.
 */
import { BOT_MAX, type BotDef, type BotMemory, type MemoryEntry, SHARED_MEMORY } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import {
  forgetMemoryEntry,
  memoryProblem,
  memoryPrompt,
  memoryShown,
  memoryUpdateNote,
  mergeMemoryFiles,
  putMemoryEntry,
  readBotFile,
  readMemoryFile,
  restoreMemoryEntry,
  writeBotFile,
  writeMemoryFile,
} from './index.ts';

// Headings, messages and prompts depend on the language, and the expectations below are in
// English.
beforeEach(() => setLang('en'));

const bot: BotDef = {
  id: 'b_one',
  name: 'Ada',
  avatar: { shape: 'leaf', color: 'red' },
  instructions: 'Read my mail.\n\nTell me.',
  computer: { kind: 'local' },
  created: '2026-01-02T03:04:05.000Z',
  updated: '2026-01-02T03:04:05.000Z',
  rev: 4,
};

// "Ada" is written plain, the name with both quote marks as a block, and the other four in double
// quotes.
it.each(['Ada', '[Ada]', 'Ada # second', '"Ada" # it\'s', '| pipe', "'Ada"])(
  'reads a bot named %s back as it was written',
  (name) => {
    // The colon in the label is written without quotes, so this also checks that a value is split
    // from its key at the first colon.
    const labelled = { ...bot, name, label: 'Post: office', primary: bot.created };
    expect(readBotFile(writeBotFile(labelled), 'b_one')).toEqual(labelled);
  },
);

it('takes any text for a bot, and its folder for its id', () => {
  expect(readBotFile('Just duties', 'b_two')).toMatchObject({
    name: 'b_two',
    avatar: { color: 'blue' },
    instructions: 'Just duties',
    rev: 0,
  });
  // The id in the file is ignored. "mauve" is no known color and no shape is given, so the avatar
  // equals that of an empty file under the same id.
  expect(readBotFile('---\nid: b_other\navatar-color: mauve\n---\n', 'b_two')).toMatchObject({
    id: 'b_two',
    avatar: readBotFile('', 'b_two').avatar,
  });
  expect(writeBotFile({ ...bot, instructions: ' ' })).toMatch(/---\n$/);
});

const entry = (id: string, text: string, more: Partial<MemoryEntry> = {}): MemoryEntry => ({
  id,
  tier: 'core',
  text,
  at: '2026-03-04',
  by: 'bot',
  ...more,
});
const memory = (entries: MemoryEntry[], botId = 'b_one'): BotMemory => ({ botId, rev: 1, entries });

it('reads a memory back as it was written, whatever its texts look like', () => {
  // The first text begins like a list item with a tag and a date, which must stay text. The third
  // has no date of its own but starts with one, so the writer has to put its filler date in front.
  const written = memory([
    entry('m1', '- [m9] 2020-01-01 # not a heading'),
    entry('m2', 'archived', { tier: 'archive', tainted: true }),
    entry('m3', '2025-05-05 is the day', { at: '', by: 'owner' }),
  ]);
  expect(readMemoryFile(writeMemoryFile(written), 'b_one')).toEqual(written);
});

it('has back what a bot changed or forgot, also from the file, and leaves what was written since', () => {
  const now = Date.UTC(2026, 5, 7, 12);
  // The arrow in the text checks that a former entry's comment is read up to its last "-->", not
  // its first.
  const rent = entry('m1', 'Rent --> 900 to DE22', { by: 'owner' });
  const start = memory([rent, entry('m2', 'My doctor is Kim', { by: 'owner' })]);
  // Writes m1 anew; a refused change would leave the memory as it was.
  const put = (into: BotMemory, text: string, by: 'bot' | 'owner') => {
    const done = putMemoryEntry(into, { id: 'm1', text, by, tainted: by === 'bot' }, now);
    return 'memory' in done ? done.memory : into;
  };
  const stored = (now: BotMemory) => readMemoryFile(writeMemoryFile(now), 'b_one');
  // The bot rewrites m1 and then forgets m2, so both old versions must survive the trip through
  // the file.
  const led = stored(forgetMemoryEntry(put(start, 'Rent: to DE66', 'bot'), 'm2')!);
  // The latest comes first. Only the rewritten one has a became, as nothing took the place of the
  // forgotten one.
  expect(led.former).toMatchObject([{ text: 'My doctor is Kim' }, { ...rent, became: 'Rent: to DE66' }]);
  const back = restoreMemoryEntry(restoreMemoryEntry(led, 'm1', rent.text)!, 'm2', 'My doctor is Kim')!;
  // Both entries are back with their old dates and authors; just rev has moved on. Storing once
  // more also drops the empty former list, which start doesn't have.
  expect(stored(back)).toEqual({ ...start, rev: expect.any(Number) });
  // The owner has rewritten m1 since, so its text no longer matches what the bot made of it. The
  // old entry is added after it rather than replacing it.
  const since = restoreMemoryEntry(put(led, 'Rent: 950', 'owner'), 'm1', rent.text)!;
  expect(since.entries.map(({ text }) => text)).toEqual(['Rent: 950', rent.text]);
});

it('understands what people write into a memory by hand', () => {
  // Mixes entries with lines that must not become any: a rule, a comment and a lone list marker.
  // "Friends" is no known tier, so Eve stays in core.
  const text =
    '---\nrev: 3a\n---\n# Core\n* likes tea\n\n***\n<!-- x -->\n-\n## Friends\n1. [m7] Eve ⟨⟩\n# 备查\n[m7] twice';
  const { rev, entries } = readMemoryFile(text, 'b_one');
  // "3a" is not all digits, so it counts as no revision.
  expect(rev).toBe(0);
  // The highest number in use is 7, so the untagged line gets m8 and the second m7 gets m9. A line
  // without a tag counts as the owner's.
  expect(entries.map(({ id, tier, text, by, tainted }) => [id, tier, text, by, tainted])).toEqual([
    ['m8', 'core', 'likes tea', 'owner', undefined],
    ['m7', 'core', 'Eve', 'bot', true],
    ['m9', 'archive', 'twice', 'bot', undefined],
  ]);
});

it('adds and replaces entries, and says what is wrong', () => {
  const now = Date.UTC(2026, 5, 7, 12);
  const old = memory([entry('m1', 'likes tea', { tainted: true })]);
  const put = (request: { text: string; id?: string }, into = old) =>
    putMemoryEntry(into, { ...request, by: 'bot' }, now);
  // The same text again adds nothing, and rev stays as it was.
  expect(put({ text: 'likes tea' })).toEqual({ memory: old, entry: old.entries[0] });
  expect(put({ text: 'likes\n coffee' })).toMatchObject({
    memory: { rev: 2 },
    entry: { id: 'm2', text: 'likes coffee' },
  });
  const replaced = put({ id: 'm1', text: 'likes milk' });
  expect(replaced).toMatchObject({ entry: { id: 'm1', at: '2026-06-07' } });
  // The old entry was tainted, but the new text came without the mark and doesn't inherit it.
  expect('entry' in replaced && replaced.entry.tainted).toBeFalsy();
  // The taint mark is removed from texts, so nothing is left here.
  expect(put({ text: ' ⟨⟩ ' })).toEqual({ error: 'The text is empty' });
  expect(put({ id: 'm5', text: 'x' })).toEqual({ error: 'There is no memory entry with id m5' });
  expect(put({ text: 'x'.repeat(BOT_MAX.memoryText + 1) })).toHaveProperty('error');
  // Each text is 400 characters but about 1,200 bytes, since "字" takes three. The 40 together come
  // to 47,860 bytes, though no single entry is too long.
  const full = memory(Array.from({ length: 40 }, (_, i) => entry(`m${i}`, `${i}`.padEnd(400, '字'))));
  expect(memoryProblem(full)).toBe('core-too-big');
  // The same entries pass in the archive, whose size isn't counted for a bot's own memory.
  expect(memoryProblem({ ...full, entries: full.entries.map((one) => ({ ...one, tier: 'archive' })) })).toBeNull();
  expect(memoryProblem({ ...full, botId: SHARED_MEMORY })).toBe('shared-too-big');
});

it('shows the entries that fit, and what changed since', () => {
  // Leaves 10 bytes free. The next entry needs 20 and ends the list, so "y" is not shown either,
  // although it would fit. With the archived m2 that makes 3 left out.
  const large = 'x'.repeat(BOT_MAX.sharedMemoryBytes - 10);
  const shared = memory([entry('s1', large), entry('s2', 'x'.repeat(20)), entry('s3', 'y')], SHARED_MEMORY);
  const own = memory([entry('m1', 'tea'), entry('m2', 'old', { tier: 'archive' })]);
  expect(memoryShown({ shared, own })).toEqual({ shared: [shared.entries[0]], core: [own.entries[0]], left: 3 });
  // An archived entry alone still makes a prompt, which only tells how many there are.
  expect(memoryPrompt({ own: memory([own.entries[1]!]) })?.text).toMatch(
    /^⟦Memory⟧\n[^\n]+\n\n1 more [^\n]+\n⟦\/Memory⟧$/,
  );
  expect(memoryPrompt({})).toBeNull();
  // Moving m1 to the archive counts as dropping it from what the chat sees, although it still
  // exists.
  const moved = memory([entry('m1', 'tea', { tier: 'archive' }), entry('m3', 'new')]);
  const note = memoryUpdateNote({ own }, { own: moved });
  expect(note?.entries.map(({ id }) => id)).toEqual(['m3']);
  expect(note?.text).toContain('No longer in core memory: m1');
  expect(memoryUpdateNote({ own }, { own })).toBeNull();
});

// The columns are the common base, the two changed copies and the texts expected after joining.
it.each([
  ['both noted something under one number', ['tea'], ['tea', 'mine'], ['tea', 'theirs'], ['tea', 'mine', 'theirs']],
  ['there is nothing they agreed on', [], ['tea', 'mine'], ['theirs', 'tea'], ['tea', 'mine', 'theirs']],
  ['one rewrote what the other deleted', ['tea', 'jam'], ['milk', 'jam'], ['', 'jam'], ['milk', 'jam']],
  ['one deleted a note', ['tea', 'jam'], ['tea', 'jam'], ['', 'jam', 'new'], ['jam', 'new']],
  ['both rewrote one note', ['tea'], ['milk'], ['water'], ['milk', 'water']],
])('joins the memories of two computers where %s', (_, base, mine, theirs, expected) => {
  // The position gives the id and an empty text leaves its number out: ['', 'jam'] is a memory
  // with just m2.
  const write = (texts: string[]) =>
    writeMemoryFile(memory(texts.flatMap((text, at) => (text ? entry(`m${at + 1}`, text) : []))));
  const { entries } = readMemoryFile(mergeMemoryFiles('b_one', write(base), write(mine), write(theirs)), 'b_one');
  expect(entries.map(({ text }) => text)).toEqual(expected);
  // Entries that both sides added under one number must end up with different ids.
  expect(new Set(entries.map(({ id }) => id)).size).toBe(expected.length);
});
