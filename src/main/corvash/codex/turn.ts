// One turn on the chat's app server: a message, a compaction, or a goal with all the turns that Codex takes for it.
import { normalizePerm } from '@lumivane/ai/guard';
import type { KvEvent, ShellModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { KvDeps, Send, TurnCtl, TurnRequest, TurnResult } from '../adapter/index.ts';
import { errName } from '../processes/index.ts';
import { isRpcTimeout, type Notification, type ServerRequestHandler } from '../streams/index.ts';
import { createApprovals } from './approvals.ts';
import { type Connections, openingKey } from './connection.ts';
import { createFeed, subThreadOf } from './feed.ts';
import { codexGoalSet, restGoal } from './goals.ts';
import { createInputs, createSteering } from './input.ts';
import { chosenModel, codexClean, codexCollab, codexTurnOpts, codexTurnSettings, policyOf } from './params.ts';
import { placeholdersIn } from './placeholders.ts';
import type { TerminateBackground } from './reclaim.ts';
import { resumeFailStreak } from './resume.ts';
import { crashOf, openThread, setupFailure, strangeAnswer } from './setup.ts';
import { startsServers } from './unasked.ts';

/** For Codex to end a stopped turn itself, before its process is ended. */
const STOP_GRACE_MS = 1500;
/** For Codex's first turn towards a goal, and for each further one. */
const GOAL_START_MS = 20_000;
const GOAL_GAP_MS = 3000;
/** For Codex to ask its model. The checkpoint would take the processor from it. */
const CHECKPOINT_DELAY_MS = 300;

/** What outlives a turn. */
export interface TurnContext {
  conns: Connections;
  resumeStreaks: Map<string, number>;
  terminateBackground: TerminateBackground;
  codexModelInfo(path: string, model?: string): ShellModel | undefined;
}

export type CodexTurn = TurnRequest & { compact?: boolean };

export async function runCodexTurn(
  deps: KvDeps,
  { conns, resumeStreaks, terminateBackground, codexModelInfo }: TurnContext,
  turn: CodexTurn,
  ctl: TurnCtl,
  exit: Send,
): Promise<TurnResult> {
  const { sid, root } = turn;
  const isPlan = () => normalizePerm(deps.getPerm(sid)) === 'plan';
  if (turn.goal && isPlan()) {
    exit({ type: 'error', message: tx('在计划模式下 Codex 不会去做目标，请先换一个权限级别') });
    exit({ type: 'done' });
    return { aborted: false, failed: true };
  }
  const conn = conns.takeForTurn(deps, turn);
  const result = { aborted: false, failed: false };
  const finished = Promise.withResolvers<void>();
  const cards = new AbortController();
  const { mapper, map, closeCards } = createFeed(conn, () => result.aborted);
  const inputs = createInputs(deps.tmp);
  const steering = createSteering(conn, inputs, () => mapper.turnId, cards.signal);
  let { session } = turn;
  let isClosed = false;
  let isSettingGoal = false;
  const removePlaceholders = placeholdersIn(root, deps.env);
  /** Codex has been asked for the turn. */
  let isAsked = false;
  let marking: ReturnType<typeof conn.markTurn> | undefined;
  let goalHold: NodeJS.Timeout | undefined;
  let fallback: NodeJS.Timeout | undefined;
  let checkpointDelay: NodeJS.Timeout | undefined;

  const send: Send = (event) => {
    result.failed ||= event.type === 'error';
    // A new process finds the login that the user has mended.
    if (event.type === 'error' && event.kind === 'auth') conn.mcpKey = undefined;
    // Codex calls what a stop has cut off declined, or failed.
    exit(result.aborted && event.type === 'tool_end' && event.isError ? { ...event, detail: tx('已中止') } : event);
  };

  function finish(...last: KvEvent[]): void {
    if (isClosed) return;
    isClosed = true;
    cards.abort();
    for (const event of last) send(event);
    if (!result.aborted) steering.handBack();
    clearTimeout(goalHold);
    clearTimeout(fallback);
    clearTimeout(checkpointDelay);
    conn.turn = undefined;
    conn.lastMapper = mapper;
    // Codex may have begun the turn, and then not taken its settings.
    if (conn.thread && (result.failed || result.aborted)) conn.thread.settings = undefined;
    if (!conn.thread) conn.mcpKey = undefined;
    conn.armIdle();
    finished.resolve();
  }

  /** An end of which Codex says nothing. */
  function fail(why: () => KvEvent[]): void {
    if (isClosed) return;
    const ending: KvEvent[] = result.aborted ? [{ type: 'assistant_end', stopReason: 'aborted' }] : why();
    finish(...closeCards(), ...ending, { type: 'done' });
  }

  function holdForGoal(ms: number, ...last: KvEvent[]): void {
    clearTimeout(goalHold);
    goalHold = setTimeout(() => finish(...last), ms).unref();
  }

  /** Only once the thread holds something: Codex does not store an empty one, and would call it lost. */
  function announceSession(): void {
    if (!conn.thread || conn.thread.id === session) return;
    session = conn.thread.id;
    send({ type: 'harness_session', shell: 'codex', id: session });
  }

  function endOfTurn(): void {
    if (!turn.compact && session && mapper.turnId)
      send({ type: 'harness_head', shell: 'codex', session, head: mapper.turnId });
    if (!result.aborted && !result.failed) steering.confirm();
    if (!mapper.goalActive || result.aborted) finish({ type: 'done' });
    else holdForGoal(GOAL_GAP_MS, { type: 'done' });
  }

  function onNote(note: Notification): void {
    if (note.method === 'item/completed') announceSession();
    steering.hear(note);
    for (const event of map(note)) {
      if (event.type === 'done') endOfTurn();
      else send(event);
    }
    if (note.method !== 'turn/started' || subThreadOf(conn, note.params)) return;
    clearTimeout(goalHold);
    isSettingGoal = false;
    steering.open();
    if (result.aborted) interrupt();
  }

  function interrupt(): void {
    if (conn.thread && mapper.turnId && !isClosed)
      conn.call('turn/interrupt', { threadId: conn.thread.id, turnId: mapper.turnId }).catch(() => {});
  }

  /** Or Codex would begin its next turn right after this one. */
  async function pauseGoal(threadId: string): Promise<void> {
    const goal = await codexGoalSet(conn.call, threadId, { status: 'paused' });
    if (goal && isClosed) deps.notify?.(sid, { type: 'goal', goal });
  }

  const endCommands = async (graceMs?: number) => (await marking)?.(graceMs);

  /** Our signal comes first where it can: Codex's own is the hard one. */
  async function reclaim(threadId: string, commands: string[]): Promise<void> {
    await endCommands(0);
    const outcome = conn.isAlive() ? await terminateBackground(conn.call, threadId, commands) : 'ok';
    if (outcome !== 'ok') conn.log('codex-bg-terminate', outcome);
    await removePlaceholders();
  }

  ctl.steer = steering.steer;
  ctl.abort = () => {
    if (result.aborted || isClosed) return;
    result.aborted = true;
    clearTimeout(checkpointDelay);
    cards.abort();
    if (conn.thread && !isAsked) return fail(() => []);
    const [threadId, commands] = [conn.thread?.id, mapper.openCommands()];
    const hasGoal = mapper.goalActive || isSettingGoal;
    void (threadId && commands.length > 0 ? reclaim(threadId, commands) : endCommands());
    interrupt();
    conn.subTurns.halt();
    if (threadId && hasGoal) pauseGoal(threadId).catch(() => {});
    conn.log('codex-abort', mapper.turnId ? 'in-turn' : 'setup');
    fallback = setTimeout(conn.stop, mapper.turnId || hasGoal ? STOP_GRACE_MS : 0).unref();
  };

  async function setGoal(threadId: string, settings: object): Promise<void> {
    // The thread keeps the mode and the sandbox of its last turn, and in plan mode it works on no goal.
    if (conn.thread) conn.thread.settings = undefined;
    await conn
      .call('thread/settings/update', { threadId, ...settings })
      .catch((error) => conn.log('codex-settings-failed', errName(error)));
    cards.signal.throwIfAborted();
    const given = turn.goal?.op === 'set' && { objective: turn.text, tokenBudget: turn.goal.tokenBudget };
    isSettingGoal = true;
    const goal = await codexGoalSet(conn.call, threadId, { ...given, status: 'active' });
    isSettingGoal = goal?.status === 'active' && !mapper.turnId;
    if (isClosed) return;
    announceSession();
    if (mapper.turnId) return;
    if (goal) send({ type: 'goal', goal });
    if (!result.aborted) holdForGoal(isSettingGoal ? GOAL_START_MS : 0, { type: 'assistant_end', stopReason: 'stop' });
  }

  /** Settings that are in force are not sent again: to look through them takes Codex a quarter of its way to the model. */
  async function startTurn(thread: NonNullable<typeof conn.thread>, params: object, settings: object): Promise<void> {
    const wanted = JSON.stringify(settings);
    const changed = thread.settings === wanted ? {} : settings;
    thread.settings = undefined;
    const answer = await conn.call<{ turn?: { id?: unknown } }>('turn/start', { ...params, ...changed });
    if (!isClosed) thread.settings = wanted;
    if (mapper.turnId) return;
    if (typeof answer?.turn?.id !== 'string') throw strangeAnswer('turn/start');
    mapper.setTurn(answer.turn.id);
  }

  /** Settles when what Codex starts and changes from then on can be ended and undone. */
  function mayWork(): Promise<unknown> {
    marking ??= conn.markTurn();
    return Promise.all([marking, turn.checkpoint?.()]);
  }

  /** A command that is still running takes input without asking. */
  const hasCommands = () => conn.lingering.size > 0 || conn.subTurns.hasCommands();

  /** Whether the checkpoint could be put off, since the loaded thread is known to change nothing before it asks. */
  async function delayCheckpoint(): Promise<boolean> {
    const { thread } = conn;
    if (!turn.checkpoint || !thread || thread.id !== turn.session || hasCommands()) return false;
    // What is not known by now counts as a yes.
    if (await Promise.race([thread.changesUnasked, true])) return false;
    if (!isClosed) checkpointDelay = setTimeout(() => void turn.checkpoint?.(), CHECKPOINT_DELAY_MS);
    return true;
  }

  async function begin(): Promise<void> {
    const isDelayed = await delayCheckpoint();
    if (!isDelayed) void turn.checkpoint?.();
    const [input] = await Promise.all([inputs.inputOf(turn.text, turn.images), conn.ready]);
    cards.signal.throwIfAborted();
    const policy = policyOf(deps, sid, root);
    const cfg = codexClean(turn.cfg, codexModelInfo(turn.info.path ?? '', turn.cfg.model));
    const isLoaded = conn.thread && conn.thread.id === turn.session;
    if (!isLoaded && (await startsServers(conn.call, root))) await turn.checkpoint?.();
    cards.signal.throwIfAborted();
    const cutOff = turn.session && conn.thread?.id !== turn.session && (await restGoal(conn.call, turn.session));
    if (cutOff && !turn.goal) send({ type: 'goal', goal: cutOff });
    const thread = await openThread(conn, { ...turn, cfg }, policy);
    // Codex may have noted the project in its configuration.
    conn.mcpKey = openingKey(deps, turn);
    const isSafe = isDelayed || Promise.race([thread.changesUnasked.then((is) => !is), turn.checkpoint?.()]);
    if (hasCommands() || !(await isSafe)) await mayWork();
    cards.signal.throwIfAborted();
    isAsked = true;

    const model = chosenModel(cfg.model) ?? thread.model;
    if (model) send({ type: 'harness_model', model });
    conn.collabModel = model ?? conn.collabModel;
    const options = codexTurnOpts(cfg, thread.tier);
    const collab = codexCollab(isPlan(), conn.collabModel, options.effort);
    const settings = codexTurnSettings(cfg, policy, collab);

    if (turn.compact) await conn.call('thread/compact/start', { threadId: thread.id });
    else if (turn.goal) await setGoal(thread.id, settings);
    else await startTurn(thread, { threadId: thread.id, input, ...options }, settings);
    resumeFailStreak(resumeStreaks, sid, 'ok');
  }

  const approve = createApprovals(conn, {
    root,
    mapper,
    send,
    signal: cards.signal,
    steerText: steering.steerText,
    mcpConflict: async () => !!(await conn.thread?.mcpConflict),
  });
  const onReq: ServerRequestHandler = async (...request) => {
    await mayWork();
    return approve(...request);
  };
  conn.turn = {
    onNote,
    onReq,
    onExit() {
      fail(() => [crashOf(conn)]);
      void conn.reaped.then(removePlaceholders);
    },
  };
  conn.subTurns.release();
  // An older turn's start or end would take this one over.
  const dropped = conn.offq.drain().length;
  if (dropped > 0) conn.log('codex-offturn', 'dropped', dropped);

  begin().catch((error) => {
    if (isClosed) return;
    // It might still begin the work, with nobody to answer it.
    if (isRpcTimeout(error)) void conn.stop();
    fail(() => setupFailure(conn, error, resumeStreaks, turn.strictResume));
  });

  await finished.promise;
  await inputs.remove();
  return { ...result };
}
