import { tx } from '@lumivane/core/i18n';
import { baseName, sourceKindOf } from '@lumivane/core/library';
import type { SemHit } from '@lumivane/core/semantic';
import { readableText } from '@lumivane/core/text';
import { nextNonce, setAppMode, useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { pageMark } from '../cards/index.ts';
import { piecesOfPreview, previewText, quoteOfPreview } from './preview.ts';

export interface HitDisplay {
  kind: string;
  title: string;
  text: string;
  where: string;
  /** False when its card or source is gone since it was indexed. */
  exists: boolean;
}

export const dotted = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' · ');

export const setName = (set: string): string => useAppStore.getState().vault?.sets.get(set)?.meta.name || set;

/** A passage of the library in one line, as people read it. */
export const passageText = (markdown: string, source?: string): string =>
  source && sourceKindOf(source) === 'code'
    ? previewText(markdown)
    : previewText(readableText(markdown)).replaceAll('\\$', '$');

export function hitDisplay({ item }: SemHit): HitDisplay {
  const { vault } = useAppStore.getState();
  const set = setName(item.set);
  if (item.card) {
    const card = vault?.known.card(item.card);
    const whole = vault?.cards.get(item.card);
    const page = card?.anchor?.type === 'pdf' ? ` ${pageMark(card.anchor.page)}` : '';
    return {
      kind: tx('卡片'),
      title: readableText(card?.title || item.title),
      text: passageText(whole ? `${whole.excerpt ?? ''}\n${whole.note}` : item.preview),
      where: dotted(set, card?.source && baseName(card.source) + page),
      exists: vault?.lacksCard(item.card) === false,
    };
  }
  const name = baseName(item.source ?? '');
  const exists = vault?.sets.get(item.set)?.sources.some(({ path }) => path === item.source) ?? false;
  const text = passageText(item.preview, name);
  if (!item.page) return { kind: tx('笔记'), title: item.section ?? name, text, where: dotted(set, name), exists };
  const shown = text || (item.modality === 'image' ? tx('（这一页按图对上）') : '');
  return { kind: tx('原文页'), title: name, text: shown, where: dotted(set, pageMark(item.page)), exists };
}

/** Brings a set to the front, from whatever the window shows. */
export function showSet(set: string): void {
  const { mode, patch, openSet } = useAppStore.getState();
  patch({ searchOpen: false, settingsOpen: false });
  if (mode !== 'reading') setAppMode('reading');
  openSet(set);
}

function showCard(key: string): void {
  useAppStore.getState().focusCard(key);
  const { vault, node, view, patch, jumpTo } = useAppStore.getState();
  const card = vault?.known.card(key);
  if (node !== null) patch({ reveal: { node, nonce: nextNonce(), zoom: true } });
  const hasSource = vault?.sets.get(card?.set ?? '')?.sources.some(({ path }) => path === card?.source);
  if (hasSource) jumpTo(key);
  else {
    const mapIsHidden = node !== null && view === 'read' && !isNarrow();
    patch({ inspectorOpen: true, inspectorTab: 'card', ...(mapIsHidden && { view: 'split' }) });
  }
}

/** A card can only be shown once its collection is known, which on a phone may still be on its way. */
async function showCardOf(set: string, key: string): Promise<void> {
  const { vault } = useAppStore.getState();
  if (!vault?.known.card(key)) await vault?.read(set);
  const now = useAppStore.getState();
  if (now.vault === vault && now.set === set && now.screen === 'set') showCard(key);
}

/** Shows a hit in the library. The readers look for the quote themselves; `words` are those of the query. */
export function openHit({ item }: SemHit, words?: RegExp | null): void {
  const { set, card, source, page, section, preview } = item;
  if (!card && !source) return;
  showSet(set);
  const quote = quoteOfPreview(preview, words);
  const near = [...piecesOfPreview(preview), ...(section ? [section] : [])];
  // Where it can't be read, the open set says so.
  if (card) showCardOf(set, card).catch(() => {});
  else useAppStore.getState().jumpToPlace(set, source!, page ? { page, quote } : { section: 0, quote, near });
}
