/*
 * Runs the bot store on real files in a temporary folder, made and removed for each test, with the
 * in-memory store beside it for the behaviour that both must share. Many tests write through the
 * store, then look at or damage the files by hand and ask again, often through a second store on
 * the same folder, which stands for a restart. Others cover the folder of definitions with its
 * watcher, and how a library is known again by its folder. Much of it turns on one rule: what is
 * missing, what is damaged and what can't be read just now must not be mistaken for one another.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createMemoryDisk, createMemoryStore } from '@lumivane/ai/bots/in-memory';
import { headOf } from '@lumivane/ai/bots/lines';
import type { AuditEvent, BotStore, EffectRecord, RunFile, VaultStore } from '@lumivane/ai/bots/ports';
import { type BotChat, type BotConfig, type BotEvent, type BotRoutine, DEFAULT_LIMITS } from '@lumivane/core/bots';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { identityOfFolder } from '../../regular-files/index.ts';
import { createBotStore, createDefinitions, meetLibrary, vaultRef } from './index.ts';

// Keeps the real functions, but lets a single test put its own `identityOfFolder` in place. Vitest
// moves this call above the imports.
vi.mock('../../regular-files/index.ts', { spy: true });

let folder = '';
/**
 * Joins only when called, as `folder` is empty until `beforeEach` has run. So the stores have to
 * be made inside the tests.
 */
const at = (...names: string[]) => join(folder, ...names);
const put = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lumivane-bots-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const vault = (store: BotStore) => store.vault(vaultRef(at('library')));
const chat = (id: string, updated: string) => ({ id, botId: 'b_one', kind: 'chat', title: id, updated }) as BotChat;
/**
 * One number serves as `seq`, time and text, so that a list of `seq`s tells which lines came back.
 */
const line = (seq: number) => ({ seq, at: seq, chatId: 'c1', t: 'text', text: `${seq}` }) as BotEvent;
const run = (id: string, status: string, botId = 'b_one') =>
  ({ run: { id, botId, status, startedAt: Date.now() } }) as unknown as RunFile;
const effect = (runId: string, when: number): EffectRecord => ({
  k: 'outcome',
  runId,
  callId: 't',
  ok: true,
  at: when,
});

