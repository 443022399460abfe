import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { UndoStep } from '@lumivane/core/library';
import { useAppStore } from '../../app/index.ts';

/** A card's longer texts: its excerpt, its note, or the excerpt of the merged part with that index. */
export type CardText = 'excerpt' | 'note' | number;

export const textOf = (card: Card, text: CardText): string =>
  (typeof text === 'number' ? card.parts?.[text]?.excerpt : card[text]) ?? '';

function withText(card: Card, text: CardText, value: string): Card {
  if (text === 'note') return { ...card, note: value };
  if (text === 'excerpt') return { ...card, excerpt: value || undefined };
  return { ...card, parts: card.parts?.map((part, at) => (at === text ? { ...part, excerpt: value } : part)) };
}

/** Changes a card as one step to undo; nothing happens when it is gone or stays the same. */
export function changeCard(
  key: string,
  label: string,
  change: (card: Card) => Card,
  mergeWith?: (previous: UndoStep) => boolean,
): Promise<void> {
  return useAppStore.getState().edit(
    label,
    (overlay) => {
      const card = overlay.card(key);
      const changed = card && change(card);
      if (changed && changed !== card) overlay.putCard({ ...changed, updated: new Date().toISOString() });
    },
    mergeWith,
  );
}

const PAUSE = 700;

/** Saves a text while it is typed. All that is typed until `end` is one step to undo. */
export function textSaver(key: string, text: CardText): { type: (value: string) => void; end: () => Promise<void> } {
  let step: UndoStep | undefined;
  let waiting: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const save = async (): Promise<void> => {
    clearTimeout(timer);
    const value = waiting;
    waiting = undefined;
    if (value === undefined) return;
    const label = text === 'note' ? tx('修改笔记') : tx('修改摘录');
    await changeCard(
      key,
      label,
      (card) => (textOf(card, text) === value ? card : withText(card, text, value)),
      (previous) => previous === step,
    );
    const last = useAppStore.getState().vault?.lastChange;
    if (last?.patches.some((patch) => patch.key === key)) step = last;
  };
  return {
    type(value) {
      waiting = value;
      clearTimeout(timer);
      timer = setTimeout(() => void save(), PAUSE);
    },
    end: save,
  };
}
