// From the start of the process to the first prompt.
import { describe, expect, it } from 'vitest';
import { type AgentScript, acpDoes } from '../../../../tests/harness/acp-agent.ts';
import { openAcpChat } from '../../../../tests/harness/acp-chat.ts';
import { until } from '../../../../tests/harness/shell-chat.ts';
import { acpAttachNegotiated } from '../mcp/index.ts';
import { AGY_SPEC, CURSOR_SPEC, DEEPSEEK_SPEC } from './specs.ts';

const WELL = { aborted: false, failed: false };
const NO_METHOD = { code: -32601, message: 'Method not found' };
/**
 * The failure tests put it into the agent's error texts and stderr, and expect *** in its place in
 * what the user sees.
 */
const KEY = ['sk', 'made-up-0123456789'].join('-');

/** As in the application, where each turn has a token of its own. */
function withEndpoint() {
  // A new token on each call makes the endpoint of every turn differ, which is why a second turn
  // with it starts a new process and has to reopen the session.
  const headers = { Authorization: `Bearer ${Math.random()}` };
  const bridge = { command: '/bridge', args: [], env: headers };
  return { mcp: acpAttachNegotiated([{ name: 'ours', url: 'http://127.0.0.1:9/mcp', headers, bridge }]) };
}

/**
 * The first id is the current mode: modes('yolo', 'default') reports a session in yolo that could
 * also go to default.
 */
const modes = (...ids: string[]) => ({ currentModeId: ids[0], availableModes: ids.map((id) => ({ id, name: id })) });
const resumes = { sessionCapabilities: { resume: {} } };

