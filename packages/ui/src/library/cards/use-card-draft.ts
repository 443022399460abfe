import { type Card, cardKey, type SetKey } from '@lumivane/core/formats';
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { useAppStore, useSaveAtRest, useSaveOnLeaving } from '../../frame/app/index.ts';
import { CardDraft } from './card-draft.ts';
import { type CardText, textOf } from './change-card.ts';
import { textName } from './text-name.ts';

/** What is being written in this window, and what could not be saved yet. */
const drafts = new Map<string, CardDraft>();
const listeners = new Set<() => void>();

function draftOf(id: string): CardDraft | undefined {
  const draft = drafts.get(id);
  return draft?.vault === useAppStore.getState().vault ? draft : undefined;
}

function changed(): void {
  for (const listener of [...listeners]) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Saves at once what is being written in cards. */
const saveDrafts = (): void => {
  for (const draft of drafts.values()) void draft.save(true);
};

let listening = false;

/** The page may go before the next pause in typing. */
function saveOnLeaving(): void {
  if (listening) return;
  listening = true;
  window.addEventListener('pagehide', saveDrafts);
  document.addEventListener('visibilitychange', () => document.hidden && saveDrafts());
}

async function end(id: string): Promise<void> {
  const draft = drafts.get(id);
  await draft?.end();
  if (draft?.saved && drafts.get(id) === draft) drafts.delete(id);
  changed();
}

/**
 * `useSaveOnLeaving` for a card's title, which also saves it with `rest` whenever the typing rests. While it is typed the
 * card stays, also when it is deleted elsewhere.
 */
export function useSaveTitle(key: string, save: () => void, rest = save): () => void {
  const typed = useSaveOnLeaving(save);
  const rests = useSaveAtRest(() => {
    const written = useAppStore.getState().vault?.beingWritten;
    const isOpen = written?.has(key);
    rest();
    if (isOpen) written?.add(key);
  });
  useEffect(() => () => void useAppStore.getState().vault?.beingWritten.delete(key), [key]);
  return () => {
    useAppStore.getState().vault?.beingWritten.add(key);
    typed();
    rests();
  };
}

interface CardTextField {
  value: string;
  onChange: (text: string) => void;
  /** The field was left. */
  onBlur: () => void;
}

/** The set under which a card's text is written: the card may go to another one meanwhile. */
function useFirstSet(card: Card): SetKey {
  const [set] = useState(card.set);
  const { vault } = useAppStore.getState();
  const first = cardKey({ ...card, set });
  // For a moment it may lie in both.
  return [vault?.presentCard(first), vault?.whereabouts.otherKey(first)].includes(cardKey(card)) ? set : card.set;
}

/** One of a card's texts for an editor, saved while it is written. */
export function useCardDraft(card: Card, text: CardText): CardTextField {
  const set = useFirstSet(card);
  const id = `${cardKey({ ...card, set })} ${textName(card, text)}`;
  const stored = textOf(card, text);
  const typed = useSyncExternalStore(subscribe, () => draftOf(id)?.value);
  const value = typed ?? stored;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new stored text is what there is to follow
  useEffect(() => draftOf(id)?.follow(), [id, stored]);
  // The editor's own effect, which takes the value in, runs before this one.
  useEffect(() => draftOf(id)?.shown(value), [id, value]);
  useEffect(() => void draftOf(id)?.save(), [id]);
  const onBlur = useCallback(() => void end(id), [id]);
  useEffect(() => onBlur, [onBlur]);

  const onChange = (next: string) => {
    const { vault } = useAppStore.getState();
    if (!vault) return;
    saveOnLeaving();
    const draft = draftOf(id) ?? new CardDraft(vault, { ...card, set }, text, changed);
    drafts.set(id, draft);
    draft.type(next);
  };
  return { value, onChange, onBlur };
}

/** A card's texts as they were written, also while they can't be saved; the one that an editor shows is not followed. */
export function useWrittenTexts(card: Card, editing: CardText | null): (text: CardText) => string {
  const key = cardKey(card);
  const idOf = (text: CardText) => `${key} ${text}`;
  useSyncExternalStore(subscribe, () => {
    let written = '';
    for (const [id, { value }] of drafts)
      if (id.startsWith(`${key} `) && (editing === null || id !== idOf(editing))) written += `${id} ${value}`;
    return written;
  });
  return (text) => draftOf(idOf(textName(card, text)))?.value ?? textOf(card, text);
}
