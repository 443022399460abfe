import { type Card, type CardHead, type CardPart, type MindMap, WORD_FIELDS } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import type { EditOverlay, SetEntry, UndoStep, Vault } from '@lumivane/core/library';
import type { CardLibrary } from '@lumivane/core/relations';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { withPicturesOnClick } from '../../text/markdown/index.ts';

/** A tool's arguments. They come from a model, and may be anything. */
export type Args = Record<string, unknown>;

export const app = useAppStore.getState;

export function library(): Vault {
  const { vault } = app();
  if (!vault) throw new Error(tx('书库还没有打开'));
  return vault;
}

export function setOf(id: string): SetEntry {
  const set = library().sets.get(id);
  if (!set) throw new Error(tx('集合不存在：{set}', { set: id }));
  return set;
}

export function mapOf(key: string, from: Pick<EditOverlay, 'map'> = library()): MindMap {
  const map = from.map(key);
  if (!map) throw new Error(tx('脑图不存在：{key}', { key }));
  return map;
}

export function cardOf(key: string, from: Pick<EditOverlay, 'card'> = library()): Card {
  const card = from.card(key);
  if (!card) throw new Error(tx('卡片不存在：{card}', { card: key }));
  return card;
}

/** What is known of a card wherever it is: its texts need not be there. */
export function cardHeadOf(key: string, from: Pick<CardLibrary, 'card'> = library().known): CardHead {
  const card = from.card(key);
  if (!card) throw new Error(tx('卡片不存在：{card}', { card: key }));
  return card;
}

export const setName = (id: string): string => library().sets.get(id)?.meta.name || id;

/** Puts back what a failed edit had written already, and takes its step out of the history. */
async function rollBack(vault: Vault, step: UndoStep): Promise<void> {
  const patches = [...step.patches];
  const restore = (overlay: EditOverlay) => {
    for (const { kind, key, before, after } of patches) {
      if (kind === 'card' && (overlay.card(key) ?? null) === after) overlay.cards.set(key, before);
      if (kind === 'map' && (overlay.map(key) ?? null) === after) overlay.maps.set(key, before);
    }
  };
  await vault.edit(step.label, restore, 'ai', (previous) => previous === step);
  if (vault.lastChange === step) vault.skipStep();
}

/** What an agent has read must not leave in the address of a picture that a card shows. */
export function holdPictures(card: Card, before?: Card): Card {
  const held = { ...card };
  for (const field of WORD_FIELDS) {
    const text = card[field];
    if (text) held[field] = withPicturesOnClick(text, before?.[field]);
  }
  const old = before?.parts?.map(({ excerpt }) => excerpt).join('\n\n');
  const hold = (part: CardPart) => (part.excerpt ? { ...part, excerpt: withPicturesOnClick(part.excerpt, old) } : part);
  if (card.parts) held.parts = card.parts.map(hold);
  return held;
}

/** One step to undo, made by an agent. When the disk refuses a part of it, none of it stays. */
export async function editLibrary<Result>(label: string, mutate: (overlay: EditOverlay) => Result): Promise<Result> {
  const vault = library();
  let writing: { after: UndoStep | undefined } | undefined;
  const plan = (overlay: EditOverlay) => {
    const result = mutate(overlay);
    for (const [key, card] of overlay.cards) if (card) overlay.cards.set(key, holdPictures(card, vault.card(key)));
    writing = { after: vault.lastChange };
    return result;
  };
  try {
    return await vault.edit(label, plan, 'ai');
  } catch (error) {
    if (!writing) throw error;
    const why = cleanErrorText(error);
    const partial = vault.lastChange !== writing.after && vault.lastChange;
    try {
      if (partial) await rollBack(vault, partial);
    } catch {
      throw new Error(
        mt(`只保存了一部分（可以用 app_undo 撤销）：${why}`, `Only a part was saved (app_undo takes it back): ${why}`),
      );
    }
    throw new Error(mt(`没能保存，书库没有变：${why}`, `Could not save, and the library is unchanged: ${why}`));
  }
}
