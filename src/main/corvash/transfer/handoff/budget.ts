// All sizes are in estimated tokens.

const DEFAULT_WINDOW = 128_000;
/** A longer message may be refused, however large the window. */
export const HANDOFF_CAP = 200_000;
const NEXT_MESSAGE_RESERVE = 2000;

const MODEL_WINDOWS: [model: RegExp, window: number][] = [
  [/\[1m\]$/i, 1_000_000],
  [/^(?:claude-|opus|sonnet|haiku|fable)/i, 200_000],
  [/^gpt-(?:[\w.-]*(?:codex|luna)|[5-9])/i, 272_000],
  [/^o[34]/i, 200_000],
  [/^gemini-[\w.-]*(?:pro|flash)/i, 1_000_000],
];
const SHELL_WINDOWS = new Map([
  ['claude', 200_000],
  ['codex', 272_000],
]);

/** Four ASCII characters make a token, and any other makes one by itself, which errs on the safe side. */
export function estimateTokens(text: string): number {
  let [ascii, others] = [0, 0];
  for (let at = 0; at < text.length; at++) {
    const point = text.codePointAt(at)!;
    if (point < 128) ascii++;
    else others++;
    if (point > 0xffff) at++;
  }
  return Math.ceil(ascii / 4) + others;
}

/** The context window of the model that will read a block. */
export const windowOf = (shell: string, model = ''): number =>
  MODEL_WINDOWS.find(([pattern]) => pattern.test(model.trim()))?.[1] ?? SHELL_WINDOWS.get(shell) ?? DEFAULT_WINDOW;

interface Room {
  window: number;
  /** By the history that the session has already. */
  used?: number;
  /** By the message that the block goes with. */
  current?: number;
  cap?: number;
}

/** How large a block may be and still leave the model room to work. */
export function handoffBudget({ window, used = 0, current = NEXT_MESSAGE_RESERVE, cap = HANDOFF_CAP }: Room): number {
  const whole = Math.max(0, window);
  const reserve = Math.min(Math.max(Math.ceil(whole / 4), 16_000), Math.ceil(whole / 2));
  return Math.max(0, Math.floor(Math.min(whole - used - current - reserve, cap)));
}
