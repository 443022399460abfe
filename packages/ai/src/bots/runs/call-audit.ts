/*
 * Turns each decision and outcome of a call into an audit event, and keeps one promise that covers
 * the events noted so far. Noting returns at once; whoever is about to act awaits written() first.
 */
import type { PermAction } from '../../guard/index.ts';
import type { AuditEvent } from '../ports/index.ts';
import type { RunContext } from './context.ts';

export interface AuditServices {
  now(): number;
  hostId: string;
  audit(event: AuditEvent): Promise<boolean>;
}

/** Notes what was decided on the calls of a run, and what came of them. */
export function createCallAudit(context: RunContext, services: AuditServices) {
  /** Nothing but an act waits until the audit is written. */
  let audited: Promise<unknown> = Promise.resolve();

  function note(
    phase: string,
    callId: string,
    action: PermAction | undefined,
    { verdict, why, ruleId }: { verdict: string; why: string; ruleId?: string },
    extra: Record<string, unknown> = {},
  ): void {
    // Without an action the tool name comes from extra, and the event is rated internal with high
    // risk. Extra is spread last, so its fields win over those above.
    const { run } = context;
    const event: AuditEvent = {
      at: services.now(),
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
    // A rejected write becomes false, so a failing audit delays an act but doesn't prevent it.
    audited = Promise.all([audited, services.audit(event).catch(() => false)]);
  }

  return { note, written: (): Promise<unknown> => audited };
}

export type CallAudit = ReturnType<typeof createCallAudit>;
