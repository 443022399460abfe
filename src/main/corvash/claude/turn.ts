// One turn is one process of Claude Code, with its own files and token. The next turn resumes its session.
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { KvDeps, Send, TurnCtl, TurnRequest, TurnResult } from '../adapter/index.ts';
import { spawnOpts } from '../environment/index.ts';
import { classifyClaudeStderr } from '../errors/index.ts';
import { errName } from '../processes/index.ts';
import { redactOutput } from '../secrets/index.ts';
import { parseLine, recordOf } from '../streams/index.ts';
import { claudeConfigDir, findClaudeSession, SESSION_ID } from '../transcript/index.ts';
import { createApproval } from './approval.ts';
import { type ClaudeChild, startChild } from './child.ts';
import { devSwitch, hookUrl, turnFiles } from './files.ts';
import { type HookServer, messageOf, withDeadline } from './hook.ts';
import { createSteering, inputLine } from './input.ts';
import { guardInstructions } from './instructions.ts';
import { claudeLaunchArgs, claudeReplayOk, hookEnv, watchHooks } from './launch.ts';
import { watchSkills } from './skills.ts';
import { claudeSessionLost, createClaudeMapper, lostSession, type TaskReducer } from './stream/index.ts';
import { namesCommand, writesUnasked } from './unasked.ts';

const BG_MAX_TASKS = 8;
const BG_MAX_MS = 30 * 60_000;
const CLAUDE_ECHO_WAIT_MS = 4000;
/** How long it may take to exit after its last reply. */
const KILL_DELAY_MS = 10_000;

/** What outlives a turn. */
export interface TurnContext {
  hooks: HookServer;
  tasks: TaskReducer;
  defaultModel: string;
  onModel(model: string): void;
}

/** A timer that runs while a condition holds, from the moment at which it began to hold. */
function createAlarm(ms: number, ring: () => void) {
  let timer: NodeJS.Timeout | undefined;
  return (isDue: boolean): void => {
    if (!isDue) clearTimeout(timer);
    timer = isDue ? (timer ?? setTimeout(ring, ms).unref()) : undefined;
  };
}

function hasRun(event: KvEvent): boolean {
  const card = event.type === 'sub' ? event.ev : event;
  return (
    card.type === 'tool_end' && !card.isError && ['bash', 'read_file', 'write_file', 'edit_file'].includes(card.name)
  );
}

function crashEvents({ session, strictResume }: TurnRequest, tail: string, failure?: Error): KvEvent[] {
  if (session && claudeSessionLost(tail)) return lostSession(strictResume);
  const message = tx('Claude Code 意外退出了') + (failure ? tx('：') + failure.message : tail && `\n${tail}`);
  return [{ type: 'error', ...(classifyClaudeStderr(tail) ?? { kind: 'crash', message }) }];
}

