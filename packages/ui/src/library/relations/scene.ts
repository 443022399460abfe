/*
 * Turns a map's cards and their links into the nodes, boxes and edges to draw. Links are collected
 * and filtered by stage, which decides the cards that show; these get boxes from the map or from
 * the automatic layout. Then the links are handled pair by pair: as a closed bundle, as one edge,
 * or as a relation card's node with two segments. Nodes, boxes and edges grow during that pass, so
 * the edges are routed after it, when the boxes are complete.
 */
import { type CardLink, cardKey } from '@lumivane/core/formats';
import { langTag, tx } from '@lumivane/core/i18n';
import { type CardLibrary, inverseKind } from '@lumivane/core/relations';
import type { Box, Point } from './curve.ts';
import { RELATION_NODE, type RelationEdge, routeEdgeBend } from './edges.ts';
import { boundsOfBoxes, layoutRelationsCached } from './layout.ts';
import { relationColor, relationName, relationSentence } from './names.ts';
import { placeRelationNodes } from './relation-nodes.ts';

export const CARD_NODE = { w: 176, h: 58 };
const RELATION_CARD_NODE = { w: 132, h: 34 };
/** So many relations between two cards show as one bundle until it is opened. */
const BUNDLED = 3;
/** Between the edges of one pair: labels are wider than high. */
const PARALLEL_BEND = { level: 90, upright: 200 };
/** No edge is bent further, so nodes beyond can't be in its way. */
const REACH = 300;

/**
 * `index` is the link's position in its owner's full list, so owner and index together identify
 * it.
 */
export interface HeldLink extends CardLink {
  owner: string;
  index: number;
}

/**
 * For a card's node `key` and `card` are equal. One relation card can have several nodes, which
 * share `card` but differ in `key`.
 */
export interface SceneNode {
  key: string;
  card: string;
  /** A card of another map, which shows because it is related to one of this. */
  ghost?: boolean;
  /** For a relation card's node, the link that it stands for. */
  link?: HeldLink;
}

export interface SceneEdge extends RelationEdge {
  /** The key of the closed bundle that it stands for. */
  bundle?: string;
}

export interface RelationScene {
  nodes: SceneNode[];
  boxes: ReadonlyMap<string, Box>;
  edges: SceneEdge[];
  bounds: Box;
  /** Every stage that a relation of these cards has, shown or not. */
  stages: string[];
}

export interface SceneOptions {
  /** The map's cards, in its order. */
  cards: ReadonlySet<string>;
  /** Where they stand in the map, when they are to stay there. */
  places?: ReadonlyMap<string, Point>;
  /**
   * Null or an empty list shows all stages.
   */
  stages: readonly string[] | null;
  onlyRel: boolean;
  expanded: ReadonlySet<string>;
  toggle: (bundle: string) => void;
}

const DIRECTIONS: [kinds: string, dir: string][] = [
  ['FEDWO', 'up'],
  ['CXSRM', 'down'],
  ['L', 'level'],
];

function linksTouching(library: CardLibrary, cards: ReadonlySet<string>): HeldLink[] {
  return library.allCards().flatMap((card) => {
    if (!card.links) return [];
    const owner = cardKey(card);
    const isShown = ({ to }: CardLink) => to !== owner && (cards.has(owner) || cards.has(to)) && library.card(to);
    // The index has to be taken before filtering, or it would no longer match the owner's own
    // list.
    return card.links.map((link, index) => ({ ...link, owner, index })).filter(isShown);
  });
}

const middle = ({ x, y, w, h }: Box): Point => ({ x: x + w / 2, y: y + h / 2 });

