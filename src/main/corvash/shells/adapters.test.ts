// What every adapter must do, judged by its real shell where that can be had. A new adapter joins the list.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KvEvent } from '@lumivane/core/channels';
import { describe, expect, it, type TestContext } from 'vitest';
import { gate, textOf } from '../../../../tests/harness/fake-model.ts';
import {
  acpShell,
  claudeCode,
  codex,
  openShellChat,
  type ShellChat,
  until,
} from '../../../../tests/harness/shell-chat.ts';
import { needCodexSandbox } from '../../../../tests/harness/shells.ts';

const SHELLS = [claudeCode, codex, acpShell()];
/**
 * Never ends by itself, and its text is easy to find in the list of processes.
 */
const ENDLESS = 'tail -f /dev/null';
const WELL = { aborted: false, failed: false };

/**
 * All messages of the latest request, joined. This is what the model was really told, earlier
 * turns included.
 */
const heard = ({ model }: ShellChat) => model.requests.at(-1)!.body.messages.map(textOf).join('\n');

/**
 * Cards that were started but have no end with the same id. A finished turn must leave none,
 * however it ended.
 */
const openCards = (events: KvEvent[]) =>
  events.filter(
    (start) => start.type === 'tool_start' && !events.some((end) => end.type === 'tool_end' && end.id === start.id),
  );

/**
 * The reply must match exactly, so leftovers of an earlier turn would show.
 */
async function expectGoesOn(chat: ShellChat): Promise<void> {
  chat.model.always('Still here');
  const next = await chat.turn('Go on');
  expect([next.result, next.said()]).toEqual([WELL, 'Still here']);
}

/**
 * A process may outlive its turn, so the adapter is told to stop before the wait. After that no
 * card may be open and no `.json` record may remain in `run`.
 */
async function expectNothingLeft(chat: ShellChat): Promise<void> {
  await chat.adapter.stop?.(chat.target().sid);
  await chat.processesGone();
  expect(chat.approvals.open).toBe(0);
  const run = join(chat.deps.tmp, 'run');
  expect(existsSync(run) ? readdirSync(run).filter((name) => name.endsWith('.json')) : []).toEqual([]);
}

