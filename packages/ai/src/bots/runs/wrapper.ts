/*
 * Lets a tool of a run act only on a permit that is stored for its call id, and only while the
 * call still has the key that was permitted. The hooks ask for a refusal before a call and pass
 * its result on afterwards, while the guarded tools take the permit, work out the facts again and
 * hand the act to the ledger. A call that the owner allowed later goes through execApproved, which
 * compares keys once more before it has the ledger permit it. Permits, facts and the notes on what
 * was done are shared through the context.
 */
import { type AgentTool, runToolCall } from '@earendil-works/pi-agent-core';
import { tx } from '@lumivane/core/i18n';
import { messageHead, type PermAction } from '../../guard/index.ts';
import type { AssistantMessage, ToolCall, ToolResultMessage } from '../../messages/index.ts';
import { approvalTarget } from '../cards/index.ts';
import type { ToolHooks } from '../ports/index.ts';
import { deedsOf } from '../rules/index.ts';
import { oneLine } from '../texts/index.ts';
import { type AuditServices, createCallAudit } from './call-audit.ts';
import { askedKey } from './call-card.ts';
import { createRefusal, type DecisionServices } from './call-decision.ts';
import { factsOf as factsOfCall } from './call-facts.ts';
import { createCallLedger, type LedgerServices, mayHaveActed, ownError } from './call-ledger.ts';
import { createResultStep, type ResultServices } from './call-result.ts';
import { isCurrent, type RunContext } from './context.ts';
import { callTexts, stoppedText } from './texts.ts';

/** Of what a run has done, so much is told where it says nothing itself. */
const MOST_TOLD = 20;

/** All else that writes in the library can change or delete what its owner has there. */
const ONLY_ADDING: ReadonlySet<string> = new Set([
  'app_create_set',
  'app_create_map',
  'app_add_cards',
  'app_import_source',
]);

/**
 * A deletion counts as well as a write, unless the tool is one of those that only add.
 */
const changesLibrary = ({ tool, effect }: PermAction): boolean =>
  (effect === 'write_app' || effect === 'delete') && !ONLY_ADDING.has(tool);

export type WrapperServices = AuditServices & LedgerServices & DecisionServices & ResultServices;

export interface ToolOutcome {
  content: ToolResultMessage['content'];
  isError: boolean;
  details?: unknown;
}

/** Every tool call of a run and of its subagents passes here: before, while and after it is carried out. */
export function wrapBotTool(context: RunContext, services: WrapperServices) {
  const audit = createCallAudit(context, services);
  const ledger = createCallLedger(context, services, audit);
  const refusal = createRefusal(context, services, audit, ledger);
  const afterPipeline = createResultStep(context, services, audit);

  const factsOf = (tool: string, args: unknown, sub: boolean): Promise<PermAction | undefined> =>
    factsOfCall(context, services.log, { tool, args, sub });

  const guard = (tools: readonly AgentTool[], sub: boolean): AgentTool[] =>
    tools.map((tool) => ({
      ...tool,
      async execute(callId, args, signal, onUpdate) {
        // The permit is taken out before any check, so it serves one attempt at most, even when
        // that attempt is refused below.
        const permitted = context.permits.get(callId);
        context.permits.delete(callId);
        if (!isCurrent(context)) throw ownError(context, callId, stoppedText(context));
        if (permitted === undefined) throw ownError(context, callId, callTexts.notPermitted());
        const action = await factsOf(tool.name, args, sub);
        // Facts that can't be worked out leave the key undefined, which never equals a permit
        // here, so such a call fails too.
        if (action?.key !== permitted) throw ownError(context, callId, callTexts.changed());
        context.facts.set(callId, action);
        const given = (args ?? {}) as Record<string, unknown>;
        // Used for telling and for the deeds alone: the tool itself runs with the args as they
        // came.
        const meant = context.toolset.meant?.(tool.name, given)?.args ?? given;
        const place = approvalTarget(action);
        const act = () => tool.execute(callId, args, signal, onUpdate);
        function noteAct(doubt?: string): void {
          if (!action) return;
          const isEdit = changesLibrary(action);
          // Edits of the library are always noted, other acts only if they leave the computer and
          // can't be reversed.
          if (!isEdit && (action.reversible || !action.leavesComputer)) return;
          const { to, subject } = isEdit ? { to: [tool.label] } : messageHead(meant);
          // Parts that are empty drop out: place P, receivers a and b and no subject are joined as
          // "P · a, b".
          const text = oneLine([place, to.join(', '), subject, doubt].filter(Boolean).join(' · '));
          // Many edits in one place must not push out what else there is to tell.
          const before = context.run.acted?.filter((one) => !isEdit || one !== text) ?? [];
          // An edit that is already noted moves to the end instead of standing twice. With 20
          // notes held, a further one pushes out the oldest.
          context.run = { ...context.run, acted: [...before, text].slice(-MOST_TOLD) };
        }
        try {
          const deeds = deedsOf({ ...action, place }, meant);
          const result = await ledger.carryOut(callId, action, act, { signal, deeds });
          noteAct();
          return result;
        } catch (error) {
          // A failure doesn't prove that nothing happened, so the act is noted with the doubt
          // added, and the error still goes on to the caller.
          if (mayHaveActed(error)) noteAct(tx('结果不确定'));
          throw error;
        }
      },
    }));

  const hooks = (sub: boolean): ToolHooks => ({
    async beforeToolCall({ toolCall, args }) {
      const reason = await refusal(toolCall.id, toolCall.name, args, sub);
      // Compared with undefined, so that even an empty reason blocks the call.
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
        if (!isCurrent(context)) return { block: true, reason: stoppedText(context) };
        const action = await factsOf(toolCall.name, args, false);
        if (!action || askedKey(action) !== key) {
          // If the allowed key begins with the key of the call as it is now, the call itself is
          // the same and only what askedKey adds has changed. The reason then speaks of the
          // surroundings, those of the element before those of the focus.
          const isSame = action && key?.startsWith(action.key);
          const { element, focus } = action?.seen ?? {};
          const reason = isSame ? callTexts.changedAround((element ?? focus)?.around?.change) : callTexts.changed();
          return { block: true, reason };
        }
        context.facts.set(toolCall.id, action);
        // Awaited before the permit is given: if this rejects, ledger.permit is never reached.
        await permitted(action);
        ledger.permit(toolCall.id, action);
        return undefined;
      },
      afterToolCall: hooks(false).afterToolCall,
    });
    return { content: result.content, isError, details: result.details };
  }

  return { hooks, guard, factsOf, afterPipeline, execApproved };
}

export type BotToolWrapper = ReturnType<typeof wrapBotTool>;
