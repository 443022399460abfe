import type { CardLink } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { type EditOverlay, VaultError } from '../library/index.ts';
import { inverseKind } from './kinds.ts';

function changeLinks(overlay: EditOverlay, owner: string, change: (links: CardLink[]) => CardLink[]): void {
  const card = overlay.card(owner);
  if (!card) throw new VaultError(tx('卡片不存在：{card}', { card: owner }));
  const { links: before = [], ...rest } = card;
  const links = change(before);
  overlay.putCard({ ...rest, ...(links.length > 0 && { links }), updated: new Date().toISOString() });
}

const stored = ({ to, v, st }: CardLink): CardLink => ({ to, v, ...(st && { st }) });

/** Whether either card holds this relation already, at this stage. */
function hasLink(library: Pick<EditOverlay, 'card'>, owner: string, { to, v, st }: CardLink): boolean {
  const holds = (card: string, other: string, kind: string) =>
    library.card(card)?.links?.some((link) => link.to === other && link.v === kind && (link.st ?? '') === (st ?? ''));
  return Boolean(holds(owner, to, v) || holds(to, owner, inverseKind(v)));
}

/** False when the two cards have this relation already. */
export function addLink(overlay: EditOverlay, owner: string, link: CardLink): boolean {
  if (link.to === owner) throw new VaultError(tx('一张卡片不能和自己有关系'));
  if (hasLink(overlay, owner, link)) return false;
  changeLinks(overlay, owner, (links) => [...links, stored(link)]);
  return true;
}

export const removeLink = (overlay: EditOverlay, owner: string, index: number): void =>
  changeLinks(overlay, owner, (links) => links.toSpliced(index, 1));

export const replaceLink = (overlay: EditOverlay, owner: string, index: number, link: CardLink): void =>
  changeLinks(overlay, owner, (links) => links.with(index, stored(link)));

/** Swaps the two ends of a relation, so that the other card holds it. */
export function flipLink(overlay: EditOverlay, owner: string, index: number): void {
  const link = overlay.card(owner)?.links?.[index];
  if (!link) return;
  removeLink(overlay, owner, index);
  addLink(overlay, link.to, { ...link, to: owner });
}
