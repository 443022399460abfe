/*
 * Puts together the mutable context that one run shares among its call gateway, its toolset and
 * its model loop. The order follows from what each part needs: history and grants fill the
 * context, the gateway wrapper closes over it, the toolset takes the wrapper's hooks for
 * sub-agents, and the loop comes last because it needs the toolset's tools. Usage, taint and turns
 * are recorded by replacing context.run with a new object, so a reference taken earlier goes
 * stale, and later code has to read context.run again.
 */
import type { Api, Model } from '@earendil-works/pi-ai';
import {
  type BotCard,
  type BotConfig,
  type BotRun,
  type BotUsage,
  type ChatGrants,
  type NewBotLine,
  sessionKey,
  type TaintEntry,
} from '@lumivane/core/bots';
import type { AgentEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { toolCallsOf } from '../../messages/index.ts';
import { addUsage } from '../../metrics/index.ts';
import { aiErrorEvent } from '../../model-errors/index.ts';
import { createLoop, withUniqueCallIds } from '../../turn/index.ts';
import type { RunFile } from '../ports/index.ts';
import { memoryTaint, mergeTaint } from '../taint/index.ts';
import { createCallJudge } from './call-judge.ts';
import { emptyGrants, isCurrent, isEnding, type RunContext, withDoubts } from './context.ts';
import { createFound } from './found.ts';
import { holdsCards } from './history.ts';
import { onAgentEvent, onSubEvent } from './lines.ts';
import { watchRepeats } from './repeats.ts';
import type { RunState } from './state.ts';
import { type BotToolWrapper, wrapBotTool } from './wrapper.ts';

const MINUTE = 60_000;

/** Over a short break of the line at night. */
const PATIENT = { resends: 10, budgetMs: 19 * MINUTE };

/** What has acted can't begin anew, so it waits longer for its model while nobody is there to have it go on. */
const patienceOf = ({ run }: RunContext, isAnybodyThere = true): Partial<typeof PATIENT> =>
  run.recorded && !isAnybodyThere ? PATIENT : {};

export interface Owner {
  bot: BotCard;
  config: BotConfig;
}

export interface Working {
  context: RunContext;
  wrapper: BotToolWrapper;
}

/** Makes what a run works with: its agent, with the tools behind the gateway. */
export function createBuilder({ options, records, say }: RunState, save: (context: RunContext) => Promise<void>) {
  const { ports, store } = options;
  const { clock, log, newId, models } = ports;

  // Charges usage to the run and reports it to the optional usage listener. The model defaults to
  // the run's own; the call judge passes another one when a different model did the work.
  function spend(context: RunContext, usage: BotUsage, model = context.run.model): void {
    context.run = { ...context.run, usage: addUsage(context.run.usage, usage) };
    const { botId, chatId, id: runId } = context.run;
    options.usage?.({ at: clock.now(), botId, chatId, runId, model, usage });
  }

  // Carries the run's taint over into the grants of its chat, and answers the grants as they stand
  // afterwards.
  const addTaint = ({ chatId, taint }: BotRun) =>
    records.changeGrants(
      chatId,
      (old) => {
        const merged = mergeTaint(old?.taint, taint);
        // Entries are compared by identity, so this holds only if the merge kept the very same
        // objects in the same order. The old grants then go back untouched, with their old time. A
        // chat without grants never matches, as its length is undefined, and gets new ones.
        const isKnown = merged.length === old?.taint.length && merged.every((entry, n) => entry === old.taint[n]);
        return isKnown ? old : { ...(old ?? emptyGrants(chatId, clock.now())), taint: merged, at: clock.now() };
      },
      'always',
    );

  const judgeCall = createCallJudge(options, spend);

  /** By chat, the missing connectors that its owner was told of last. */
  const toldOf = new Map<string, string>();
  // Tells of missing connectors once for as long as the list stays the same. After "a、b" was told,
  // another run with "a、b" stays silent; a run that reaches all of them stores an empty text, so
  // the next failure is told again.
  function tellUnreached(chatId: string, servers: string[], show: (line: NewBotLine) => void): void {
    const names = servers.join(tx('、'));
    if (names !== '' && names !== toldOf.get(chatId))
      show({
        t: 'line',
        icon: 'plug',
        text: tx('连不上连接器 {names}，它的工具这次用不了。原因在连接器的设置里', { names }),
      });
    toldOf.set(chatId, names);
  }

  // Prepares a run without starting its loop. The run in the file is a snapshot from the start:
  // the closures below take only its ids from it, and read whatever changes from context.run.
  async function build(file: RunFile, { bot, config }: Owner, model: Model<Api>): Promise<Working> {
    const { run, checkpoint } = file;
    const session = sessionKey(run.botId, run.chatId);
    const abort = new AbortController();
    const history = [...(checkpoint?.messages ?? []), ...(await records.transcript(run))];
    const known = history.flatMap((message) => toolCallsOf(message).map(({ id }) => id));
    // A call can stand in the ledger without being in the stored conversation, so a resumed run
    // gathers the ids of both. Facts, permits and ledger records are keyed by call id, and a
    // repeated id would mix up two acts.
    const recorded = checkpoint ? (await records.ledger(run)).callIds : [];
    const callIds = new Set([...known, ...recorded]);
    const stream = withUniqueCallIds(models.streamFn, callIds, newId);
    const context: RunContext = {
      run,
      fence: run.fence,
      bot,
      config,
      session,
      signal: abort.signal,
      // The loop is optional here because the context exists before it: an abort while the toolset
      // is still loading has only the signal to set.
      abort: () => {
        abort.abort();
        context.loop?.stop();
      },
      grants: (await records.grants(run.chatId)) ?? emptyGrants(run.chatId, clock.now()),
      dead: false,
      isSettling: false,
      isJoined: false,
      pendingKey: checkpoint?.pendingKey,
      noted: Promise.resolve(),
      answer: file.answer,
      told: new Map(),
      facts: new Map(),
      permits: new Map(),
      blocked: new Set(),
      skipped: new Set(),
      drafted: new Set(),
      unsure: new Set(),
      remarks: new Map(),
      mcpUsed: new Set(checkpoint?.mcpUsed),
      found: createFound(history),
      active() {},
    } as Partial<RunContext> as RunContext;
    // Reads context.run when a line is shown, not when this is created, and waits for nothing.
    const show = (line: NewBotLine) => void say(context.run, line);

    // An entry counts as known only when both the run and its chat's grants have it. One that the
    // chat has from an earlier run must still reach this run.
    const isKnown = ({ kind, ref }: TaintEntry) =>
      [context.run.taint, context.grants.taint].every((list) =>
        list.some((known) => known.kind === kind && known.ref === ref),
      );
    // The run takes the taint before the first wait, so a call judged while the grants are being
    // written sees it already.
    async function taintRun(entries: TaintEntry[]): Promise<void> {
      if (entries.every(isKnown)) return;
      context.run = { ...context.run, taint: mergeTaint(context.run.taint, entries) };
      context.grants = await addTaint(context.run);
    }

    const wrapper = wrapBotTool(context, {
      now: clock.now,
      newId,
      log,
      hostId: ports.host.id,
      audit: (event) => store.audit.append(event),
      append(record) {
        const written = store.effects.append(record);
        // Chains the outcomes: noted settles once this write and those before it have ended,
        // whether they succeeded or not. The caller gets the write itself and still learns of a
        // failure.
        if (record.k === 'outcome') {
          const { noted } = context;
          context.noted = written.catch(() => {}).then(() => noted);
        }
        return written;
      },
      save: () => save(context),
      // Changes the grants in memory first, so that decisions during the write know of the doubt.
      // The same change is then applied to the stored grants, and what comes of that replaces the
      // copy in memory.
      async doubt(deeds) {
        const now = clock.now();
        const change = (old: ChatGrants | null) => withDoubts(old ?? emptyGrants(run.chatId, now), deeds, now);
        context.grants = change(context.grants);
        context.grants = await records.changeGrants(run.chatId, change, 'always');
      },
      draft: options.draft,
      decide: (call) =>
        options.decide(call, {
          run: context.run,
          bot,
          // The owner may have changed meanwhile what the bot does without asking.
          config: options.botOf(run.botId)?.config ?? config,
          grants: context.grants,
          judge: (why) => judgeCall(context, call, why),
        }),
      // With an expiry of 30 minutes, an unattended run's card lapses 1,800,000 ms from now. With
      // its owner present there is no limit.
      expiresAt: () => (context.run.unattended ? clock.now() + options.limits().approvalExpiryMin * MINUTE : undefined),
      taint: (entry) => taintRun([entry]),
      libraryTaint: (paths) => store.libraryTaint.add(paths),
    });

    const reportSub = onSubEvent(context, show);
    const repeats = watchRepeats(context, clock.now);
    context.toolset = await options.toolset({
      run: () => context.run,
      bot,
      config,
      session,
      hasReadCards: holdsCards(history),
      signal: abort.signal,
      judged: (callId) => context.facts.get(callId),
      subagent: {
        hooks: wrapper.hooks(true),
        guard: (tools) => wrapper.guard(tools, true),
        // Sub-agents feed the same repeat watcher as the run's own agent, so their calls count
        // together. A stop for looping ends the whole run, not just the sub-agent.
        watch(event) {
          repeats(event);
          if (context.stop === 'loop') context.abort();
        },
        stream,
        report(parent, event) {
          if (event.t === 'usage') spend(context, event.usage);
          reportSub(parent, event);
        },
      },
    });
    tellUnreached(run.chatId, context.toolset.unreached ?? [], show);
    const remembered = memoryTaint(context.toolset.memory, clock.now());
    // Must come before the loop exists, so that the very first call is already decided with the
    // taint of remembered content.
    if (remembered.length > 0) await taintRun(remembered);

    function onEvent(event: AgentEvent): void {
      // Events can still arrive after the run has lost its place; they must neither stream text
      // nor add to its usage.
      if (!isCurrent(context)) return;
      context.active();
      if (event.type === 'delta') options.delta(run.botId, run.chatId, event.text);
      else if (event.type === 'retract') options.delta(run.botId, run.chatId, '', event.text);
      else if (event.type === 'injected') context.told.delete(event.id);
      else if (event.type === 'error') {
        context.error = event.message;
        show({ t: 'error', message: event.message });
      } else if (event.type === 'assistant_end') {
        const { usage } = event;
        // The turn counts even when the model reported no usage.
        context.run = { ...context.run, turns: context.run.turns + 1 };
        if (!usage) return;
        spend(context, usage);
        show({ t: 'usage', usage });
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
        guard: options.guard ?? (() => patienceOf(context, options.isAnybodyThere?.())),
        sequential: true,
        compaction: { enabled: () => true },
        ...wrapper.hooks(false),
        finishTurn: [async () => (isEnding(context) ? { action: 'end' } : undefined)],
        emit: onEvent,
        errorEvent: (raw) => aiErrorEvent(raw, bot.name),
        isSubscription: models.isSubscription,
        spent: (usage) => spend(context, usage),
        log(...parts) {
          // Of replies, only the ones that failed: there are hundreds in a night.
          if (parts[0] !== 'reply-end' || parts[1] === 'error') log('bot-loop', run.id, ...parts);
        },
      },
    );
    const progress = onAgentEvent(context, show);
    context.loop.agent.subscribe((event) => {
      if (!isCurrent(context)) return;
      context.active();
      progress(event);
      repeats(event);
    });
    return { context, wrapper };
  }

  return { build, addTaint };
}
