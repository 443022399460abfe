/*
 * Runs whole turns with a shell and a scripted model through a page's bridge, and checks the
 * events, cards, files, processes and model requests that come of them. The tests begin with
 * start, which shares one application unless an environment is passed, and resets the chat id they
 * have in common before listening to it. Replies are queued before the message that uses them, and
 * a test that acts in mid-turn first waits for a card, an event or a process. Event numbers run on
 * over turns, windows and restarts and begin again at 1 after a reset, which many of the checks
 * rely on.
 */
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KvEvent } from '@lumivane/core/channels';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { gate, type Reply, startFakeModel } from '../harness/fake-model.ts';
import { needShells, realShells } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { gitProject, listenTo, processesIn } from './through-bridge.ts';

const sid = '.vibe::hub';
const LONG = { timeout: 240_000 };
const PATIENT = { timeout: 20_000 };

const bash = (command: string): Reply => ({ tools: [{ name: 'Bash', args: { command } }] });
const types = (events: KvEvent[]) => events.map(({ type }) => type);
const textOf = (events: KvEvent[]) => events.map((event) => (event.type === 'delta' ? event.text : '')).join('');

/**
 * Wants consecutive numbers, exactly as many 'done' events as turns, and a 'done' at the end. By
 * default counting begins at the first event given, so a later turn of three events may be 5, 6,
 * 7; passing 1 also demands that nothing is lacking at the start. An empty list throws when the
 * default is read.
 */
function expectWhole(events: KvEvent[], turns = 1, first = events[0]!.seq!): void {
  expect(events.map(({ seq }) => seq)).toEqual(events.map((_, index) => first + index));
  expect(types(events).filter((type) => type === 'done')).toHaveLength(turns);
  expect(events.at(-1)!.type).toBe('done');
}

const withShells = (test: TestContext, more: object = {}, expectedErrors?: RegExp) =>
  renewedApplication(({ claudeEnv }) => ({ env: { ...needShells(test), ...claudeEnv, ...more }, expectedErrors }));
/**
 * Needs a test context to be made, so the first test that can share an application fills it and
 * later ones reuse it.
 */
let renewed: ReturnType<typeof withShells> | undefined;

/** With an environment or expected errors it is an application of its own. */
async function start(test: TestContext, env?: object, expectedErrors?: RegExp) {
  renewed ??= withShells(test);
  const app = await (env ? withShells(test, env, expectedErrors) : renewed)();
  const { page, model, sandbox } = app;
  // The shared application has to outlive the test, so just one with its own environment is ended
  // here.
  if (env) onTestFinished(app.kill);
  const root = gitProject(sandbox, { 'cart.js': 'one\n', 'old.txt': 'old\n' });
  // The tests use the same chat id. Without this reset, events of an earlier test would stay in
  // the shared application and numbering would not begin at 1.
  await page.evaluate((id) => window.kq.agent.reset(id), sid);
  return { app, model, root, sandbox, chat: await listenTo(page, sid, root) };
}

it('numbers a chat without a gap over cards, a second window and a restart', LONG, async (test) => {
  const { app, model, root, chat } = await start(test);
  model.reply(bash('echo two >> cart.js'), 'Added.');
  const first = chat.send('Add a line', 'manual', { cid: 'c1' });
  await chat.openCard();
  // The same cid sent again is taken as a repeat and yields no events, while a new cid during the
  // turn is rejected.
  expect(await chat.send('Add a line', 'manual', { cid: 'c1' })).toEqual([]);
  await expect(chat.send('Another', 'manual', { cid: 'c2' })).rejects.toThrow('上一条还在进行中');
  expect((await chat.hub.status()).chats).toEqual({ [sid]: { run: true, appr: 1, ask: 0 } });

  const other = await listenTo(await app.newWindow(), sid, root);
  // The second window comes in mid-turn: what it missed is fetched from 0, and the rest it hears
  // live. Below, the two are joined at missed.last; if that is 4, live events count from 5, so
  // none is doubled or lost.
  const missed = await other.hub.subscribe(sid, 0);
  await other.answer((await other.openCard()).id, 'allow');
  const turn = await first;
  expectWhole(turn, 1, 1);
  expect(textOf(turn)).toBe('Added.');
  expect(readFileSync(join(root, 'cart.js'), 'utf8')).toBe('one\ntwo\n');
  expect(await chat.cards()).toMatchObject([{ closed: 'allow' }]);
  await other.event('done');
  expect([...missed.events, ...(await other.events()).filter(({ seq }) => seq! > missed.last)]).toEqual(turn);
  expect((await chat.hub.status()).chats[sid]).toEqual({ run: false, appr: 0, ask: 0, end: { n: 1, failed: false } });

  const again = await listenTo((await app.restart()).page, sid, root);
  // The listener after the restart takes over the first one's harness so that its next message
  // continues that conversation; the last check finds the earlier 'Added.' in the request.
  again.harness = chat.harness;
  // The number passed is the last one already seen. Counting starts at 1, so catching up from 2
  // begins with number 3, which is turn[2].
  expect(await again.hub.catchUp(sid, 2)).toEqual({ events: turn.slice(2), last: turn.length, reset: false });
  model.reply('Still here.');
  expectWhole([...turn, ...(await again.send('And now?'))], 2);
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('Added.');
});

