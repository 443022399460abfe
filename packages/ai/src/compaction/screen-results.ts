import { type Message, type ToolResultMessage, textOf, withMarks } from '../messages/index.ts';

/** How the results of phone and desktop tools set their screen listing and their tips apart. */
const LISTING_MARK = '\n[Screen]';
/** The guide that comes with an app's first screen. No line of the listing can begin so. */
const TIPS_MARK = /\n# (?:关于「|About ")/;
const SCREEN_APP = /(?:后台屏|Background screen) · (.+?) · snapshot_id/;

const GONE_AFTER_TURN = '\n[Screen content dropped at the end of the turn.]';
const GONE_SUPERSEDED = '\n[Screen content dropped: a newer one follows.]';
const GONE_NEWEST = '\n[Screen content dropped: look again before acting in this app.]';

const KEPT_WHOLE = 3;
/** Every fold breaks the prompt cache, so several are done at once. */
const FOLD_STEP = 4;

export const isScreenResult = (message: Message): message is ToolResultMessage =>
  message.role === 'toolResult' && /^(phone|desktop)_/.test(message.toolName);

export function screenResultParts(message: ToolResultMessage): {
  head: string;
  tips: string;
  gone: 'turn' | 'screen' | null;
} {
  const text = textOf(message);
  const tipsAt = text.search(TIPS_MARK);
  const tips = tipsAt < 0 ? '' : text.slice(tipsAt);
  const body = text.slice(0, text.length - tips.length).trimEnd();
  const ending = [GONE_AFTER_TURN, GONE_SUPERSEDED, GONE_NEWEST].find((gone) => body.endsWith(gone));
  if (ending)
    return { head: body.slice(0, -ending.length), tips, gone: ending === GONE_AFTER_TURN ? 'turn' : 'screen' };
  return { head: body.split(message.toolName === 'phone_act' ? LISTING_MARK : '\n', 1)[0], tips, gone: null };
}

const appOf = (result: ToolResultMessage) =>
  (result.details as { app?: unknown } | undefined)?.app ?? SCREEN_APP.exec(textOf(result))?.[1];

/** The result without its screen content. One that has lost it already comes back as it is. */
export function foldResult(result: ToolResultMessage, messages: readonly Message[]): ToolResultMessage {
  const { head, tips, gone } = screenResultParts(result);
  if (gone) return result;
  const isNewest = messages.findLast((other) => isScreenResult(other) && appOf(other) === appOf(result)) === result;
  return { ...result, content: [{ type: 'text', text: head + (isNewest ? GONE_NEWEST : GONE_SUPERSEDED) + tips }] };
}

/** Drops the screen content of all but the newest screen results; failures stay whole. Null when nothing changes. */
export function foldScreenResults(messages: readonly Message[], now = Date.now()): Message[] | null {
  const results = messages.filter(isScreenResult).filter((result) => screenResultParts(result).gone !== 'turn');
  const count = Math.floor(Math.max(0, results.length - KEPT_WHOLE) / FOLD_STEP) * FOLD_STEP;
  const folded = new Map<Message, Message>();
  for (const result of results.slice(0, count)) {
    const short = result.isError ? result : foldResult(result, messages);
    if (short !== result) folded.set(result, withMarks(short, { pruned: now }));
  }
  return folded.size > 0 ? messages.map((message) => folded.get(message) ?? message) : null;
}
