import type { BotCard, BotConfig, BotRun, ChatGrants, RunPause } from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import type { UserMessage } from '../../messages/index.ts';
import type { Loop } from '../../turn/index.ts';
import type { StoredAnswer, Toolset } from '../ports/index.ts';
import type { Found } from './found.ts';

/** One run as it works in this process. */
export interface RunContext {
  run: BotRun;
  /** The run's when the context was made. Whoever takes the stored run over raises it. */
  readonly fence: number;
  readonly bot: BotCard;
  readonly config: BotConfig;
  readonly session: string;
  readonly signal: AbortSignal;
  abort(): void;
  loop: Loop;
  toolset: Toolset;
  grants: ChatGrants;
  dead: boolean;
  /** Takes nothing more in. */
  isSettling: boolean;
  /** Its conversation is the chat's newest. */
  isJoined: boolean;
  stop?: 'cancel' | 'loop' | 'stuck';
  /** Why the host ends the run for now. */
  halt?: string;
  error?: string;
  pause?: RunPause;
  /** Of the action that the owner is asked about. */
  pendingKey?: string;
  /** Resolves once the outcomes of all calls so far have been noted. */
  noted: Promise<unknown>;
  /** Carried out, but not yet part of the stored conversation. */
  answer?: StoredAnswer;
  /** What was said to the run and has not entered its conversation. */
  readonly told: Map<string, UserMessage>;
  /** What the calls would do, by call. */
  readonly facts: Map<string, PermAction>;
  /** Keys of the actions that may be carried out once, by call. */
  readonly permits: Map<string, string>;
  readonly blocked: Set<string>;
  /** Blocked only because an earlier call of the same reply waits for the owner. */
  readonly skipped: Set<string>;
  readonly drafted: Set<string>;
  /** Ended without anybody knowing whether they took effect. */
  readonly unsure: Set<string>;
  /** Failed calls whose error is in the engine's own words, or may hide that they took effect. */
  readonly remarks: Map<string, 'own' | 'unsure'>;
  readonly mcpUsed: Set<string>;
  readonly found: Found;
  /** Any sign of life. */
  active(): void;
}

/** A context that was cancelled, settled or taken over acts no more. */
export const isCurrent = ({ dead, run, fence }: RunContext): boolean => !dead && run.fence === fence;

/** Nothing more is to be begun. */
export const isEnding = (context: RunContext): boolean =>
  !isCurrent(context) || Boolean(context.stop || context.halt || context.pause);

const MOST_DOUBTS = 100;

/** Before any of these is done again, its owner is asked. */
export const withDoubts = (grants: ChatGrants, deeds: readonly string[], at: number): ChatGrants => ({
  ...grants,
  doubtful: [...(grants.doubtful ?? []), ...deeds].slice(-MOST_DOUBTS),
  at,
});

export const emptyGrants = (chatId: string, at: number): ChatGrants => ({
  chatId,
  grants: [],
  okHosts: [],
  taint: [],
  at,
});