it('leaves no process and no card after a Stop in any phase or a killed shell, and goes on', LONG, async (test) => {
  const { app, model, root, chat, sandbox } = await start(test);
  const works = (name: RegExp) => processesIn(root).filter(({ program }) => name.test(program));
  const until = (found: () => unknown) => expect.poll(found, PATIENT).toBeTruthy();
  const asked = () => model.request(model.requests.length);
  const sleeping = () => until(() => works(/sleep$/)[0]);
  const killShell = () => process.kill(processesIn(root).find(({ program }) => program === realShells.claude)!.pid, 9);
  const question = {
    question: 'Which?',
    header: 'Pick',
    options: ['a', 'b'].map((label) => ({ label, description: '' })),
  };
  const asking = { tools: [{ name: 'AskUserQuestion', args: { questions: [{ ...question, multiSelect: false }] } }] };
  const isRunning = () => until(() => app.page.evaluate((sid) => window.kq.agent.running(sid), sid));

  // Each row holds a phase, the model's reply, a wait until the phase is reached and, where it is
  // not a Stop, the way to end it. A null reply is replaced by one behind a gate that nobody
  // opens, so the turn cannot finish by itself before it is ended.
  const phases: [string, Reply | null, () => Promise<unknown>, (() => unknown)?][] = [
    ['while the hub loads', null, isRunning],
    ['while the shell starts', null, () => until(() => works(/claude$/)[0])],
    ['before the reply', { after: gate() }, asked],
    ['in the text', { text: ['Half', gate()] }, () => until(async () => textOf(await chat.events()).endsWith('Half'))],
    ['at a card', bash('touch never'), chat.openCard],
    ['at a question', asking, () => chat.event('ask_user')],
    ['in a command', bash('env sleep 600'), sleeping],
    ['killed at a card', bash('touch never'), chat.openCard, killShell],
    ['killed in a command', bash('env sleep 600'), sleeping, killShell],
  ];
  for (const [phase, reply, reached, end = chat.stop] of phases) {
    model.always(reply ?? { after: gate() });
    // The phase's name also picks the level: one that ends in 'command' runs with 'bypass', so the
    // sleep starts without a card, while the others ask. Renaming a row can therefore change what
    // it tests.
    const sent = chat.send(phase, phase.endsWith('command') ? 'bypass' : 'manual');
    await reached();
    await end();
    const turn = types(await sent);
    expect(turn.indexOf('done'), phase).toBe(turn.length - 1);
    // A Stop is an ordinary end without an error; a killed shell must report one, and still close
    // the turn with 'done'.
    expect(turn.includes('error'), phase).toBe(end === killShell);
    await expect.poll(() => processesIn(root), { ...PATIENT, message: phase }).toEqual([]);
    expect(
      (await chat.cards()).filter(({ closed }) => !closed),
      phase,
    ).toEqual([]);
    // A chat may be absent from the status, which counts as having no open card or question.
    expect((await chat.hub.status()).chats[sid] ?? { appr: 0, ask: 0 }, phase).toMatchObject({ appr: 0, ask: 0 });

    // Replaces the gated reply of the phase, and shows that the chat takes another turn after
    // being cut off there.
    model.always('Going on.');
    expect(textOf(await chat.send('Go on')), phase).toBe('Going on.');
  }
  // Events without a number are left out; the rest must run from 1 through all phases with no gap,
  // though every other turn was cut off.
  const numbered = (await chat.events()).filter(({ seq }) => seq);
  expect(numbered.map(({ seq }) => seq)).toEqual(numbered.map((_, index) => index + 1));
  expect(existsSync(join(root, 'never'))).toBe(false);
  expect(readdirSync(sandbox.path('data/corvash/run')).filter((name) => name.endsWith('.json'))).toEqual([]);
});

