import { type Message, messageTokens } from '../messages/index.ts';

export const USUAL_WINDOW = 128_000;
export const RECENT_TOKENS = 8000;
/** Kept free below the window for the reply. */
export const RESERVE = 16_384;
const NUDGE_GROWTH = 50_000;
const NUDGE_FLOOR = 0.45;
const NUDGE_FLOOR_MAX = 100_000;

/** Above it, the oldest parts are folded without asking the model. */
export const hardLimit = (window: number): number => Math.max(window - RESERVE, window / 2);

/** What must have been added between two reminders. */
export const growthFor = (window: number): number => Math.min(NUDGE_GROWTH, Math.floor(hardLimit(window) / 2));

/** Below it there are no reminders. */
export const floorFor = (window: number): number =>
  Math.min(NUDGE_FLOOR * window, NUDGE_FLOOR_MAX, 0.6 * hardLimit(window));

/** The newest tokens, which are not folded. */
export const recentFor = (window?: number): number =>
  window ? Math.min(RECENT_TOKENS, Math.max(2000, Math.floor(window / 8))) : RECENT_TOKENS;

const estimates = new WeakMap<Message, number>();

export function tokensOf(message: Message): number {
  let tokens = estimates.get(message);
  if (tokens === undefined) {
    tokens = messageTokens(message);
    estimates.set(message, tokens);
  }
  return tokens;
}

export const sumTokens = (messages: readonly Message[]): number =>
  messages.reduce((sum, message) => sum + tokensOf(message), 0);

export const shortCount = (tokens: number): string => (tokens < 1000 ? `${tokens}` : `${(tokens / 1000).toFixed(1)}K`);
