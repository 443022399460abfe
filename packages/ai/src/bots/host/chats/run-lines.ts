import type { BotEvent } from '@lumivane/core/bots';
import type { RunEnd } from '../../runs/index.ts';
import type { VaultState } from '../engine.ts';

/** What a run has left in its chat. */
export const linesOfRun = async ({ vs }: VaultState, { botId, chatId, runId }: RunEnd): Promise<BotEvent[]> =>
  (await vs.chats.events(botId, chatId)).filter((line) => line.runId === runId);

/** A question a bot can answer by itself, and a proposal is no part of its task. */
const NEEDED: ReadonlySet<string> = new Set(['approval', 'computer', 'secret']);

/** Whether it went on without something for which it needed the owner. */
export function hasExpired(lines: readonly BotEvent[]): boolean {
  const needs = new Set(lines.flatMap((line) => (line.t === 'card' && NEEDED.has(line.card.kind) ? line.card.id : [])));
  return lines.some((line) => line.t === 'card_update' && line.patch.status === 'expired' && needs.has(line.cardId));
}

/** Why it failed, as the chat tells its owner. Errors of a model begin with the bot's name, which stands beside this. */
export function failureIn(lines: readonly BotEvent[], { status, reason }: RunEnd, name: string): string {
  const told = lines.findLast(({ t }) => t === 'error');
  if (told?.t === 'error') {
    const rest = told.message.startsWith(name) ? told.message.slice(name.length) : '';
    return /^\s*[:：]/.test(rest) ? rest.replace(/^\s*[:：]\s*/, '') : told.message;
  }
  const last = lines.findLast(({ t }) => t === 'line');
  return last?.t === 'line' && (status === 'done' || reason === 'loop' || reason === 'stuck') ? last.text : '';
}

/** What it says of connectors that it had to do without. Who can't read the mail finds nothing new there. */
export function missingIn(lines: readonly BotEvent[]): string {
  const told = lines.findLast((line) => line.t === 'line' && line.icon === 'plug');
  return told?.t === 'line' ? told.text : '';
}