/** What the engine relies on, whichever disk is below. */
describe.each<[string, () => BotStore]>([
  ['in memory', () => createMemoryStore(createMemoryDisk().open(), Date.now)],
  ['on the disk', () => createBotStore(at('bots'))],
])('a store %s', (_, create) => {
  it('gives back what it was given, in the order that the engine expects', async () => {
    const store = create();
    const { chats, runs, effects, grants, libraryTaint, drafts } = vault(store);
    await chats.put(chat('c1', '2026-01-01'));
    await chats.put(chat('c2', '2026-02-01'));
    // The newest `updated` comes first, not the one that was put first.
    expect((await chats.list('b_one')).map(({ id }) => id)).toEqual(['c2', 'c1']);
    await chats.append('b_one', 'c1', [1, 2, 3].map(line));
    await chats.append('b_one', 'c1', [4, 5].map(line));
    const seqs = async (range?: object) => (await chats.events('b_one', 'c1', range)).map(({ seq }) => seq);
    // `limit` alone counts from the end, so 1 gives [5]. After 1, a limit of 2 takes the next
    // ones, [2, 3]; before 4, it takes the nearest ones, again [2, 3].
    expect([
      await seqs(),
      await seqs({ limit: 1 }),
      await seqs({ after: 1, limit: 2 }),
      await seqs({ before: 4, limit: 2 }),
    ]).toEqual([[1, 2, 3, 4, 5], [5], [2, 3], [2, 3]]);
    // The disk has refused the third at first.
    await chats.append('b_one', 'c2', [1, 2, 4, 3, 5].map(line));
    // The lines stand as 1, 2, 4, 3, 5 but must come back by `seq`. `after: 3` is the hard case:
    // seen from the end, 3 comes before 4, and a reader that stopped there would lose 4.
    const late = async (range?: object) => (await chats.events('b_one', 'c2', range)).map(({ seq }) => seq);
    expect([await late(), await late({ after: 3 }), await late({ after: 2 }), await late({ limit: 2 })]).toEqual([
      ...[
        [1, 2, 3, 4, 5],
        [4, 5],
        [3, 4, 5],
        [4, 5],
      ],
    ]);
    await runs.put(run('r1', 'done'));
    await runs.put(run('r2', 'paused'));
    expect((await runs.list({ status: ['paused', 'queued'] })).map((file) => file.run.id)).toEqual(['r2']);
    // With `told`, even an empty one, a done run still counts as open. `r3` ends without it and is
    // gone from `open()`.
    await runs.put({ ...run('r2', 'done'), told: [] });
    await runs.put(run('r3', 'queued'));
    await runs.put(run('r3', 'done'));
    expect((await runs.open()).map(({ run }) => run.id)).toEqual(['r2']);
    // `r3` was stored as queued and then as done, yet counts once: with `r1` and `r2` that makes
    // three.
    expect([(await runs.get('r3'))?.run.status, (await runs.list()).length]).toEqual(['done', 3]);
    await runs.remove('r3');
    expect([await runs.get('r3'), await grants.get('c1'), await drafts.get()]).toEqual([null, null, []]);
    const now = Date.now();
    await effects.append(effect('r1', now));
    await effects.append(effect('r2', now));
    expect(await effects.list({ runId: 'r2' })).toEqual([effect('r2', now)]);
    await libraryTaint.add(['a', 'b']);
    await libraryTaint.add(['b', 'c']);
    // A union, in the order in which the entries were first added.
    expect(await libraryTaint.list()).toEqual(['a', 'b', 'c']);
  });

  it('keeps limits, the stop of all bots, and who wants to be told', async () => {
    const store = create();
    expect([await store.limits(), await store.stopped.get(), await store.pushDevices.get()]).toEqual([
      DEFAULT_LIMITS,
      false,
      [],
    ]);
    await store.stopped.set(true);
    await store.pushDevices.set(['one']);
    expect([await store.stopped.get(), await store.pushDevices.get()]).toEqual([true, ['one']]);
    // Neither a lock that never was nor one that was released counts as a crash.
    expect(await store.acquireLock()).toEqual({ crashed: false, crashes: [] });
    await store.releaseLock();
    expect(await store.acquireLock()).toEqual({ crashed: false, crashes: [] });
  });
});

it('tells of open runs without their conversations, also of those that an earlier version has stored whole', async () => {
  const store = createBotStore(at('bots'));
  const { runs } = vault(store);
  const folder = at('bots/vaults', vaultRef(at('library')).key, 'runs');
  const checkpoint = { v: 1, systemPrompt: 'A bot', messages: [{ role: 'user', content: '茶', timestamp: 1 }] };
  const { run: paused } = run('r1', 'paused');
  // Three shapes of a whole file: with a conversation, with more members behind the conversation,
  // and with none at all.
  const files = [
    { run: paused, checkpoint },
    { run: paused, checkpoint: { ...checkpoint, pendingCallId: 't1' }, joined: true, reason: 'crash' },
    { run: paused, told: [] },
  ] as unknown as RunFile[];
  for (const file of files) {
    put(join(folder, 'r1.json'), JSON.stringify(file));
    // From the second round on, an ended `r1` lies in `ended-runs` as well. `get` and `list` must
    // prefer the one in `runs`, which is why `meant` keeps the first that was found of an id.
    expect([await runs.open(), await runs.get('r1'), await runs.list()]).toEqual([[headOf(file)], file, [file]]);
    const later = { ...file, reason: 'later' };
    await runs.put(later);
    expect([await runs.open(), await runs.get('r1'), await runs.list()]).toEqual([[headOf(later)], later, [later]]);
    // Storing the run again has moved it: the `.json` goes once the `.jsonl` is written.
    expect(readdirSync(folder)).toEqual(['r1.jsonl']);
    await runs.put(run('r1', 'done'));
    expect(readdirSync(folder)).toEqual([]);
  }
});