function placeCards(library: CardLibrary, nodes: SceneNode[], links: HeldLink[], places?: SceneOptions['places']) {
  if (places) {
    const own = nodes.flatMap(({ key }) =>
      places.has(key) ? [[key, { ...places.get(key)!, ...CARD_NODE }] as const] : [],
    );
    const { x, y, w } = boundsOfBoxes(own.map(([, box]) => box));
    // Cards without a place line up in a column one card width to the right of the placed ones, 2
    // * 58 = 116 apart from top to top.
    const beside = (row: number) => ({ x: x + w + CARD_NODE.w, y: y + 2 * row * CARD_NODE.h, ...CARD_NODE });
    const others = nodes.filter(({ key }) => !places.has(key)).map(({ key }, row) => [key, beside(row)] as const);
    return new Map([...own, ...others]);
  }
  const keys = nodes.map(({ key }) => key);
  const ghosts = new Set(nodes.filter(({ ghost }) => ghost).map(({ key }) => key));
  const edges = links.map(({ owner: a, to: b, v }) => {
    // A relation card lends its `rel` to the direction. Without one, its key matches no entry and
    // the edge has no preferred direction.
    const kind = library.card(v)?.rel ?? v;
    return {
      a,
      b,
      dir: DIRECTIONS.find(([kinds]) => kinds.includes(kind))?.[1],
      ghost: ghosts.has(a) || ghosts.has(b),
    };
  });
  const bundles = links
    .filter(({ v }) => library.card(v))
    .map(({ owner, to, v }) => ({ id: v, ends: [owner, to], ...RELATION_CARD_NODE }));
  // Copied because the cached Map is shared between calls, and `relationScene` adds the relation
  // cards' boxes to it.
  return new Map(layoutRelationsCached({ sizes: new Map(keys.map((key) => [key, CARD_NODE])), keys, edges, bundles }));
}

function route(edge: RelationEdge, boxes: ReadonlyMap<string, Box>): void {
  // Both ends must have a box by now, including the nodes of relation cards.
  const { x, y, w, h } = boundsOfBoxes([boxes.get(edge.source)!, boxes.get(edge.target)!]);
  const near = new Map<string, Box>();
  for (const [key, box] of boxes) {
    if (box.x < x + w + REACH && box.x + box.w > x - REACH && box.y < y + h + REACH && box.y + box.h > y - REACH)
      near.set(key, box);
  }
  routeEdgeBend(edge, near);
}

