import { USER_DENIED } from '@lumivane/ai/guard';
import type { KvDeps, Send } from '../adapter/index.ts';
import { egressOrWithhold } from '../privacy/index.ts';

const MAX_REASON = 2000;
const VALID_MS = 15_000;

const reasons = new Map<string, { text: string; at: number }>();

/** What the user typed on an approval card, registered just before they deny it. */
export const denyReasons = {
  set(sid: string, typed: string, at = Date.now()): void {
    const text = typed.trim().slice(0, MAX_REASON);
    if (text) reasons.set(sid, { text, at });
    else reasons.delete(sid);
  },

  take(sid: string, now = Date.now()): string | undefined {
    const reason = reasons.get(sid);
    reasons.delete(sid);
    return reason && now - reason.at <= VALID_MS ? reason.text : undefined;
  },

  clear: (sid: string): void => void reasons.delete(sid),
};

/** The user's denial with their words for the model. `message` is the engine's refusal, followed by `note`. */
export class DeniedWithReason extends Error {
  override readonly name = 'DeniedWithReason';
  /** Empty when it is withheld. */
  readonly reason: string;
  readonly withheld: boolean;
  readonly note: string;

  constructor(refusal: string, reason: string, withheld = false) {
    const note = withheld
      ? 'The user declined that action and wrote a reason, but it contains sensitive content and was not shared with you. Do not retry the same operation; ask them to rephrase.'
      : `The user declined that action and gave this reason: "${reason}". Do not retry the same operation as it was; change your approach according to the reason.`;
    super(`${refusal}\n${note}`);
    this.reason = withheld ? '' : reason;
    this.withheld = withheld;
    this.note = note;
  }
}

const isUserDenial = (error: unknown): error is Error =>
  error instanceof Error && USER_DENIED.some((text) => text === error.message);

/** Every other refusal, and a stop, passes as it came and leaves the reason where it is. */
export const denyGuard =
  (check: KvDeps['check'], send: Send, block?: () => boolean): KvDeps['check'] =>
  async (sid, call, card, signal, options) => {
    try {
      await check(sid, call, card, signal, options);
    } catch (refusal) {
      if (signal?.aborted || !isUserDenial(refusal)) throw refusal;
      const text = denyReasons.take(sid);
      if (!text) throw refusal;
      throw new DeniedWithReason(refusal.message, text, egressOrWithhold({ source: 'deny_reason', text, send }, block));
    }
  };
