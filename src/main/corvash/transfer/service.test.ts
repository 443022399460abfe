/*
 * These tests drive whole transfers through a harness world with real files in a temporary home,
 * and check the results, the files left behind and what the chat then knows. Most start from
 * begun(), which opens one chat with one message, and then alternate say and move so that the
 * lineage grows segment by segment. The order of those calls is the scenario: a deletion, fork or
 * rollback placed elsewhere would test another state. The last test replaces the service with a
 * mock to check the request filter alone.
 */
import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import type { TransferReq } from '@lumivane/core/channels';
import { describe, expect, it, vi } from 'vitest';
import { transferWorld } from '../../../../tests/harness/transfer-world.ts';
import { FallbackPortable } from '../history/index.ts';
import { AlreadyExists } from '../transcript/index.ts';
import { createTransferOps, type TransferDeps } from './index.ts';

/**
 * Eleven digits beginning with 1, which is where the len and head of the expected privacy hit come
 * from.
 */
const PHONE = '13812345678';
/**
 * Twelve characters repeated three times give 36 after the prefix, the shape of an access token
 * without being one.
 */
const TOKEN = `ghp_${'a1B2c3D4e5F6'.repeat(3)}`;

/**
 * Changes go into the world's dependencies before the chat exists. The files helper returns
 * contents, not names, so comparing two calls also reveals a file that was altered in place. With
 * the chat begun in a shell, the home already holds that one source file.
 */
function begun(shell = 'claude', text = 'alder', changes?: Partial<TransferDeps>) {
  const world = transferWorld(changes);
  const chat = world.chatOn(shell);
  chat.say(text);
  const files = () => readdirSync(world.home).map((name) => readFileSync(join(world.home, name), 'utf8'));
  return { ...world, chat, files, codex: world.deps.registry.require('codex') };
}

it('offers each shell in the form that its version allows', async () => {
  const { service, chat, shells } = begun();
  // A reason for the whole chat replaces the list. Otherwise each target becomes its name and the
  // first of reason, fallback and mode that is set, so "codex session" means that nothing stands
  // in the way.
  const offered = async (change?: object) => {
    const { targets, reason } = await service.can({ ...chat.request(''), ...change });
    return reason ?? targets.map((target) => [target.shell, target.reason ?? target.fallback ?? target.mode].join(' '));
  };
  expect(await offered()).toEqual(['claude same', 'codex session', 'antigravity portable', 'zazeduz session']);
  shells.codex!.version = '99.0.0';
  shells.claude!.version = undefined;
  shells.antigravity!.state = 'missing';
  const from = { zazeduz: { transcript: [{}] } };
  // Each changed shell shows its own reason. The chat now comes from zazeduz, so claude is no
  // longer "same", and zazeduz itself is not offered.
  expect(await offered({ from })).toEqual(['claude versionUnknown', 'codex version', 'antigravity unavailable']);
  const changes = [
    { readOnly: true },
    { root: '/' },
    { root: '/no/where' },
    { from: { shell: 'claude', session: '' } },
  ];
  // Each change is tried alone on the same world, and one bad property is enough to refuse all
  // targets.
  expect(await Promise.all(changes.map(offered))).toEqual(['readOnly', 'noCwd', 'noCwd', 'noSession']);
});

it('writes one file for a double click and a repetition, and another once that one is gone or outdated', async () => {
  const { service, chat, files, fileOf } = begun();
  const again = async () => Object(await service.transfer(chat.request('codex')));
  // Both calls start before either has finished, so the second meets the first while it is running
  // and shares its result.
  const [first, twin] = await Promise.all([again(), again()]);
  expect(first.card).toMatchObject({
    notes: ['nonPublicFormat', 'crossVendor', 'sourceRecent'],
    counts: { messages: 2 },
  });
  // The third request comes after the first has ended, so it has to find the finished file again
  // and is marked as reused. The elements are evaluated in order, so the count of 2, source and
  // copy, already includes that repetition.
  expect([twin.session, await again(), files().length]).toMatchObject([first.session, { card: { reused: true } }, 2]);
  // With its file gone, the earlier transfer can't be reused: a new one is written, and the next
  // repetition gives that one back.
  rmSync(fileOf(first.session));
  const second = await again();
  expect([second.card.reused, (await again()).session]).toEqual([undefined, second.session]);
  // New words in the source make the earlier copy outdated, so the same request must lead to
  // another session.
  chat.say('birch');
  expect((await again()).session).not.toBe(second.session);
});

type World = ReturnType<typeof begun>;