it('puts a damaged run aside, and adds nothing to it', async () => {
  const { runs } = vault(createBotStore(at('bots')));
  const file = (...texts: string[]) => {
    const messages = texts.map((content) => ({ role: 'user', content, timestamp: 1 }));
    return { ...run('r1', 'running'), checkpoint: { v: 1, systemPrompt: '', messages } } as unknown as RunFile;
  };
  await runs.put(file('one', 'two'));
  const [place] = globSync(at('bots/vaults/*/runs/r1.jsonl'));
  const text = readFileSync(place!, 'utf8');
  // Takes one quote out of a line that still ends in a line feed. `runIn` can't pass over it as
  // torn, and throws.
  writeFileSync(place!, text.replace('"two"', '"two'));
  expect([await runs.get('r1'), readFileSync(`${place}.broken`, 'utf8').length]).toEqual([null, text.length - 1]);
  // `readLines` has made the writer forget this path, so all three messages are written. Otherwise
  // a row with `keeps: 1` would count on a line that the new file doesn't have, and `runIn` would
  // throw.
  await runs.put(file('one', 'two', 'three'));
  expect((await runs.get('r1'))?.checkpoint?.messages).toHaveLength(3);
});

it('stores a conversation as it is, however it has changed since the last time', async () => {
  const { runs } = vault(createBotStore(at('bots')));
  // The writer compares messages as objects, so the stages share them. From `[first, two]` to
  // `[first, summary, three, four]`, `keeps` is 2, for the instructions and `first`, and the other
  // three are added.
  const [first, ...others] = ['一', 'two', 'three', '四'].map((content) => ({ role: 'user', content, timestamp: 1 }));
  const summary = { role: 'user', content: 'a summary, which is longer than all that it stands for', timestamp: 2 };
  const [two, three, four] = others;
  const stages = [
    [first],
    [first, two, three],
    [first, two],
    [first, summary, three, four],
    [first, four],
    [],
    [summary],
  ];
  const messages: unknown[] = [];
  for (const stage of stages) {
    // The same array is changed in place. The writer must therefore hold a copy of its own: an
    // array compared with itself shows no change, and new messages would be lost.
    messages.splice(0, messages.length, ...stage);
    const file = { ...run('r1', 'running'), checkpoint: { v: 1, messages, mcpUsed: [] } } as unknown as RunFile;
    await runs.put(file);
    expect((await runs.get('r1'))?.checkpoint?.messages).toEqual(stage);
  }
});

it('counts a crash only when the last process was killed, and forgets old ones', async () => {
  const minutes = (ago: number) => Date.now() - ago * 60_000;
  const lock = (more: object) =>
    put(at('bots', 'host.lock'), JSON.stringify({ pid: 999_999_999, clean: false, ...more }));
  const recent = minutes(5);
  // The crash of an hour ago and the `x`, which is no time, drop out. The recent one stays, and
  // the new one is put behind it.
  lock({ crashes: [minutes(60), recent, 'x'] });
  const store = createBotStore(at('bots'));
  expect(await store.acquireLock()).toEqual({ crashed: true, crashes: [recent, expect.any(Number)] });
  await store.releaseLock();
  expect(JSON.parse(readFileSync(at('bots', 'host.lock'), 'utf8'))).toMatchObject({
    clean: true,
    crashes: [recent, expect.any(Number)],
  });
  // After a clean release the count starts anew, although the file still lists two crashes.
  expect(await store.acquireLock()).toEqual({ crashed: false, crashes: [] });
  // `JSON.stringify` leaves out undefined members, so this lock has no `clean` at all, and that is
  // no crash.
  lock({ clean: undefined });
  expect(await createBotStore(at('bots')).acquireLock()).toMatchObject({ crashed: false });
  // Process numbers are used again, so a lock left with this process's own number still tells of a
  // crash.
  lock({ pid: process.pid });
  expect(await createBotStore(at('bots')).acquireLock()).toMatchObject({ crashed: true });
});

