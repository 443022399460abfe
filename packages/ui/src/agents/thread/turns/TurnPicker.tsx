/*
 * Offers jumps to the user's messages of a conversation. The entry shows nothing until there are
 * two of them; a click closes the menu, lists their previews in an action sheet, and the choice
 * there scrolls the thread.
 */
import { tx } from '@lumivane/core/i18n';
import { List } from 'lucide-react';
import { showActionSheet } from '../../../kit/controls/index.ts';
import { type ChatSession, sessionOf, useSession } from '../../chat/index.ts';
import { scrollToMessage } from '../scrolling.ts';
import { previewOf } from './transcript.ts';

/**
 * `index` is the place in the whole message list, which scrolling takes, not the place among the
 * turns. Messages before `sideBase` are left out.
 */
const turnsOf = ({ messages, sideBase = 0 }: ChatSession) =>
  messages.flatMap((message, index) => (index >= sideBase && message.role === 'user' ? { message, index } : []));

/** A menu entry that jumps to any turn of a conversation; `close` closes the menu around it. */
export function TurnPicker({ sessionKey, close }: { sessionKey: string; close?: () => void }) {
  const several = useSession(sessionKey, (session) => turnsOf(session).length >= 2);
  if (!several) return null;
  const choose = () => {
    close?.();
    // Read again at the click, so labels and `pick` share one list.
    const turns = turnsOf(sessionOf(sessionKey));
    showActionSheet({
      title: tx('轮次导航'),
      options: turns.map(({ message }, at) => ({
        label: `${tx('第 {v0} 轮', { v0: at + 1 })} · ${[...previewOf(message)].slice(0, 80).join('')}`,
      })),
      current: -1,
      pick: (at) => scrollToMessage(sessionKey, turns[at]!.index),
    });
  };
  return (
    <button type="button" className="menu-item" role="menuitem" onClick={choose}>
      <List size={15} aria-hidden />
      {tx('轮次导航')}
    </button>
  );
}
