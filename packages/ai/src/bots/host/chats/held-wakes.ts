import type { BotWake } from '@lumivane/core/bots';
import { type LiveChat, taintChat, type VaultState } from '../engine.ts';

/** What has come since the owner stopped the chat. It starts nothing, and goes along with the next message. */
export const heldWakes = ({ inbox }: VaultState, { chat }: LiveChat): BotWake[] =>
  chat.stopped ? (inbox.filter((item) => item.kind === 'wake' && item.chatId === chat.id) as BotWake[]) : [];

/** The same for a run that somebody begins there, with what it makes of the chat. */
export async function takeHeld(library: VaultState, live: LiveChat): Promise<{ texts: string[]; ids: string[] }> {
  const held = heldWakes(library, live);
  const taint = held.flatMap((wake) => wake.taint ?? []);
  if (taint.length > 0) await taintChat(library, live.chat.id, taint);
  return { texts: held.map(({ text }) => text), ids: held.map(({ id }) => id) };
}
