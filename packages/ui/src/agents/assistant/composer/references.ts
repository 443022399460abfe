import { cardsAsText } from '@lumivane/ai/reading-tools';
import type { Card } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { foldName, type Vault } from '@lumivane/core/library';
import type { SlashItem } from '../../chat-places/index.ts';

const MOST_SUGGESTED = 30;
const MOST_SENT = 10;

/** Something of the collection that a message can name by an at sign and its label. */
export interface Reference {
  label: string;
  kind: 'source' | 'map' | 'card';
  card?: Card;
}

export function referenceCandidates(vault: Vault, set: string): Reference[] {
  const cards = vault.allCards().filter((card) => card.set === set);
  return [
    ...(vault.sets.get(set)?.sources ?? []).map(({ name }) => ({ label: name, kind: 'source' as const })),
    ...vault.mapsOf(set).map(({ title }) => ({ label: title, kind: 'map' as const })),
    ...cards.map((card) => ({ label: card.title ?? '', kind: 'card' as const, card })),
  ].filter(({ label }) => label.trim() !== '');
}

/** Where one label begins another, an at sign means the longer. */
export function referencesIn(text: string, candidates: readonly Reference[]): Reference[] {
  const said = text.normalize('NFC');
  const found = [...said.matchAll(/@/g)].flatMap(({ index }) => {
    const fitting = candidates.filter(({ label }) => said.startsWith(label.normalize('NFC'), index + 1));
    const longest = Math.max(...fitting.map(({ label }) => label.length));
    return fitting.filter(({ label }) => label.length === longest);
  });
  return [...new Set(found)].slice(0, MOST_SENT);
}

/** What follows an at sign at the text's end. One inside a word, as in a mail address, does not count. */
export const mentionWord = (text: string): string | undefined => /(?<![\w.])@([^\s@]*)$/.exec(text)?.[1];

export function suggestReferences(word: string, candidates: readonly Reference[]): SlashItem[] {
  const kinds = { source: tx('原文'), map: tx('脑图'), card: tx('卡片') };
  return candidates
    .filter(({ label }) => foldName(label).includes(foldName(word)))
    .slice(0, MOST_SUGGESTED)
    .map(({ label, kind }) => ({ name: label, desc: '', kind: 'reference', src: kinds[kind] }));
}

export function referencesText(references: readonly Reference[]): string {
  if (references.length === 0) return '';
  const lines = references.map(({ label, kind, card }) => {
    if (card) return cardsAsText([card]);
    return kind === 'source' ? mt(`[原文] ${label}`, `[Source] ${label}`) : mt(`[脑图] ${label}`, `[Map] ${label}`);
  });
  return [mt('消息里用 @ 提到的是：', 'What the message mentions with @:'), ...lines].join('\n');
}