/** What the relation view of a map draws. */
export function relationScene(library: CardLibrary, options: SceneOptions): RelationScene {
  const { cards, places, onlyRel, expanded, toggle } = options;
  const all = linksTouching(library, cards);
  // Taken from the unfiltered links, so a stage stays on offer while it is hidden. Numeric order
  // puts 2 before 10.
  const stages = [...new Set(all.flatMap(({ st }) => st || []))].sort((a, b) =>
    a.localeCompare(b, langTag(), { numeric: true }),
  );
  // Stages that no relation here has are ignored; if none are left, the filter is off instead of
  // hiding all staged links.
  const chosen = options.stages?.filter((stage) => stages.includes(stage)) ?? [];
  const links = all.filter(({ st }) => !st || chosen.length === 0 || chosen.includes(st));
  const related = new Set(links.flatMap(({ owner, to }) => [owner, to]));
  // A card that describes a visible link is drawn on that link, so it gets a card node only if it
  // has a visible relation itself.
  const describing = new Set(links.map(({ v }) => v));
  const nodes: SceneNode[] = [...new Set([...cards, ...related])]
    .filter((key) => related.has(key) || (!onlyRel && !describing.has(key) && library.card(key)))
    .map((key) => ({ key, card: key, ghost: !cards.has(key) }));

  const boxes = placeCards(library, nodes, links, places);
  // `placeRelationNodes` appends to this list, so later relation cards evade earlier ones.
  const occupied = [...boxes.values()];
  const edges: SceneEdge[] = [];
  const dataOf = (link: HeldLink) => {
    const { owner, index, v } = link;
    return { owner, index, color: relationColor(library, v), title: relationSentence(library, owner, link) };
  };

  // The ends are sorted so that links in both directions fall into one group. The first link then
  // decides which card is `a` for the whole pair.
  for (const [pair, between] of Map.groupBy(links, ({ owner, to }) => [owner, to].sort().join('|'))) {
    const first = between[0]!;
    const { owner: a, to: b } = first;
    if (between.length >= BUNDLED && !expanded.has(pair)) {
      const far = tx('{n} 条关系', { n: between.length });
      const title = between.map((link) => dataOf(link).title).join('\n');
      const data = {
        ...dataOf(first),
        kind: 'rel',
        color: 'var(--c-gray)',
        same: true,
        near: far,
        far,
        title,
      } as const;
      edges.push({ id: pair, source: a, target: b, data, bundle: pair });
      continue;
    }
    const start = edges.length;
    const ends = [middle(boxes.get(a)!), middle(boxes.get(b)!)] as const;
    const [dx, dy] = [ends[1].x - ends[0].x, ends[1].y - ends[0].y];
    const isLevel = Math.abs(dy) < CARD_NODE.h;
    // In the tree, siblings stand in one column; an edge that skips some of them swings out to the right.
    const skipsSiblings = places && Math.abs(dx) < 1 && Math.abs(dy) > 4 * CARD_NODE.h;
    // For a `b` 240 below `a` this is -(176 + 120) = -296. The normal of a downward line points
    // left, so negative leads right; `Math.sign` keeps it right for an upward line too.
    const detour = skipsSiblings ? -Math.sign(dy) * (CARD_NODE.w + Math.abs(dy) / 2) : 0;
    // Centres the links on the line: two get -0.5 and 0.5, three get -1, 0 and 1.
    const across = (at: number) => at - (between.length - 1) / 2;
    for (const [at, link] of between.entries()) {
      const { owner, to, v, st } = link;
      const id = `${owner}#${link.index}`;
      if (!library.card(v)) {
        const [near, far] = [relationName(library, inverseKind(v)), relationName(library, v)];
        // A bend is measured from the edge's own source, so a link held by `b` needs the opposite
        // sign to keep its slot. Two links on a level pair get 45 to either side as seen from `a`.
        const bend = (detour + across(at) * PARALLEL_BEND[isLevel ? 'level' : 'upright']) * (owner === a ? 1 : -1);
        const labels = { same: near === far, near, far: st ? `${far} · ${st}` : far };
        edges.push({ id, source: owner, target: to, data: { ...dataOf(link), ...labels, kind: 'rel', bend } });
        continue;
      }
      // The first link through a relation card gets the plain key; further ones add their link id,
      // as keys must be unique in `boxes`.
      const key = RELATION_NODE + (boxes.has(RELATION_NODE + v) ? `${v}|${id}` : v);
      const offset = detour / 2 + across(at) * (isLevel ? 60 : RELATION_CARD_NODE.w + 16);
      placeRelationNodes([{ id: key, ...RELATION_CARD_NODE }], ...ends, occupied, [offset]);
      // The call above has just pushed this node's box as the last one. Storing it also lets the
      // key check above notice the next use of the same card.
      boxes.set(key, occupied.at(-1)!);
      nodes.push({ key, card: v, link });
      // A function, so that the two segments don't share an object: `collapse` below is set on a
      // single one.
      const data = () => ({ ...dataOf(link), kind: 'seg', near: '', far: '' }) as const;
      edges.push(
        { id: `${id}<`, source: owner, target: key, data: data() },
        { id: `${id}>`, source: key, target: to, data: { ...data(), arrow: true } },
      );
    }
    const own = edges.slice(start).map(({ data }) => data);
    // An opened bundle needs one edge that can close it again: the first whose two labels are not
    // the same, else the first of the pair.
    if (between.length >= BUNDLED) (own.find(({ same }) => !same) ?? own[0]!).collapse = () => toggle(pair);
  }
  for (const edge of edges) route(edge, boxes);
  return { nodes, boxes, edges, bounds: boundsOfBoxes(boxes.values()), stages };
}
