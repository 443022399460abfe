import type { Decision, PermMode, PermRules } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

export { textOf as asText } from '@lumivane/core/formats';

/** A tool call under the application's own tool name; outside agents' tools are mapped onto these first. */
export interface PermCall {
  tool: string;
  input: Record<string, unknown>;
  /** The name under which rules know a tool whose own name does not last. */
  alias?: string;
  /** Absolute paths of files that the input names in ways of its own. Rules about files hold for them too. */
  files?: readonly string[];
}

export interface PermCard {
  tool: string;
  title: string;
  detail: string;
  /** The rule that "always allow" saves. */
  rule?: string;
  /** Shown even when the user has allowed the rest of the conversation, and does not offer that. */
  hard?: boolean;
  worker?: string;
  /** Id of the call in its conversation. */
  call?: string;
  /** Why the user is asked, where the level alone does not explain it. */
  note?: string;
}

export const NO_RULES: PermRules = { deny: [], ask: [], allow: [] };

/** A "deny" with the user's words for the model. */
export interface Denial {
  reason: string;
}
export type CardAnswer = Decision | Denial;

export const denialReason = (reason: string): string =>
  mt(
    `用户给的理由：“${reason}”。不要原样再试一次，按这个理由换个做法。`,
    `The user gave this reason: "${reason}". Do not retry the same operation as it was; change your approach according to the reason.`,
  );

/** Fails a call that the user has denied. */
export class UserDenied extends Error {
  override readonly name = 'UserDenied';
  readonly refusal: string;
  readonly reason: string;

  constructor(reason = '', refusal = mt('用户拒绝了这个操作', 'The user denied this operation')) {
    super(reason ? `${refusal}\n${denialReason(reason)}` : refusal);
    this.refusal = refusal;
    this.reason = reason;
  }
}

/** The decision of a card that takes a reason. Fails with `UserDenied`, which says `refused` to the model, at a denial. */
export function allowedBy(answer: CardAnswer, refused?: string): Exclude<Decision, 'deny'> {
  if (answer === 'deny') throw new UserDenied('', refused);
  if (typeof answer === 'object') throw new UserDenied(answer.reason, refused);
  return answer;
}

export const DEFAULT_PERM: PermMode = 'manual';

const LEVELS: PermMode[] = ['manual', 'edits', 'plan', 'auto', 'bypass'];

/** A stored level as one of the five; a missing or unknown one is the default. */
export const normalizePerm = (level?: unknown): PermMode => LEVELS.find((known) => known === level) ?? DEFAULT_PERM;
