import { type Card, parseMapJson, textsOfCard } from '@lumivane/core/formats';
import { langTag, tx } from '@lumivane/core/i18n';
import {
  annotatedName,
  baseName,
  cardIn,
  extOf,
  isAnnotationPath,
  type Vault,
  walkMapNodes,
} from '@lumivane/core/library';
import { cardName } from '../relations/index.ts';

const TEXTS = new Set(['md', 'markdown', 'txt', 'tex', 'org', 'rst', 'csv', 'json']);

const textOfCard = (card: Card): string => [card.title, ...textsOfCard(card)].filter(Boolean).join('\n\n');

/** What people read in a version of the file at `of`; null where that is no text. */
export async function readVersion(vault: Vault, path: string, of: string): Promise<string | null> {
  const [set = '', folder] = of.split('/');
  if (folder !== 'cards' && folder !== 'maps' && !TEXTS.has(extOf(of))) return null;
  const text = await vault.fs.readText(path);
  if (text === null) return null;
  const card = cardIn(of, text);
  if (card) return textOfCard(card);
  const map = folder === 'maps' ? parseMapJson(text, set) : null;
  if (!map) return text;
  const lines = [map.title];
  walkMapNodes(map, (node, { depth }) => {
    lines.push(`${'　'.repeat(depth)}${cardName(vault.known.card(node.card))}`);
  });
  return lines.join('\n');
}

/** A library file by the name that people know; `text` is that of a file which may be gone from its place. */
export function nameOfFile(vault: Vault, path: string, text?: string | null): string {
  const [set = '', folder] = path.split('/');
  const card = text
    ? cardIn(path, text)
    : folder === 'cards' && vault.known.card(path.replace(/^([^/]+)\/cards\/(.+)\.md$/, '$1/$2'));
  if (card) return cardName(card);
  if (folder === 'maps') {
    const map = text ? parseMapJson(text, set) : vault.map(path.replace(/^([^/]+)\/maps\/(.+)\.map\.json$/, '$1/$2'));
    if (map) return tx('脑图：{title}', { title: map.title });
  }
  const name = baseName(path);
  return isAnnotationPath(path) ? tx('「{name}」上的手写和标注', { name: annotatedName(name) }) : name;
}

/** When a version was written. */
export const formatMoment = (time: number): string =>
  new Date(time).toLocaleString(langTag(), { dateStyle: 'medium', timeStyle: 'short' });

export const nameOfSet = (vault: Vault, path: string): string => {
  const set = path.split('/')[0] ?? '';
  return vault.sets.get(set)?.meta.name || set;
};
