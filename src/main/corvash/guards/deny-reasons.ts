import { UserDenied } from '@lumivane/ai/guard';
import type { KvDeps, Send } from '../adapter/index.ts';
import { egressOrWithhold } from '../privacy/index.ts';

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

/** Every other refusal, and a stop, passes as it came. */
export const denyGuard =
  (check: KvDeps['check'], send: Send, block?: () => boolean): KvDeps['check'] =>
  async (sid, call, card, signal, options) => {
    try {
      await check(sid, call, card, signal, options);
    } catch (error) {
      if (signal?.aborted || !(error instanceof UserDenied) || !error.reason) throw error;
      const { refusal, reason: text } = error;
      throw new DeniedWithReason(refusal, text, egressOrWithhold({ source: 'deny_reason', text, send }, block));
    }
  };
