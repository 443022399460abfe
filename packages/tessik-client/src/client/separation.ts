/*
 * Runs the separation tool as a job whose events can be followed and whose outcome arrives as a
 * value, since `answerOf` turns a rejection into an answer. The listener is set before the client
 * is even ready, and the tool starts only after the subscription, so that early events are not
 * missed.
 */
import type { EngineEvent, Issue, TessikError } from '@lumivane/core/music';
import type { EngineClient } from './engine-client.ts';
import type { ToolOptions } from './project-requests.ts';

type SeparationEvent = Extract<EngineEvent, { ev: 'separate' }>['event'];

export type ToolAnswer =
  { ok: true; result: unknown } | { ok: false; error: { code: string; message: string; issues?: Issue[] } };

export interface SeparateOptions {
  signal?: AbortSignal;
  actor?: string;
  confinePaths?: boolean;
  onEvent?(event: SeparationEvent): void;
  onProgress?(event: SeparationEvent): void;
}

type RunTool = (name: string, args: Record<string, unknown>, options: ToolOptions) => Promise<unknown>;

/** A failure as an answer. */
export async function answerOf(work: Promise<unknown>): Promise<ToolAnswer> {
  try {
    // Without this `await` a rejection would slip past the `catch`, and the answer would say `ok:
    // true`.
    return { ok: true, result: await work };
  } catch (error) {
    const { code = 'engine', message, issues } = error as TessikError;
    return { ok: false, error: { code, message, ...(issues && { issues }) } };
  }
}

/** Begins to split a recording into its instruments, and can be followed and cancelled from the first moment. */
export function startSeparation(
  client: EngineClient,
  tool: RunTool,
  args: Record<string, unknown>,
  { signal, actor, confinePaths, onEvent, onProgress }: SeparateOptions,
) {
  // The id is settled before anything is sent, so the listener can tell this job's events from
  // those of others.
  const jobId = typeof args.jobId === 'string' ? args.jobId : crypto.randomUUID();
  const own = new AbortController();
  const stop = client.onSeparate((event) => {
    if (event.jobId !== jobId) return;
    onEvent?.(event);
    if (event.event === 'separate.progress') onProgress?.(event);
  });
  const run = async () => {
    await client.whenReady();
    await client._subscribeSeparation();
    const signals = signal ? AbortSignal.any([own.signal, signal]) : own.signal;
    return tool('tessik_separate_audio', { ...args, jobId }, { actor, confinePaths, signal: signals });
  };
  // A `cancel` during the wait for the client doesn't shorten it; the tool then gets a signal that
  // is already aborted.
  return { jobId, result: answerOf(run()).finally(stop), cancel: () => own.abort() };
}