it('takes what fits of hand-written settings, and never writes over what it can’t read', async () => {
  const store = createBotStore(at('bots'));
  // Each value is judged alone: -1, the text and the bare 9 give way to the defaults, and the 5
  // stays.
  put(at('bots', 'limits.json'), '{"approvalExpiryMin":-1,"routine":{"maxRunsPerHour":"x","minEveryMin":5},"day":9}');
  expect(await store.limits()).toEqual({ ...DEFAULT_LIMITS, routine: { ...DEFAULT_LIMITS.routine, minEveryMin: 5 } });
  const settings = await store.settings();
  // Settings can be read without a `host.json`, but not saved, since there is no `hostId` to write
  // with them.
  await expect(store.saveSettings(settings)).rejects.toThrow('no hostId');
  // A blank name falls back to the default one, and 0.4 days become 1.
  put(at('bots', 'host.json'), '{"hostId":"h1","settings":{"name":"  ","auditDays":0.4}}');
  expect(await store.settings()).toMatchObject({ name: settings.name, auditDays: 1 });
  await store.saveSettings({ ...settings, name: 'Desk' });
  expect(JSON.parse(readFileSync(at('bots', 'host.json'), 'utf8'))).toMatchObject({
    hostId: 'h1',
    hwHash: '',
    settings: { name: 'Desk' },
  });
  put(at('bots', 'push.json'), '{not json');
  // This read is what puts the damaged file aside, so it has to come before the next check.
  expect(await store.pushDevices.get()).toEqual([]);
  expect(readFileSync(at('bots', 'push.json.broken'), 'utf8')).toBe('{not json');
});

// A dot may stand within an id but not in front. 100 characters are the most, one and up to 99
// more, so 101 are refused.
it.each(['../x', '.hidden', 'a/b', '', 'a'.repeat(101)])('lets no id "%s" become a path', async (id) => {
  const { runs, grants, chats } = vault(createBotStore(at('bots')));
  await expect(runs.get(id)).rejects.toThrow('bad id');
  await expect(grants.remove(id)).rejects.toThrow('bad id');
  await expect(chats.remove('b_one', id)).rejects.toThrow('bad id');
  await expect(chats.list(`b_/${id}`)).rejects.toThrow('bad bot id');
});

/**
 * The 99 `args` come back as 50 in the next test. `prev` fits no line, so the chain holds only if
 * the record puts in its own.
 */
const event = (n: number): AuditEvent => ({
  at: Date.now(),
  hostId: 'h',
  by: 'bot',
  k: 'call',
  botId: 'b_one',
  args: Array(99).fill(n),
  prev: 'x',
});
const auditFile = ({ key }: { key: string }) => {
  const months = at('bots', 'vaults', key, 'audit');
  return join(months, readdirSync(months)[0]!);
};

it('chains the record of what bots did across restarts and torn lines, and finds where it was changed', async () => {
  const library = vaultRef(at('library'));
  const open = () => createBotStore(at('bots')).vault(library).audit;
  const audit = open();
  // None waits for the one before, yet each line must be chained to the line that really precedes
  // it in the file.
  expect(await Promise.all(Array.from({ length: 40 }, (_, n) => audit.append(event(n))))).toEqual(Array(40).fill(true));
  expect(await audit.verify()).toEqual({ ok: true });
  const file = auditFile(library);
  // The import below then loads the modules afresh, with nothing remembered of the chain, as after
  // a restart.
  vi.resetModules();
  // Has no line feed at its end and 90,009 bytes, more than the 64 KiB that `readRowsBack` takes
  // at once.
  appendFileSync(file, `{"half":"${'字'.repeat(30_000)}`);
  const later = (await import('./index.ts')).createBotStore(at('bots')).vault(library).audit;
  expect(await later.append(event(40))).toBe(true);
  expect(await later.verify()).toEqual({ ok: true });
  expect((await later.list({ limit: 2 })).map(({ args }) => (args as number[]).length)).toEqual([50, 50]);
  const lines = readFileSync(file, 'utf8').split('\n');
  // Changes the third line and keeps its length. It is the fourth whose `prev` no longer fits, so
  // 4 is reported.
  writeFileSync(file, lines.with(2, lines[2]!.replace('"k":"call"', '"k":"calm"')).join('\n'));
  expect(await later.verify()).toMatchObject({ ok: false, line: 4 });
});

