// Only the real programs can judge what a transfer has written: each test looks into the target's next request.
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { SessionConfig, TransferDone, TransferSource } from '@lumivane/core/channels';
import { beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { acpAgent, acpDoes } from '../harness/acp-agent.ts';
import { type FakeModel, type Reply, startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { type Application, createSandbox, needShells, startApplication } from '../harness/index.ts';
import { listenTo } from './through-bridge.ts';

const LONG = { timeout: 240_000 };
const tool = (name: string, args: object): Reply => ({ tools: [{ name, args }] });

/**
 * Each engine has its own tool and argument names for running a command. The keys also serve as
 * the list of source engines in the `describe.each` below.
 */
const RUNS: Record<string, (command: string) => Reply> = {
  zazeduz: (command) => tool('bash', { command }),
  dudor: (command) => tool('bash', { command }),
  claude: (command) => tool('Bash', { command }),
  codex: (cmd) => tool('exec_command', { cmd, yield_time_ms: 30_000 }),
  cursor: acpDoes.run,
};

/**
 * One application and one fake model serve all tests here, so a test that changes either must put
 * it back. The kill test assigns `app` and `hub` anew after a restart, and the helpers read them
 * at the time of the call.
 */
let app: Application;
let model: FakeModel;
let root: string;
let hub: Awaited<ReturnType<typeof listenTo>>['hub'];

beforeEach((test) => void needShells(test));

beforeAll(async () => {
  model = await startFakeModel('Noted.');
  const sandbox = createSandbox();
  sandbox.write({ 'home/shop/cart.js': 'one\n' });
  root = sandbox.path('home/shop');
  connectCodex(model, sandbox.home);
  // The agent outlives the single test, so what it registers for a test's end must not run after
  // the first one.
  const agent = acpAgent({ onTestFinished() {} }, model);
  // There is no test to skip in this hook, so `skip` does nothing; the hook above passes the real
  // context.
  const shells = needShells({ skip() {} } as never);
  const env = { ...shells, ...agent.env, ...model.env, ...model.claudeEnv, KQ_KVR_HANDOFF_CAP: '1500' };
  app = await startApplication({ sandbox, env });
  // Only the `hub` proxy is needed, so the sid may be empty. The proxy is bound to this page and
  // has to be made again after a restart.
  ({ hub } = await listenTo(app.page, '', root));
  // Vitest runs a function returned from `beforeAll` as the teardown after the last test.
  return model.close;
}, LONG.timeout);

/** In a thread of its own, since the test is busy with sending what is written. */
const KILL_AT_CHANGE = `
  const { parentPort, workerData } = require('node:worker_threads');
  const watcher = require('node:fs').watch(workerData.folder, () => {
    process.kill(workerData.pid, 'SIGKILL');
    watcher.close();
  });
  parentPort.postMessage('watching');`;

const newSid = () => `.vibe::${randomUUID()}`;
const lastRequest = () => JSON.stringify(model.requests.at(-1)!.body.messages);
/**
 * A text that occurs n times cuts the request into n + 1 pieces.
 */
const timesSent = (text: string) => lastRequest().split(text).length - 1;

/** Does what the chat's views do. */
class Chat {
  sid = newSid();
  session = '';
  record: object[] = [];
  engine: string;

  constructor(engine: string) {
    this.engine = engine;
  }

  /**
   * An empty `session` is left out altogether, so the shell is asked for a new one.
   */
  get harness() {
    return { shell: this.engine, ...(this.session && { session: this.session }) };
  }

  get config(): SessionConfig {
    if (this.engine === 'zazeduz' || this.engine === 'dudor')
      return { root, engine: this.engine === 'dudor' ? 'pro' : 'flash' };
    return { root, engine: 'harness', harness: this.harness };
  }

  /**
   * Sends one message and keeps `session` and `record` up to date, which `source` needs for the
   * next move. The replies are queued first, because the engine asks the model as soon as the turn
   * begins.
   */
  async say(text: string, ...replies: (string | Reply)[]): Promise<void> {
    model.reply(...replies);
    // Only the number of the last event is of use here. Asking from that number after the turn
    // leaves out a session that an earlier turn reported.
    const { last } = await hub.catchUp(this.sid, Number.MAX_SAFE_INTEGER);
    const { text: answer, tools, errors } = await runTurn(app.page, this.sid, this.config, text, 'allow');
    expect(errors).toEqual([]);
    const { events } = await hub.catchUp(this.sid, last);
    for (const event of events) if (event.type === 'harness_session') this.session = event.id;
    this.record.push({ role: 'user', text }, { role: 'assistant', text: answer, tools });
  }

  /**
   * Dudor is named by its engine alone, a shell hands over its session with the view's record, and
   * the remaining engine needs its transcript read from the page.
   */
  async source(): Promise<TransferSource> {
    if (this.engine === 'dudor') return { zazeduz: { engine: 'pro' } };
    if (this.engine !== 'zazeduz') return { shell: this.engine, session: this.session, record: this.record };
    return { zazeduz: { transcript: (await app.page.evaluate((sid) => window.kq.agent.transcript(sid), this.sid))! } };
  }

  /**
   * Transfers the chat and then turns this object into the target's chat, as a view would. A
   * refused transfer throws with its reason and leaves the fields untouched.
   */
  async move(to: string): Promise<TransferDone> {
    const as = newSid();
    const result = await hub.transfer({ sid: this.sid, root, from: await this.source(), to, as });
    if (!result.ok) throw new Error(result.error);
    // This has to run before `engine` is overwritten, since `config` is derived from it. Between
    // two shells the chat keeps its sid, for example from claude to codex in mode `session`; in
    // the other cases it goes on under the new one.
    if (this.config.engine !== 'harness' || ['portable', 'zazeduz'].includes(result.mode)) this.sid = as;
    Object.assign(this, { engine: to, session: result.session ?? '' });
    // A new array instead of a push, so that a copy made with `Object.assign` does not write its
    // transfer into the original's record.
    this.record = [...this.record, { role: 'assistant', xfer: true }];
    if (result.chat) {
      const loaded = [this.sid, JSON.stringify(result.chat.transcript)] as const;
      await app.page.evaluate(([sid, json]) => window.kq.agent.load(sid, JSON.parse(json)), loaded);
    }
    return result;
  }
}

/** The shells' session files, with their contents. */
const sessionFiles = () =>
  Object.fromEntries(
    ['.claude/projects', '.codex/sessions']
      .map((folder) => app.sandbox.path('home', folder))
      .filter(existsSync)
      .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => [`${parentPath}/${name}`, readFileSync(`${parentPath}/${name}`, 'utf8')]),
  );

describe.each(Object.keys(RUNS))('a word told to %s', (engine) => {
  const word = `heron-of-${engine}`;
  // Holds the promise, not the chat, so the first target starts the telling and the later ones
  // wait for the same result.
  let told: Promise<Chat> | undefined;

  async function tell(): Promise<Chat> {
    const chat = new Chat(engine);
    await chat.say(`Keep the word ${word}.`, RUNS[engine]!('echo plover'), 'Kept, says the kestrel.');
    return chat;
  }

  // For claude this leaves codex, cursor and zazeduz; for dudor it leaves claude, codex and
  // cursor.
  const targets = ['claude', 'codex', 'cursor', ...(['zazeduz', 'dudor'].includes(engine) ? [] : ['zazeduz'])];
  it.each(targets.filter((to) => to !== engine))('is once in the next request of %s', LONG, async (to) => {
    told ??= tell();
    // A copy for each target, since `move` changes the fields and the told chat must remain at its
    // source engine.
    const chat = Object.assign(new Chat(engine), await told);
    // A move between shells keeps the sid, so without a new one the targets would share a single
    // chat.
    if (chat.config.engine === 'harness') chat.sid = newSid();
    const before = sessionFiles();
    const { mode, card } = await chat.move(to);
    // A target that is not in the table, such as codex, falls through to `session`.
    expect(mode).toBe({ cursor: 'portable', zazeduz: 'zazeduz' }[to] ?? 'session');
    // At most one file may be new, the one named on the card, and the old files must keep their
    // contents. Without a file the spread adds nothing, so nothing may have changed.
    expect(sessionFiles()).toEqual({ ...before, ...(card.to.file && { [card.to.file]: expect.any(String) }) });

    await chat.say('Which word?');
    // 0 would mean that something was lost and 2 that it was sent twice. The command's output is
    // just "plover", so `echo plover` counts the call and not its result.
    expect([word, 'echo plover', 'says the kestrel'].map(timesSent)).toEqual([1, 1, 1]);
  });
});

it('goes back and forth with only what is new, also after compactions', LONG, async () => {
  const chat = new Chat('claude');
  await chat.say('The first word is alder.');
  const claude = chat.session;
  const { session: codex } = await chat.move('codex');
  await chat.say('The second word is birch.');
  // The two items are the message about birch and its answer; what Claude said before the move is
  // in its own session already.
  expect(await chat.move('claude')).toMatchObject({
    mode: 'resume',
    session: claude,
    card: { handoff: { items: 2 } },
  });
  await chat.say('The third word is cedar.');
  expect(['alder', 'birch', 'While you were away'].map(timesSent)).toEqual([1, 1, 1]);

  const back = await chat.move('codex');
  expect(back).toMatchObject({ mode: 'resume', session: codex, card: { handoff: { injected: true, items: 2 } } });
  await chat.say('The fourth word is elm.');
  // The heading is missing this time because the handoff was injected into the session instead of
  // being put before the message.
  expect(['alder', 'birch', 'cedar', 'While you were away'].map(timesSent)).toEqual([1, 1, 1, 0]);

  // The chat is on codex when the loop begins, so the first round compacts codex and moves to
  // claude, and the second does the reverse.
  for (const [to, word] of [
    ['claude', 'fir'],
    ['codex', 'hazel'],
  ] as const) {
    // Answers the request for a summary that `compact` makes, so it must be queued before that
    // call.
    model.reply(`The summary names a ${word}tree.`);
    expect(await hub.compact({ sid: chat.sid, root, harness: chat.harness })).toEqual({ ok: true });
    await chat.say(`After that comes ${word}wood.`);
    const { mode, card } = await chat.move(to);
    expect([mode, card.notes.at(-1), card.from.branched]).toEqual(['resume', 'compacted', undefined]);
    await chat.say('Which words?');
    // The summary and what followed it have to arrive once each, and the three old words must not
    // come a second time from the target's own session.
    expect([`${word}tree`, `${word}wood`, 'alder', 'birch', 'cedar'].map(timesSent)).toEqual([1, 1, 1, 1, 1]);
  }
});

it('sends the block again after a rollback of the message that carried it', LONG, async () => {
  const chat = new Chat('claude');
  await chat.say('Begin.');
  await chat.move('codex');
  await chat.say('Codex hears of a larch.');
  await chat.move('claude');
  await chat.say('A slip of the pen.');
  // Takes back the turn that carried the block about the larch, so the target's session no longer
  // knows of it.
  const rolled = await hub.rollback({ sid: chat.sid, root, harness: chat.harness, turns: 1 });
  chat.session = rolled.ok ? rolled.session : '';
  await chat.say('Once more.');
  expect(['larch', 'A slip'].map(timesSent)).toEqual([1, 0]);
  // The second message shows that the block was sent again for one message and not for each that
  // follows.
  await chat.say('And again.');
  expect(timesSent('larch')).toBe(1);
});

it('sends a block once although its message has failed, and to a fork without that message too', LONG, async () => {
  const chat = new Chat('claude');
  await chat.say('Begin.');
  await chat.move('codex');
  await chat.say('Codex hears of a willow.');
  await chat.move('claude');
  model.always({ error: { status: 400, message: 'No credit' } });
  // Calls `runTurn` directly, because `say` expects a turn without errors. The usual answer is
  // restored in `finally`, or the shared model would go on failing in later tests.
  await runTurn(app.page, chat.sid, chat.config, 'In vain.', 'allow').finally(() => model.always('Noted.'));
  const fork = new Chat('claude');
  const forked = await hub.fork({ sid: chat.sid, root, harness: chat.harness, as: fork.sid });
  fork.session = forked.ok ? forked.session : '';
  for (const each of [chat, fork]) {
    await each.say('Once more.');
    expect(timesSent('willow')).toBe(1);
  }
});

it('keeps the beginning of a chat over two portable moves', LONG, async () => {
  const chat = new Chat('zazeduz');
  await chat.say('The first word is rowan.');
  // A configuration that cannot be parsed makes the move to codex fall back to portable. `finally`
  // writes the good one again for this chat and the later tests.
  app.sandbox.write({ 'home/.codex/config.toml': 'no TOML' });
  const { card } = await chat.move('codex').finally(() => connectCodex(model, app.sandbox.home));
  expect(card.notes.at(-1)).toBe('portableFallback:provider');
  await chat.say('The second word is maple.');
  expect(timesSent('rowan')).toBe(1);
  await chat.move('cursor');
  await chat.say('Which words?');
  // The second handoff must take over the contents of the first without wrapping it, which would
  // give the heading twice.
  expect(['rowan', 'maple', '# Lumivane handoff'].map(timesSent)).toEqual([1, 1, 1]);
});

it('undoes a transfer at once, and asks first when the target has gone on', LONG, async () => {
  const first = new Chat('claude');
  await first.say('Begin.');
  const { sid, session } = first;
  for (const goesOn of [false, true]) {
    // Both rounds begin from the same chat: the copy takes the move, while `first` stays on claude
    // with its session.
    const chat = Object.assign(new Chat('claude'), first);
    const { id = '', to } = (await chat.move('codex')).card;
    if (goesOn) {
      await chat.say('Go on.');
      // Without `force` a target that has gone on is not removed, and the ledger entry checked
      // below is still there.
      expect(await hub.transferUndo({ id, sid })).toMatchObject({ ok: false, code: 'continued' });
    }
    // One entry in the second round as well, so the undo in the first round has removed its own.
    expect(await hub.transferLedger({ sid })).toMatchObject([{ id }]);
    const undone = await hub.transferUndo({ id, sid, force: goesOn });
    expect(undone).toEqual({ ok: true, removed: true, restore: { shell: 'claude', session } });
    expect(existsSync(to.file!)).toBe(false);
  }
});

it('lists the turns that do not fit, and the model reads one back', LONG, async () => {
  const chat = new Chat('claude');
  // Ten characters taken 700 times make 7,000, too much for the handoff under the cap set at the
  // start. The word comes after them, so it is missing when the turn is merely listed.
  await chat.say(`${'Long ago. '.repeat(700)}The oldest word is yew.`);
  await chat.say('The newest word is oak.');
  expect((await chat.move('cursor')).card.handoff).toMatchObject({ complete: false, turns: 2, listed: 1 });
  const asked = model.requests.length;
  await chat.say('Which words?', acpDoes.mcp('app_thread_read', { item: '1.1' }), 'Yew and oak.');
  // The turn makes two requests: the first ends with the handoff block, the second with what the
  // tool read back.
  const [block, page] = model.requests.slice(asked).map(({ last }) => last);
  expect([/is oak/.test(block!), /is yew/.test(block!), /is yew/.test(page!)]).toEqual([true, false, true]);
});

it('lets a hit reach no shell while blocking is on', LONG, async (test) => {
  const chat = new Chat('zazeduz');
  await chat.say('Call 13812345678.');
  await hub.privacySet({ block: true });
  // The setting belongs to the shared application, so it is taken back even when the test fails.
  test.onTestFinished(async () => void (await hub.privacySet({ block: false })));
  const before = [sessionFiles(), model.requests.length];
  for (const to of ['claude', 'codex']) await expect(chat.move(to)).rejects.toThrow('命中即拦截');

  await chat.move('cursor');
  // Listens only after the move, because the move to cursor has given the chat a new sid.
  const next = await listenTo(app.page, chat.sid, root);
  next.harness.shell = 'cursor';
  // Not awaited, since the turn is held at the privacy gate and ends only after `stop`.
  const turn = next.send('Harmless words');
  const { gate = '' } = await next.event('privacy_hit');
  expect(await hub.privacyDecide(chat.sid, gate, 'send')).toEqual({ ok: false, reason: 'blocked' });
  await next.stop();
  await turn;
  expect([sessionFiles(), model.requests.length]).toEqual(before);
});

it('leaves the shells’ folders as they were when the disk is full', LONG, async () => {
  // Six characters taken 400,000 times make 2,400,000, well over the limit of 1,000,000 bytes per
  // file.
  const from = { zazeduz: { transcript: [{ role: 'user', content: 'Long. '.repeat(400_000) }] } };
  // The colon with nothing after it sets the soft limit alone. The hard limit stays, so the soft
  // one can be raised again afterwards.
  const limit = (bytes: unknown) => execFileSync('prlimit', [`--pid=${app.process.pid}`, `--fsize=${bytes}:`]);
  const before = sessionFiles();
  limit(1_000_000);
  const results = [];
  for (const to of ['claude', 'codex']) results.push(await hub.transfer({ sid: newSid(), root, from, to }));
  // Lifted before the checks, so a failed check does not leave the limit on for the next test.
  limit('unlimited');
  expect(results).toMatchObject([{ ok: false }, { ok: false }]);
  expect(sessionFiles()).toEqual(before);
});

it('leaves no half of a session when it is killed while writing, and clears up at the next start', LONG, async () => {
  const move = (transcript: object[]) =>
    hub.transfer({ sid: newSid(), root, from: { zazeduz: { transcript } }, to: 'codex' });
  const said = { role: 'user', content: 'Long. '.repeat(2000) };
  // A small move first, to learn from its card in which folder the watcher has to wait.
  const { card } = (await move([said])) as TransferDone;
  const before = sessionFiles();
  const added = () => Object.keys(sessionFiles()).filter((name) => !(name in before));
  // Where the kill lands is a matter of timing, so the round is repeated until it leaves a `.tmp`
  // file behind.
  for (;;) {
    const workerData = { folder: dirname(card.to.file!), pid: app.process.pid };
    const killer = new Worker(KILL_AT_CHANGE, { eval: true, workerData });
    // The move may start only when the watcher is in place, or its first change could go unseen.
    await once(killer, 'message');
    // 2,500 messages of 12,000 characters make 30 million, which keeps the writing going long
    // enough to be hit. The call can't be answered by a killed application, so its rejection is
    // swallowed.
    move(Array(2500).fill(said)).catch(() => {});
    await once(app.process, 'exit');
    if (added().some((name) => name.endsWith('.tmp'))) break;
    // The kill came too late and found a whole session.
    for (const name of added()) rmSync(name);
    app = await app.restart();
    ({ hub } = await listenTo(app.page, '', root));
  }
  expect(added()).toHaveLength(1);
  // `toMatchObject` lets the one extra file pass but still checks that the older sessions are
  // unchanged.
  expect(sessionFiles()).toMatchObject(before);
  app = await app.restart();
  // The folders are compared only after the new start has answered a call to the ledger; the
  // answer itself is not used.
  await app.page.evaluate(() => window.kq.agent.corvash.transferLedger({ sid: 'any' }));
  expect(sessionFiles()).toEqual(before);
});
