import type { PermAction, PermEffect } from '../../guard/index.ts';
import { approvalTarget } from '../cards/index.ts';
import type { EffectRecord } from '../ports/index.ts';
import type { CallAudit } from './call-audit.ts';
import { isCurrent, type RunContext } from './context.ts';
import { callTexts, stoppedText } from './texts.ts';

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

export interface LedgerServices {
  now(): number;
  log(tag: string, ...values: unknown[]): void;
  append(record: EffectRecord): Promise<void>;
  /** Stores the run with its conversation, after every outcome that was noted before. */
  save(): Promise<void>;
  /** These may have taken effect, and nobody knows. */
  doubt(deeds: string[]): Promise<void>;
}

interface Act {
  draft?: true;
  signal?: AbortSignal;
  /** Marks by which the same act is known again. */
  deeds?: string[];
}

/** Whether the call has failed, and taken effect perhaps. */
export const mayHaveActed = (error: unknown): boolean => (error as { unsure?: unknown } | undefined)?.unsure === true;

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

/** An error in the engine's own words, which are no outside content. */
export function ownError(context: RunContext, callId: string, text: string): Error {
  context.remarks.set(callId, 'own');
  return new Error(text);
}

/** Permits calls, and carries out what acts so that it is known afterwards. */
export function createCallLedger(context: RunContext, services: LedgerServices, audit: CallAudit) {
  const { now, log } = services;
  /** The conversations with which permitted calls will act: the disk begins while the loop prepares them. */
  const saves = new Map<string, Promise<void>>();

  function permit(callId: string, action: PermAction): void {
    context.facts.set(callId, action);
    context.permits.set(callId, action.key);
    context.run = { ...context.run, toolCalls: context.run.toolCalls + 1 };
    if (PURE_READS.has(action.effect) || context.answer?.callId === callId) return;
    const saved = services.save();
    saved.catch(() => {});
    saves.set(callId, saved);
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
    { succeeded, draft, signal, deeds = [] }: Act & { succeeded(result: Result): boolean },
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
      audit.written(),
    ]);
    if (written.every(({ status }) => status === 'fulfilled')) written.push(...(await Promise.allSettled([begin()])));
    const failure = written.find(({ status }) => status === 'rejected');
    if (failure?.status === 'rejected') {
      log('bot-ledger', callId, String(failure.reason).slice(0, 200));
      if (written[0].status === 'fulfilled') await note(false);
      throw ownError(context, callId, callTexts.noRecord());
    }
    if (signal?.aborted || !isCurrent(context)) {
      await note(false);
      throw ownError(context, callId, stoppedText(context));
    }

    async function note(ok: boolean): Promise<void> {
      await services
        .append({ k: 'outcome', runId, callId, ok, at: now() })
        .catch((error) => log('bot-ledger', callId, String(error).slice(0, 200)));
    }
    const isFinal = !draft && !action.reversible && action.leavesComputer;
    const doubt = () => {
      context.unsure.add(callId);
      return services.doubt(deeds).catch((error) => log('bot-doubt', callId, String(error).slice(0, 200)));
    };
    async function work(): Promise<Result> {
      try {
        const result = await act();
        // The model may think on meanwhile: whatever is stored of the run next waits for it.
        void note(succeeded(result));
        return result;
      } catch (error) {
        void note(false);
        if (isFinal) context.remarks.set(callId, 'unsure');
        if (isFinal && mayHaveActed(error)) await doubt();
        throw error;
      }
    }
    // The outcome is noted whenever it comes.
    return untilStopped(work(), signal, () => {
      // This run may go on, or its chat's next one, and do it again.
      if (isFinal) context.noted = Promise.all([context.noted, doubt()]);
      return ownError(context, callId, callTexts.uncertain());
    });
  }

  /** Carries a permitted call out, with records only where it acts. */
  async function carryOut<Result extends { isError?: boolean }>(
    callId: string,
    action: PermAction,
    act: () => Promise<Result>,
    { signal, deeds }: Pick<Act, 'signal' | 'deeds'>,
  ): Promise<Result> {
    if (PURE_READS.has(action.effect))
      return untilStopped(act(), signal, () => ownError(context, callId, stoppedText(context)));
    return recorded(callId, action, act, { succeeded: (result) => !result.isError, signal, deeds });
  }

  return { permit, recorded, carryOut };
}

export type CallLedger = ReturnType<typeof createCallLedger>;