it.for(['kill', 'quit'] as const)('ends the turn of an application that had to %s', LONG, async (how, test) => {
  const { app, model, root, chat, sandbox } = await start(test);
  model.reply(bash('env sleep 600'));
  // The application goes away under this message, so its rejection is swallowed; otherwise it
  // would surface as an unhandled one.
  chat.send('Wait', 'bypass').catch(() => {});
  await expect.poll(() => processesIn(root).some(({ program }) => program.endsWith('sleep')), PATIENT).toBe(true);
  // Read while the first page is still there, because the listener after the restart is handed
  // this session to go on with.
  const session = (await chat.event('harness_session')).id;
  await app[how]();
  await expect.poll(() => processesIn(root), PATIENT).toEqual([]);

  const again = await listenTo((await app.restart()).page, sid, root);
  again.harness.session = session;
  const { events } = await again.hub.subscribe(sid, 0);
  // The turn that was cut off comes back closed, with an end for the command that was sleeping.
  // Together with the next turn it must give two 'done' events, numbered from 1.
  expect(types(events)).toContain('tool_end');
  expect(readdirSync(sandbox.path('data/corvash/run')).filter((name) => name.endsWith('.json'))).toEqual([]);
  model.reply('Back.');
  const next = await again.send('Go on');
  expect(textOf(next)).toBe('Back.');
  expectWhole([...events, ...next], 2, 1);
});

it('forgets a chat that is reset while it runs, and starts it afresh', LONG, async (test) => {
  const { app, model, root, chat, sandbox } = await start(test);
  model.reply(bash('touch never'), 'Fresh.');
  const sent = chat.send('Do it');
  await chat.openCard();
  await app.page.evaluate((sid) => window.kq.agent.reset(sid), sid);
  // The reset itself closes the running turn with one 'done'. The check is repeated once the send
  // has settled, since the end of the shell must not add a second.
  expect(types(await chat.events()).filter((type) => type === 'done')).toHaveLength(1);
  await sent;
  expect(types(await chat.events()).filter((type) => type === 'done')).toHaveLength(1);
  expect([processesIn(root), readdirSync(sandbox.path('data/corvash/runs'))]).toEqual([[], []]);
  expect((await chat.hub.status()).chats).toEqual({});
  // Drops the old session so that the message opens a new conversation, whose numbers start at 1
  // again.
  chat.harness.session = undefined;
  expectWhole(await chat.send('Again'), 1, 1);
});

it('restores a turn with its conversation, undoes that, and compacts', LONG, async (test) => {
  const { model, root, chat } = await start(test);
  const { hub } = chat;
  const place = { sid, root };
  const state = () => [readdirSync(root).sort().join(' '), readFileSync(join(root, 'cart.js'), 'utf8')];
  // Four replies for three messages: 'Hello.' answers the first, the command and 'Changed.' serve
  // the second, and 'Anew.' is left for the question after the restore.
  model.reply('Hello.', bash('echo two > cart.js; rm old.txt; echo "<svg/>" > new.svg'), 'Changed.', 'Anew.');
  await chat.send('Hi');
  // Taken before the second turn, so it marks the point in the conversation to which the restore
  // goes back.
  const keep = (await chat.event('harness_head')).head;
  await chat.send('Change things', 'bypass');
  const { turn } = await chat.event('checkpoint');
  // The command overwrote cart.js, created new.svg and removed old.txt, hence M, A and D in the
  // order of their names.
  expect(await hub.cpTurn({ ...place, turn })).toMatchObject({
    files: [{ status: 'M' }, { status: 'A' }, { status: 'D' }],
  });
  expect((await chat.event('tool_media')).media).toEqual([join(root, 'new.svg')]);
  // The six characters of the tag and the newline that echo adds make 7 bytes. A script in the
  // same project gives null instead.
  expect(await hub.mediaInfo(join(root, 'new.svg'))).toMatchObject({ size: 7 });
  expect(await hub.media(join(root, 'cart.js'))).toBeNull();

  const plan = await hub.cpPlan({ ...place, turn });
  if (!plan.ok) throw new Error(plan.error);
  const request = { ...place, token: plan.token, harness: chat.harness };
  // Each case is spread last, so it replaces one field or adds a bad rollback to an otherwise good
  // request. The refusals must not use up the plan: the proper restore below succeeds with the
  // same token.
  for (const [wrong, error] of [
    [{ rollback: { drop: '../x' } }, '找不到这一轮的位置'],
    [{ token: 'abcdef12' }, '还原的确认已经过期，请重新查看改动'],
    [{ root: '/' }, '没有项目文件夹'],
  ] as const)
    expect(await hub.cpRestore({ ...request, ...wrong })).toEqual({ ok: false, error });
  const restored = await hub.cpRestore({ ...request, rollback: { keep } });
  if (!restored.ok) throw new Error(restored.error);
  expect(state()).toEqual(['.git cart.js old.txt', 'one\n']);
  expect(await hub.cpUndo({ ...place, undo: restored.undo })).toEqual({ ok: true, files: 3 });
  expect(state()).toEqual(['.git cart.js new.svg', 'two\n']);

  // The undo brought back the files but not the dropped turn. Going on in the restored session,
  // the model is shown 'Hello.' and not 'Changed.'.
  chat.harness.session = restored.session;
  await chat.send('What did you say?');
  expect(JSON.stringify(model.requests.at(-1)!.body.messages).match(/Hello\.|Changed\./g)).toEqual(['Hello.']);
  model.always('<summary>We said hello.</summary>');
  expect(await hub.compact({ ...place, harness: chat.harness })).toEqual({ ok: true });
  // Three messages and the compaction, which counts as a turn with its own 'done', make 4.
  expectWhole(await chat.events(), 4, 1);

  const copy = await hub.worktree(place);
  if (!copy.ok) throw new Error(copy.error);
  expect(await hub.worktreeFinish({ sid, root: copy.root })).toEqual({ ok: true, removed: true });
  expect(await hub.cpPrune(place)).toMatchObject({ ok: true });
  expect(await hub.cpList(place)).toEqual({ ok: true, list: [] });
});

