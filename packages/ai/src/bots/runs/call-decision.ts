/*
 * Passes each call through a row of gates and answers the text that the model gets instead of a
 * result, or undefined when the call may run. Cheap checks of the run's state come first, then the
 * facts of the call, then the gateway's decision, which is audited before it is followed. Allowed
 * calls are permitted in the ledger, questions pause the run, and drafts are recorded as acts of
 * their own. Whether the run is ending is checked again after the waits, since that can change
 * meanwhile.
 */
import type { PermAction } from '../../guard/index.ts';
import { callSubject } from '../audit/index.ts';
import type { GatewayCall, GatewayDecision } from '../ports/index.ts';
import type { CallAudit } from './call-audit.ts';
import { type CardServices, pauseFor } from './call-card.ts';
import { factsOf } from './call-facts.ts';
import type { CallLedger } from './call-ledger.ts';
import { isCurrent, isEnding, type RunContext } from './context.ts';
import { callTexts, stoppedText } from './texts.ts';

type Draft = Extract<GatewayDecision, { verdict: 'draft' }>['draft'];

export interface DecisionServices extends CardServices {
  log(tag: string, ...values: unknown[]): void;
  decide(call: GatewayCall): Promise<GatewayDecision>;
  draft: (draft: Draft) => Promise<string | undefined>;
}

/** Decides what becomes of a call. Answers why it isn't carried out now, or nothing when it is. */
export function createRefusal(context: RunContext, services: DecisionServices, audit: CallAudit, ledger: CallLedger) {
  const { log } = services;

  async function leaveDraft(callId: string, action: PermAction, draft: Draft): Promise<string> {
    // A failure is logged and leaves the id undefined, just like a draft that yielded no card, so
    // both end in the same answer.
    const id = await ledger
      .recorded(callId, action, () => services.draft(draft), {
        succeeded: (card) => card !== undefined,
        draft: true,
      })
      .catch((error) => log('bot-draft', callId, String(error).slice(0, 200)));
    if (id === undefined) {
      audit.note('outcome', callId, action, { verdict: 'draft', why: 'error' }, { ok: false });
      return callTexts.noDraft();
    }
    context.drafted.add(callId);
    return callTexts.drafted();
  }

  /** The gateway's decision, with the words by which the audit names what the call is about. */
  async function decide(callId: string, tool: string, args: unknown, action: PermAction, sub: boolean) {
    // Declared outside the try, so that the audit can still name the subject when the gateway
    // itself fails.
    let subject = '';
    try {
      const given = (args ?? {}) as Record<string, unknown>;
      // The toolset may translate a call into the one it stands for. The gateway and the audit's
      // subject go by that one, while the action was worked out from the call as given.
      const call = context.toolset.meant?.(tool, given) ?? { tool, args: given };
      subject = callSubject(action, call.args);
      const decision = await services.decide({ callId, tool: call.tool, args: call.args, action, sub });
      return { decision, subject };
    } catch (error) {
      // An error while deciding counts as a refusal, never as a permission.
      log('bot-gateway', tool, String(error).slice(0, 200));
      const decision: GatewayDecision = { verdict: 'refuse', why: 'error', reason: callTexts.failedDecision() };
      return { decision, subject };
    }
  }

  return async function refusal(
    callId: string,
    tool: string,
    args: unknown,
    sub: boolean,
  ): Promise<string | undefined> {
    const block = (reason: string) => {
      context.blocked.add(callId);
      return reason;
    };
    // Noted ahead of all gates, so the arguments of refused calls are taken in too.
    context.found.wrote(args);
    if (!isCurrent(context)) return block(stoppedText(context));
    // While a card waits, further calls of the run itself are skipped; those of a sub-agent go on
    // to the next checks.
    if (context.pause && !sub) {
      context.skipped.add(callId);
      return block(callTexts.skipped());
    }
    if (isEnding(context)) return block(stoppedText(context));

    const action = await factsOf(context, log, { tool, args, sub });
    if (!action) {
      audit.note('before', callId, undefined, { verdict: 'deny', why: 'no-record' }, { tool });
      return block(callTexts.unknown());
    }
    const { decision, subject } = await decide(callId, tool, args, action, sub);
    if (isEnding(context)) return block(stoppedText(context));
    // A sub-agent can't put a card before the owner, so its question is audited as the refusal it
    // becomes.
    const asksFromSub = sub && decision.verdict === 'ask';
    if (decision.verdict === 'allow') ledger.permit(callId, action);
    const verdict = asksFromSub ? 'refuse' : decision.verdict;
    audit.note('before', callId, action, { ...decision, verdict }, subject ? { subject } : {});
    if (!isCurrent(context)) return block(stoppedText(context));

    switch (decision.verdict) {
      case 'allow':
        return undefined;
      case 'ask':
        if (sub) return block(callTexts.subCantAsk());
        // Must be set before the pause, which derives the run's pending key from these facts.
        context.facts.set(callId, action);
        pauseFor(context, services, callId, decision.card);
        return block(callTexts.waiting());
      case 'draft':
        return leaveDraft(callId, action, decision.draft);
      default:
        return block(decision.reason);
    }
  };
}
