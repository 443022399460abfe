/*
 * Lays a transaction's changes over a base that it reads but does not write. A key's entry in the
 * overlay is the changed item or null for a deletion; without an entry the base answers. Mutators
 * look items up and put copies through the methods, so later lookups in the same transaction see
 * earlier changes. At the end `toPatches` compares the entries with the base and gives before and
 * after for each difference.
 */
import { type Card, cardKey, type MindMap, mapKey } from '../formats/index.ts';
import type { VaultPatch } from './types.ts';

/** What an overlay reads through to. */
export interface OverlayBase {
  readonly cards: ReadonlyMap<string, Card>;
  readonly maps: ReadonlyMap<string, MindMap>;
}

/** The changes of one transaction over the library; put changed copies, never change an item in place. */
export class EditOverlay {
  readonly base: OverlayBase;
  /**
   * Test entries against undefined, not for truthiness: null hides the base's item, while
   * undefined lets it through.
   */
  readonly cards = new Map<string, Card | null>();
  readonly maps = new Map<string, MindMap | null>();

  constructor(base: OverlayBase) {
    this.base = base;
  }

  card(key: string): Card | undefined {
    const changed = this.cards.get(key);
    return changed === undefined ? this.base.cards.get(key) : (changed ?? undefined);
  }

  map(key: string): MindMap | undefined {
    const changed = this.maps.get(key);
    return changed === undefined ? this.base.maps.get(key) : (changed ?? undefined);
  }

  allCards(): Card[] {
    return laidOver(this.base.cards, this.cards);
  }

  cardsOf(set: string): Card[] {
    return laidOver(this.base.cards, this.cards).filter((card) => card.set === set);
  }

  allMaps(): MindMap[] {
    return laidOver(this.base.maps, this.maps);
  }

  /** The cards with a link to one of these, or of the kind that one of them describes. */
  cardsLinkedTo(keys: ReadonlySet<string>): Card[] {
    const isLinked = (card: Card | null | undefined): card is Card =>
      card?.links?.some((link) => keys.has(link.to) || keys.has(link.v)) ?? false;
    const linked = [...this.cards.values()].filter(isLinked);
    // A base card with an entry is skipped even if its entry didn't match: one that lost its link
    // in this transaction must not return with the old one.
    for (const [key, card] of this.base.cards)
      if (card.links && isLinked(card) && !this.cards.has(key)) linked.push(card);
    return linked;
  }

  putCard(card: Card): void {
    this.cards.set(cardKey(card), card);
  }

  putMap(map: MindMap): void {
    this.maps.set(mapKey(map), map);
  }

  put(patches: readonly VaultPatch[]): void {
    for (const patch of patches) {
      if (patch.kind === 'card') this.cards.set(patch.key, patch.after);
      else if (patch.kind === 'map') this.maps.set(patch.key, patch.after);
    }
  }

  deleteCard(key: string): void {
    this.cards.set(key, null);
  }

  deleteMap(key: string): void {
    this.maps.set(key, null);
  }

  get empty(): boolean {
    return this.toPatches().length === 0;
  }

  /** Cards, then maps, each in the order they were first touched; what was put back unchanged is left out. */
  toPatches(): VaultPatch[] {
    const patches: VaultPatch[] = [];
    for (const [key, after] of this.cards) {
      const before = this.base.cards.get(key) ?? null;
      // Compared by identity, so an equal copy still makes a patch, and a base item changed in
      // place makes none. Putting and then deleting a new key gives null on both sides, and no
      // patch.
      if (after !== before) patches.push({ kind: 'card', key, before, after });
    }
    for (const [key, after] of this.maps) {
      const before = this.base.maps.get(key) ?? null;
      if (after !== before) patches.push({ kind: 'map', key, before, after });
    }
    return patches;
  }
}

/**
 * Changed items keep their place in the base and new ones follow: a, b, c with b deleted, c
 * changed to c2 and d added gives a, c2, d.
 */
function laidOver<Item>(base: ReadonlyMap<string, Item>, changes: ReadonlyMap<string, Item | null>): Item[] {
  const all: Item[] = [];
  for (const [key, item] of base) {
    const changed = changes.size > 0 ? changes.get(key) : undefined;
    if (changed === undefined) all.push(item);
    else if (changed !== null) all.push(changed);
  }
  for (const [key, item] of changes) if (item !== null && !base.has(key)) all.push(item);
  return all;
}