it(
  'keeps a key in a message, a mentioned file or an interjection from the model while blocking is on',
  LONG,
  async (test) => {
    const { app, model, root, chat, sandbox } = await start(test);
    const key = `ghp_${'a1B2c3D4e5F6'.repeat(3)}`;
    writeFileSync(join(root, 'notes.txt'), `Use ${key}\n`);
    await chat.hub.privacySet({ block: true });
    const held = async () => {
      await expect.poll(() => chat.hub.privacyPending(sid), PATIENT).toHaveLength(1);
      return (await chat.hub.privacyPending(sid))[0]!.id;
    };
    // Covers a key typed in the message and one in a mentioned file, given up once by cancelling
    // and once by a Stop.
    for (const [text, giveUp] of [
      [`My key is ${key}`, (id: string) => chat.hub.privacyDecide(sid, id, 'cancel')],
      ['Read @notes.txt', chat.stop],
    ] as const) {
      const sent = chat.send(text);
      const id = await held();
      // With blocking on, 'send' is refused and the message stays held, so it still has to be
      // given up below for the turn to end.
      expect(await chat.hub.privacyDecide(sid, id, 'send')).toEqual({ ok: false, reason: 'blocked' });
      await giveUp(id);
      expectWhole(await sent);
    }
    expect(model.requests).toEqual([]);

    // Keeps the reply open after its first word, so that the interjections arrive while the turn
    // is running.
    const hold = gate();
    model.always({ text: ['Well', hold] });
    const sent = chat.send('Hello');
    await chat.event('delta');
    const steer = () =>
      app.page.evaluate(([sid, key]) => window.kq.agent.steer(sid!, 'm', key!, [], 'steer'), [sid, key]);
    // The same id is sent twice and accepted twice, yet held expects exactly one pending item: a
    // repeat is not held again.
    expect([await steer(), await steer()]).toEqual([true, true]);
    hold.open();
    await chat.hub.privacyDecide(sid, await held(), 'cancel');
    expectWhole(await sent);
    const journals = sandbox.path('data/corvash/runs');
    expect(JSON.stringify(model.requests) + readFileSync(join(journals, readdirSync(journals)[0]!))).not.toContain(key);

    // With blocking off the key is still held for a decision, but now 'send' lets it through to
    // the model.
    await chat.hub.privacySet({ block: false });
    const allowed = chat.send('Read @notes.txt');
    await chat.hub.privacyDecide(sid, await held(), 'send');
    await allowed;
    expect(JSON.stringify(model.requests)).toContain(key);
  },
);

