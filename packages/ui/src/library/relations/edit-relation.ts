import { type CardLink, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard, type EditOverlay, VaultError } from '@lumivane/core/library';
import { addLink, removeLink } from '@lumivane/core/relations';

/** Two cards, and the link that `from` holds to `to` when it exists already. */
export interface RelationDraft {
  from: string;
  to: string;
  link?: CardLink;
}

/** What the editor makes of a relation. */
export interface RelationChoice {
  /** The two cards change places. */
  swapped: boolean;
  /** A built-in kind or a relation card's key; null for a new relation card. */
  v: string | null;
  /** For a relation card, where the user changed them: its title, and the built-in kind that it behaves like. */
  title?: string;
  rel?: string;
  stage: string;
}

/** Finds the link by what it says, since its place may have changed while the editor was open. */
export function removeRelation(overlay: EditOverlay, { from, link }: RelationDraft): void {
  const isIt = ({ to, v, st }: CardLink) => to === link?.to && v === link.v && st === link.st;
  const index = overlay.card(from)?.links?.findIndex(isIt) ?? -1;
  if (index >= 0) removeLink(overlay, from, index);
}

function relationCard(overlay: EditOverlay, set: string, choice: RelationChoice): string {
  const { v, title, rel } = choice;
  if (v === null) {
    const namesake = overlay.cardsOf(set).find((card) => card.relation && card.title === title);
    if (namesake) return relationCard(overlay, set, { ...choice, v: cardKey(namesake), title: undefined });
    return cardKey(createCard(overlay, { set, kind: 'topic', relation: true, title, rel: rel || undefined }));
  }
  const card = overlay.card(v);
  if (card && (title !== undefined || rel !== undefined)) {
    const changed = { title: title ?? card.title, rel: (rel ?? card.rel) || undefined };
    overlay.putCard({ ...card, ...changed, updated: new Date().toISOString() });
  }
  return v;
}

export function saveRelation(overlay: EditOverlay, draft: RelationDraft, choice: RelationChoice): void {
  const [from, to] = choice.swapped ? [draft.to, draft.from] : [draft.from, draft.to];
  const owner = overlay.card(from);
  const isGone = choice.v?.includes('/') && !overlay.card(choice.v);
  if (!owner || !overlay.card(to) || isGone) throw new VaultError(tx('这张卡片不在了'));
  const link = { to, v: relationCard(overlay, owner.set, choice), st: choice.stage.trim() || undefined };
  if (!choice.swapped && link.v === draft.link?.v && link.st === draft.link.st) return;
  removeRelation(overlay, draft);
  if (!addLink(overlay, from, link)) throw new VaultError(tx('这两张卡片已经有这条关系了'));
}
