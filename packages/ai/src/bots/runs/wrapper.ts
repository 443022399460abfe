import { type AgentTool, type AgentToolResult, runToolCall } from '@earendil-works/pi-agent-core';
import {
  BOT_MAX,
  type BotChatCard,
  type MemoryEntry,
  type PauseKind,
  type RunPause,
  type TaintEntry,
} from '@lumivane/core/bots';
import { hostOfUrl, type PermAction, type PermEffect } from '../../guard/index.ts';
import { type AssistantMessage, type ToolCall, type ToolResultMessage, textOf } from '../../messages/index.ts';
import { callSubject } from '../audit/index.ts';
import { approvalTarget } from '../cards/index.ts';
import type {
  ActionFacts,
  AuditEvent,
  EffectRecord,
  GatewayCall,
  GatewayDecision,
  Provenance,
  ToolHooks,
} from '../ports/index.ts';
import { callTaint, mergeTaint, readOutside, type Source } from '../taint/index.ts';
import { outsideContent } from '../texts/index.ts';
import { isCurrent, isEnding, type RunContext } from './context.ts';
import { siteOf } from './found.ts';
import { callTexts } from './texts.ts';

/** Done twice or forgotten, these make no difference. */
const PURE_READS: ReadonlySet<PermEffect> = new Set<PermEffect>([
  'read_local',
  'read_external',
  'browser_view',
  'desktop_view',
  'mcp_read',
  // Its steps are calls of their own.
  'spawn',
  'internal',
]);

const PROPOSALS: ReadonlySet<string> = new Set(['routine-proposal', 'bot-update', 'skill-proposal']);
const pauseKind = ({ kind }: BotChatCard): PauseKind => {
  if (kind === 'computer') return 'takeover';
  return kind === 'question' || kind === 'secret' || kind === 'approval' ? kind : 'proposal';
};

/** What the tools of a bot say in the details of their results. */
interface ToolDetails {
  /** The card on which the owner is to answer. */
  pause?: BotChatCard;
  library?: { provenance?: Provenance; touched?: string[] };
  /** Memories that the call has read. */
  memory?: MemoryEntry[];
  source?: Source | null;
}

/** Cards wait for hours, and an answer is about all that was shown on them. */
const askedKey = (action?: PermAction): string | undefined =>
  action?.around ? `${action.key} ${action.around}` : action?.key;

export interface WrapperServices {
  now(): number;
  newId(): string;
  log(tag: string, ...values: unknown[]): void;
  hostId: string;
  audit(event: AuditEvent): Promise<boolean>;
  append(record: EffectRecord): Promise<void>;
  /** Stores the run with its conversation, after every outcome that was noted before. */
  save(): Promise<void>;
  decide(call: GatewayCall): Promise<GatewayDecision>;
  draft: (draft: Extract<GatewayDecision, { verdict: 'draft' }>['draft']) => Promise<string | undefined>;
  /** Until when an unattended run waits. */
  expiresAt(): number | undefined;
  taint(entry: TaintEntry): Promise<void>;
  libraryTaint(paths: string[]): Promise<void>;
}

export interface ToolOutcome {
  content: ToolResultMessage['content'];
  isError: boolean;
  details?: unknown;
}

/** Some tools go on after they were stopped. Nobody waits for them. */
async function untilStopped<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
  why: () => Error,
): Promise<Result> {
  const stopped = Promise.withResolvers<never>();
  const stop = () => stopped.reject(why());
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);
  try {
    return await Promise.race([work, stopped.promise]);
  } finally {
    signal?.removeEventListener('abort', stop);
    work.catch(() => {});
  }
}

