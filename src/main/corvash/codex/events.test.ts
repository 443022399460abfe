/*
 * Runs the real Codex against a scripted model and checks what reaches the chat. The first test
 * follows a turn with a sub-agent from thinking to usage, the second stops a turn while its
 * sub-agents are busy. In both, main thread and sub-agents send their requests to the same model,
 * so a header decides whose script answers.
 */
import { expect, it } from 'vitest';
import type { ModelRequest, Reply } from '../../../../tests/harness/fake-model.ts';
import { codex, openShellChat, until } from '../../../../tests/harness/shell-chat.ts';

it('shows the thinking, patch, sub-agent and usage of the real Codex, and misses no field', {
  timeout: 120_000,
}, async (test) => {
  const { deps, model, turn } = await openShellChat(test, codex, { level: 'bypass' });
  const logged: unknown[] = [];
  deps.log = (_sid, ...parts) => logged.push(...parts);
  const main: Reply[] = [
    { thinking: ['Let me ', 'see'], ...codex.write('a.txt', 'tide\n') },
    { tools: [{ name: 'collaboration.spawn_agent', args: { task_name: 'scout', message: 'Look around' } }] },
    { tools: [{ name: 'collaboration.wait_agent', args: {} }] },
    { text: 'All done', usage: { input: 120, cached: 30, output: 50 } },
  ];
  const child: Reply[] = [codex.run('echo hi'), { text: 'Nothing here' }];
  // The two threads run side by side, so the order of requests is not fixed and each takes from
  // its own list.
  const next = ({ headers }: ModelRequest) => (headers['x-openai-subagent'] ? child : main).shift()!;
  // One function for each scripted reply, six in all.
  model.reply(...[...main, ...child].map(() => next));
  const { of, said } = await turn('Go');

  const joined = (pieces: object[]) => pieces.map((piece) => ('text' in piece ? piece.text : '')).join('');
  const folded = of('sub').map(({ ev }) => ev);
  expect([joined(of('thinking_delta')), joined(folded), said()]).toEqual(['Let me see', 'Nothing here', 'All done']);
  expect(of('tool_result')).toMatchObject([{ diff: expect.stringContaining('+tide') }]);
  expect(of('tool_end')).toMatchObject(['write_file', 'task'].map((name) => ({ name, isError: false })));
  expect(folded).toContainEqual(expect.objectContaining({ type: 'tool_end', name: 'bash', isError: false }));
  expect(of('assistant_end')).toMatchObject([{ usage: { input: 120, cacheRead: 30, output: 50 } }]);
  // The mapper's feed logs this key when it misses a field.
  expect(logged).not.toContain('codex-field-missing');
});

it('stops the sub-agents with their turn', { timeout: 120_000 }, async (test) => {
  const { deps, model, send, started, processes } = await openShellChat(test, codex, { level: 'bypass' });
  const followed: unknown[] = [];
  // `push` gives the new length, so this records the follow-on and also returns true.
  deps.follow = (_sid, spec) => followed.push(spec) > 0;
  const spawns = ['runs', 'thinks'].map((name) => ({
    name: 'collaboration.spawn_agent',
    args: { task_name: name, message: 'Look around' },
  }));
  // There is a single child reply: the first sub-agent to ask runs `tail`, the other finds the
  // list empty and stalls.
  const [main, child]: Reply[][] = [[{ tools: spawns }], [codex.run('tail -f /dev/null')]];
  const next = ({ headers }: ModelRequest): Reply =>
    (headers['x-openai-subagent'] ? child : main)!.shift() ?? { text: 'Hm', end: 'stall' };
  model.reply(...Array(8).fill(next));
  const run = send('Go');
  await started('tail -f /dev/null');
  // Four requests: the main thread's spawn, its next one, which stalls, and one from each
  // sub-agent.
  await until(() => model.requests.length === 4);
  run.ctl.abort!();
  await run.ended;
  await until(async () => !(await processes()).some(({ command }) => command.includes('tail')));
  // The two stalled requests, of the main thread and of one sub-agent, must be broken off. The
  // other sub-agent was waiting for its command.
  await until(() => model.requests.filter(({ aborted }) => aborted).length === 2);
  // Still four requests and no follow-on: nothing went on after the stop.
  expect([model.requests.length, followed]).toEqual([4, []]);
});
