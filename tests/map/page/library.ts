/*
 * Builds libraries in memory for the map page out of nested plain objects. Each tree of leaves
 * becomes cards and map nodes within one edit of the vault; what is returned is the file system
 * beneath, which the caller opens afresh. Large trees follow from the card numbers alone, so they
 * come out the same on every run.
 */
import { type Card, cardKey, type MapNode, mapKey, newId } from '@lumivane/core/formats';
import { type CardFields, createCard, MemoryFS, Vault } from '@lumivane/core/library';

/** A card's fields, and the cards below it. */
export interface Leaf extends Omit<Partial<CardFields>, 'links'> {
  below?: Leaf[];
  collapsed?: true;
}

/** A library with one set, "纸与墨", whose map holds these cards below its top card. */
export async function libraryOf(cards: Leaf[], floats: (Leaf & { x: number; y: number })[] = []): Promise<MemoryFS> {
  const fs = new MemoryFS();
  const vault = new Vault(fs, false);
  const set = await vault.createSet('纸与墨');
  await vault.importSource(set.id, '论纸.md', new TextEncoder().encode('# 论纸\n\n纸寿千年。\n'));
  const [map] = vault.mapsOf(set.id);
  if (!map) throw new Error('no map');
  await vault.edit('', (overlay) => {
    const nodeOf = ({ below = [], collapsed, ...fields }: Leaf): MapNode => {
      // A leaf may override `kind`, but not `set`, which comes last.
      const card: Card = createCard(overlay, { kind: 'topic', ...fields, set: set.id });
      return { node: newId(), card: cardKey(card), ...(collapsed && { collapsed }), children: below.map(nodeOf) };
    };
    const root = { ...map.root, children: cards.map(nodeOf) };
    // The position belongs to the node, so it is taken off before the card is made.
    const free = floats.map(({ x, y, ...leaf }) => ({ ...nodeOf(leaf), x, y }));
    overlay.putMap({ ...map, root, ...(free.length > 0 && { floats: free }) });
  });
  if (!vault.map(mapKey(map))) throw new Error('no map');
  return fs;
}

/** `count` cards of different sizes, of which each has at most eight below it. */
export function manyCards(count: number): Leaf[] {
  const all: Leaf[] = [];
  const top: Leaf[] = [];
  for (let number = 0; number < count; number++) {
    const leaf: Leaf = { title: `第 ${number} 张 card` };
    // Number 3, for example, is padded to 20 + 159 = 179 characters.
    if (number % 3 === 0) leaf.excerpt = `摘录 ${number}：`.padEnd(20 + ((number * 53) % 240), '纸寿千年，墨香不散 ');
    if (number % 7 === 0) leaf.color = ['yellow', 'blue', 'green', 'pink'][number % 4];
    // The first six stay on top. After them five in a row share a parent: 6 to 10 go below card 0,
    // 11 to 15 below card 1. The parent's index is always the smaller one, so it is already in
    // `all`.
    const parent = number < 6 ? undefined : all[Math.floor((number - 6) / 5)];
    if (parent) {
      parent.below ??= [];
      parent.below.push(leaf);
    } else top.push(leaf);
    all.push(leaf);
  }
  return top;
}