/** Every tool call of a run and of its subagents passes here: before, while and after it is carried out. */
export function wrapBotTool(context: RunContext, services: WrapperServices) {
  const { now, log } = services;

  function factsFor(args: Record<string, unknown>, sub: boolean): ActionFacts {
    const { run, grants, mcpUsed } = context;
    const okHosts = new Set([...grants.okHosts, ...(run.routineAllow?.hosts ?? [])]);
    const isRefused = (url: string) => {
      const site = siteOf(hostOfUrl(url) ?? '');
      return grants.refusedHosts?.some((refused) => siteOf(refused) === site) ?? false;
    };
    const url = typeof args.url === 'string' ? args.url : '';
    const host = hostOfUrl(url);
    if (host && !isRefused(url) && context.found.isFree(url)) okHosts.add(host);
    const tainted = readOutside(run.taint);
    // A memory alone leads nowhere but to where its owner lets the bot go each day.
    const isLed = readOutside(run.taint.filter(({ kind }) => kind !== 'memory'));
    return {
      botId: run.botId,
      chatId: run.chatId,
      runId: run.id,
      unattended: run.unattended,
      tainted,
      sub,
      okHosts,
      isComposed: (address) =>
        tainted && (isRefused(address) || context.found.isComposed(address, run.ownerSaid.join('\n'), isLed)),
      mcpUsed,
    };
  }

  async function factsOf(tool: string, args: unknown, sub: boolean): Promise<PermAction | undefined> {
    const given = (args ?? {}) as Record<string, unknown>;
    try {
      return await context.toolset.recordOf(tool, given, factsFor(given, sub));
    } catch (error) {
      log('bot-facts-failed', tool, String(error).slice(0, 200));
      return undefined;
    }
  }

  /** The conversations with which permitted calls will act: the disk begins while the loop prepares them. */
  const saves = new Map<string, Promise<void>>();

  /** Nothing but an act waits until the audit is written. */
  let audited: Promise<unknown> = Promise.resolve();

  function audit(
    phase: string,
    callId: string,
    action: PermAction | undefined,
    { verdict, why, ruleId }: { verdict: string; why: string; ruleId?: string },
    extra: Record<string, unknown> = {},
  ): void {
    const { run } = context;
    const event: AuditEvent = {
      at: now(),
      hostId: services.hostId,
      by: 'bot',
      k: 'call',
      phase,
      botId: run.botId,
      chatId: run.chatId,
      runId: run.id,
      trigger: run.trigger,
      callId,
      tool: action?.tool ?? extra.tool ?? '?',
      effect: action?.effect ?? 'internal',
      risk: action?.risk ?? 'high',
      ...(action?.target && { target: action.target }),
      taint: run.taint.map(({ kind }) => kind),
      verdict,
      why,
      ...(ruleId && { ruleId }),
      ...extra,
    };
    audited = Promise.all([audited, services.audit(event).catch(() => false)]);
  }

  function permit(callId: string, action: PermAction): void {
    context.facts.set(callId, action);
    context.permits.set(callId, action.key);
    context.run = { ...context.run, toolCalls: context.run.toolCalls + 1 };
    if (PURE_READS.has(action.effect) || context.answer?.callId === callId) return;
    const saved = services.save();
    saved.catch(() => {});
    saves.set(callId, saved);
  }

  /** A run that was only halted goes on later, and may then want the call again. */
  const stopped = () => (context.halt ? callTexts.neverRan() : callTexts.stopped());

  /** An error in the engine's own words, which are no outside content. */
  function ownError(callId: string, text: string): Error {
    context.remarks.set(callId, 'own');
    return new Error(text);
  }

  function pause(callId: string, card: BotChatCard): void {
    const expiresAt = services.expiresAt();
    const waiting: BotChatCard = {
      ...card,
      runId: context.run.id,
      callId,
      status: 'pending',
      ...(expiresAt !== undefined && { expiresAt }),
    };
    const pause: RunPause = {
      kind: pauseKind(card),
      cardId: card.id,
      callId,
      since: now(),
      ...(expiresAt !== undefined && { expiresAt }),
      card: waiting,
    };
    context.pause = pause;
    context.pendingKey = askedKey(context.facts.get(callId));
  }

  /** The stored run says that the ledger has acts of it, before the first is carried out. */
  let begun: Promise<void> | undefined;
  function begin(): Promise<void> {
    if (context.run.recorded && !begun) return Promise.resolve();
    context.run = { ...context.run, recorded: true };
    begun ??= services.save().catch((error) => {
      begun = undefined;
      throw error;
    });
    return begun;
  }

  /**
   * Carries an action out between two records of the ledger, so that after a crash nobody has to guess. The conversation
   * is stored before it as well: the model must know of the call by which it acted.
   */
  async function recorded<Result>(
    callId: string,
    action: PermAction,
    act: () => Promise<Result>,
    { succeeded, draft, signal }: { succeeded(result: Result): boolean; draft?: true; signal?: AbortSignal },
  ): Promise<Result> {
    const runId = context.run.id;
    const { key, tool } = action;
    const target = approvalTarget(action);
    const saved = saves.get(callId);
    saves.delete(callId);
    const intent = { k: 'intent', runId, callId, key, tool, target, at: now(), ...(draft && { draft }) } as const;
    // None of them builds on another, and the action waits for all.
    const written = await Promise.allSettled([
      services.append(intent),
      saved ?? (context.answer?.callId === callId ? undefined : services.save()),
      audited,
    ]);
    if (written.every(({ status }) => status === 'fulfilled')) written.push(...(await Promise.allSettled([begin()])));
    const failure = written.find(({ status }) => status === 'rejected');
    if (failure?.status === 'rejected') {
      log('bot-ledger', callId, String(failure.reason).slice(0, 200));
      if (written[0].status === 'fulfilled') await note(false);
      throw ownError(callId, callTexts.noRecord());
    }
    if (signal?.aborted || !isCurrent(context)) {
      await note(false);
      throw ownError(callId, stopped());
    }

    async function note(ok: boolean): Promise<void> {
      await services
        .append({ k: 'outcome', runId, callId, ok, at: now() })
        .catch((error) => log('bot-ledger', callId, String(error).slice(0, 200)));
    }
    async function work(): Promise<Result> {
      try {
        const result = await act();
        // The model may think on meanwhile: whatever is stored of the run next waits for it.
        void note(succeeded(result));
        return result;
      } catch (error) {
        void note(false);
        if (!draft && !action.reversible && action.leavesComputer) context.remarks.set(callId, 'unsure');
        throw error;
      }
    }
    // The outcome is noted whenever it comes.
    return untilStopped(work(), signal, () => ownError(callId, callTexts.uncertain()));
  }

  const guard = (tools: readonly AgentTool[], sub: boolean): AgentTool[] =>
    tools.map((tool) => ({
      ...tool,
      async execute(callId, args, signal, onUpdate) {
        const permitted = context.permits.get(callId);
        context.permits.delete(callId);
        if (!isCurrent(context)) throw ownError(callId, stopped());
        if (permitted === undefined) throw ownError(callId, callTexts.notPermitted());
        const action = await factsOf(tool.name, args, sub);
        if (action?.key !== permitted) throw ownError(callId, callTexts.changed());
        context.facts.set(callId, action);

        const act = () => tool.execute(callId, args, signal, onUpdate);
        if (PURE_READS.has(action.effect)) return untilStopped(act(), signal, () => ownError(callId, stopped()));
        return recorded(callId, action, act, { succeeded: (result) => !result.isError, signal });
      },
    }));

  async function leaveDraft(
    callId: string,
    action: PermAction,
    decision: Extract<GatewayDecision, { verdict: 'draft' }>,
  ) {
    const id = await recorded(callId, action, () => services.draft(decision.draft), {
      succeeded: (card) => card !== undefined,
      draft: true,
    }).catch((error) => log('bot-draft', callId, String(error).slice(0, 200)));
    if (id === undefined) return callTexts.noDraft();
    context.drafted.add(callId);
    return callTexts.drafted();
  }

  /** Decides what becomes of a call. Answers why it isn't carried out now, or nothing when it is. */
  async function refusal(callId: string, tool: string, args: unknown, sub: boolean): Promise<string | undefined> {
    const block = (reason: string) => {
      context.blocked.add(callId);
      return reason;
    };
    context.found.wrote(args);
    if (!isCurrent(context)) return block(stopped());
    if (context.pause && !sub) {
      context.skipped.add(callId);
      return block(callTexts.skipped());
    }
    if (isEnding(context)) return block(stopped());

    const action = await factsOf(tool, args, sub);
    if (!action) {
      audit('before', callId, undefined, { verdict: 'deny', why: 'no-record' }, { tool });
      return block(callTexts.unknown());
    }
    let decision: GatewayDecision;
    let subject = '';
    try {
      const given = (args ?? {}) as Record<string, unknown>;
      const call = context.toolset.meant?.(tool, given) ?? { tool, args: given };
      subject = callSubject(action, call.args);
      decision = await services.decide({ callId, tool: call.tool, args: call.args, action, sub });
    } catch (error) {
      log('bot-gateway', tool, String(error).slice(0, 200));
      decision = { verdict: 'refuse', why: 'error', reason: callTexts.failedDecision() };
    }
    if (isEnding(context)) return block(stopped());
    const asksFromSub = sub && decision.verdict === 'ask';
    if (decision.verdict === 'allow') permit(callId, action);
    const verdict = asksFromSub ? 'refuse' : decision.verdict;
    audit('before', callId, action, { ...decision, verdict }, subject ? { subject } : {});
    if (!isCurrent(context)) return block(stopped());

    switch (decision.verdict) {
      case 'allow':
        return undefined;
      case 'ask':
        if (sub) return block(callTexts.subCantAsk());
        context.facts.set(callId, action);
        pause(callId, decision.card);
        return block(callTexts.waiting());
      case 'draft':
        return leaveDraft(callId, action, decision);
      default:
        return block(decision.reason);
    }
  }

  /** What a result means for the run. Answers it as the model is to see it, when that differs. */
  async function afterPipeline(
    callId: string,
    result: AgentToolResult<unknown>,
    isError: boolean,
    sub: boolean,
    ms?: number,
  ): Promise<{ content?: ToolResultMessage['content']; isError?: boolean } | undefined> {
    const action = context.facts.get(callId);
    if (!isCurrent(context) || !action) return undefined;
    const details = (result.details ?? {}) as ToolDetails;
    let changed: { content?: ToolResultMessage['content']; isError?: boolean } | undefined;

    if (details.pause && !isError) {
      if (sub) return { content: [{ type: 'text', text: callTexts.subCantAsk() }], isError: true };
      const isLed = PROPOSALS.has(details.pause.kind) && readOutside(context.run.taint);
      const card = { ...details.pause, id: `c${services.newId()}` } as BotChatCard;
      pause(callId, isLed ? { ...card, tags: [...(card.tags ?? []), 'after-web'] } : card);
    }
    const { provenance, touched = [] } = details.library ?? {};
    const wasTainted = readOutside(context.run.taint);
    const remark = context.remarks.get(callId);
    const entry =
      remark === 'own'
        ? null
        : callTaint(action, now(), {
            provenance,
            memory: details.memory,
            source: details.source,
            isOwn:
              !wasTainted && result.content.every(({ type }) => type === 'text') && context.found.isOwn(textOf(result)),
          });
    context.found.read(action.tool, result);
    if (entry) {
      await services.taint(entry);
      context.run = { ...context.run, taint: mergeTaint(context.run.taint, [entry]) };
      const source = [entry.kind, entry.ref].filter(Boolean).join(' ');
      const text = textOf(result);
      const others = result.content.filter(({ type }) => type !== 'text');
      // A skill is there to be followed, as far as its owner allows what it leads to.
      if (entry.kind !== 'skill')
        changed = { content: [{ type: 'text', text: outsideContent(source, text) }, ...others] };
    }
    if (remark === 'unsure') {
      const note = { type: 'text' as const, text: callTexts.mayHaveActed() };
      changed = { content: [...(changed?.content ?? result.content), note] };
    }
    if (touched.length > 0 && wasTainted && (action.effect === 'write_app' || action.effect === 'delete'))
      await services.libraryTaint(touched).catch((error) => log('bot-library-taint', String(error).slice(0, 200)));
    const server = action.target?.mcp?.server;
    if (server) context.mcpUsed.add(server);
    audit(
      'outcome',
      callId,
      action,
      { verdict: 'allow', why: 'default' },
      {
        ok: !isError,
        ...(ms !== undefined && { ms }),
        ...(touched.length > 0 && { touched: touched.slice(0, BOT_MAX.auditArgs), changes: touched.length }),
      },
    );
    return changed;
  }

  const hooks = (sub: boolean): ToolHooks => ({
    async beforeToolCall({ toolCall, args }) {
      const reason = await refusal(toolCall.id, toolCall.name, args, sub);
      return reason === undefined ? undefined : { block: true, reason };
    },
    afterToolCall: ({ toolCall, result, isError }) => afterPipeline(toolCall.id, result, isError, sub),
  });

  /** Carries out the one call that the owner has allowed, if it still is that call. */
  async function execApproved(
    assistantMessage: AssistantMessage,
    toolCall: ToolCall,
    key: string | undefined,
    permitted: (action: PermAction) => Promise<void>,
  ): Promise<ToolOutcome> {
    const { result, isError } = await runToolCall(toolCall, {
      tools: [...context.loop.agent.state.tools, ...guard(context.toolset.retired ?? [], false)],
      assistantMessage,
      context: { messages: context.loop.agent.state.messages },
      signal: context.signal,
      onUpdate: context.active,
      async beforeToolCall({ args }) {
        if (!isCurrent(context)) return { block: true, reason: stopped() };
        const action = await factsOf(toolCall.name, args, false);
        if (!action || askedKey(action) !== key) {
          const isSame = action && key?.startsWith(action.key);
          const { element, focus } = action?.seen ?? {};
          const reason = isSame ? callTexts.changedAround((element ?? focus)?.around?.change) : callTexts.changed();
          return { block: true, reason };
        }
        context.facts.set(toolCall.id, action);
        await permitted(action);
        permit(toolCall.id, action);
        return undefined;
      },
      afterToolCall: hooks(false).afterToolCall,
    });
    return { content: result.content, isError, details: result.details };
  }

  return { hooks, guard, factsOf, afterPipeline, execApproved };
}

export type BotToolWrapper = ReturnType<typeof wrapBotTool>;