// Each row arranges one obstacle. The function either returns changes to the request or alters the
// world in place; void then yields undefined, which adds nothing when spread.
it.each<[string, (world: World) => Partial<TransferReq> | undefined, object]>([
  ['its own shell', () => ({ to: 'claude' }), { code: 'same' }],
  ['an unknown shell', () => ({ to: 'other' }), { error: '转接的目标外壳无效' }],
  ['a busy chat', ({ busy, chat }) => void busy.add(chat.state.sid), { error: 'busy' }],
  ['no words', () => ({ from: { zazeduz: { transcript: [{ role: 'system' }] } } }), { code: 'empty' }],
  ['a chat that exists as the new one', ({ chat }) => ({ sid: 'other', as: chat.state.sid }), { code: 'as' }],
  [
    'neither reader nor record',
    () => ({ from: { shell: 'antigravity', session: 'g' } }),
    { error: '这个外壳不支持转接' },
  ],
  [
    'a missing target',
    ({ shells }) => void Object.assign(shells.codex!, { state: 'missing' }),
    { error: expect.stringContaining('Codex') },
  ],
  [
    'a file in the way',
    ({ codex }) => void vi.spyOn(codex, 'injectHistory').mockRejectedValue(new AlreadyExists('')),
    { code: 'exists' },
  ],
  [
    'a file that reads back otherwise',
    ({ codex }) => {
      // The real writer runs, and only the size it reports is falsified. A file has therefore been
      // written when the check fails, and the unchanged state at the end shows that it was removed
      // again.
      const write = codex.injectHistory!;
      codex.injectHistory = async (...given) => ({ ...(await write(...given)), bytes: 1 });
      return undefined;
    },
    { code: 'verify' },
  ],
])('refuses %s and leaves nothing behind', async (_, arrange, refusal) => {
  const world = begun();
  const { service, chat, files, deps } = world;
  // Covers the three places where a transfer leaves traces: files, lineage and ledger. It is taken
  // before the arrangement, so the arrangements must not touch them.
  const state = () => [files(), deps.lineage.get(chat.state.sid), deps.store.all()];
  const before = state();
  expect(await service.transfer({ ...chat.request('codex'), ...arrange(world) })).toMatchObject({
    ok: false,
    ...refusal,
  });
  expect(state()).toEqual(before);
});

// The two budgets differ only through the model: o3, the default here, gives 148,000 tokens, and a
// name that nobody knows gives 94,000.
it('sizes a block by the target’s model, and falls back to one when the writer asks for it', async () => {
  const { service, chat, codex, events } = begun('claude', PHONE, { defaultModel: async () => 'o3' });
  // This error asks for the other road instead of ending the transfer, so the result is a block
  // whose last note carries the reason 'provider'.
  vi.spyOn(codex, 'injectHistory').mockRejectedValue(new FallbackPortable('provider'));
  const { card } = Object(await service.transfer(chat.request('codex')));
  // One event, although the transfer went down two roads: the hit on the phone number must not be
  // reported twice.
  expect([card.notes.at(-1), card.handoff.budget, events.length]).toEqual(['portableFallback:provider', 148_000, 1]);
  const named = await service.transfer({ ...chat.request('antigravity'), model: 'unheard-of' });
  expect(named).toMatchObject({ card: { handoff: { budget: 94_000 } } });
});

