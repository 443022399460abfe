import type { AgentEvent as LoopEvent } from '@earendil-works/pi-agent-core';
import type { Api, Model } from '@earendil-works/pi-ai';
import {
  type BotCard,
  type BotConfig,
  type BotRun,
  type NewBotLine,
  type RunId,
  type RunStatus,
  sessionKey,
} from '@lumivane/core/bots';
import type { AgentEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type Message, textOf, toolCallsOf } from '../../messages/index.ts';
import { addUsage } from '../../metrics/index.ts';
import { aiErrorEvent } from '../../model-errors/index.ts';
import { createLoop } from '../../turn/index.ts';
import type { AskReason, GatewayCall, JudgeVerdict, RunCheckpoint, RunFile } from '../ports/index.ts';
import { mergeTaint } from '../taint/index.ts';
import { withUniqueCallIds } from './call-ids.ts';
import { emptyGrants, isCurrent, isEnding, type RunContext } from './context.ts';
import {
  answerable,
  asNews,
  batchOf,
  fateText,
  hasMovedOn,
  lacksResults,
  meanwhile,
  pendingCall,
  readLedger,
  repairBatch,
  storedMessages,
  toolResult,
  withoutResult,
} from './history.ts';
import { judgeApproval, judgeDuty, judgeRules, outsideKinds } from './judge.ts';
import { createSubLines, showProgress } from './lines.ts';
import { createRunQueue } from './queue.ts';
import { createRecords } from './records.ts';
import { createQueues } from './serial.ts';
import { callTexts } from './texts.ts';
import type { BotRunsOptions, RunEnd, StartedRun } from './types.ts';
import { type BotToolWrapper, wrapBotTool } from './wrapper.ts';

const MINUTE = 60_000;
/** Minutes without a sign of life. They are counted one by one, so the time that the computer slept is none. */
const STUCK_MINUTES = 30;
/** How often the same call may have the same result, one time after the other. */
const MAX_REPEATS = 6;

export interface Owner {
  bot: BotCard;
  config: BotConfig;
}

export interface Working {
  context: RunContext;
  wrapper: BotToolWrapper;
}

/** Makes the conversation with which a run begins or goes on. */
export type Prepare = (working: Working) => Promise<Message[]>;

const isWhole = (message: Message | undefined): boolean =>
  message?.role === 'assistant' &&
  !['aborted', 'error'].includes(message.stopReason) &&
  toolCallsOf(message).length === 0;

const endOf = ({ run, reason }: RunFile, messages: readonly Message[] = []): RunEnd => {
  const answer = messages.findLast((message) => message.role === 'assistant' && textOf(message).trim());
  return {
    runId: run.id,
    botId: run.botId,
    chatId: run.chatId,
    status: run.status,
    ...(reason && { reason }),
    ...(answer && { text: textOf(answer) }),
  };
};

/** For conversations in which every call has its result: nobody needs to look it up. */
const NOTHING_DONE = readLedger([]);

const emptyCheckpoint = ({ id, fence, model }: BotRun, at: number): RunCheckpoint => ({
  v: 1,
  runId: id,
  fence,
  systemPrompt: '',
  model,
  thinkingLevel: 'off',
  messages: [],
  batch: [],
  at,
  mcpUsed: [],
});