it('removes old months, but none that an open run may still ask about', async () => {
  // Three months earlier clocks hadn't gone back yet.
  vi.stubEnv('TZ', 'Europe/Berlin');
  // Only `Date` is faked, so that file work and timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-02T11:00') });
  onTestFinished(() => void vi.unstubAllEnvs().useRealTimers());
  const library = vaultRef(at('library'));
  const store: VaultStore = createBotStore(at('bots')).vault(library);
  // Months count from 0: this is 3 February 2020, the month of the file below.
  const old = new Date(2020, 1, 3).getTime();
  const months = () => readdirSync(at('bots', 'vaults', library.key, 'effects')).length;
  put(at('bots', 'vaults', library.key, 'effects', '2020-02.jsonl'), `${JSON.stringify(effect('r1', old))}\n`);
  // The run is open and began in February 2020, so the next append must leave that month's file
  // alone.
  await store.runs.put({ run: { ...run('r1', 'paused').run, startedAt: old } });
  await store.effects.append(effect('r2', Date.now()));
  expect(await store.effects.list({ runId: 'r1' })).toHaveLength(1);
  put(at('bots', 'vaults', library.key, 'effects', '2020-03.jsonl'), '{"k":"intent","runId":"r3","ca');
  // The torn line names the run that is asked about. A list without it would hide that something
  // was begun, so the question fails instead.
  await expect(store.effects.list({ runId: 'r3' })).rejects.toThrow('unreadable line');
  await store.runs.remove('r1');
  // Counted from 2 January 2027, these are 5 August, 19 October and the day itself.
  for (const daysAgo of [150, 75, 0])
    await createBotStore(at('bots'))
      .vault(library)
      .effects.append(effect('r2', Date.now() - daysAgo * 86_400_000));
  expect(months()).toBe(3);
});

it('loses no record of activity while the clock is years ahead', async () => {
  const library = vaultRef(at('library'));
  // The clock is moved only through the event's `at`. Noon without a zone is local time, as in
  // `monthOf`, and far from the edge of a month.
  const months = async (...dates: string[]) => {
    // Each after a new start, as a month is looked through once.
    for (const date of dates)
      await createBotStore(at('bots'))
        .vault(library)
        .audit.append({ ...event(1), at: Date.parse(`${date}T12:00`) });
    return readdirSync(at('bots', 'vaults', library.key, 'audit')).map((name) => name.slice(0, 7));
  };
  const known = await months('2026-01-10', '2026-02-10', '2026-03-10');
  // Five dates, but three new months, as two fall into months that are already there. The leap to
  // 2040 must not make 2026 look old enough to go.
  const left = await months('2036-07-31', '2036-08-01', '2040-01-01', '2040-01-02', '2026-03-11');
  expect(left).toEqual([...known, '2036-07', '2036-08', '2040-01']);
  // Here time passes in small steps, and by September 2027 the three months of 2026 are gone.
  // Months further ahead sort behind and aren't looked at.
  expect((await months('2027-05-10', '2027-07-10', '2027-09-10')).slice(0, 3)).toEqual([
    '2027-05',
    '2027-07',
    '2027-09',
  ]);
});