describe('privacy', () => {
  it.each(['zazeduz', 'claude', 'antigravity'])(
    'masks a token of %s on every road and in every store',
    async (shell) => {
      // Each of the three sources goes to the two other shells, which makes six roads, each in a
      // fresh world.
      for (const to of ['zazeduz', 'codex', 'antigravity'].filter((other) => other !== shell)) {
        const { chat, deps } = begun(shell, `Use ${TOKEN} now`);
        const result = await chat.move(to);
        expect(result.card.lost.redacted).toBe(1);
        const kept = JSON.stringify([result, chat.knows(), deps.lineage.record(chat.state.sid)]);
        // The first check proves that the message did arrive. Without it, an empty result would
        // also pass as one without the token.
        expect([kept.includes('Use '), kept.includes(TOKEN)]).toEqual([true, false]);
      }
    },
  );

  it('reports a hit without its text, and writes nothing while blocking is on', async () => {
    // The setting is a function over a variable, so the test can switch blocking within one world.
    let blocks = true;
    const { chat, files, events, service } = begun('claude', `Call ${PHONE}`, { privacyBlock: () => blocks });
    await expect(chat.move('codex')).rejects.toThrow('命中即拦截');
    // A hit carries the rule, the length and the first character, which is enough to recognise it
    // but not to restore the number.
    const hits = [{ rule: 'phone', len: 11, head: '1' }];
    expect([files().length, events]).toEqual([1, [{ type: 'privacy_hit', source: 'handoff', hits }]]);
    blocks = false;
    // Built before the move, so sending it afterwards repeats a transfer that has already
    // succeeded. With blocking on again it must be refused, and not answered with the finished
    // session.
    const asked = chat.request('codex');
    expect((await chat.move('codex')).card.privacy).toEqual(hits);
    blocks = true;
    expect(await service.transfer(asked)).toMatchObject({ code: 'privacy' });
  });

  // The chat visits codex, leaves it, and gets the phone number while in antigravity. On the
  // return to codex that message is part of the delta, so it has to wait in the block, and the
  // codex file must stay without it.
  it('appends nothing with a hit from a third shell, but leaves it to the gate of the next message', async () => {
    const { chat, fileOf } = begun('antigravity', 'alder', { privacyBlock: () => true });
    await chat.move('claude');
    const { session = '' } = await chat.move('codex');
    await chat.move('antigravity');
    chat.say(`Call ${PHONE}`);
    await chat.move('claude');
    const { card, handoffText } = await chat.move('codex');
    // An undefined injected shows that the append road was not taken, while the one hit is still
    // listed on the card.
    expect([card.handoff?.injected, card.privacy?.length]).toEqual([undefined, 1]);
    expect([handoffText, readFileSync(fileOf(session), 'utf8')].map((text) => text?.includes(PHONE))).toEqual([
      true,
      false,
    ]);
  });
});