// The tests run side by side, so each opens a chat of its own and shares no state with the others.
describe.for(SHELLS.map((shell) => [shell.info.name, shell] as const))(
  '%s',
  { timeout: 180_000, concurrent: true },
  ([, shell]) => {
    it('streams a reply, writes what is allowed, and tells the model why a command was denied', async (test) => {
      const chat = await openShellChat(test, shell);
      const file = join(chat.root, '笔记.txt');
      // Answers are used in order: the write is allowed, the command denied with a reason.
      chat.approvals.answers.push('allow', { reason: 'not today' });
      // The text comes in two pieces before the first tool call and ends after the second. Joined,
      // it must read `先写好了`.
      chat.model.reply({ ...shell.write(file, '你好\n'), text: ['先', '写'] }, shell.run('touch ran'), '好了');
      const turn = await chat.turn('Write it');

      expect([turn.result, turn.said()]).toEqual([WELL, '先写好了']);
      expect(chat.approvals.shown.map(({ tool }) => tool)).toEqual(['write_file', 'bash']);
      // Each card must belong to the tool call that the turn reported, in the same order.
      expect(chat.approvals.shown.map(({ call }) => call)).toEqual(turn.of('tool_start').map(({ id }) => id));
      // The folder holds no `ran`, so the denied command did not run.
      expect([readdirSync(chat.root), readFileSync(file, 'utf8')]).toEqual([['笔记.txt'], '你好\n']);
      expect(turn.of('tool_end')).toMatchObject([{ isError: false }, { name: 'bash', isError: true }]);
      if (!shell.isAcp) {
        expect(turn.of('tool_result')).toMatchObject([{ diff: expect.stringContaining('+你好') }]);
        expect(heard(chat)).toContain('not today');
      }
      expect(turn.of('assistant_end')).toMatchObject([{ stopReason: 'stop', usage: { calls: 1 } }]);
      // `done` may be the last event but must not come earlier.
      expect(turn.events.slice(0, -1)).not.toContainEqual({ type: 'done' });
      await expectNothingLeft(chat);
    });

    it.runIf(!shell.isAcp)('shows the output and exit code of a command, without its secrets', async (test) => {
      const chat = await openShellChat(test, shell, { level: 'bypass' });
      // The shell puts the token together as it runs, so the command itself holds no complete one.
      // The output `sk-made-up-0123456789 left` must come back as `*** left`, which shows that the
      // output is masked.
      chat.model.reply(shell.run('echo sk-$(echo made-up-0123456789) left; exit 3'), 'Failed');
      const turn = await chat.turn('Run it');
      expect(turn.of('tool_end')).toMatchObject([{ isError: true, exitCode: 3, output: '*** left' }]);
    });

    it('refuses a write at the level plan, without a card', async (test) => {
      const chat = await openShellChat(test, shell, { level: 'plan' });
      chat.model.reply(shell.write(join(chat.root, 'a.md'), 'a'), 'Refused');
      expect((await chat.turn('Write it')).result).toEqual(WELL);
      // Neither a file nor a card: the refusal must come without asking anyone.
      expect([readdirSync(chat.root), chat.approvals.shown]).toEqual([[], []]);
    });

    it('resumes its session', async (test) => {
      const chat = await openShellChat(test, shell);
      chat.model.reply('First answer');
      await chat.turn('First question');
      const { session } = chat.state;
      // Ends whatever still runs, so that the next turn has to find the conversation through its
      // session, not in a living process.
      await expectNothingLeft(chat);
      await expectGoesOn(chat);
      // The order matters: old question, old answer, new question. The `s` flag lets the dots
      // cross line breaks.
      expect(heard(chat)).toMatch(/First question.*First answer.*Go on/s);
      expect(chat.state.session).toBe(session);
    });

    it.for([
      ['starts anew', false, ''],
      ['holds on to it when it must', true, '11111111-2222-4333-8444-555555555555'],
    ] as const)('says that a session is lost, and %s', async ([, strictResume, kept], test) => {
      const chat = await openShellChat(test, shell);
      // An id that no shell has given out, so looking it up must fail.
      chat.state.session = '11111111-2222-4333-8444-555555555555';
      chat.model.always('Hi');
      const turn = await chat.turn('Hello', { strictResume });
      // Such a shell goes on within the same turn and puts the notice before the reply. It reports
      // an empty id first, which gives up the old session, then the new one of 36 characters.
      if (shell.isAcp && !strictResume) {
        // It needs no second message for that.
        expect([turn.result, turn.said()]).toEqual([WELL, '（找不到之前的会话，已开始新的）\n\nHi']);
        return expect(turn.of('harness_session').map(({ id }) => id.length)).toEqual([0, 36]);
      }
      expect(turn.of('error')).toMatchObject([{ message: expect.stringContaining('会话') }]);
      // The turn fails either way. Only a strict one keeps the id; otherwise it is emptied, so
      // that the next turn can start anew.
      expect([turn.result.failed, chat.state.session]).toEqual([true, kept]);
    });

    it.runIf(!shell.isAcp)('forks and rolls back, and the model then knows just the kept turns', async (test) => {
      const chat = await openShellChat(test, shell);
      const { adapter, deps, state } = chat;
      const heads: string[] = [];
      for (const word of ['ALPHA', 'BETA', 'GAMMA']) {
        chat.model.reply('Noted');
        // The last head of a turn marks the position after it, so `heads[0]` stands behind ALPHA
        // and `heads[2]` behind GAMMA.
        heads.push((await chat.turn(word)).of('harness_head').at(-1)!.head);
      }
      // Taken before `remembered` changes the session in the chat's state, so that both the fork
      // and the rollback start from the session with three turns.
      const original = chat.target();
      // Asks the model something in the given session and picks the known words out of the
      // request. What is missing there has been forgotten.
      async function remembered({ session }: { session: string }) {
        state.session = session;
        await expectGoesOn(chat);
        return heard(chat).match(/ALPHA|BETA|GAMMA/g);
      }
      expect(await remembered(await adapter.fork!(deps, { ...original, head: heads[0] }))).toEqual(['ALPHA']);
      // A fork must get a session of its own, or going on in it would change the original.
      expect(state.session).not.toBe(original.session);
      // Takes back one turn: GAMMA's position is dropped and BETA's becomes the last.
      const back = await adapter.rollback!(deps, { ...original, turns: 1, drop: heads[2], keep: heads[1] });
      expect(await remembered(back)).toEqual(['ALPHA', 'BETA']);
    });

    type Turn = ReturnType<ShellChat['send']>;
    /** Codex keeps a turn that did not end well, so there it has a position too. */
    const strayHeads = (turn: Turn) => (shell === codex ? [] : turn.of('harness_head'));
    // `arrange` prepares the model and the answers before the message is sent, and `reached`
    // settles once the turn is in that phase. The last two are used again below through
    // `slice(-2)`, so they must stay last.
    const phases: [
      phase: string,
      arrange: (chat: ShellChat, test: TestContext) => void,
      reached: (chat: ShellChat, turn: Turn) => unknown,
    ][] = [
      ['before it has started', () => {}, () => {}],
      ['while it starts', () => {}, (chat) => until(async () => (await chat.processes()).length)],
      ['while the model is silent', ({ model }) => model.always({ after: gate() }), ({ model }) => model.request(0)],
      ['while the model writes', ({ model }) => model.reply({ text: ['Half', gate()] }), (_, turn) => until(turn.said)],
      [
        'while a card waits',
        ({ model }) => model.reply(shell.run('touch ran')),
        (chat) => until(() => chat.approvals.open),
      ],
      [
        'while a command runs',
        (chat, test) => {
          if (shell === codex) needCodexSandbox(test);
          // Without this answer a card would wait and the command would not start.
          chat.approvals.answers.push('allow');
          // The shell ignores both signals and `tail` inherits that, so a polite request to end is
          // not enough.
          chat.model.reply(shell.run(`trap '' INT TERM; ${ENDLESS}`));
        },
        (chat) => chat.started(ENDLESS),
      ],
    ];

    it.for(phases)('stops %s, leaves nothing, and goes on', async ([, arrange, reached], test) => {
      const chat = await openShellChat(test, shell);
      // Set before `arrange`, as the first two phases prepare no reply of their own. The model
      // then stays silent and the turn can't end before it is stopped.
      chat.model.always({ after: gate() });
      arrange(chat, test);
      const turn = chat.send('Work');
      await reached(chat, turn);
      turn.ctl.abort!();

      // A turn that was stopped has not failed, even if its process had to be killed.
      expect(await turn.ended).toEqual({ aborted: true, failed: false });
      expect([strayHeads(turn), openCards(turn.events)]).toEqual([[], []]);
      // Early phases have no cards, and then nothing is checked here.
      for (const card of turn.of('tool_end')) expect(card).toMatchObject({ isError: true, detail: '已中止' });
      // Awaited before the adapter's own stop, so that the end of the command must come from the
      // abort.
      await until(async () => !(await chat.processes()).some(({ command }) => command.includes(ENDLESS)));
      await expectNothingLeft(chat);
      // Hidden leftovers in the temporary folder count too.
      const hidden = () => readdirSync(chat.deps.env.TMPDIR!).filter((name) => name.startsWith('.'));
      // Polled, because leftovers may take a moment to vanish. An empty root also shows that
      // `touch ran` had no effect.
      await test.expect.poll(() => [...readdirSync(chat.root), ...hidden()], { timeout: 10_000 }).toEqual([]);
      await expectGoesOn(chat);
    });

    it.for(phases.slice(-2))(
      'reports a shell that is killed %s, leaves nothing, and goes on',
      async ([, arrange, reached], test) => {
        const chat = await openShellChat(test, shell);
        arrange(chat, test);
        const turn = chat.send('Work');
        await reached(chat, turn);
        // Long enough for the command to be on record.
        await new Promise((resolve) => setTimeout(resolve, 2500));
        // Picks the shell itself by its path or by its `app-server` ending, not the command it
        // runs. `SIGKILL` can't be caught, so the shell has no chance to tidy up.
        process.kill(
          (await chat.processes()).find(
            ({ command }) => command.includes(shell.info.path!) || command.endsWith(' app-server'),
          )!.pid,
          'SIGKILL',
        );

        expect(await turn.ended).toEqual({ aborted: false, failed: true });
        // Exactly one error, and the cards are closed although the shell could no longer report
        // their end.
        expect([turn.of('error').map(({ kind }) => kind), openCards(turn.events)]).toEqual([['crash'], []]);
        await expectNothingLeft(chat);
        await expectGoesOn(chat);
      },
    );

    it('takes an interjection into the running turn', async (test) => {
      const chat = await openShellChat(test, shell, { level: 'bypass' });
      // `begun` shows that the command runs, and it waits for `go`. The turn thus stays open for
      // as long as the test needs.
      chat.model.reply(shell.run('touch begun; until [ -e go ]; do sleep 0.1; done'), 'Turned');
      const turn = chat.send('Work');
      await until(() => existsSync(join(chat.root, 'begun')));
      const injected = () => turn.events.push({ type: 'injected', id: 'aside' });
      // An adapter either answers true, when the message is taken at once, or calls `injected`
      // later. The count of 1 below fails if both happen, or neither.
      if ((await turn.ctl.steer!('Turn left', [], injected)) === true) injected();
      // Written only after the interjection has been handed over, so that it falls within the
      // turn.
      writeFileSync(join(chat.root, 'go'), '');

      expect([await turn.ended, turn.said(), turn.of('injected').length]).toEqual([WELL, 'Turned', 1]);
      expect(turn.of('tool_end')).toMatchObject([{ isError: false }]);
      // The request after the command must carry it, so it has reached the model and not just the
      // list of events.
      expect(heard(chat)).toContain('Turn left');
    });

    it.for([
      [{ error: { status: 401, message: 'invalid x-api-key' } }, 'auth'],
      [{ overflow: true }, 'context_full'],
    ] as const)('reports the model’s refusal %j once, and not as its reply', async ([reply, kind], test) => {
      const chat = await openShellChat(test, shell);
      chat.model.always(reply);
      const turn = await chat.turn('Hello');
      // The refusal must not show up as text of the reply, and a turn that failed has no position
      // to go back to, except with Codex.
      expect([turn.result.failed, turn.said(), strayHeads(turn)]).toEqual([true, '', []]);
      const inWords = { message: expect.stringMatching(kind === 'auth' ? /还没有登录/ : /context length/) };
      // A list of one matches only a single error, hence "once". For an ACP shell the words are
      // compared, for the others the kind.
      expect(turn.of('error')).toMatchObject([shell.isAcp ? inWords : { kind }]);
    });

    it('reports a program that is gone', async (test) => {
      const chat = await openShellChat(test, shell);
      // Only the path is replaced, so everything up to the launch goes as usual and the launch
      // itself fails.
      const turn = await chat.turn('Hello', { info: { ...shell.info, path: join(chat.home, 'gone') } });
      expect(turn.of('error')).toMatchObject([{ kind: 'crash', message: expect.stringContaining('ENOENT') }]);
      // A launch that failed must leave no record behind either.
      await expectNothingLeft(chat);
    });
  },
);