it('calls a user who has walked away to a card, once', LONG, async (test) => {
  const { app, model, chat } = await start(test, { KQ_KVR_FAKE_IDLE: '300' });
  const [helper] = app.page.context().serviceWorkers();
  const shown = () => helper!.evaluate('chrome.notifications.getAll().then(Object.keys)');
  model.reply(bash('touch a'), 'Refused, then.');
  const sent = chat.send('Do it');
  const { id } = await chat.openCard();
  // One card gives one note. The click takes the note away while the card stays open, and no
  // second note may come in its place.
  await expect.poll(shown, PATIENT).toEqual(['note-1']);
  await helper!.evaluate(`chrome.notifications.onClicked.dispatch('note-1')`);
  await expect.poll(shown, PATIENT).toEqual([]);

  await chat.answer(id, 'deny', 'Not that file');
  await sent;
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('Not that file');
});

it('hands the card of a closed window to one that subscribes, and refuses what is malformed', LONG, async (test) => {
  const malformed = /corvash:fork with a wrong argument/;
  // An empty environment still counts as one, so this test gets its own application, which is
  // where the expected error pattern applies.
  const { app, model, root, chat, sandbox } = await start(test, {}, malformed);
  const { hub } = chat;
  const page = await app.newWindow();
  const owner = await listenTo(page, sid, root);
  model.reply(bash('touch made'), 'Made.');
  owner.send('Do it').catch(() => {});
  await owner.openCard();
  await page.close();
  // Waits until a single window is left, so that the card has lost its owner before the other
  // window subscribes and takes it over.
  await app.windows(1);
  await hub.subscribe(sid);
  await chat.answer((await chat.openCard()).id, 'allow');
  await chat.event('done');
  expect(existsSync(join(root, 'made'))).toBe(true);

  // An id of 201 characters, another of 101, a missing argument and a plain http address get
  // ordinary answers rather than rejections.
  expect(await hub.subscribe('x'.repeat(201), 0)).toEqual({ events: [], last: 0, reset: false });
  expect(await hub.askAnswer(sid, 'x'.repeat(101), {})).toEqual({ ok: false, reason: 'bad' });
  expect(await hub.fork(null as never)).toEqual({ ok: false, error: '找不到这段对话' });
  expect(await hub.pushSet('custom', 'http://example.com')).toEqual({ ok: false, mode: 'off' });

  await app.page.evaluate(
    ([sid, root]) => window.kq.agent.configure(sid!, { root: root!, engine: 'harness', harness: { shell: 'claude' } }),
    ['.vibe::moved', root],
  );
  // The folder moves after the chat was configured with it, so the prompt meets a path that no
  // longer exists.
  renameSync(root, sandbox.path('moved'));
  await app.page.evaluate(() => window.kq.agent.prompt('.vibe::moved', 'Hello'));
  const conversation = () =>
    app.page.evaluate(async () => {
      const now = await window.kq.agent.sync.look('.vibe::moved');
      if (!now || now === 'gone') return now;
      // The stored parts are message objects separated by commas without the surrounding brackets,
      // which are added here to parse them as an array.
      const messages = JSON.parse(`[${await new Blob(now.content!.messages as BlobPart[]).text()}]`);
      return { ...now.shown, error: messages.at(-1).error };
    });
  await expect.poll(conversation, PATIENT).toMatchObject({ running: false, error: 'No project folder' });
});

it('shows the reviewing model no message that was held back, and counts what it costs', LONG, async (test) => {
  await using reviewer = await startFakeModel('{"verdict":"ask","reason":"Unsure"}');
  const { model, chat } = await start(test, reviewer.env);
  // Cancelled first, so that the chat already has a held message when the reviewing model is asked
  // about the next turn.
  const held = chat.send(`Never sent: ghp_${'a1B2c3D4e5F6'.repeat(3)}`, 'auto');
  await chat.hub.privacyDecide(sid, (await chat.event('privacy_hit')).gate!, 'cancel');
  await held;

  model.reply(bash('npm publish'), 'Refused, then.');
  const sent = chat.send('Ship the shop', 'auto');
  // The reviewer's verdict is 'ask', so even at the level 'auto' the command waits for the user at
  // a card.
  await chat.answer((await chat.openCard()).id, 'deny');
  expect((await sent).filter(({ type }) => type === 'usage')).toMatchObject([{ usage: { calls: 1 } }]);
  const shown = JSON.stringify(reviewer.requests);
  expect([shown.includes('Ship the shop'), shown.includes('Never sent')]).toEqual([true, false]);
});