// The delta holds a single turn, but that turn is the second of the whole conversation, so its
// heading must say 2. Counting within the delta would give 1, and the model would ask for the
// wrong page.
it('numbers a delta’s turns as the pages do, and holds its block for that session alone', async () => {
  const { chat, service } = begun();
  await chat.move('codex');
  chat.say('birch');
  const { handoffText, session } = await chat.move('claude');
  const { sid } = chat.state;
  expect(handoffText).toContain('## Turn 2 (Codex)');
  // The first key is right in all three parts; each of the others changes just one, so each part
  // is shown to matter.
  const peeks = [
    [sid, 'claude', session],
    [sid, 'claude', 'other'],
    [sid, 'codex', session],
    ['other', 'claude', session],
  ];
  expect(peeks.map(([chat, shell, id]) => !!service.handoff.peek(chat!, shell!, id))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  chat.say('cedar');
  // One message was said in each segment, so the way back to claude appears as a third segment and
  // is not added to the first.
  expect(await service.threadRead(sid, {})).toContain(
    'Claude Code: 1 turn(s) -> Codex: 1 turn(s) -> Claude Code: 1 turn(s)',
  );
  expect(await service.threadRead(sid, { turn: 3 })).toMatch(/User:\ncedar\n/);
  expect(await service.threadRead('other', {})).toBe('这段对话还没有可读的历史记录。');
});

// The new chat returns to a shell where its origin has a session. It must get one of its own,
// because an append would put its words into the other chat's history.
it('leaves a chat its session when a new chat, begun from it, comes back to its shell', async () => {
  const { chat, fileOf } = begun();
  const file = fileOf(chat.state.session);
  const before = readFileSync(file, 'utf8');
  await chat.move('antigravity');
  chat.say('birch');
  await chat.move('claude');
  chat.say('cedar');
  // The global match also counts repetitions, so each word must be known exactly once and in
  // order.
  expect(chat.knows().match(/alder|birch|cedar/g)).toEqual(['alder', 'birch', 'cedar']);
  expect(readFileSync(file, 'utf8')).toBe(before);
});

it('keeps a block for the session that a slash command has opened', async () => {
  const { chat, service } = begun();
  const { handoffText } = await chat.move('antigravity');
  // Names the session that the chat now has in this shell. The block must follow to that id, or
  // the next message there would not find it.
  service.handoff.note(chat.state.sid, 'antigravity', 'opened');
  expect(service.handoff.peek(chat.state.sid, 'antigravity', 'opened')?.text).toBe(handoffText);
});

// The rollback replaces the session by 'cut' while the block from codex has not been sent. Either
// id may come with the next message, so both must find the block, but a foreign id must not.
it('keeps a waiting block through a rollback, for the session before it and after it', async () => {
  const { chat, service, root } = begun();
  await chat.move('codex');
  chat.say('birch');
  const { session, handoffText } = await chat.move('claude');
  const { sid } = chat.state;
  // The callback stands for the shell's own rollback, and its result names the session that goes
  // on.
  await service.handoff.rollback!({ sid, root, harness: { shell: 'claude', session } }, async () => ({
    session: 'cut',
  }));
  const waiting = (id?: string) => service.handoff.peek(sid, 'claude', id)?.text;
  expect([session, 'cut', 'other'].map(waiting)).toEqual([handoffText, handoffText, undefined]);
  service.handoff.note(sid, 'claude', 'opened by a slash command', root);
  expect(waiting('opened by a slash command')).toBe(handoffText);
});

// The three cases differ in what the fork's file contains and whether the block has been used. The
// outcome must be the same in all: the fork knows the earlier words once each.
it.each(['still waits', 'came behind the cut', 'is in the fork'])(
  'gives a fork the history when the block %s',
  async (when) => {
    const { chat, chatOn, service, root, fileOf } = begun();
    const { session: codex } = await chat.move('codex');
    chat.say('birch');
    const { session = '' } = await chat.move('claude');
    // The state of the file before 'cedar' is said, which serves as the cut for the first two
    // cases.
    const before = readFileSync(fileOf(session));
    // Saying something uses up the waiting block. In the second case the fork's file ends before
    // that point, so the block has to be given to the fork again; in the third the file already
    // contains it.
    if (when !== 'still waits') chat.say('cedar');
    const fork = chatOn('claude');
    await service.handoff.fork!(
      { sid: chat.state.sid, root, harness: { shell: 'claude', session } },
      fork.state.sid,
      async () => {
        writeFileSync(fileOf('fork'), when === 'is in the fork' ? readFileSync(fileOf(session)) : before);
        return { session: 'fork' };
      },
    );
    fork.state.session = 'fork';
    fork.say('elm');
    expect(await service.threadRead(fork.state.sid, { turn: 2 })).toContain('birch');
    // 'cedar' is left out of the pattern on purpose, since only some cases say it. The original
    // chat must not learn 'elm', which belongs to the fork.
    const told = () => [chat, fork].map(({ knows }) => knows().match(/alder|birch|elm/g));
    const expected = [
      ['alder', 'birch'],
      ['alder', 'birch', 'elm'],
    ];
    expect(told()).toEqual(expected);
    // The fork has inherited a lineage that includes the codex session, but that session belongs
    // to the original chat, so the fork must get another.
    expect((await fork.move('codex')).session).not.toBe(codex);
    expect(told()).toEqual(expected);
  },
);

// Deletes the files one after another while the chat moves on, so each later read has to find the
// lost words elsewhere.
it('takes a deleted session from its copy or the record, and says so when neither has it', async () => {
  const { chat, service, fileOf } = begun();
  const first = chat.state.session;
  const { session: second = '' } = await chat.move('codex');
  chat.say('birch');
  rmSync(fileOf(first));
  expect(await service.threadRead(chat.state.sid, { turn: 1 })).toContain('alder');
  await chat.move('antigravity');
  chat.say('cedar');
  rmSync(fileOf(second));
  const whole = await service.transfer(chat.request('zazeduz'));
  // The order of the three words matters as well: restored segments must stand at their old
  // places.
  expect(JSON.stringify(Object(whole).chat.messages)).toMatch(/alder.*birch.*cedar/);

  const bare = begun();
  const { session: lost = '' } = await bare.chat.move('codex');
  bare.chat.say('birch');
  await bare.chat.move('claude');
  // Without messages there is no record to fill the gap, and the codex file is deleted next. So
  // the segment with 'birch' can't be supplied, and the card has to report one missing and an
  // incomplete block.
  bare.chat.state.messages = [];
  rmSync(bare.fileOf(lost));
  const { card } = await bare.chat.move('antigravity');
  expect([card.handoff, card.notes]).toMatchObject([
    { complete: false, missing: 1 },
    expect.arrayContaining(['historyMissing']),
  ]);
});

describe('undo', () => {
  // Replaces the file by a compressed one with the same content, so undo must look under the
  // second name too.
  const pack = (file: string) => {
    writeFileSync(`${file}.zst`, zstdCompressSync(readFileSync(file)));
    rmSync(file);
  };
  // One more line makes the file longer than the transfer left it, which is the sign that somebody
  // went on with the session.
  const goOn = (file: string) => appendFileSync(file, '{}\n');
  // The first '..' takes away the file name and the second the folder: '/w/home/a.jsonl' becomes
  // '/w/elsewhere.jsonl', outside the home.
  const outside = (file: string) => join(file, '../../elsewhere.jsonl');

  // The number is what remains in the home: 1 is the source alone, 2 means that the transferred
  // file or its link is still there. The steps of a row run in order, so the fifth continues the
  // file first and compresses it afterwards.
  it.each<[string, ((file: string) => void)[], object, number]>([
    ['untouched', [], { ok: true, removed: true }, 1],
    ['deleted', [(file) => rmSync(file)], { ok: true, removed: false }, 1],
    ['compressed', [pack], { ok: true, removed: true }, 1],
    ['continued', [goOn], { code: 'continued' }, 2],
    ['continued and compressed', [goOn, pack], { code: 'continued' }, 2],
    [
      'a link',
      [(file) => renameSync(file, outside(file)), (file) => symlinkSync(outside(file), file)],
      { code: 'unsafe' },
      2,
    ],
  ])('of a file that is %s', async (_, changes, result, remaining) => {
    const { chat, files } = begun();
    const { card } = await chat.move('codex');
    for (const change of changes) change(card.to.file!);
    expect([await chat.undo(false), files().length]).toMatchObject([result, remaining]);
  });

  it('deletes nothing for another chat, a copied or busy one, or an entry that points elsewhere', async () => {
    const { chat, service, deps, busy, root } = begun('zazeduz');
    const { id = '', to } = (await chat.move('codex')).card;
    const { sid } = chat.state;
    // Force overrides only the check for a continued session, not the one that the transfer
    // belongs to the asking chat.
    expect(await service.undo({ id, sid: 'other', force: true })).toMatchObject({ code: 'unsafe' });
    const entry = deps.store.get(id)!;
    // Each change spoils one property of a genuine entry: its home, its session or, below, its
    // device. The copies get ids of their own, so the genuine entry stays usable for the last
    // steps.
    const elsewhere = [{ home: root }, { session: 'another' }].map((change) => ({ to: { ...entry.to, ...change } }));
    for (const change of [...elsewhere, { device: `${sid}~1` }]) {
      deps.store.put({ ...entry, id: JSON.stringify(change), ...change });
      expect(await service.undo({ id: JSON.stringify(change), force: true })).toMatchObject({ code: 'unsafe' });
    }
    busy.add(sid);
    expect([await service.undo({ id, sid }), existsSync(to.file!)]).toEqual([{ ok: false, error: 'busy' }, true]);
    busy.clear();
    // A second undo succeeds too, but reports that there was nothing left to remove.
    expect([await service.undo({ id, sid }), await service.undo({ id, sid })]).toEqual([
      { ok: true, removed: true },
      { ok: true, removed: false },
    ]);
  });
});

it('lets only a well-formed request of a window reach the service', async () => {
  // The mock returns its argument, so the result shows exactly what passed the filter.
  const transfer = vi.fn(async (request) => request);
  const ops = createTransferOps(
    () => ({ transfer }) as never,
    async (sid) => [sid],
  );
  const from = { shell: 'claude', session: '12345678@head' };
  const good = { sid: 's', root: '/p', from, to: 'codex' };
  // Three broken whole sources and five with one bad field. '2026' fails for its length, as the
  // pattern asks for at least 8 characters, and the empty session fails because no record comes
  // with it.
  const sources = [
    ...[null, { zazeduz: { transcript: 'text' } }, { zazeduz: null }],
    ...[
      { session: '../../etc/passwd' },
      { session: '2026' },
      { session: '' },
      { shell: 'a b' },
      { record: 'text' },
    ].map((change) => ({ ...from, ...change })),
  ];
  const changes = [{ sid: '' }, { root: 1 }, { to: '../x' }, { into: '12345678' }, { as: 'a\n' }, { model: '--a b' }];
  // The six changes and eight sources make fourteen requests, each with a single fault, so no
  // other check can hide the one under test.
  for (const change of [...changes, ...sources.map((from) => ({ from }))])
    expect(await ops.transfer({ ...good, ...change })).toMatchObject({ ok: false });
  expect([await ops.can(null), await ops.undo({ id: 'x'.repeat(65) }), ops.ledger({ sid: 1 })]).toMatchObject([
    { ok: false },
    { code: 'unknown' },
    [],
  ]);
  // Must stand before the good request, which is the first that may call the mock.
  expect(transfer).not.toHaveBeenCalled();
  expect(await ops.transfer(good)).toMatchObject(good);
  const dudor = await ops.transfer({ ...good, from: { zazeduz: { engine: 'pro' } } });
  // The reader gives back the sid in a list, so ['s'] proves that the transcript came from it.
  expect(dudor).toMatchObject({ from: { zazeduz: { transcript: ['s'] } } });
});
