// Only a failure that surely means that the thread is gone clears a chat's session; an unknown one must happen twice.
import type { Call, OpenedThread } from './protocol.ts';

/** `busy`: another process has the thread open. */
export type ResumeFail = 'lost' | 'archived' | 'provider' | 'busy' | 'other';

const ABANDON_AFTER = 2;

export function classifyResumeError(error: unknown): ResumeFail {
  const { data, message = '' } = Object(error);
  if (data?.type === 'modelProviderNotConfigured') return 'provider';
  if (/no rollout found for thread id/i.test(message)) return 'lost';
  if (/session \S+ is archived/i.test(message)) return 'archived';
  return /already has an active writer/i.test(message) ? 'busy' : 'other';
}

export class ResumeError extends Error {
  kind: ResumeFail;

  constructor(cause: unknown) {
    super(Object(cause).message || String(cause));
    this.kind = classifyResumeError(cause);
  }
}

/** Brings an archived thread back without a word. Fails only with a `ResumeError`. */
export function resumeThread(call: Call, threadId: string, base: object): Promise<OpenedThread> {
  const resume = () => call<OpenedThread>('thread/resume', { threadId, ...base, excludeTurns: true });
  return resume()
    .catch((error) => {
      if (classifyResumeError(error) !== 'archived') throw error;
      return call('thread/unarchive', { threadId }).then(resume);
    })
    .catch((error) => {
      throw new ResumeError(error);
    });
}

/** Counts a chat's unexplained failures in a row. */
export function resumeFailStreak(streaks: Map<string, number>, sid: string, kind: ResumeFail | 'ok') {
  if (kind === 'busy') return { abandon: false };
  const count = kind === 'other' || kind === 'archived' ? (streaks.get(sid) ?? 0) + 1 : 0;
  if (count > 0 && count < ABANDON_AFTER) streaks.set(sid, count);
  else streaks.delete(sid);
  return { abandon: count >= ABANDON_AFTER };
}
