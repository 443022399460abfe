import { type Card, type CardPart, cardKey, type MapNode, type MindMap, mapKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  addChildNode,
  createCard,
  createMap,
  deleteNode,
  EditOverlay,
  findNode,
  isInSubtree,
  moveNode,
  type OverlayBase,
} from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { hashText } from '../messages/index.ts';
import type { AddCard, Change, Conflict, DeleteNode, EditCard, MoveNode, Proposal } from './proposals.ts';

/** `dependent`: it needs a node that only an unapplied proposal would have made. */
export type Outcome = 'applied' | 'dependent' | Conflict;

interface Run {
  overlay: EditOverlay;
  proposedNodes: ReadonlySet<string>;
  /** The user has seen the conflict and wants the change all the same. */
  forced: boolean;
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** Differs when any of the card's words or pictures do. */
export const fingerprint = ({ id, title, excerpt, note, image, parts = [] }: Card): string =>
  hashText(JSON.stringify([id, title ?? '', excerpt ?? '', note, image, parts.map((part) => part.excerpt)]));

export const subtreeCards = (node: MapNode): string[] => [node.card, ...node.children.flatMap(subtreeCards)];

/** The map that takes a set's new cards: the wanted one, else its first, else a new one. */
function mapFor(overlay: EditOverlay, set: string, wanted?: string): MindMap {
  const known = overlay.map(wanted ?? '') ?? overlay.allMaps().find((map) => map.set === set);
  if (known) return known;
  const made = createMap(overlay, set, tx('总览'));
  if (!wanted?.startsWith(`${set}/`)) return made;
  const named = { ...made, id: wanted.slice(set.length + 1) };
  overlay.deleteMap(mapKey(made));
  overlay.putMap(named);
  return named;
}

function add({ card, node, map: wanted, parent, position }: AddCard, { overlay, proposedNodes }: Run): Outcome {
  const before = overlay.map(wanted ?? '');
  const hasParent = parent !== undefined && before !== undefined && findNode(before, parent) !== undefined;
  if (!hasParent && proposedNodes.has(parent ?? '')) return 'dependent';
  const map = mapFor(overlay, card.set, wanted);
  // Card or node are there already when an earlier try was cut short.
  const key = cardKey(overlay.card(cardKey(card)) ?? createCard(overlay, card));
  if (!findNode(map, node)) addChildNode(overlay, mapKey(map), hasParent ? parent : map.root.node, key, position, node);
  return 'applied';
}

function mergeParts(before: CardPart[], after: CardPart[], current: CardPart[]): CardPart[] {
  const parts = [...current];
  for (const [index, part] of after.entries()) {
    const base = before[index];
    if (isSame(base, part) || parts.some((other) => isSame(other, part))) continue;
    const isBase = (other: CardPart) =>
      base !== undefined && (isSame(other, base) || (base.anchor !== undefined && isSame(other.anchor, base.anchor)));
    const at = parts.findIndex(isBase);
    const now = parts[at];
    if (now) parts[at] = { ...now, excerpt: mergeTexts(base?.excerpt ?? '', part.excerpt ?? '', now.excerpt ?? '') };
    else parts.push(part);
  }
  return parts;
}

/** The card as it is now, with what the change alters. Where both touched a text, the words of both stand. */
function mergeEdit({ before, after }: EditCard, current: Card): Card {
  const text = (field: 'title' | 'excerpt' | 'note') =>
    mergeTexts(before[field] ?? '', after[field] ?? '', current[field] ?? '');
  const value = <Field extends keyof Card>(field: Field) =>
    (isSame(before[field], after[field]) ? current : after)[field];
  const kept = current.tags.filter((tag) => after.tags.includes(tag) || !before.tags.includes(tag));
  const parts = mergeParts(before.parts ?? [], after.parts ?? [], current.parts ?? []);
  return {
    ...current,
    title: text('title') || undefined,
    excerpt: text('excerpt') || undefined,
    note: text('note'),
    color: value('color'),
    source: value('source'),
    anchor: value('anchor'),
    image: value('image'),
    tags: [...new Set([...kept, ...after.tags.filter((tag) => !before.tags.includes(tag))])],
    parts: parts.length > 0 ? parts : undefined,
    updated: new Date().toISOString(),
  };
}

function edit(change: EditCard, run: Run): Outcome {
  const current = run.overlay.card(cardKey(change.after));
  if (current) {
    run.overlay.putCard(mergeEdit(change, current));
    return 'applied';
  }
  if (!run.forced) return 'card-deleted';
  return add({ kind: 'add', card: { ...change.after, links: undefined }, node: newId() }, run);
}

function move({ map: key, node, parent, position }: MoveNode, { overlay, proposedNodes }: Run): Outcome {
  const map = overlay.map(key);
  const missing = [node, parent].filter((id) => !map || !findNode(map, id));
  if (missing.some((id) => proposedNodes.has(id))) return 'dependent';
  const moved = map && findNode(map, node)?.node;
  if (!moved || missing.length > 0) return 'node-gone';
  // An earlier move would have taken the new parent out of this subtree.
  if (isInSubtree(moved, parent)) return 'dependent';
  moveNode(overlay, key, node, parent, position);
  return 'applied';
}

function remove({ map: key, node, cards }: DeleteNode, { overlay, forced }: Run): Outcome {
  const map = overlay.map(key);
  const found = map && findNode(map, node);
  if (!found) return 'applied';
  const going = subtreeCards(found.node).flatMap((card) => overlay.card(card) ?? []);
  if (!forced && going.some((card) => !cards.includes(fingerprint(card)))) return 'card-changed';
  deleteNode(overlay, key, node);
  return 'applied';
}

/** Every change is checked before it writes, so one that is not applied leaves the overlay as it was. */
function applyChange(change: Change, run: Run): Outcome {
  switch (change.kind) {
    case 'add':
      return add(change, run);
    case 'edit':
      return edit(change, run);
    case 'move':
      return move(change, run);
    case 'delete':
      return remove(change, run);
  }
}

/** Applies the ticked proposals in their order, and tells by their ids what became of each. */
export function applyProposals(overlay: EditOverlay, proposals: readonly Proposal[]): Map<string, Outcome> {
  const proposedNodes = new Set(proposals.flatMap(({ change }) => (change.kind === 'add' ? change.node : [])));
  const outcomes = new Map<string, Outcome>();
  for (const { id, selected, change, conflict } of proposals) {
    if (selected) outcomes.set(id, applyChange(change, { overlay, proposedNodes, forced: conflict !== undefined }));
  }
  return outcomes;
}

/** The library as it would be with all proposals applied: what further proposals build on. */
export function draftLibrary(library: OverlayBase, proposals: readonly Proposal[]): EditOverlay {
  const draft = new EditOverlay(library);
  applyProposals(
    draft,
    proposals.map((proposal) => ({ ...proposal, selected: proposal.conflict === undefined })),
  );
  return draft;
}