it.each([
  ['damaged', '{"id":"c1","title":"Te'],
  ['of something else', '[]'],
  ['missing', undefined],
])('lists a chat whose record is %s, with what its lines tell', async (_, record) => {
  const { chats, saveRoutines } = vault(createBotStore(at('bots')));
  const user = { t: 'user', text: 'Which  tea?' };
  const task = { ...user, auto: 'bot', open: { botId: 'b_two', chatId: 'c9' } };
  const routine = { ...user, auto: 'routine' };
  // Only this links `c3` to its routine: the lines of the chat don't name one.
  await saveRoutines([{ id: 't1', name: 'Mail', runs: [{ chatId: 'c3' }] }] as BotRoutine[]);
  for (const [id, first] of Object.entries({ c1: user, c2: task, c3: routine })) {
    await chats.append('b_one', id, [{ seq: 1, at: 1000, chatId: id, ...first }, line(2)] as BotEvent[]);
    if (record !== undefined) put(at('library/.bots-local/b_one/chats', id, 'chat.json'), record);
  }
  const known = { botId: 'b_one', kind: 'chat', preview: '2', lastSeq: 2, importSeq: 2 };
  const listed = await chats.list('b_one');
  // Sorted by id to make the order certain. The title has lost its double space, and `created`
  // comes from the first line's `at`, 1000 milliseconds.
  expect(listed.sort((a, b) => a.id.localeCompare(b.id))).toMatchObject([
    { ...known, id: 'c1', title: 'Which tea?', created: '1970-01-01T00:00:01.000Z' },
    { ...known, id: 'c2', asker: task.open },
    { ...known, id: 'c3', kind: 'routine-run', title: 'Mail', routineId: 't1' },
  ]);
  await chats.put({ ...listed[0]!, title: 'Tea' });
  const aside = at('library/.bots-local/b_one/chats/c1/chat.json.broken');
  // `[]` is valid JSON, which `readJson` alone wouldn't put aside. It must be kept all the same
  // before a chat is written over it.
  expect(existsSync(aside) ? readFileSync(aside, 'utf8') : undefined).toBe(record);
  expect((await chats.list('b_one')).find(({ id }) => id === 'c1')).toMatchObject({ title: 'Tea' });
});

it('removes all that belongs to a bot, and nothing of the others', async () => {
  const store = vault(createBotStore(at('bots')));
  for (const botId of ['b_one', 'b_two']) {
    await store.chats.put({ ...chat(`c${botId}`, '2026'), botId });
    await store.grants.put({ chatId: `c${botId}`, grants: [], okHosts: [], taint: [], at: 1 });
    await store.runs.put(run(`r${botId}`, 'done', botId));
  }
  await store.saveEdits({
    hashes: { 'b_one/bot.md': 'x', 'b_two/bot.md': 'y' },
    unconfirmed: [{ botId: 'b_one', file: 'bot.md', at: 1 }],
  });
  await store.removeBot('b_one');
  expect(await Promise.all([store.chats.list('b_one'), store.grants.get('cb_one'), store.runs.get('rb_one')])).toEqual([
    [],
    null,
    null,
  ]);
  // One chat and one run, both of `b_two`.
  expect((await store.chats.list('b_two')).length + (await store.runs.list()).length).toBe(2);
  expect(await store.edits()).toEqual({ hashes: { 'b_two/bot.md': 'y' }, unconfirmed: [] });
});