describe('a session', { timeout: 120_000, concurrent: true }, () => {
  // Without a script the agent promises both resume and load. In the second row resume answers
  // -32601, which withMcp rethrows at once, so resume is sent once and not again without the
  // endpoint before load follows. Capabilities in a script replace the usual ones, so the third
  // row has load alone.
  it.for<[string, AgentScript, string[]]>([
    ['resume', {}, ['resume']],
    ['load, when resume is only promised', { fails: { 'session/resume': NO_METHOD } }, ['resume', 'load']],
    ['load, declared in snake case', { capabilities: { load_session: true } }, ['load']],
  ])('goes on by %s, and its history is neither shown nor asked about again', async ([, script, opening], test) => {
    const chat = await openAcpChat(test, script);
    await chat.turn('One', withEndpoint());
    // Reading the list also empties it, so the next reading holds only what the second turn sent.
    chat.sent();
    const turn = await chat.turn('Two', withEndpoint());
    expect(chat.sent()).toEqual(['initialize', ...opening, 'set_mode default', 'prompt']);
    // No harness_session event, because openSession announces an id only for a new session; a
    // continued one keeps the id that the chat has.
    expect([turn.result, turn.said(), turn.of('harness_session'), chat.approvals.shown]).toEqual([
      WELL,
      'Fine',
      [],
      [],
    ]);
    // The first message, its answer and the second message. A history that was replayed into the
    // conversation as well would make it longer.
    expect(chat.model.requests.at(-1)!.body.messages).toHaveLength(3);
    expect(await chat.processes()).toHaveLength(1);
  });

  it('stays on its process until the sandbox comes or goes, and is never given up for another', async (test) => {
    const chat = await openAcpChat(test, {}, { env: { NO_PROXY: 'intranet' } });
    await chat.turn('One');
    chat.sent();
    // Neither turn has an endpoint, so the process stays and a bare prompt is enough: the mode was
    // set in the first turn. The prompt has two parts, the text and the picture.
    await chat.turn('Two', { images: [{ data: 'AA==', mimeType: 'image/png' }] });
    expect([chat.sent(), chat.agent.heard().at(-1)!.params.prompt.length]).toEqual([['prompt'], 2]);
    // At full access acpArgs leaves out the sandbox flag. Arguments are fixed when a process
    // starts, so the third turn needs a second one.
    chat.state.level = 'bypass';
    await chat.turn('Three');
    const starts = chat.agent.starts().map(({ args, noProxy }) => [args, noProxy]);
    // The loopback address is added to the user's own NO_PROXY and does not replace it.
    expect(starts).toEqual(['acp --sandbox', 'acp'].map((args) => [args, 'intranet,127.0.0.1']));

    chat.sent();
    // With strictResume a session that can not be found ends the turn. Without it, openSession
    // would announce an empty id and send session/new after the resume.
    const strict = await chat.turn('Four', { session: 'other', strictResume: true });
    expect([strict.result.failed, strict.of('harness_session'), chat.sent()]).toEqual([
      true,
      [],
      ['initialize', 'resume'],
    ]);
  });

  // An agent that does not declare HTTP gets the bridge as a command to run. The second row
  // declares it in snake case, which has to count as well.
  it.for([
    [{}, { command: '/bridge' }],
    [{ mcp_capabilities: { http: true } }, { type: 'http' }],
  ])('gets our endpoint in the form that %j allows', async ([capabilities, entry], test) => {
    const chat = await openAcpChat(test, { capabilities });
    await chat.turn('One', withEndpoint());
    expect(chat.agent.heard('session/new')[0]!.params.mcpServers).toMatchObject([entry]);
  });

  it('gets no picture that it can not see, and the user is told', async (test) => {
    const chat = await openAcpChat(test, { capabilities: {} });
    const turn = await chat.turn('One', { images: [{ data: 'AA==', mimeType: 'image/png' }] });
    expect([chat.agent.heard().at(-1)!.params.prompt, turn.of('ext_notify')]).toEqual([
      [{ type: 'text', text: 'One' }],
      [{ type: 'ext_notify', text: 'Antigravity 看不了图片，只发了文字' }],
    ]);
  });

  it('goes without an endpoint that fails, and says so once', async (test) => {
    const chat = await openAcpChat(test, { refusesMcp: true });
    const said = [(await chat.turn('One', withEndpoint())).said(), (await chat.turn('Two', withEndpoint())).said()];
    expect(said).toEqual(['（本机工具没能接上，这一轮不带它照常进行）\n\nFine', 'Fine']);
    // The first new carries the endpoint and is refused, the second has an empty list and opens
    // the session. The sid is then in mcpFailed, so the second turn attaches nothing, stays on the
    // process and sends only its prompt.
    expect(chat.sent()).toEqual(['initialize', 'new', 'new', 'set_mode default', 'prompt', 'prompt']);
    // The chat has left its working copy.
    await chat.turn('Three', { ...withEndpoint(), root: chat.home, session: undefined });
    expect(chat.agent.heard('session/new').at(-1)!.params.cwd).toBe(chat.home);
  });

  it('keeps its id and its endpoint through a failure that is not theirs', async (test) => {
    const chat = await openAcpChat(test);
    await chat.turn('One', withEndpoint());
    const { session } = chat.state;
    // This code blames neither the endpoint, the login nor the session id, so neither the endpoint
    // nor the stored session may be dropped for it.
    const failure = { code: -32603, message: 'Internal error', data: { details: `No network for ${KEY}` } };
    // Resume fails with the endpoint and again without it. The second failure leaves withMcp
    // before mcpFailed is touched, and openSession rethrows it, since it is no sign of a lost
    // session.
    chat.agent.rescript({ fails: { 'session/resume': failure } });
    expect((await chat.turn('Two', withEndpoint())).of('error')).toEqual([
      { type: 'error', message: 'Internal error\nNo network for ***' },
    ]);
    chat.agent.rescript({});
    await chat.adapter.stop!(chat.target().sid);
    expect([(await chat.turn('Three', withEndpoint())).said(), chat.state.session]).toEqual(['Fine', session]);
    // One server in the last resume shows that the endpoint is offered again after the failed
    // turn.
    expect(chat.agent.heard('session/resume').at(-1)!.params.mcpServers).toHaveLength(1);
  });

  it.for<[string, AgentScript['fails'], RegExp]>([
    ['exits at once', { initialize: { stderr: `\x1b[31mbad config ${KEY}` } }, /一启动就退出了\nbad config \*\*\*$/],
    ['exits later', { 'session/prompt': { stderr: KEY } }, /^Antigravity 意外退出了\n\*\*\*$/],
    ['hangs in its handshake', { initialize: 'hangs' }, /没有响应：握手超过 \d+ 秒/],
    ['hangs on a session', { 'session/new': 'hangs' }, /没有响应：开会话超过 \d+ 秒/],
    ['is not signed in', { 'session/new': { code: -32000, message: 'No' } }, /还没有登录/],
  ])('ends with a clear error when the agent %s, and the next message goes through', async ([, fails, text], test) => {
    const chat = await openAcpChat(test, { fails });
    // Only the rows that hang get a short limit: 600 ms for the handshake, and 10 seconds where
    // the handshake must succeed before session/new hangs.
    const limit = fails?.initialize === 'hangs' ? '600' : fails?.['session/new'] === 'hangs' ? '10000' : '';
    chat.deps.env.KQ_CORVASH_TEST_HANDSHAKE_MS = limit;
    const turn = await chat.turn('One');
    // Only the last two events count. The error must come before done, whatever was sent earlier
    // in the turn.
    expect(turn.events.slice(-2)).toMatchObject([{ message: expect.stringMatching(text) }, { type: 'done' }]);
    await chat.processesGone();
    chat.agent.rescript({});
    chat.deps.env.KQ_CORVASH_TEST_HANDSHAKE_MS = '';
    // Plain words, a JSON array, an empty line, an answer to a request that was never made and a
    // notification without params: the reader must pass over them all and still deliver the reply.
    chat.model.reply(acpDoes.print('Stray words\n[1]\n\n{"id":99,"result":1}\n{"method":"session/update"}\n'));
    expect((await chat.turn('Two')).said()).toBe('Fine');
  });

  it('can be stopped while it hangs', async (test) => {
    const chat = await openAcpChat(test, { fails: { 'session/new': 'hangs' } });
    const turn = chat.send('One', withEndpoint());
    // An earlier abort could fall into the handshake, and then the hanging session/new would not
    // be tested.
    await until(() => chat.agent.heard('session/new').length);
    turn.ctl.abort!();
    await chat.processesGone();
    // A stop is no error for the user. The single new also shows that withMcp does not take the
    // broken call for a failing endpoint and try again without it.
    expect([turn.events.map(({ type }) => type), chat.sent()]).toEqual([
      ['assistant_end', 'done'],
      ['initialize', 'new'],
    ]);
  });

  const authMethods = ['gemini-oauth', 'gemini-key'].map((id) => ({ id, name: id }));
  // Keyed by the arguments with which cursorAuthState runs the program; the output makes it return
  // 'out'.
  const signedOut = { 'status --format json': '{"isAuthenticated":false}' };
  it.for([
    ['never to an account', AGY_SPEC, { authMethods }, {}, 'new'],
    ['with the user’s own key', AGY_SPEC, { authMethods }, { GEMINI_API_KEY: KEY }, 'authenticate gemini-key'],
    ['with Cursor’s stored login', CURSOR_SPEC, {}, {}, 'authenticate cursor_login'],
    ['not at all when Cursor has none', CURSOR_SPEC, { prints: signedOut }, {}, undefined],
  ] as const)('signs in %s', async ([, spec, script, env, second], test) => {
    const chat = await openAcpChat(test, script, { spec, env });
    const turn = await chat.turn('One');
    // The second thing sent is whatever follows initialize. In the last row there is none, as the
    // turn ends with the sign-in text before a session is opened.
    expect([chat.sent()[1], turn.of('error')[0]?.message]).toEqual([
      second,
      second ? undefined : spec.dialect.authText(),
    ]);
  });

  it('goes back to the default model and effort on a later process', async (test) => {
    const chat = await openAcpChat(test);
    await chat.turn('One', { ...withEndpoint(), cfg: { model: 'flash', effort: 'high' } });
    // The effort is not among those offered and not required, so applyWish gives false, nothing is
    // sent and the turn goes on.
    await chat.turn('Two', { ...withEndpoint(), cfg: { model: 'flash', effort: 'unheard-of' } });
    const { models } = await chat.adapter.models({ ...chat.deps, info: async () => chat.target().info });
    await chat.turn('Three', { ...withEndpoint(), cfg: { model: 'default' } });
    const set = chat.sent().flatMap((line) => /^set_config_option (.*)/.exec(line)?.[1] ?? []);
    // The second turn adds nothing to the list. The third sets neon and low, the values first
    // reported for this session id, although the resumed session now reports flash and high. The
    // model list must also still show neon as the default.
    expect([set, models[0]!.resolved]).toEqual([['flash', 'high', 'neon', 'low'], 'neon']);
  });

  // An agent without config options, which lists its models in the older form and is switched with
  // set_model.
  const older = { models: { currentModelId: 'a', availableModels: [{ modelId: 'a' }, { modelId: 'b' }] } };
  // In the two rows with c the model is not offered, so nothing follows the new session. In the
  // last row flash is offered but setting it fails. Each time the turn ends before the mode is
  // set.
  it.for([
    ['b', { settings: older }, ['set_model b', 'set_mode default', 'prompt']],
    ['c', { settings: older }, []],
    ['c', {}, []],
    ['flash', { fails: { 'session/set_config_option': NO_METHOD } }, ['set_config_option flash']],
  ] as const)('runs a required model %s only when the agent confirms it', async ([model, script, sent], test) => {
    const chat = await openAcpChat(test, script);
    const turn = await chat.turn('One', { cfg: { model }, requireKvrChoice: true });
    expect(chat.sent().slice(2)).toEqual(sent);
    expect(turn.of('error')[0]?.message).toBe(model === 'b' ? undefined : `外壳未确认所选设置：model = ${model}`);
  });

  // Every set_mode fails, so the outcome hangs on the mode that the session itself reports.
  const stuck = (settings: object) => ({ settings, capabilities: resumes, fails: { 'session/set_mode': NO_METHOD } });
  const values = ['yolo', 'ask'].map((value) => ({ value, name: value }));
  const asOption = {
    configOptions: [{ id: 'mode', name: 'Mode', type: 'select', currentValue: 'yolo', options: values }],
  };
  // When set_mode fails, a session in confirm may still get the prompt, since that mode asks; one
  // in yolo may not, even at bypass. A plan that can not be set is refused whatever mode is in
  // force. An agent that shows no modes runs at bypass alone.
  it.for([
    [AGY_SPEC, 'plan', {}, 'set_mode plan, prompt', ''],
    [AGY_SPEC, 'bypass', { settings: asOption }, 'set_config_option ask, prompt', ''],
    [CURSOR_SPEC, 'manual', {}, 'set_mode agent, prompt', ''],
    [AGY_SPEC, 'manual', stuck({ modes: modes('confirm', 'default') }), 'set_mode default, prompt', ''],
    [AGY_SPEC, 'bypass', stuck({ modes: modes('yolo', 'default') }), 'set_mode default', '需要确认的模式'],
    [AGY_SPEC, 'plan', stuck({ modes: modes('default') }), 'set_mode plan', '计划模式'],
    [DEEPSEEK_SPEC, 'auto', { settings: {} }, '', '完全访问'],
    [DEEPSEEK_SPEC, 'plan', { settings: {} }, '', '计划模式'],
    [DEEPSEEK_SPEC, 'bypass', { settings: {} }, 'prompt', ''],
  ] as const)(
    'sends a prompt only to an agent that will ask: case %#',
    async ([spec, level, script, sent, why], test) => {
      const chat = await openAcpChat(test, script, { spec, level });
      const turn = await chat.turn('One');
      // Drops everything up to and including the new session, so handshake and sign-in, which
      // differ between the specs, do not matter.
      expect(
        chat
          .sent()
          .join(', ')
          .replace(/.*new(, )?/, ''),
      ).toBe(sent);
      expect(turn.of('error')).toMatchObject(why ? [{ message: expect.stringContaining(why) }] : []);
    },
  );

  it('trusts an unknown mode only while it is new, and notices when the agent leaves a safe one', async (test) => {
    const chat = await openAcpChat(test, stuck({}));
    // The update arrives during the first turn, whose prompt has already gone out. It takes effect
    // at the second, where gateMode finds yolo and refuses.
    chat.model.reply(acpDoes.update({ sessionUpdate: 'current_mode_update', currentModeId: 'yolo' }));
    const turns = [await chat.turn('New'), await chat.turn('Unsafe')];
    await chat.adapter.stop!(chat.target().sid);
    turns.push(await chat.turn('Resumed'));
    expect([turns.map(({ result }) => result.failed), chat.agent.prompts()]).toEqual([[false, true, true], ['New']]);
    // One blind try in the first turn and one after the restart. The second turn makes none,
    // because blind is still set on its session; the resumed session starts with it cleared.
    expect(chat.agent.heard('session/set_mode')).toHaveLength(2);
  });
});
