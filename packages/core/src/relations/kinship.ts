/*
 * Names a person's relatives in Chinese by walking parent and child links outward from one card.
 * The graph shows a link from both of its ends, so it doesn't matter which card holds it. The walk
 * goes through parents, then siblings, then children, and `add` gathers the titles, which are
 * sorted by steps at the end.
 */
import { type CardLibrary, relationGraph } from './graph.ts';

export interface KinshipTitle {
  /** The Chinese term. */
  title: string;
  who: string;
  /** The way there: `F` to a parent, `C` to a child. */
  path: string;
  steps: number;
}

/** What the people around a person are called, along parents and children; the closest first. */
export function kinshipTitles(library: CardLibrary, person: string): KinshipTitle[] {
  const graph = relationGraph(library);
  const gender = (card: string) => library.card(card)?.attrs?.gender;
  const isMale = (card: string) => gender(card) === 'm';
  // A missing or unreadable year counts as 0, so such a card is older than one born in 1970.
  const born = (card: string) => Number(library.card(card)?.attrs?.born) || 0;
  const isOlder = (card: string, than: string) => born(card) < born(than);
  // A link written on both cards shows up twice, hence the set. Cards without a gender are
  // dropped, and nobody is reached through them.
  const kin = (card: string, kind: 'F' | 'C') => [
    ...new Set(
      graph
        .relationsOf(card)
        .filter(({ to, v }) => v === kind && gender(to))
        .map(({ to }) => to),
    ),
  ];
  const parents = (card: string) => kin(card, 'F');
  const children = (card: string) => kin(card, 'C');
  const siblings = (card: string) =>
    [...new Set(parents(card).flatMap(children))].filter((sibling) => sibling !== card);

  const titles: KinshipTitle[] = [];
  const add = (who: string, title: string, path: string) => {
    // The first path found for a title stays, but one card may hold two different titles.
    if (who === person || titles.some((known) => known.who === who && known.title === title)) return;
    titles.push({ title, who, path, steps: path.split('·').length });
  };
  const pick = (card: string, male: string, female: string) => (isMale(card) ? male : female);
  const peer = (card: string) => (isOlder(card, person) ? pick(card, '兄', '姐') : pick(card, '弟', '妹'));

  if (!gender(person)) return titles;
  for (const parent of parents(person)) {
    const father = isMale(parent);
    add(parent, father ? '父' : '母', 'F');
    for (const elder of parents(parent)) add(elder, (father ? '' : '外') + pick(elder, '祖父', '祖母'), 'F·F');
    for (const uncle of siblings(parent)) {
      const brother = isOlder(uncle, parent) ? '伯' : '叔';
      add(uncle, father ? pick(uncle, brother, '姑') : pick(uncle, '舅', '姨'), 'F·F·C');
      // Only children of the father's brothers are 堂; those of his sisters, and all on the
      // mother's side, are 表.
      const side = father && isMale(uncle) ? '堂' : '表';
      for (const cousin of children(uncle)) add(cousin, side + peer(cousin), 'F·F·C·C');
    }
  }
  for (const sibling of siblings(person)) {
    add(sibling, peer(sibling), 'F·C');
    for (const child of children(sibling)) {
      add(child, isMale(sibling) ? pick(child, '侄', '侄女') : pick(child, '外甥', '外甥女'), 'F·C·C');
    }
  }
  for (const child of children(person)) {
    add(child, pick(child, '子', '女'), 'C');
    for (const grandchild of children(child)) {
      add(grandchild, (isMale(child) ? '' : '外') + pick(grandchild, '孙', '孙女'), 'C·C');
    }
  }
  return titles.sort((a, b) => a.steps - b.steps);
}
