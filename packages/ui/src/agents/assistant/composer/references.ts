import { cardsAsText } from '@lumivane/ai/reading-tools';
import type { Card } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { foldName, type Vault } from '@lumivane/core/library';
import type { SlashItem } from '../../chat-places/index.ts';
import { agentBridge } from '../../thread/index.ts';

const MOST_SUGGESTED = 30;
const MOST_FILES = 10;
const MOST_SENT = 10;

/** Something of the collection, or a file of the workspace, that a message can name by an at sign and its label. */
export interface Reference {
  label: string;
  kind: 'source' | 'map' | 'card' | 'file';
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

/**
 * A workspace may be the library. Of its files only the sources of other collections are offered: those of `set` go by
 * their names, cards and maps by their titles, and the rest is the library's own.
 */
function isOffered(vault: Vault, set: string, path: string): boolean {
  const [, owner = '', folder] = /^(.+?)\/(cards|maps|assets|practice|sources)\//.exec(path) ?? [];
  return !vault.sets.has(owner) || (folder === 'sources' && owner !== set);
}

/** None where the workspace can't be read. */
export async function fileReferences(vault: Vault | null, set: string): Promise<Reference[]> {
  const paths = await agentBridge()
    ?.workspace.files()
    .catch(() => []);
  const files = (paths ?? []).filter((path) => !vault || isOffered(vault, set, path));
  return files.map((label) => ({ label, kind: 'file' }));
}

/** Where one label begins another, an at sign means the longer. Quotes around it don't count. */
export function referencesIn(text: string, candidates: readonly Reference[]): Reference[] {
  const said = text.normalize('NFC');
  const found = [...said.matchAll(/@"?/g)].flatMap(({ index, 0: sign }) => {
    const fitting = candidates.filter(({ label }) => said.startsWith(label.normalize('NFC'), index + sign.length));
    const longest = Math.max(...fitting.map(({ label }) => label.length));
    return fitting.filter(({ label }) => label.length === longest);
  });
  return [...new Set(found)].slice(0, MOST_SENT);
}

export function suggestReferences(word: string, candidates: readonly Reference[]): SlashItem[] {
  const kinds = { source: tx('原文⟨一份⟩'), map: tx('脑图'), card: tx('卡片'), file: tx('文件⟨一个⟩') };
  const wanted = foldName(word);
  const fitting = candidates.filter(({ label }) => foldName(label).includes(wanted));
  const files = fitting.filter(({ kind }) => kind === 'file').slice(0, MOST_FILES);
  const others = fitting.filter(({ kind }) => kind !== 'file').slice(0, MOST_SUGGESTED - files.length);
  return [...others, ...files].map(({ label, kind }) => ({
    ...{ name: label, desc: '', src: kinds[kind] },
    kind: kind === 'file' ? 'file' : 'reference',
  }));
}

export function referencesText(references: readonly Reference[]): string {
  if (references.length === 0) return '';
  const lines = references.map(({ label, kind, card }) => {
    if (card) return cardsAsText([card]);
    if (kind === 'file') return mt(`[工作区文件] ${label}`, `[Workspace file] ${label}`);
    return kind === 'source' ? mt(`[原文] ${label}`, `[Source] ${label}`) : mt(`[脑图] ${label}`, `[Map] ${label}`);
  });
  return [mt('消息里用 @ 提到的是：', 'What the message mentions with @:'), ...lines].join('\n');
}
