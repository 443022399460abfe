/*
 * Turns a path into the chat to open and ignores areas it doesn't know.
 */
import { openChat, splitKey, VIBE } from '../../agents/chat/index.ts';
import { openBotChat } from '../../bots/store/index.ts';
import { switchMode, useAppStore } from '../../frame/app/index.ts';

/** Opens what a reminder speaks of: `zarize/ID`, or `bots/BOT/CHAT`. */
export async function openPlace(place: string): Promise<void> {
  const [area, ...encoded] = place.split('/');
  // Decoding comes after the split, so an ID with an encoded slash, such as `a%2Fb`, stays in one
  // piece.
  const [id, chat] = encoded.map(decodeURIComponent);
  if (area === 'bots' && id) return openBotChat(id, chat);
  if (area !== 'zarize') return;
  if (useAppStore.getState().mode !== 'zarize') switchMode('zarize');
  if (id) await openChat(VIBE, splitKey(id).chatId);
}
