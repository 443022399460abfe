import type { BotChatCard, CardAnswer } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { create } from 'zustand';
import { forgetTypedWords, useAppStore } from '../../frame/app/index.ts';
import { tryBots } from '../store/index.ts';

const REASONS: Record<string, () => string> = {
  answered: () => tx('已经回答过了'),
  expired: () => tx('已经过期了'),
  'not-found': () => tx('已经不在了'),
  form: () => tx('有一项没填对，卡片上写着'),
  busy: () => tx('有人在操作它的屏幕，交还后再填。'),
};

export const refusalText = (why = ''): string => REASONS[why]?.() ?? tx('现在答不了，再试一次');

/** The cards that a chat shows in view just now; the dock leaves those out. */
export const useSeenCards = create<Record<string, number>>(() => ({}));

const showing = new Map<string, Set<Element>>();

export function noteSeen(id: string, element: Element, seen: boolean): void {
  const elements = showing.get(id) ?? new Set();
  if (seen) elements.add(element);
  else elements.delete(element);
  showing.set(id, elements);
  useSeenCards.setState({ [id]: elements.size });
}

/** Answers a card once; a second press while the answer is on its way does nothing. */
export function useCardAnswer({ id }: BotChatCard) {
  const [busy, setBusy] = useState(false);
  async function answer(choice: string, extra?: Record<string, unknown>): Promise<CardAnswer | undefined> {
    if (busy) return undefined;
    setBusy(true);
    const result = await tryBots('cards.answer', { cardId: id, choice, ...(extra && { extra }) });
    setBusy(false);
    if (result?.ok) forgetTypedWords(id);
    // Who asked for a rule then offers the full list.
    if (result && !result.ok && result.why !== 'rules-full') useAppStore.getState().showToast(refusalText(result.why));
    return result;
  }
  return [busy, answer] as const;
}