/** How one run of a library works and settles. Starting, answering and recovering build on it. */
export function createEngine(options: BotRunsOptions) {
  const { ports, store, emit } = options;
  const { clock, log, newId, models } = ports;
  const records = createRecords(store, ports);
  const queue = createRunQueue();
  const saving = createQueues();
  const live = new Map<RunId, RunContext>();
  /** What runs were told from outside, also before they worked. */
  const cancelled = new Set<RunId>();
  const halts = new Map<RunId, string>();

  /** Runs of whose lines the disk has refused some. */
  const gaps = new Set<RunId>();

  async function say(run: BotRun, line: NewBotLine, strict?: boolean): Promise<void> {
    const isStored = await emit(run.botId, run.chatId, { ...line, runId: run.id }, strict);
    if (!isStored) gaps.add(run.id);
  }
  const note = (tag: string, run: BotRun, error: unknown) => log(tag, run.id, String(error).slice(0, 300));

  const conversation = ({ loop }: RunContext): Message[] => storedMessages(loop.agent.state.messages as Message[]);

  function checkpointOf(context: RunContext, all = conversation(context)): RunCheckpoint {
    const { run, loop, pause, answer, pendingKey, mcpUsed, skipped } = context;
    const pendingCallId = pause?.callId ?? answer?.callId;
    const messages = withoutResult(all, pendingCallId);
    const { systemPrompt, thinkingLevel } = loop.agent.state;
    return {
      v: 1,
      runId: run.id,
      fence: run.fence,
      systemPrompt,
      model: run.model,
      thinkingLevel,
      messages,
      ...(pendingCallId && { pendingCallId, ...(pendingKey && { pendingKey }) }),
      batch: batchOf(messages, pendingCallId, skipped),
      at: clock.now(),
      mcpUsed: [...mcpUsed],
    };
  }

  /** Stores a run at work as it stands when its turn comes. */
  const save = (context: RunContext): Promise<void> =>
    saving(context.run.id, async () => {
      if (!isCurrent(context)) throw new Error(callTexts.stopped());
      const { run, told, answer, isJoined } = context;
      await records.put({
        run,
        checkpoint: checkpointOf(context),
        ...(isJoined && { joined: true }),
        ...(told.size > 0 && { told: [...told.values()] }),
        ...(answer && { answer }),
      });
    });

  async function judgeCall(context: RunContext, call: GatewayCall, why: AskReason): Promise<JudgeVerdict> {
    const { run, bot, signal } = context;
    const resolve = async (ref: BotRun['model'] | null) => (ref ? models.resolve(ref) : null);
    const quick = await resolve(await models.pick('fast')).catch(() => null);
    const model = quick ?? (await resolve(run.model).catch(() => null));
    if (!model) return { decision: 'ask', outcome: 'no-model' };
    const rules = await options.rules().then(
      (view) => judgeRules(view, bot),
      () => ({ always_ask: [], allow: [] }),
    );
    const { action: facts, args } = call;
    const { ownerSaid, unattended } = run;
    return judgeApproval(
      { facts, args, ownerSaid, duty: judgeDuty(bot), rules, why, unattended, taint: outsideKinds(run) },
      { complete: models.complete(model), after: clock.after, signal, model: `${model.provider}/${model.id}` },
    );
  }

  /** Ends the run when the same call brings the same result again and again. */
  function watchRepeats(context: RunContext): (event: LoopEvent) => void {
    const args = new Map<string, unknown>();
    let last = '';
    let repeats = 0;
    return (event) => {
      if (event.type === 'tool_execution_start') args.set(event.toolCallId, event.args);
      if (event.type !== 'tool_execution_end') return;
      const call = JSON.stringify([event.toolName, args.get(event.toolCallId), textOf(event.result ?? {})]);
      args.delete(event.toolCallId);
      repeats = call === last ? repeats + 1 : 1;
      last = call;
      if (repeats >= MAX_REPEATS && !isEnding(context)) context.stop = 'loop';
    };
  }

  async function build(file: RunFile, { bot, config }: Owner, model: Model<Api>): Promise<Working> {
    const { run, checkpoint } = file;
    const session = sessionKey(run.botId, run.chatId);
    const abort = new AbortController();
    const history = [...(checkpoint?.messages ?? []), ...(await records.transcript(run))];
    const callIds = new Set(history.flatMap((message) => toolCallsOf(message).map(({ id }) => id)));
    const stream = withUniqueCallIds(models.streamFn, callIds, newId);
    const context: RunContext = {
      run,
      fence: run.fence,
      bot,
      config,
      session,
      signal: abort.signal,
      abort: () => {
        abort.abort();
        context.loop?.stop();
      },
      grants: (await records.grants(run.chatId)) ?? emptyGrants(run.chatId, clock.now()),
      dead: false,
      isJoined: false,
      pendingKey: checkpoint?.pendingKey,
      answer: file.answer,
      told: new Map(),
      facts: new Map(),
      permits: new Map(),
      blocked: new Set(),
      skipped: new Set(),
      drafted: new Set(),
      mcpUsed: new Set(checkpoint?.mcpUsed),
      active() {},
    } as Partial<RunContext> as RunContext;
    const show = (line: NewBotLine) => void say(context.run, line);

    const wrapper = wrapBotTool(context, {
      now: clock.now,
      newId,
      log,
      hostId: ports.host.id,
      audit: (event) => store.audit.append(event),
      append: (record) => store.effects.append(record),
      save: () => save(context),
      draft: options.draft,
      decide: (call) =>
        options.decide(call, {
          run: context.run,
          bot,
          config,
          grants: context.grants,
          judge: (why) => judgeCall(context, call, why),
        }),
      expiresAt: () => (context.run.unattended ? clock.now() + options.limits().approvalExpiryMin * MINUTE : undefined),
      async taint(entry) {
        context.run = { ...context.run, taint: mergeTaint(context.run.taint, [entry]) };
        context.grants = await addTaint(context.run);
      },
      libraryTaint: (paths) => store.libraryTaint.add(paths),
    });

    const reportSub = createSubLines(context, show);
    context.toolset = await options.toolset({
      run: () => context.run,
      bot,
      config,
      session,
      signal: abort.signal,
      subagent: {
        hooks: wrapper.hooks(true),
        guard: (tools) => wrapper.guard(tools, true),
        stream,
        report(parent, event) {
          if (event.t === 'usage') context.run = { ...context.run, usage: addUsage(context.run.usage, event.usage) };
          reportSub(parent, event);
        },
      },
    });

    function onEvent(event: AgentEvent): void {
      if (!isCurrent(context)) return;
      context.active();
      if (event.type === 'delta') options.delta(run.botId, run.chatId, event.text);
      else if (event.type === 'injected') context.told.delete(event.id);
      else if (event.type === 'error') {
        context.error = event.message;
        show({ t: 'error', message: event.message });
      } else if (event.type === 'assistant_end') {
        const { usage } = event;
        context.run = { ...context.run, turns: context.run.turns + 1 };
        if (!usage) return;
        context.run.usage = addUsage(context.run.usage, usage);
        show({ t: 'usage', usage });
        const { botId, chatId, id: runId, model } = context.run;
        options.usage?.({ at: clock.now(), botId, chatId, runId, model, usage });
      }
    }
    context.loop = createLoop(
      {
        model,
        thinkingLevel: models.effort(model, config.effort),
        systemPrompt: checkpoint?.systemPrompt || context.toolset.systemPrompt,
        tools: wrapper.guard(context.toolset.tools, false),
      },
      {
        sid: session,
        stream,
        guard: options.guard,
        sequential: true,
        compaction: { enabled: () => true },
        ...wrapper.hooks(false),
        finishTurn: [async () => (isEnding(context) ? { action: 'end' } : undefined)],
        emit: onEvent,
        errorEvent: (raw) => aiErrorEvent(raw, bot.name),
        isSubscription: models.isSubscription,
        log: (...parts) => log('bot-loop', run.id, ...parts),
      },
    );
    const [progress, repeats] = [showProgress(context, show), watchRepeats(context)];
    context.loop.agent.subscribe((event) => {
      if (!isCurrent(context)) return;
      context.active();
      progress(event);
      repeats(event);
    });
    return { context, wrapper };
  }

  const addTaint = ({ chatId, taint }: BotRun) =>
    records.changeGrants(
      chatId,
      (old) => {
        const grants = old ?? emptyGrants(chatId, clock.now());
        return { ...grants, taint: mergeTaint(grants.taint, taint), at: clock.now() };
      },
      'always',
    );

  /** Ends a run that gives no sign of life. */
  function watchActivity(context: RunContext): () => void {
    let quietMinutes = 0;
    context.active = () => {
      quietMinutes = 0;
    };
    return clock.every(MINUTE, () => {
      quietMinutes++;
      if (quietMinutes < STUCK_MINUTES || isEnding(context)) return;
      context.stop = 'stuck';
      context.abort();
    });
  }

  /** Puts what was said to the run behind its conversation. */
  function takeIn(context: RunContext, messages: readonly Message[]): Message[] {
    const all = [...messages, ...context.told.values()];
    context.told.clear();
    return all;
  }

  async function converse(context: RunContext, messages: Message[]): Promise<void> {
    const stopWatching = watchActivity(context);
    try {
      let next = answerable(messages);
      while (next && !isEnding(context)) {
        context.loop.load(next);
        await context.loop.proceed();
        const all = context.loop.agent.state.messages as Message[];
        next = context.told.size > 0 && isWhole(all.at(-1)) && !isEnding(context) ? takeIn(context, all) : null;
      }
    } catch (error) {
      context.error = String(error);
      note('bot-run-threw', context.run, error);
    }
    stopWatching();
  }

  function verdict(context: RunContext, messages: readonly Message[]): [RunStatus, string?] {
    const last = messages.at(-1);
    const { pause, halt, stop, error } = context;
    if (pause) return ['paused'];
    if (halt && !isWhole(last)) return ['interrupted', halt];
    if (stop === 'cancel') return ['cancelled'];
    if (stop) return ['failed', stop];
    return error || (last?.role === 'assistant' && last.stopReason === 'error') ? ['failed', 'error'] : ['done'];
  }

  /** Brings the chat's transcript up to what a waiting run has said, unless others have worked in the chat since. */
  async function share(file: RunFile): Promise<void> {
    const { run, checkpoint, joined } = file;
    if (!checkpoint) return;
    if (!joined && hasMovedOn(await records.transcript(run), checkpoint.messages)) return;
    const isTold = !lacksResults(checkpoint.messages, checkpoint.pendingCallId);
    await records.saveTranscript(run, meanwhile(file, isTold ? NOTHING_DONE : await records.ledger(run.id)));
    const { joined: _shared, ...rest } = file;
    if (joined) await records.keep(rest);
  }

  /** Keeps a run that waits, and shows it. */
  async function rest(file: RunFile): Promise<RunEnd> {
    const { run, checkpoint, reason } = file;
    await records.keep(file);
    if (run.pause?.card) await say(run, { t: 'card', card: run.pause.card });
    await say(run, { t: 'run', status: run.status, ...(reason && { reason }) });
    await share(file);
    return endOf(file, checkpoint?.messages);
  }

  /**
   * What follows from a run's end. Only when all of it is done does the run's file lose its conversation, so a file that
   * still has one tells `recover` to do it again.
   */
  async function conclude(file: RunFile): Promise<RunEnd> {
    const { joined: _shared, ...whole } = file;
    const { run, checkpoint, reason } = whole;
    const end = endOf(file, checkpoint?.messages);
    await options.ended?.(end).catch((error) => note('bot-run-ended', run, error));
    await records.keep(gaps.delete(run.id) ? whole : { run, ...(reason && { reason }) });
    return end;
  }

  /** Leaves to the chat what an ended run was told and has done. Nothing in it stays without a result. */
  async function bequeath({ run, checkpoint, joined, told = [], reason }: RunFile): Promise<RunFile> {
    const transcript = await records.transcript(run);
    let all = transcript;
    if (checkpoint) {
      const ledger = lacksResults(checkpoint.messages) ? await records.ledger(run.id) : NOTHING_DONE;
      const waiting = pendingCall(checkpoint.messages, checkpoint.pendingCallId);
      const fate = ledger.fate(waiting?.call.id ?? '');
      const wasCancelled = fate === 'none' && run.status === 'cancelled';
      const text = wasCancelled ? callTexts.cancelled() : fateText(fate);
      const isUncertain = run.pause?.kind === 'uncertain';
      const result = waiting && toolResult(waiting.call, isUncertain ? callTexts.uncertain() : text);
      const own = repairBatch(checkpoint.messages, ledger, result);
      const news = waiting && result ? [asNews(waiting.call, result)] : [];
      all = !joined && hasMovedOn(transcript, own) ? [...transcript, ...news] : own;
    }
    const { pause: _over, ...rest } = run;
    const { pendingCallId: _answered, ...base } = checkpoint ?? emptyCheckpoint(run, clock.now());
    const messages = [...all, ...told];
    const file: RunFile = {
      run: rest,
      checkpoint: { ...base, messages, batch: [] },
      joined: true,
      ...(reason && { reason }),
    };
    await records.keep(file);
    await records.saveTranscript(run, messages);
    return file;
  }

  /** Ends a stored run that nobody works on. Others may be at work in its chat; they get to know of it afterwards. */
  async function closeStored(
    stored: RunFile,
    status: RunStatus,
    reason?: string,
    patch: Record<string, unknown> = { status: 'cancelled' },
  ): Promise<RunEnd> {
    const run: BotRun = { ...stored.run, status };
    const file: RunFile = { ...stored, run, reason };
    await records.keep(file);
    if (run.pause) await say(run, { t: 'card_update', cardId: run.pause.cardId, patch });
    await say(run, { t: 'run', status, ...(reason && { reason }) });
    const finish = async () => conclude(await bequeath(file));
    if (queue.running().includes(run.id)) return finish();
    const isFree = queue.isFree(run.chatId);
    const finished = queue.enter({ ...run, origin: 'closing' }).then((release) => finish().finally(release));
    if (isFree) return finished;
    const done = finished
      .catch((error) => {
        note('bot-close-failed', run, error);
        return endOf(file);
      })
      .finally(() => dones.delete(run.id));
    dones.set(run.id, done);
    return endOf(file);
  }

  async function settle(context: RunContext): Promise<RunEnd> {
    const { session, loop } = context;
    live.delete(context.run.id);
    await ports.mcp.endTurn(session).catch((error) => note('bot-mcp-end', context.run, error));
    loop.dispose();
    // A write that is on its way would come after the last one.
    await saving(context.run.id, async () => {});
    if (!isCurrent(context)) return endOf({ run: context.run });

    const { pause, answer, isJoined } = context;
    const messages = isJoined ? takeIn(context, conversation(context)) : conversation(context);
    const told = [...context.told.values()];
    const [status, reason] = verdict(context, messages);
    const checkpoint = checkpointOf(context, messages);
    context.dead = true;
    const run: BotRun = { ...context.run, status, ...(pause && { pause }) };
    const file: RunFile = {
      run,
      checkpoint,
      ...(isJoined && { joined: true }),
      ...(told.length > 0 && { told }),
      ...(answer && { answer }),
      ...(reason && { reason }),
    };
    if (status === 'paused' || status === 'interrupted') return rest(file);
    if (reason === 'loop') await say(run, { t: 'line', text: tx('在重复同一个操作，已停止') });
    if (reason === 'stuck') await say(run, { t: 'line', text: tx('卡住了，已停止') });
    return closeStored(file, status, reason);
  }

  /** Loads the conversation with which the run works from here on, and stores it. */
  async function begin(context: RunContext, messages: Message[]): Promise<Message[]> {
    context.loop.load(messages);
    context.isJoined = true;
    context.run = { ...context.run, status: 'running' };
    await save(context);
    return messages;
  }

  /** Waits for the chat, works, and settles. Never rejects. */
  async function work(file: RunFile, owner: Owner, prepare: Prepare): Promise<RunEnd> {
    const { run } = file;
    let release = () => {};
    let context: RunContext | undefined;
    try {
      const model = await models.resolve(run.model);
      if (!model) return await closeStored(file, 'failed', 'no-model');
      release = await queue.enter(run);
      if (cancelled.has(run.id)) return await closeStored(file, 'cancelled');

      const working = await build(file, owner, model);
      context = working.context;
      live.set(run.id, context);
      // It may have been halted while its tools were made.
      context.halt ??= halts.get(run.id);
      const messages = await prepare(working);
      if (cancelled.has(run.id)) context.stop = 'cancel';
      await converse(context, messages);
      return await settle(context);
    } catch (error) {
      note('bot-start-failed', run, error);
      if (context) context.dead = true;
      live.delete(run.id);
      try {
        await say(run, { t: 'error', message: String(error instanceof Error ? error.message : error) });
        return await closeStored((await records.get(run.id)) ?? file, 'failed', 'error');
      } catch (failure) {
        // The stored run still counts as working, so the next start settles it.
        note('bot-close-failed', run, failure);
        return endOf({ run: { ...run, status: 'failed' }, reason: 'error' });
      }
    } finally {
      halts.delete(run.id);
      release();
    }
  }

  /** The runs that have a process's attention: at work, or waiting for their chat. */
  const dones = new Map<RunId, Promise<RunEnd>>();
  function launch(file: RunFile, owner: Owner, prepare: Prepare): StartedRun {
    const runId = file.run.id;
    const done = work(file, owner, prepare).finally(() => dones.delete(runId));
    dones.set(runId, done);
    return { runId, done };
  }

  return {
    options,
    records,
    queue,
    live,
    dones,
    cancelled,
    halts,
    /** One after the other, whatever is done to a stored run. */
    inTurn: createQueues(),
    say,
    note,
    save,
    addTaint,
    begin,
    launch,
    share,
    rest,
    bequeath,
    conclude,
    closeStored,
  };
}

export type Engine = ReturnType<typeof createEngine>;
