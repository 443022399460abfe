import type { PermMode, PermRules } from '@lumivane/core/channels';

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
  /** Why the user is asked, where the level alone does not explain it. */
  note?: string;
}

export const NO_RULES: PermRules = { deny: [], ask: [], allow: [] };

/** The refusal after the user's own "deny", for `mt`. The hub knows such a denial by this text. */
export const USER_DENIED = ['用户拒绝了这个操作', 'The user denied this operation'] as const;

export const DEFAULT_PERM: PermMode = 'manual';

const LEVELS: PermMode[] = ['manual', 'edits', 'plan', 'auto', 'bypass'];

/** A stored level as one of the five; a missing or unknown one is the default. */
export const normalizePerm = (level?: unknown): PermMode => LEVELS.find((known) => known === level) ?? DEFAULT_PERM;

/** An input field that should be a text; anything else counts as empty. */
export const asText = (value: unknown): string => (typeof value === 'string' ? value : '');
