import type { Card, CardPart } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { baseName } from '@lumivane/core/library';
import { formatClock } from '@lumivane/core/media';
import { isolated } from '@lumivane/core/text';
import { useAppStore } from '../../../frame/app/index.ts';
import { parseWebLink } from '../../source-view/index.ts';
import { sourceName } from '../../sources/index.ts';

/** The address of the web page that a source stands for. */
async function addressOf(set: string, path: string): Promise<string> {
  if (!path.endsWith('.weblink')) return '';
  const file = await useAppStore.getState().vault?.readSource(set, path);
  return (file && parseWebLink(new TextDecoder().decode(file))?.address) || '';
}

async function citationOf(card: Card, part: Card | CardPart): Promise<string> {
  const isCopy = part === card && card.source === undefined && card.origin;
  const { set, source, anchor } = isCopy ? isCopy : { ...part, set: card.set };
  if (source === undefined) return '';
  const name = isolated(sourceName({ name: baseName(source) }));
  const place = (anchor?.type === 'doc' && anchor.url) || (await addressOf(set, source));
  if (place) return tx('—— {name}，{place}', { name, place });
  if (anchor?.type === 'pdf') return tx('—— {name}，第 {page} 页', { name, page: anchor.page });
  if (anchor?.type === 'media') return tx('—— {name}，{place}', { name, place: formatClock(anchor.t) });
  return tx('—— {name}', { name });
}

/** Where a card's excerpts come from, in their order, as it is written below quotations; empty for those of no source. */
export const citationsOf = (card: Card): Promise<string[]> =>
  Promise.all([card, ...(card.parts ?? [])].map((part) => citationOf(card, part)));
