import { type CSSProperties, useMemo } from 'react';
import { preference } from '../../kit/preferences/index.ts';

export type ChatWidth = 'normal' | 'wide' | 'full';

export interface ChatText {
  size: number;
  width: ChatWidth;
}

export const CHAT_SIZES = { min: 11, max: 20 };
const WIDTHS: Record<ChatWidth, string> = { normal: '760px', wide: '1040px', full: '100%' };

export const clampChatSize = (size: number): number =>
  Math.min(CHAT_SIZES.max, Math.max(CHAT_SIZES.min, Math.round(size)));

/** Text size and column width of all conversations. */
export const chatText = preference<ChatText>('chat-text', { size: 14, width: 'normal' }, (stored) => {
  const { size, width } = (stored ?? {}) as Partial<ChatText>;
  if (typeof size !== 'number' || !width || !Object.hasOwn(WIDTHS, width)) return undefined;
  return { size: clampChatSize(size), width };
});

/** Answers appear character by character, not in the pieces in which they arrive. */
export const smoothStream = preference('smooth-stream', true);

/** Sets `--chat-size` and `--chat-width` for an element, so that what stands beside a thread lines up with it. */
export function useChatLayoutStyle(): CSSProperties {
  const { size, width } = chatText.use();
  return useMemo(() => ({ '--chat-size': `${size}px`, '--chat-width': WIDTHS[width] }) as CSSProperties, [size, width]);
}