it('keeps to the library’s bots’ folder, and tells of changes in it', async () => {
  mkdirSync(at('library'));
  const written = vi.fn();
  const defs = createDefinitions(at('library'), written);
  const changed = vi.fn();
  const stop = defs.watch(changed);
  // A backslash is refused like a slash before a hidden name, and so is a path that leaves the
  // folder only on its way.
  for (const path of ['', '.', '..', 'a/../../b', 'b_x/.git/config', '/etc/passwd', 'b_x\\.hidden'])
    await expect(defs.write(path, 'x')).rejects.toThrow('bad path');
  expect([await defs.list(), await defs.read('b_x/bot.md')]).toEqual([[], null]);
  await defs.write('b_x/bot.md', 'one');
  await defs.write('hosts/h1.json', '{}');
  // Exactly the two good writes: a refused path must not be announced.
  expect(written.mock.calls.flat()).toEqual(['b_x/bot.md', 'hosts/h1.json']);
  // A watcher tells late and perhaps more than once, so this waits and allows for repeats.
  await vi.waitFor(() =>
    expect(changed.mock.calls.flat()).toEqual(expect.arrayContaining(['b_x/bot.md', 'hosts/h1.json'])),
  );
  expect(changed.mock.calls.flat().join()).not.toContain('partial');
  stop();
  for (const name of ['bot (Phone 2026).md', 'bot.md', 'memory (Phone 2026).md'])
    put(at('library/.conflicts/.bots/b_x', name), name);
  // The plain `bot.md` is no copy with a name of its own, and the third belongs to `memory.md`.
  expect(await defs.conflicts('b_x/bot.md')).toEqual(['bot (Phone 2026).md']);
  expect(await defs.list()).toEqual(['b_x']);
  await defs.trash('b_x');
  // The second time there is nothing left to move, which is no error and adds nothing to the
  // trash.
  await defs.trash('b_x');
  expect([await defs.list(), readdirSync(at('library/.trash')).length]).toEqual([[], 1]);
  expect(await defs.has('b_x/bot.md')).toBe(false);
  // As when its disk is unplugged.
  renameSync(at('library'), at('away'));
  // With the whole library gone, `false` or null would wrongly say that the bot has no such file.
  await expect(defs.has('b_x/bot.md')).rejects.toThrow('找不到书库文件夹');
  await expect(defs.read('b_x/memory.md')).rejects.toThrow('找不到书库文件夹');
});

it('finds the last lines of a long chat, however the lines and the reads fall', async () => {
  const { chats } = vault(createBotStore(at('bots')));
  // Every third line has 300,000 bytes and spans several chunks of 64 KiB, while others, of about
  // 21,000, share one. The changing lengths let the cuts fall inside characters too.
  const long = (seq: number) => ({ ...line(seq), text: '茶'.repeat(seq % 3 === 0 ? 100_000 : 7_000 + seq) });
  await chats.append('b_one', 'long', Array.from({ length: 40 }, (_, seq) => long(seq + 1)) as never);
  const last = await chats.events('b_one', 'long', { limit: 7 });
  expect(last).toEqual([34, 35, 36, 37, 38, 39, 40].map(long));
  // Only three lines come before 4, so the search has to end at the start of the file.
  expect((await chats.events('b_one', 'long', { before: 4, limit: 7 })).map(({ seq }) => seq)).toEqual([1, 2, 3]);
});

it('knows a library again whose folder was renamed, and takes neither a copy nor its successor for it', async () => {
  const meet = (name: string) => meetLibrary(at('bots/vaults'), at(name));
  mkdirSync(at('old'));
  const { key } = await meet('old');
  expect(key).toBe(vaultRef(at('old')).key);
  // The copy holds all that the folder holds, so nothing inside it can tell the two apart.
  cpSync(at('old'), at('copy'), { recursive: true });
  renameSync(at('old'), at('new'));
  mkdirSync(at('old'));
  const store = createBotStore(at('bots'));
  // The order matters: `vaultRef` knows the new place only after `meetLibrary` has been there.
  expect([(await meet('new')).key, vaultRef(at('new')).key]).toEqual([key, key]);
  expect(new Set([key, (await meet('copy')).key, (await meet('old')).key]).size).toBe(3);
  expect((await meet('new')).key).toBe(key);
  // What stands in the library is then read where it is now.
  const chats = () => store.vault(vaultRef(at('new'))).chats;
  // Opens the vault at its old root first, so that the next call has to move it to the new one.
  store.vault({ key, root: at('old') });
  await chats().put(chat('c1', '2026-01-01'));
  expect(readdirSync(at('new'))).toEqual(['.bots-local']);
});

