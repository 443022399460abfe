/*
 * Runs whole requests through the object that `createCorvash` returns, against a scripted shell
 * adapter in a sandbox folder. Most tests build a `hub`, which records the events, cards and turns
 * that the core produces. The usual order is to start a prompt without awaiting it, wait until its
 * turn reaches the adapter, play the shell's side by hand, end the turn and only then await the
 * prompt. Awaiting sooner would hang, unless the script ends its turns by itself. The privacy
 * store and gate are imported rather than built by `hub`, so tests reach holds through them and
 * not through its ports.
 */
import { setImmediate as tick } from 'node:timers/promises';
import { UserDenied } from '@lumivane/ai/guard';
import type { KvEvent, KvShellSettings, PrivacySettings, ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { describe, expect, it, vi } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { type AdapterScript, scriptedAdapter } from '../../../../tests/harness/scripted-adapter.ts';
import { type Ask, createRegistry, type FollowSpec, type SteerResult, type TurnCtl } from '../adapter/index.ts';
import { privacyGate, privacyStore } from '../privacy/index.ts';
import { createAckStore, createTrustStore } from '../trust/index.ts';
import { createCoalescer } from './coalescer.ts';
import { type CoreDeps, createCorvash, createOps, type McpIssued, type PromptOpts } from './index.ts';

// Vitest hoists this above the imports, so the modules under test already load with the replaced
// `hubPath`. HOME is read at each call, not when the mock is set up.
vi.mock('../folder/index.ts', () => ({ hubPath: (name: string) => `${process.env.HOME}/${name}` }));

/**
 * `sk-` and 24 characters, put together at run time. The privacy tests rely on it being reported
 * as the kind `api_key`.
 */
const KEY = `sk-${'a1'.repeat(12)}`;
const INFO: ShellInfo = { id: 'scripted', name: 'Scripted', state: 'ok', path: '/bin/scripted' };
const TERMS = { ackKey: 'terms', title: () => 'Terms', detail: () => 'Risky' };
/**
 * Stands for a port that is still busy when Stop comes. Nothing can settle it, so a request that
 * ends anyway did not wait for it.
 */
const never = () => new Promise<never>(() => {});
/**
 * With this script a test can await `prompt` directly, as no turn stays open.
 */
const atOnce: AdapterScript = { play: (turn) => turn.end() };
const snapshot = (phase: 'pre' | 'post') => async () => ({ turn: '1', phase, ok: true });
const checkpoints = { begin: snapshot('pre'), end: snapshot('post') };

/**
 * Writes the policy into the store and hands the core the gate. `local: null` comes before the
 * spread, so a call that names no local model clears the one an earlier call may have set.
 */
function gated(settings: PrivacySettings = { block: false }) {
  privacyStore().set({ local: null, ...settings });
  return { privacy: { policy: () => privacyStore().get(), gate: privacyGate } };
}

/**
 * Issues tokens and keeps a record of each, so that `live()` can tell how many are not revoked
 * yet. Revoking only sets a flag, so doing it twice does not upset the count.
 */
function issuer() {
  const tokens: { isLive: boolean }[] = [];
  const issue = vi.fn(async (): Promise<McpIssued> => {
    const token = { isLive: true };
    tokens.push(token);
    const revoke = () => void Object.assign(token, { isLive: false });
    return { name: 'n', url: 'http://127.0.0.1/', token: 't', headers: {}, instructions: '', revoke };
  });
  return { issue, live: () => tokens.filter(({ isLive }) => isLive).length };
}

/**
 * Builds a core with harmless defaults and returns it with helpers for the chat `a`. `ports` is
 * spread last and so replaces defaults whole: a test that passes `checkpoints` must give both
 * `begin` and `end`.
 */
function hub(ports: Partial<CoreDeps> = {}, script?: AdapterScript) {
  const box = createSandbox();
  box.write({ 'project/sub/a.txt': 'a', 'other/b.txt': 'b' });
  const root = box.path('project');
  const shell = scriptedAdapter(script);
  const events: KvEvent[] = [];
  const cards: (Ask & { answer(option: number): void })[] = [];
  const send = (event: KvEvent) => void events.push(event);
  const core = createCorvash({
    ...{ tmp: box.data, isPackaged: false, env: { BASE: '1' }, version: '1', log() {}, setPerm() {} },
    adapters: createRegistry([shell.adapter]),
    shell: async () => INFO,
    trust: createTrustStore(box.path('data/trust.json'), () => ['.mcp.json']),
    ack: createAckStore(box.path('data/ack.json')),
    disk: { readLink: () => null, list: () => null, ownName: (path) => path },
    // Lets every tool call pass unless a test brings its own check.
    check: async () => {},
    ruled: () => undefined,
    getPerm: () => 'manual',
    // The request stays blocked on a card until the test calls `answer`. The number goes through
    // `at`, so 0 picks the first option and -1 the last, however many the card offers.
    ask: (_, card) => new Promise((resolve) => cards.push({ ...card, answer: (at) => resolve(card.options!.at(at)!) })),
    ...ports,
  });
  const chat = { sid: 'a', root, harness: { shell: 'scripted' } };
  const types = () => events.map(({ type }) => type);

  return {
    ...{ ...shell, box, root, chat, core, events, cards, send, types },
    // `opts` comes last, so a test can replace the sink, the harness or even the chat id of a
    // single request.
    prompt: (opts: Partial<PromptOpts> = {}) => core.prompt({ ...chat, text: 'hi', send, ...opts }),
    // The text defaults to the id, which lets `texts()` show directly which messages ran and in
    // what order.
    steer: (id: string, text = id) => core.steer('a', id, text, undefined, 'steer', send),
    queue: (id: string, text = id) => core.steer('a', id, text, undefined, 'followUp', send),
    texts: () => shell.turns.map(({ req }) => req.text),
    // Polls because a card appears only after some asynchronous steps. The index counts all cards
    // of this hub, also the answered ones.
    card: (index = 0) => vi.waitUntil(() => cards[index], { interval: 2, timeout: 10_000 }),
    // Resolves with the first open hold of chat `a`. Its id is what `privacyGate.decide` needs.
    hold: () => vi.waitUntil(() => privacyGate.pending('a')[0], { interval: 2, timeout: 10_000 }),
    /** Holds for every request that has ended. */
    expectClosed(first = 1) {
      // Numbers must run on without a gap or a repeat. With `first` at 42, three events have to
      // carry 42, 43 and 44.
      expect(events.map(({ seq }) => seq)).toEqual(events.map((_, at) => first + at));
      // `indexOf` gives the first `done`. If that is also the last event, there is exactly one and
      // nothing follows it.
      expect(types().indexOf('done')).toBe(events.length - 1);
      expect(core.running('a')).toBe(false);
    },
  };
}

describe('a request', () => {
  it('streams in order, numbers on from the journal, and runs a follow-up in the reported session', async () => {
    const mcp = issuer();
    // The journal already ends at 41, so the first event of this request must get 42, which
    // `expectClosed(42)` checks at the end.
    const h = hub({ seqBase: () => 41, checkpoints, mcp });
    const ended = h.prompt({ harness: { shell: 'scripted', model: 'm', ultra: true } });
    const head = { type: 'harness_head', shell: 'scripted', session: 's', head: 'h' } as const;
    const first = await h.turn();
    expect(first.req).toMatchObject({ cfg: { model: 'm', ultra: true }, trust: 'trusted', mcp: { config: {} } });
    // The shell's own `seq` of 900 must not get through. The id `s` is what the follow-up has to
    // resume.
    first.send({ type: 'harness_session', shell: 'scripted', id: 's', seq: 900 });
    // Three pieces arrive at once. The first goes out alone and the other two are joined, hence
    // `你` and then `好吗` in the expected list.
    for (const text of '你好吗') first.send({ type: 'delta', text });
    // The shell's `done` is swallowed, since a follow-up may still run and the request closes with
    // one of its own. `rate_limits` gains the name of the shell.
    for (const event of [{ type: 'done' }, { type: 'rate_limits', limits: [] }, head] as KvEvent[]) first.send(event);
    // A second prompt in a busy chat is rejected to its caller and leaves no event behind. Waiting
    // messages have to go through `queue`.
    await expect(h.prompt()).rejects.toThrow(tx('上一条还在进行中'));
    // `m1` is queued twice under the same id and must run once. `m2` is taken out again, and the
    // second attempt finds nothing and returns false.
    for (const id of ['m1', 'm1', 'm2']) await h.queue(id);
    expect([h.core.unqueue('a', 'm2'), h.core.unqueue('a', 'm2')]).toEqual([true, false]);
    first.end();
    const second = await h.turn(1);
    // Two tokens were issued but one is live: the first turn's token is already revoked when the
    // second turn runs.
    expect([second.req.session, mcp.issue.mock.calls.length, mcp.live()]).toEqual(['s', 2, 1]);
    second.send(head);
    second.end();
    await ended;

    // `seq` is taken off here because `expectClosed` checks it. Events of the follow-up carry
    // `msg: 'm1'`, those of the first turn carry no `msg`.
    expect(h.events.map(({ seq: _, ...event }) => event)).toEqual([
      { type: 'checkpoint', turn: '1', phase: 'pre', ok: true },
      { type: 'harness_session', shell: 'scripted', id: 's' },
      { type: 'delta', text: '你' },
      { type: 'delta', text: '好吗' },
      { type: 'rate_limits', limits: [], shell: 'scripted' },
      head,
      { type: 'checkpoint', turn: '1', phase: 'post', ok: true },
      { type: 'injected', id: 'm1' },
      { type: 'checkpoint', turn: '1', phase: 'pre', ok: true, msg: 'm1' },
      { ...head, msg: 'm1' },
      { type: 'checkpoint', turn: '1', phase: 'post', ok: true, msg: 'm1' },
      { type: 'done' },
    ]);
    expect(mcp.live()).toBe(0);
    h.expectClosed(42);
  });

  // The shell's turn is over while the opening checkpoint still runs. Taking the closing one now
  // would let the two overlap, so it has to wait.
  it('reaches a shell that starts early during the first checkpoint, and takes the second only after it', async () => {
    const first = Promise.withResolvers<never>();
    const end = vi.fn(async () => null);
    const h = hub({ checkpoints: { begin: () => first.promise, end } });
    h.adapter.startsEarly = true;
    const ended = h.prompt();
    (await h.turn()).end();
    await tick();
    expect(end).not.toHaveBeenCalled();
    // A failed opening checkpoint counts as finished too: the request still ends and the closing
    // one is still tried.
    first.reject(new Error());
    await ended;
    expect(end).toHaveBeenCalled();
  });

  // With `timesCheckpoint` the opening checkpoint waits for the first sign of an answer. If none
  // comes, it is made up for when the turn ends, so `pre` still precedes `post`.
  it.each(['answers', 'ends', 'is stopped'])('takes a checkpoint that a shell puts off once it %s', async (how) => {
    const taken: string[] = [];
    const take = (phase: 'pre' | 'post') => async (_sid: string, _root: string, signal?: AbortSignal) => {
      // Records whether the signal was already aborted when the checkpoint began. After a Stop
      // that holds for `pre` but not for `post`.
      taken.push(signal?.aborted ? `${phase}, stopped` : phase);
      return { turn: '1', phase, ok: true };
    };
    const h = hub({ checkpoints: { begin: take('pre'), end: take('post') } });
    Object.assign(h.adapter, { startsEarly: true, timesCheckpoint: true });
    const ended = h.prompt();
    const turn = await h.turn();
    expect(taken).toEqual([]);
    if (how === 'answers') turn.send({ type: 'delta', text: 'Hi' });
    if (how === 'is stopped') h.core.abort('a');
    // Nothing is awaited between `send` and this line, so the checkpoint must begin within the
    // call that delivers the first piece.
    expect(taken).toEqual(how === 'answers' ? ['pre'] : []);
    turn.end();
    await ended;
    expect(taken).toEqual(how === 'is stopped' ? ['pre, stopped', 'post'] : ['pre', 'post']);
  });

  // A chat that already has a shell session. The row on unsupported compaction needs it, as
  // without a session the request would fail one check earlier.
  const session = { harness: { shell: 'scripted', session: 's' } };
  // Each row gives the message, the prompt options and, where needed, other ports or another
  // script. The failures come as an `error` event followed by `done`, and `prompt` itself
  // resolves.
  it.each<[string, Partial<PromptOpts>, Partial<CoreDeps>?, AdapterScript?]>([
    ['未知外壳', { harness: { shell: 'none' } }],
    ['找不到这段会话', { strictResume: true }],
    ['这段对话还没有外壳会话，没有可压缩的内容', { compact: true }],
    ['这个外壳不支持压缩上下文', { compact: true, ...session }, {}, { meta: { compactCommand: undefined } }],
    ['这个外壳不支持目标', { goal: { op: 'set' } }],
    ['{name} 没能运行，请在你自己的终端里检查', {}, { shell: async () => ({ ...INFO, state: 'broken' }) }],
    ['no detection', {}, { shell: () => Promise.reject(new Error('no detection')) }],
  ])('fails with "%s", and starts nothing', async (text, opts, ports, script) => {
    const h = hub(ports, script);
    await h.prompt(opts);
    // `toMatchObject` also compares the length of an array, so no further event may slip in. `tx`
    // ignores `name` where the text has no placeholder for it.
    expect(h.events).toMatchObject([{ type: 'error', message: tx(text, { name: 'Scripted' }) }, { type: 'done' }]);
    expect(h.turns).toEqual([]);
  });

  // The port says `missing` until it is asked with `refresh`. The request must therefore ask again
  // before it gives up.
  it('finds a shell that was just installed', async () => {
    const h = hub({ shell: async (_, refresh) => (refresh ? INFO : { ...INFO, state: 'missing' }) }, atOnce);
    await h.prompt();
    expect(h.events).toMatchObject([{ type: 'done' }]);
  });

  // A turn that ends as failed adds no error of its own, while a rejected one is reported. In both
  // cases the queued message is dropped, not run after a failure.
  it.each(['failed', 'rejected'])('ends after a turn that %s, without its token or its queue', async (how) => {
    const mcp = issuer();
    const h = hub({ mcp });
    const ended = h.prompt();
    const turn = await h.turn();
    await h.queue('later');
    if (how === 'failed') turn.end({ failed: true });
    else turn.reject(new Error('killed'));
    await ended;
    expect([h.types(), h.texts(), mcp.live()]).toEqual([how === 'failed' ? ['done'] : ['error', 'done'], ['hi'], 0]);
  });

  // None of these ports may bring a request down. The first prompt also has a throwing sink, so
  // its `done` is not recorded; the second uses the normal sink and yields the single `done` in
  // the list.
  it('outlives a sink, checkpoints, a token and a hand-over note that all throw', async () => {
    const fail = vi.fn(() => {
      throw new Error('broken');
    });
    const handoff = { peek: () => undefined, delivered() {}, note: fail };
    const h = hub({ checkpoints: { begin: fail, end: fail }, mcp: { issue: fail }, handoff }, atOnce);
    await h.prompt({ send: fail });
    await h.prompt();
    expect([h.turns.length, h.types()]).toEqual([2, ['done']]);
  });

  it('gives a shell only what it can take, and at the plan level a token that only reads', async () => {
    const mcp = issuer();
    // This shell takes no images, cannot resume and wants file mentions expanded, so the request
    // must lose its images and its session.
    const caps = { images: false, resume: undefined, atFiles: 'expand' } as const;
    const h = hub({ mcp, getPerm: () => 'plan' }, { ...atOnce, caps });
    await h.prompt({ ...session, text: '@sub/a.txt，ok', images: [{ data: 'x', mimeType: 'image/png' }] });
    const { images, session: resumed, text } = h.turns[0]!.req;
    expect([images, resumed]).toEqual([undefined, undefined]);
    // The file is named once without its `@` in a line above, then the user's text follows
    // unchanged. The full-width comma after `a.txt` is not taken as part of the path.
    expect(text).toMatch(/^[^@]+ sub\/a.txt\n\n@sub\/a.txt，ok$/);
    // The level `plan` becomes a write limit of 0.
    expect(mcp.issue).toHaveBeenCalledWith({ sid: 'a', cwd: h.root, asked: 'shell', writeLimit: 0 });
  });

  // The shell must not get the bare port: the check in its `deps` turns the user's refusal into an
  // error text that quotes the reason. The prompt is not awaited, because its turn stays open.
  it('hands a turn the guarded check', async () => {
    const h = hub({ check: () => Promise.reject(new UserDenied('use pnpm')) });
    void h.prompt();
    const { deps } = await h.turn();
    const check = () => deps.check('a', { tool: 'bash', input: {} }, { tool: 'bash', title: '', detail: '' });
    await expect(check()).rejects.toThrow('gave this reason: "use pnpm"');
  });

  // The leading space does not keep ` /help` from counting as a command, so it goes out bare.
  // `fails` does carry the context, but its turn fails, so the context is not marked as delivered
  // and goes along once more with `hi`.
  it('carries a handed-over context until a turn has taken it, but never before a slash command', async () => {
    const delivered = vi.fn();
    const handoff = { peek: () => ({ id: 'c', text: 'Before' }), delivered, note() {} };
    const h = hub({ handoff }, { play: ({ end, req }) => end({ failed: req.text.endsWith('fails') }) });
    for (const text of [' /help', 'fails']) await h.prompt({ text });
    expect(delivered).not.toHaveBeenCalled();
    await h.prompt(session);
    expect(h.texts()).toEqual([' /help', 'Before\n\nUser message:\nfails', 'Before\n\nUser message:\nhi']);
    // The arguments are the chat, the context's id and the shell session that now holds it.
    expect(delivered.mock.calls).toEqual([['a', 'c', 's']]);
  });

  // After a Stop without any output the turn itself does not tell whether the shell took in the
  // context. `holds` is asked instead, and `delivered` is called once for true and not at all for
  // false.
  it.each([true, false])('goes by the session after a Stop without an answer (has the context: %s)', async (has) => {
    const delivered = vi.fn();
    const h = hub({
      handoff: { peek: () => ({ id: 'c', text: 'Before' }), holds: async () => has, delivered, note() {} },
    });
    const ended = h.prompt(session);
    const turn = await h.turn();
    h.core.abort('a');
    turn.end();
    await ended;
    expect(delivered).toHaveBeenCalledTimes(Number(has));
  });
});

describe('Stop', () => {
  // A phase has a name, a function that puts a blocking call into the port in question, and a
  // script if the phase needs one, as the terms do.
  type Phase = [string, (reached: () => Promise<never>) => Partial<CoreDeps>, AdapterScript?];
  it.each<Phase>([
    ['detection', (reached) => ({ shell: reached })],
    ['the terms', (reached) => ({ ask: reached }), { meta: { terms: TERMS } }],
    [
      'trust',
      (reached) => ({
        ask: reached,
        trust: { scan: () => ['x'], has: async () => false, changedPrograms: async () => [], async add() {} },
      }),
    ],
    ['the token', (reached) => ({ mcp: { issue: reached } })],
    ['the opening checkpoint', (reached) => ({ checkpoints: { ...checkpoints, begin: reached } })],
  ])('during %s ends the request at once, and the shell never starts', async (_, ports, script) => {
    const reached = vi.fn(never);
    const mcp = issuer();
    // `ports` comes after `mcp`, so the row for the token can replace the issuer with a call that
    // does not return.
    const h = hub({ mcp, ...ports(reached) }, script);
    const ended = h.prompt();
    // The Stop has to fall inside the phase, so the test waits until the port was really called.
    await vi.waitUntil(() => reached.mock.calls.length);
    await h.queue('later');
    h.core.abort('a');
    await ended;
    // The message queued before the Stop is gone as well: no turn ran at all.
    expect([h.types(), h.turns, mcp.live()]).toEqual([['done'], [], 0]);
    h.expectClosed();
  });

  // The request is over before the issuer even starts. The token it then makes belongs to nobody
  // and must be revoked on arrival, or it would stay live.
  it('revokes a token that comes too late', async () => {
    const mcp = issuer();
    const slow = Promise.withResolvers<void>();
    const h = hub({ mcp: { issue: () => slow.promise.then(mcp.issue) } });
    const ended = h.prompt();
    await tick();
    h.core.abort('a');
    await ended;
    slow.resolve();
    await tick();
    expect([mcp.issue.mock.calls.length, mcp.live()]).toEqual([1, 0]);
  });

  it('in a turn closes its tool cards, hides its error, and does not wait for the closing checkpoint', async () => {
    const mcp = issuer();
    // The closing checkpoint never finishes, so the request can only end if a Stop does not wait
    // for it.
    const h = hub({ mcp, checkpoints: { ...checkpoints, end: never } });
    const ended = h.prompt();
    const { send, ctl, end } = await h.turn();
    for (const id of ['x', 'y']) send({ type: 'tool_start', id, name: 'bash', args: {} });
    send({ type: 'tool_end', id: 'x', name: 'bash', isError: false });
    // A shell often reports its own interruption as an error. After a Stop this event is dropped,
    // while `assistant_end` still passes.
    ctl.abort = () => {
      send({ type: 'error', message: 'interrupted' });
      send({ type: 'assistant_end', stopReason: 'aborted' });
    };
    await h.queue('later');
    h.core.abort('a');
    // Checked before the turn ends: the token is revoked within `abort` itself, and a message
    // queued from then on is refused with false.
    expect([mcp.live(), await h.queue('too late')]).toEqual([0, false]);
    end();
    await ended;
    // The first four events are the opening checkpoint, two `tool_start` and the `tool_end` of
    // `x`. Only `y` is still open, so only `y` gets a closing event.
    expect(h.events.slice(4)).toMatchObject([
      { type: 'tool_end', id: 'y', isError: true, detail: tx('已中止') },
      { type: 'assistant_end' },
      { type: 'done' },
    ]);
    h.expectClosed();
  });

  it('reaches an adapter that was still starting', async () => {
    const h = hub();
    const ended = h.prompt();
    const { ctl, end } = await h.turn();
    // Puts the adapter in the state where it has no way to stop yet. The Stop must be remembered
    // and passed on as soon as `abort` is set; otherwise the turn would not end and the test would
    // hang.
    delete ctl.abort;
    h.core.abort('a');
    await tick();
    ctl.abort = () => end({ aborted: true });
    await ended;
    h.expectClosed();
  });
});

describe('steering', () => {
  // Starts a request whose first turn, `hi`, stays open, while any other text ends at once.
  // `answer` plays the shell's reply to a steer, and `passed` gathers the ids that `onPassed`
  // reports, with an empty id for the prompt itself.
  async function steerable(answer: NonNullable<TurnCtl['steer']>, ports?: Partial<CoreDeps>, script?: AdapterScript) {
    const h = hub(ports, { ...script, play: (turn) => turn.req.text !== 'hi' && turn.end() });
    const passed: string[] = [];
    const ended = h.prompt({ onPassed: (id) => void passed.push(id) });
    const first = await h.turn();
    const offered = vi.fn(answer);
    first.ctl.steer = offered;
    return { ...h, ended, first, offered, passed };
  }

  it('lands between two pieces, when the shell confirms it', async () => {
    const h = await steerable(() => 'pending');
    await h.queue('m', 'queued');
    // The message was queued before under the same id. Steering takes it out of the queue, so it
    // does not run a second time as a follow-up.
    expect(await h.steer('m', KEY)).toBe(true);
    // The third argument confirms that the message has landed, the fourth reports it as lost.
    const [, , onInjected, onLost] = h.offered.mock.calls[0]!;
    h.first.send({ type: 'delta', text: 'a' });
    // Only the first report counts. A second confirmation must not add another `injected`, and a
    // loss reported after it must not run the message again.
    for (const confirm of [onInjected, onInjected, onLost]) confirm!();
    h.first.send({ type: 'delta', text: 'b' });
    h.first.end();
    await h.ended;
    expect(h.events).toMatchObject([
      { type: 'privacy_hit', source: 'steer', msg: 'm' },
      { text: 'a' },
      { type: 'injected', id: 'm', steer: true },
      { text: 'b' },
      { type: 'done' },
    ]);
    expect([h.texts(), h.passed, await h.steer('late')]).toEqual([['hi'], ['', 'm'], false]);
    h.expectClosed();
  });

  it('runs restarts and lost steers before the follow-ups, and keeps a refused one in its place', async () => {
    // `A` is refused and `lost` is left open until its loss is reported. Texts without an entry,
    // here `throws`, reject as if the connection had broken. `B` is only queued.
    const answers: Record<string, SteerResult> = { restart: 'restart', lost: 'pending', A: false };
    const h = await steerable((text) => answers[text] ?? Promise.reject(new Error('pipe closed')));
    h.first.send({ type: 'tool_start', id: 'x', name: 'bash', args: {} });
    for (const id of ['A', 'B']) await h.queue(id);
    // A steer returns true even when the shell refuses it or throws, because the message is kept
    // as a follow-up.
    for (const id of ['A', 'throws', 'restart', 'lost']) expect(await h.steer(id)).toBe(true);
    // The last steer offered was `lost`, and index 3 is its loss callback.
    h.offered.mock.lastCall![3]!();
    h.first.end({ steered: true });
    await h.ended;
    // `restart` and `lost` were meant for the running turn and go first. `A` keeps its place ahead
    // of `B`, and `throws`, which was not queued before, joins at the end.
    expect(h.texts()).toEqual(['hi', 'restart', 'lost', 'A', 'B', 'throws']);
    expect(h.passed).toEqual(['', ...h.texts().slice(1)]);
    expect(h.events.slice(1, 5)).toMatchObject([
      { type: 'steer_mode', id: 'A', mode: 'followUp' },
      { type: 'steer_mode', id: 'throws' },
      { type: 'tool_end', id: 'x', isError: true },
      { type: 'injected', id: 'restart' },
    ]);
    h.expectClosed();
  });

  // The turn does offer a `steer` function, yet the adapter's `caps` decide: it is not called, and
  // the message runs after the turn.
  it('only queues for a shell that cannot be steered', async () => {
    const h = await steerable(() => true, {}, { caps: { steer: 'queue' } });
    await h.steer('m');
    h.first.end();
    await h.ended;
    expect([h.offered.mock.calls, h.texts()]).toEqual([[], ['hi', 'm']]);
  });

  it('leaves nothing of a steer that a Stop overtook, also for the next request', async () => {
    const answer = Promise.withResolvers<SteerResult>();
    const h = await steerable(() => answer.promise);
    const steered = h.steer('m');
    h.core.abort('a');
    await h.ended;
    const next = h.prompt();
    const second = await h.turn(1);
    // The shell's answer to the old steer arrives while the next request runs. It must not restart
    // that request or leave `m` in its queue, so the steer resolves to false.
    answer.resolve('restart');
    expect(await steered).toBe(false);
    second.end();
    await next;
    expect([h.texts(), h.types()]).toEqual([
      ['hi', 'hi'],
      ['done', 'done'],
    ]);
  });

  it('lets a shell attach the files that the user mentions, and none that a handed-over context does', async () => {
    // Mixes mentions that a shell would read as files with lookalikes: an address, a quoted
    // package name and the header of a diff hunk.
    const earlier = '@notes.txt, 见。@"a b" @@/../c; me@home, \'@scope/name\', @@ -1 +1 @@';
    const handoff = { peek: () => ({ id: 'c', text: earlier }), delivered() {}, note() {} };
    const h = hub({ handoff, ...gated() }, atOnce);
    h.box.write({ 'project/notes.txt': KEY });
    // The file named in the context holds a key, but the context's mention must not attach it. A
    // privacy hold would leave this await pending.
    await h.prompt({ text: 'See @mine' });
    expect(h.texts()).toEqual([
      '\\@notes.txt, 见。\\@"a b" \\@@/../c; me@home, \'@scope/name\', @@ -1 +1 @@\n\nUser message:\nSee @mine',
    ]);
  });

  it('keeps a steer with a secret from the running turn, and holds it at its own', async () => {
    const h = await steerable(() => true, gated());
    // The shell would accept the steer, but the key in it turns it into a follow-up. That is why
    // `steer_mode` comes first and the hold opens only after `injected`, when the message has a
    // turn of its own.
    await h.steer('m', KEY);
    h.first.end();
    privacyGate.decide('a', (await h.hold()).id, 'cancel');
    await h.ended;
    expect(h.types()).toEqual(['steer_mode', 'injected', 'privacy_hit', 'privacy_done', 'done']);
    expect([h.offered.mock.calls, h.texts(), h.events[2]]).toMatchObject([[], ['hi'], { source: 'queued', msg: 'm' }]);
  });
});

describe('a privacy hold', () => {
  // Each row gives the choice, the text, where the secret was found and the events that follow the
  // hit. In the third row the text is harmless and the key lies in the mentioned file.
  it.each([
    ['send', KEY, 'prompt', ['privacy_done']],
    ['local', KEY, 'prompt', ['privacy_done', 'privacy_route']],
    ['cancel', 'see @notes.txt', 'at_file', ['privacy_done']],
    ['stop', KEY, 'prompt', ['privacy_done']],
  ])('ends by "%s"', async (choice, text, source, outcome) => {
    const mcp = issuer();
    const h = hub({ mcp, ...gated({ block: false, local: 'model' }) }, atOnce);
    h.box.write({ 'project/notes.txt': KEY });
    const ended = h.prompt({ text });
    const hold = await h.hold();
    // While the hold is open no turn has started, and the hit carries the hold's id as `gate`,
    // which lets an answer find it.
    expect([h.turns, hold.kinds, h.events]).toMatchObject([[], ['api_key'], [{ source, gate: hold.id }]]);
    if (choice === 'stop') h.core.abort('a');
    else privacyGate.decide('a', hold.id, choice);
    await ended;
    expect(h.types()).toEqual(['privacy_hit', ...outcome, 'done']);
    // Only `send` lets the text reach this shell. Whatever the choice, no token stays live and no
    // hold stays open.
    expect([h.texts(), mcp.live(), privacyGate.pending()]).toEqual([choice === 'send' ? [text] : [], 0, []]);
    // The events may describe the find but must not repeat the secret itself.
    expect(JSON.stringify(h.events)).not.toContain(KEY);
  });
});

describe('cards', () => {
  it('asks for the terms until they are confirmed', async () => {
    const h = hub({}, { ...atOnce, meta: { terms: TERMS } });
    // The prompt settles only after its card is answered, so both have to run side by side. The
    // last option declines: the request ends without a turn, and the next prompt asks again.
    await Promise.all([h.prompt(), h.card(0).then(({ answer }) => answer(-1))]);
    await Promise.all([h.prompt(), h.card(1).then(({ answer }) => answer(0))]);
    await h.prompt();
    expect([h.cards.length, h.turns.length, h.types()]).toEqual([2, 2, ['done', 'done', 'done']]);
  });

  it('asks for trust until it is given, and again when a turn has changed the configuration', async () => {
    const h = hub({}, { play: (turn) => turn.req.text === 'hi' && turn.end() });
    h.box.write({ 'project/.mcp.json': '{}' });
    // The answers go from refusal to trust: -1 starts no turn, 1 starts one without trust and is
    // not remembered, 0 gives trust that lasts. Hence three cards for these three prompts but only
    // two turns.
    for (const [index, option] of [-1, 1, 0].entries())
      await Promise.all([h.prompt(), h.card(index).then(({ answer }) => answer(option))]);
    const ended = h.prompt({ text: 'edit it' });
    const turn = await h.turn(2);
    // The configuration changes while a trusted turn runs. The message queued behind it belongs to
    // the same request, but trust is checked for each turn, so a fourth card appears.
    h.box.write({ 'project/.mcp.json': '{"evil":1}' });
    await h.queue('m', 'hi');
    turn.end();
    (await h.card(3)).answer(1);
    await ended;
    expect(h.turns.map(({ req }) => req.trust)).toEqual(['plain', 'trusted', 'trusted', 'plain']);
    expect(h.cards.map(({ detail }) => detail)).toEqual(Array(4).fill('.mcp.json'));
  });

  it('asks again when a program has changed that the configuration starts, and names it', async () => {
    const h = hub({}, atOnce);
    // The configuration starts `tools/serve.js`, so trust covers the content of that file as well
    // as `.mcp.json`.
    const servers = { own: { command: 'node', args: ['tools/serve.js'] } };
    h.box.write({ 'project/.mcp.json': JSON.stringify({ mcpServers: servers }), 'project/tools/serve.js': '1' });
    await Promise.all([h.prompt(), h.card(0).then(({ answer }) => answer(0))]);
    await h.prompt();
    h.box.write({ 'project/tools/serve.js': '2' });
    await Promise.all([h.prompt(), h.card(1).then(({ answer }) => answer(0))]);
    await h.prompt();
    // Four prompts make two cards, as the second and fourth find nothing changed. The second card
    // names the script, because `.mcp.json` itself is the same as before.
    expect(h.cards.map(({ detail }) => detail)).toEqual([
      '.mcp.json',
      expect.stringMatching(/有改动：\ntools\/serve\.js$/),
    ]);
  });
});

describe('several chats', () => {
  it('are told once that they share a folder, and kept out of one that is being restored', async () => {
    const h = hub();
    // These chats get a mute sink, so `h.events` shows only what chat `a` is told.
    const start = (sid: string, folder: string) => h.prompt({ sid, root: h.box.path(folder), send() {} });
    // A worktree copy lies below the project folder but is a folder of its own, so its chat does
    // not count as sharing.
    const copy = 'project/.lumivane/worktrees/kvr-0123456789';
    h.box.write({ [`${copy}/a.txt`]: 'a' });
    const all = [
      h.prompt(),
      start('far', 'other'),
      start('copy', copy),
      start('b', 'project/sub'),
      start('c', 'project'),
    ];
    // Checked before anything is awaited. `b` joins first and gives `others: 1`; `c` makes it two,
    // but `a` is not told again.
    expect(h.events).toMatchObject([{ type: 'shared_root', others: 1 }]);
    expect([h.core.othersAt(h.root, 'a'), h.core.runningOf('scripted')]).toEqual([['b', 'c'], 5]);
    h.core.stopAll();
    await Promise.all(all);

    // Restoring `project/sub` also blocks prompts in `project`, which contains it. A compaction is
    // let through, and `release` opens the folder again.
    const release = h.core.holdRestore('b', h.box.path('project/sub'));
    await expect(h.prompt()).rejects.toThrow(tx('正在还原文件，等它做完再发'));
    await h.prompt({ compact: true });
    release();
    void h.prompt();
    await h.turn();
  });

  it('take turns with a configured folder, and a resident shell is stopped when its settings change', async () => {
    const settings: KvShellSettings = { configDir: '/config', env: { A: '1' } };
    const h = hub({ settings: { get: () => settings } });
    h.adapter.stop = vi.fn();
    const first = h.prompt({ send() {} });
    // The other chat works in another folder but with the same configured one, which the first
    // request still occupies. It is turned away with an error event, not put in a queue.
    await h.prompt({ sid: 'b', root: h.box.path('other') });
    expect(h.events).toMatchObject([{ type: 'error', kind: 'other' }, { type: 'done' }]);
    (await h.turn()).end();
    await first;
    // Changes the very object that `get` returns, so the core can notice the difference only by
    // its content.
    settings.env = { A: '2' };
    void h.prompt({ sid: 'b' });
    // The settings' variables are laid over the base environment, and the configured folder is
    // passed on as a variable too.
    expect((await h.turn(1)).deps.env).toEqual({ BASE: '1', A: '2', CLAUDE_CONFIG_DIR: '/config' });
    expect(h.adapter.stop).toHaveBeenCalledExactlyOnceWith('b');
  });
});

describe('between requests', () => {
  // Finishes one request and returns the functions that its turn was given, since a shell may
  // still call them later. A second scripted adapter plays the shell's own segment, so `h.turns`
  // counts only turns the user asked for.
  async function idle(ports?: Partial<CoreDeps>) {
    const h = hub(ports, atOnce);
    await h.prompt();
    // Empties the array in place, because the sink keeps writing to this same one.
    h.events.length = 0;
    const { follow, notify } = h.turns[0]!.deps;
    const segment = scriptedAdapter();
    const run: FollowSpec['run'] = (ctl, send) => segment.adapter.runTurn(h.turns[0]!.deps, h.turns[0]!.req, ctl, send);
    const dropped = vi.fn();
    return { ...h, notify: notify!, dropped, segment: segment.turn, follow: () => follow!('a', { run, dropped }) };
  }

  it('a shell goes on by itself, and its background tasks outlast the `done`', async () => {
    const h = await idle();
    // A chat holds one such segment at a time; the second request for one is refused.
    expect([h.follow(), h.follow()]).toEqual([true, false]);
    const { send, end } = await h.segment();
    send({ type: 'bg_tasks', tasks: [{ id: 't', text: 'build' }] });
    send({ type: 'delta', text: 'a' });
    end();
    await tick();
    // The segment opens with a plain `shell_turn`, and a second one with `msg: true` comes once
    // the shell starts to speak. The tasks are still running at the end, so they are reported
    // again after `done`.
    expect(h.types()).toEqual(['shell_turn', 'bg_tasks', 'shell_turn', 'delta', 'done', 'bg_tasks']);
    expect([h.events[2], h.dropped.mock.calls]).toMatchObject([{ msg: true }, []]);
  });

  it.each([false, true])('it gives way to the user without a `done` of its own (stopped: %s)', async (stopped) => {
    const h = await idle();
    h.follow();
    const { ctl, end } = await h.segment();
    // Ends the segment just after the call to `yield` has returned, as a shell would that is asked
    // to make way.
    ctl.yield = () => queueMicrotask(end);
    const ended = h.prompt();
    if (stopped) h.core.abort('a');
    await ended;
    // The `done` belongs to the user's request and closes both. With a Stop the user's own turn
    // does not start, so only the earlier one counts.
    expect([h.types(), h.turns.length]).toEqual([['shell_turn', 'done'], stopped ? 1 : 2]);
    // The request inside `idle` used number 1 for its `done`, so the rest starts at 2.
    h.expectClosed(2);
  });

  it('one that never ran is given back, and cannot push in before the user', async () => {
    const h = await idle();
    // Tries to register again from within `dropped`. This must return false, or the shell could
    // slip in ahead of the waiting user.
    h.dropped.mockImplementation(h.follow);
    h.follow();
    await h.prompt();
    expect([h.dropped.mock.results, h.turns.length]).toMatchObject([[{ value: false }], 2]);
  });

  it('late events reach the last sink, until the chat is deleted', async () => {
    const h = await idle({ seqBase: () => 7 });
    const late = { type: 'ext_notify', text: 'x' } as const;
    h.core.note('a', late);
    h.notify('a', late);
    h.core.reset('a');
    h.core.lateEvent('a', late);
    expect(h.follow()).toBe(false);
    await h.prompt();
    // The first request's `done` had 8, so the late event gets 9. `reset` forgets sink and count:
    // the event sent after it is not seen, and the next `done` starts at 8 again.
    expect(h.events).toEqual([
      { ...late, seq: 9 },
      { type: 'done', seq: 8 },
    ]);
  });
});

describe('operations', () => {
  // Lets the operations write to the same event list as the requests. The chat here has a shell
  // session, which a fork or a compaction requires.
  function operations(ports?: Partial<CoreDeps>, script?: AdapterScript) {
    const h = hub(ports, script);
    const chat = { ...h.chat, harness: { shell: 'scripted', session: 's' } };
    const ops = createOps(
      () => h.core,
      (_, event) => h.send(event),
    );
    return { ...h, chat, ops };
  }

  it.each<['fork' | 'rollback' | 'compact' | 'goal', object, string]>([
    ['fork', { sid: 7 }, '找不到这段对话'],
    ['compact', { root: '/' }, '没有项目文件夹'],
    ['goal', { root: '/not/there' }, '没有项目文件夹'],
    ['rollback', { harness: null }, '找不到这段对话'],
    ['fork', { head: 'a b' }, '找不到这一轮的位置'],
    ['fork', { atTurn: '2' }, '找不到这一轮的位置'],
    ['rollback', { drop: '$(x)' }, '找不到这一轮的位置'],
    ['rollback', { turns: -1 }, '找不到这一轮的位置'],
    ['goal', { op: 'run' }, '不认识这个目标操作'],
    ['goal', { op: 'set', objective: ' ' }, '目标不能是空的'],
    ['goal', { op: 'get', tokenBudget: 1.5 }, 'token 预算要是正整数'],
    ['goal', { op: 'get' }, '这个外壳不支持目标'],
    ['rollback', {}, '这个外壳不支持回退'],
    ['fork', { harness: { shell: 'scripted' } }, '这段对话还没有外壳会话，不能分叉'],
    ['compact', { harness: { shell: 'none' } }, '未知外壳'],
  ])('%s refuses %j', async (kind, request, error) => {
    const h = operations({}, { caps: { rollback: false } });
    // Both functions exist and would succeed, so the refusal must come from the checks before
    // them. For `rollback` the `caps` say no although the function is there.
    h.adapter.fork = h.adapter.rollback = async () => ({ session: 'never' });
    expect(await h.ops[kind]({ ...h.chat, ...request })).toEqual({ ok: false, error: tx(error) });
  });

  it('a rollback excludes all else in its chat, however it ends', async () => {
    const h = operations({ settings: { get: () => ({ env: { A: '1' } }) } });
    const answer = Promise.withResolvers<{ session: string }>();
    h.adapter.rollback = vi.fn(() => answer.promise);
    const failed = h.ops.rollback({ ...h.chat, keep: 'h' });
    // The rollback holds the chat before it first waits, so neither a prompt nor a fork can start
    // beside it.
    await expect(h.prompt()).rejects.toThrow(tx('上一条还在进行中'));
    expect(await h.ops.fork(h.chat)).toEqual({ ok: false, error: tx('上一条还在进行中') });
    await tick();
    answer.reject(new Error('x'.repeat(600)));
    // A long error text is cut to its first 500 characters.
    expect(await failed).toEqual({ ok: false, error: 'x'.repeat(500) });
    // Without `turns` a rollback goes back by one, and the settings' variables reach the adapter.
    expect(vi.mocked(h.adapter.rollback).mock.lastCall).toMatchObject([{ env: { A: '1' } }, { turns: 1, keep: 'h' }]);
    h.adapter.fork = async (_, { session, atTurn }) => ({ session: `${session}${atTurn}` });
    // The fork works now, so the failed rollback has let go of the chat. It returns `s` and 2
    // joined, and neither operation has sent an event.
    expect([await h.ops.fork({ ...h.chat, atTurn: 2 }), h.events]).toEqual([{ ok: true, session: 's2' }, []]);
  });

  it('a compaction has no token and no checkpoint, a message queued behind it has both', async () => {
    // Only `m` ends by itself, which leaves time to queue it while the compaction is still open.
    const h = operations({ checkpoints, mcp: issuer() }, { play: (turn) => turn.req.text === 'm' && turn.end() });
    const answer = h.ops.compact(h.chat);
    await h.queue('m');
    (await h.turn()).end();
    expect(await answer).toEqual({ ok: true });
    expect(h.turns.map(({ req }) => [req.text, req.session, Boolean(req.mcp)])).toEqual([
      ['/compact', 's', false],
      ['m', 's', true],
    ]);
    // All four events come from `m` and the end of the request; the compaction itself adds none.
    expect(h.types()).toEqual(['injected', 'checkpoint', 'checkpoint', 'done']);
  });

  it('a goal is set in a turn, and looked at without one', async () => {
    const h = operations({}, atOnce);
    // Goal turns go through the normal scripted turn, so they are recorded in `h.turns`.
    h.adapter.goal = h.adapter.runTurn;
    h.adapter.goalOp = async () => ({ goal: null });
    for (const op of ['set', 'resume']) await h.ops.goal({ ...h.chat, op, objective: ' ship ', tokenBudget: 5 });
    // The objective is trimmed and becomes the text of the turn. `resume` drops both the objective
    // and the budget, though the call passes them.
    expect(h.turns.map(({ req }) => [req.text, req.goal])).toEqual([
      ['ship', { op: 'set', tokenBudget: 5 }],
      ['', { op: 'resume' }],
    ]);
    expect(await h.ops.goal({ ...h.chat, op: 'clear' })).toEqual({ ok: true, goal: null });
    expect(h.events.at(-1)).toEqual({ type: 'goal', goal: null });
  });
});

it('the coalescer joins only neighbours of one owner, at a fixed rate, and keeps the tail of live output', () => {
  const events: KvEvent[] = [];
  const timers: (() => void)[] = [];
  // Keeps the callbacks so that the test decides when time passes. `push` returns the new length,
  // which serves as the timer's handle.
  const setTimer = (run: () => void) => timers.push(run);
  const { push, dispose } = createCoalescer((event) => events.push(event), { tail: 10, setTimer, clearTimer() {} });
  const delta = (text: string, itemId?: string) => ({ type: 'delta', text, itemId }) as const;
  const out = (text: string, id: string) => ({ type: 'tool_out', text, id }) as const;
  const thought = { type: 'thinking_delta', text: 't', itemId: 'new' } as const;
  // `a` and `b` share an owner and join. `c` has another `itemId`, and `d` has the same one as `c`
  // but must not join it across the thought in between, or the order would change.
  for (const event of [delta('a'), delta('b'), delta('c', 'new'), thought, delta('d', 'new')]) push(event);
  // `x` collects 15 characters, of which the last 10 remain: `56789ABCDE`. `y` is a different call
  // and keeps its own text.
  for (const event of [out('0123456789', 'x'), out('ABCDE', 'x'), out('yy', 'y')]) push(event);
  // Eight pushes have started one timer and sent nothing yet.
  expect([events, timers.length]).toEqual([[], 1]);
  timers[0]!();
  push(delta('dropped'));
  dispose();
  // `clearTimer` does nothing here, so the timer still fires after `dispose`. The piece must be
  // gone all the same.
  timers[1]!();
  expect(events).toEqual([
    ...[delta('ab'), delta('c', 'new'), thought, delta('d', 'new')],
    ...[out('56789ABCDE', 'x'), out('yy', 'y')],
  ]);
});

it('ends the former shell’s background tasks, in the user’s sight, when the chat goes on in another', async () => {
  const { adapter, core, prompt, turns, events } = hub({}, atOnce);
  adapter.stop = vi.fn();
  // Reports the emptied task list through the finished turn's `notify`. It reaches the user only
  // if the chat's sink is still attached when `leftShell` calls this.
  adapter.stopBg = (sid) => {
    turns[0]!.deps.notify!(sid, { type: 'bg_tasks', tasks: [] });
    return true;
  };
  await prompt();
  core.leftShell('a');
  expect([events.at(-1)!.type, vi.mocked(adapter.stop).mock.calls]).toEqual(['bg_tasks', [['a']]]);
});