export async function runClaudeTurn(
  deps: KvDeps,
  { hooks, tasks, defaultModel, onModel }: TurnContext,
  request: TurnRequest,
  ctl: TurnCtl,
  exit: Send,
): Promise<TurnResult> {
  const { sid, root, info } = request;
  const result = { aborted: false, failed: false };
  const launched = Promise.withResolvers<void>();
  let child: ClaudeChild | undefined;
  /** The process is being ended, or has ended. */
  let isEnding = false;
  let awaitsEcho = false;
  let wasAsked = false;

  const log = (...parts: unknown[]) => deps.log(sid, ...parts);
  const send: Send = (event) => {
    result.failed ||= event.type === 'error';
    exit(event);
    if (event.type === 'tool_end' && event.name === 'EnterWorktree' && !event.isError)
      exit({
        type: 'ext_notify',
        text: tx('Claude Code 换到了自己的工作副本里。那里的改动没有检查点，回退时不会还原'),
      });
    if (!wasAsked && hasRun(event)) stopUnchecked();
  };
  const mapper = createClaudeMapper(send, { tasks, onModel, strictResume: request.strictResume });
  const steering = createSteering({
    ready: launched.promise,
    mayGo: async (text) => namesCommand(text) && (await request.checkpoint?.()),
    write: (line) => !isEnding && !!child?.isWritable() && child.write(line),
    log,
  });
  const skills = watchSkills(root, deps.env);
  const { excludes, leaksOfFiles, leaksOfMessage } = guardInstructions(root, request.text);
  const runsWithoutHooks = watchHooks();
  const state = { session: mapper.sessionId, isKnownSkill: skills.isKnown, leaksOfFiles };
  const approve = createApproval(deps, request, state, send);
  const { token, revoke } = hooks.register(async (body, parent) => {
    wasAsked = true;
    await request.checkpoint?.();
    const decision = await withDeadline((signal) => approve(body, signal), parent);
    // An answer that came before our signal would send it on to the model, with the interjections that wait.
    if (isEnding) await child?.ended;
    if (decision.allow && recordOf(body.tool_input).command) child?.watchCommands();
    return decision;
  });

  /** From here on no tool runs, and the cards that wait are withdrawn. */
  function beginEnding(detail: string): void {
    isEnding = true;
    mapper.expectInterrupt(detail);
    revoke();
  }

  function stopBackground(notice?: string): boolean {
    if (isEnding) return false;
    beginEnding(tx('已停止'));
    if (notice) send({ type: 'ext_notify', text: notice });
    child?.terminate();
    return true;
  }

  /** An administrator's policy or a wrapper script can switch hooks off over our settings. */
  function stopUnchecked(): void {
    if (isEnding) return;
    beginEnding(tx('已中止'));
    child?.killNow();
    send({
      type: 'error',
      kind: 'other',
      message: tx(
        'Claude Code 用工具前不会先问 Lumivane，这一轮已停下。请检查是不是有管理策略或启动脚本关掉了它的 hooks',
      ),
    });
  }

  /** The shell holds the lines and might still read them, while they are about to be sent again. */
  function giveUpEcho(): void {
    if (isEnding) return;
    log('claude-echo-timeout', steering.count());
    beginEnding(tx('已中止'));
    mapper.finishNow();
    child?.kill();
  }

  const limit = (name: string, usual: number) => Math.max(0, Number(devSwitch(deps, name))) || usual;
  const alarms = {
    echo: createAlarm(limit('ECHO_MS', CLAUDE_ECHO_WAIT_MS), giveUpEcho),
    kill: createAlarm(limit('KILL_MS', KILL_DELAY_MS), () => child?.kill()),
    background: createAlarm(limit('BG_MS', BG_MAX_MS), () => stopBackground(tx('后台任务超过时长上限，已停止'))),
  };

  function map(line: JsonRecord): void {
    try {
      mapper.feed(line, steering.count() > 0 && !isEnding);
    } catch (error) {
      log('claude-map-error', errName(error));
    }
  }

  function hear(text: string) {
    const line = parseLine(text);
    if (!line) return log('claude-noise', redactOutput(text).slice(0, 120));
    // Its session is not taken over: it was never written.
    if (runsWithoutHooks(line)) return stopUnchecked();
    if (!isEnding) steering.hear(line);
    skills.hear(line);
    map(line);
    const [phase, taskCount] = [mapper.phase(), mapper.bgCount()];
    if (line.type === 'result' && phase !== 'replying') child?.endInput();
    // Once a new reply has begun, its echo comes with the model's first word, which may take long.
    if (line.type === 'result' || line.subtype === 'init') awaitsEcho = line.type === 'result';
    alarms.echo(awaitsEcho && phase === 'replying' && steering.count() > 0);
    alarms.kill(phase === 'finished');
    alarms.background(taskCount > 0);
    if (taskCount > BG_MAX_TASKS) stopBackground(tx('后台任务太多，已停止'));
    if (line.subtype === 'task_started') child?.watchCommands();
    if (line.type !== 'stream_event' && taskCount === 0 && !mapper.isCommandOpen()) child?.commandsEnded();
  }

  const isUnwritten = (id: string) =>
    id !== request.session && SESSION_ID.test(id) && !findClaudeSession(claudeConfigDir(deps.env), root, id);

  async function run(files: ReturnType<typeof turnFiles>): Promise<void> {
    const env = hookEnv(deps.env, request);
    await files.write(request, { url: await hookUrl(deps, hooks), token, env, excludes }, defaultModel);
    const first = await inputLine(log, request.text, request.images);
    if (writesUnasked(deps.env, request)) await request.checkpoint?.();
    if (result.aborted) return;
    const args = claudeLaunchArgs(request, deps.getPerm(sid), files.settings, files.mcp);
    log('claude-spawn', args.filter((arg) => arg !== files.settings && arg !== files.mcp).join(' '));
    child = startChild(info.path ?? '', args, spawnOpts(root, { ...deps.env, ...env }, deps.loginPath), hear);
    if (child.isWritable()) void child.write(first);
    launched.resolve();

    const failure = await child.ended;
    const wasStopped = isEnding;
    isEnding = true;
    mapper.abandon(tx('已中止'));
    if (mapper.phase() === 'finished' || (mapper.phase() === 'held' && !result.aborted)) return;
    // Killed before it wrote the session that it had announced, it would cost a fork its whole conversation.
    if (isUnwritten(mapper.sessionId())) send({ type: 'harness_session', shell: 'claude', id: request.session ?? '' });
    if (wasStopped) send({ type: 'assistant_end', stopReason: 'aborted' });
    else for (const event of crashEvents(request, child.stderrTail(), failure)) send(event);
  }

  ctl.abort = () => {
    if (result.aborted) return;
    result.aborted = true;
    beginEnding(tx('已中止'));
    child?.interrupt();
  };
  ctl.stopBg = () => mapper.phase() === 'held' && mapper.bgCount() > 0 && stopBackground();
  // An instruction file can be left out only at the start of a turn.
  ctl.steer = (text, ...rest) =>
    claudeReplayOk(info.version) && leaksOfMessage(text).length === 0 && steering.steer(text, ...rest);

  const files = turnFiles(deps);
  await run(files).catch((error) => send({ type: 'error', message: messageOf(error) }));
  isEnding = true;
  revoke();
  launched.resolve();
  for (const set of Object.values(alarms)) set(false);
  await files.remove();
  if (!result.aborted) steering.handBack();
  send({ type: 'done' });
  return { ...result };
}