it('goes on telling of changes after the bots’ folder was away', async () => {
  put(at('library/.bots/b_x/bot.md'), 'one');
  const changed = vi.fn();
  const stop = createDefinitions(at('library')).watch(changed);
  onTestFinished(stop);
  rmSync(at('library/.bots'), { recursive: true });
  await vi.waitFor(() => expect(changed).toHaveBeenCalled());
  // Another name than before, so the removal can't have told of it. Finding the folder again may
  // take a while, hence the longer wait.
  put(at('library/.bots/b_x/host.json'), 'taken over');
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('b_x/host.json'), 5000);
  // Without this, an earlier call for `bot.md` would satisfy the last check.
  changed.mockClear();
  put(at('library/.bots/b_x/bot.md'), 'two');
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith('b_x/bot.md'), 5000);
});

it('takes no conversation for a new one while the disk of its library is away', async () => {
  const { chats } = vault(createBotStore(at('bots')));
  await chats.saveTranscript('b_a', 'c1', []);
  renameSync(at('library'), at('away'));
  await expect(chats.transcript('b_a', 'c1')).rejects.toThrow();
  renameSync(at('away'), at('library'));
  // An empty conversation that was stored is not the same as none, which is null.
  expect([await chats.transcript('b_a', 'c1'), await chats.transcript('b_a', 'c2')]).toEqual([[], null]);
});

it('gives the library of one disk nothing of another disk’s where folders have no lasting identity', async () => {
  // Gives all folders that exist the same identity, so that this alone must not decide.
  vi.mocked(identityOfFolder).mockImplementation((path) => (existsSync(path) ? '1 0' : ''));
  for (const name of ['one', 'two']) mkdirSync(at(name));
  const { key } = await meetLibrary(at('bots/vaults'), at('one'));
  // With the first folder gone, the second looks just like the first one renamed.
  rmSync(at('one'), { recursive: true });
  expect((await meetLibrary(at('bots/vaults'), at('two'))).key).not.toBe(key);
  vi.mocked(identityOfFolder).mockRestore();
});

it('takes a damaged note of the stop for no leave to work', async () => {
  const store = createBotStore(at('bots'));
  await store.stopped.set(true);
  writeFileSync(at('bots', 'host-state.json'), '{"stop');
  // Neither true nor false would be right here, so the question fails, unlike that for push
  // devices, where a damaged file gives an empty list.
  await expect(store.stopped.get()).rejects.toThrow('damaged');
});

it('leaves out of its lists only what can’t be read', async () => {
  const { config, chats, runs } = vault(createBotStore(at('bots')));
  for (const id of ['b_one', 'b_two']) await config.put({ botId: id } as BotConfig);
  for (const id of ['c1', 'c2']) await chats.put(chat(id, '2026-01-01'));
  for (const id of ['r1', 'r2']) await runs.put(run(id, 'paused'));
  for (const place of globSync(at('**/{b_one.json,r1.jsonl}')).concat(
    globSync(at('library/.bots-local/*/chats/c1/chat.json')),
  )) {
    rmSync(place);
    // A link to itself fails with ELOOP, which `isMissing` doesn't count as missing.
    symlinkSync(place, place);
  }
  expect((await config.list()).map(({ botId }) => botId)).toEqual(['b_two']);
  // Asked for by name, the same file is an error; only lists pass over it.
  await expect(config.get('b_one')).rejects.toThrow('ELOOP');
  expect((await chats.list('b_one')).map(({ id }) => id)).toEqual(['c2']);
  expect((await runs.open()).map((one) => one.run.id)).toEqual(['r2']);
  expect((await runs.list()).map((one) => one.run.id)).toEqual(['r2']);
});
