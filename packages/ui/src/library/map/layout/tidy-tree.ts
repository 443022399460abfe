/** Where a node of a tidy tree stands. */
export interface TidyPlace<Item> {
  item: Item;
  /** Undefined for the top. */
  parent?: TidyPlace<Item>;
  /** Centre along the axis on which siblings follow each other; 0 for the top. */
  centre: number;
  /** Start along the axis on which children follow their parents; 0 for the top. */
  start: number;
}

interface Spot<Item> extends TidyPlace<Item> {
  parent?: Spot<Item>;
  children: Spot<Item>[];
  breadth: number;
  end: number;
  /** Moves the spot with everything below it. */
  move: number;
  /** What follows a spot without children on the outline of the subtrees that were joined so far. */
  nextUpper?: Spot<Item>;
  nextLower?: Spot<Item>;
  /** The spots that reach furthest along the upper and the lower outline, and the moves between here and there. */
  upperEnd: Spot<Item>;
  lowerEnd: Spot<Item>;
  upperMoves: number;
  lowerMoves: number;
  /** A distance that is spread evenly over this spot and its later siblings, and its correction. */
  spread: number;
  spreadEnd: number;
}

/** The siblings that reach furthest, nearest first: whoever collides beyond `end` collides with an earlier one. */
interface Reach {
  end: number;
  index: number;
  earlier?: Reach;
}

/**
 * Lays out a tree whose nodes have different sizes in linear time, after A. van der Ploeg, "Drawing non-layered tidy
 * trees in linear time". Subtrees move together until their outlines touch; every parent stands midway between the
 * centres of its first and last child. The list starts with the top, parents before their children.
 */
export function tidyTreeLayout<Item>(
  top: Item,
  childrenOf: (item: Item) => readonly Item[],
  sizeOf: (item: Item) => readonly [breadth: number, depth: number],
  spacing = 0,
): TidyPlace<Item>[] {
  const spots = [spotOf(top, 0, sizeOf(top))];
  for (const spot of spots) {
    for (const child of childrenOf(spot.item)) {
      const made = spotOf(child, spot.end, sizeOf(child));
      made.parent = spot;
      spot.children.push(made);
      spots.push(made);
    }
  }
  for (let at = spots.length - 1; at >= 0; at--) joinChildren(spots[at]!, spacing);

  const origin = spots[0]!.centre;
  for (const spot of spots) {
    settleSpread(spot);
    if (spot.parent) spot.move += spot.parent.move;
    spot.centre += spot.move - origin;
  }
  return spots;
}

function spotOf<Item>(item: Item, start: number, [breadth, depth]: readonly [number, number]): Spot<Item> {
  const spot = {
    item,
    children: [],
    breadth,
    start,
    end: start + depth,
    centre: 0,
    move: 0,
    upperMoves: 0,
    lowerMoves: 0,
    spread: 0,
    spreadEnd: 0,
  } as unknown as Spot<Item>;
  spot.upperEnd = spot;
  spot.lowerEnd = spot;
  return spot;
}

/** Packs the finished subtrees of a spot's children and puts the spot between them. */
function joinChildren<Item>(spot: Spot<Item>, spacing: number): void {
  const { children } = spot;
  const [first, last] = [children[0], children.at(-1)];
  if (!first || !last) return;
  let reach = reachWith(first.upperEnd.end, 0);
  for (let index = 1; index < children.length; index++) {
    const { end } = children[index]!.lowerEnd;
    pushApart(children, index, reach, spacing);
    reach = reachWith(end, index, reach);
  }
  spot.centre = (first.centre + first.move + last.centre + last.move) / 2;
  spot.upperEnd = first.upperEnd;
  spot.upperMoves = first.upperMoves;
  spot.lowerEnd = last.lowerEnd;
  spot.lowerMoves = last.lowerMoves;
}

function reachWith(end: number, index: number, earlier?: Reach): Reach {
  let further = earlier;
  while (further && end >= further.end) further = further.earlier;
  return { end, index, earlier: further };
}

const alongLower = <Item>(spot: Spot<Item>) => (spot.children.length > 0 ? spot.children.at(-1) : spot.nextLower);
const alongUpper = <Item>(spot: Spot<Item>) => (spot.children.length > 0 ? spot.children[0] : spot.nextUpper);

/** Moves a child's subtree away from the joined subtrees before it, walking down the two outlines that face. */
function pushApart<Item>(children: Spot<Item>[], index: number, reach: Reach, spacing: number): void {
  const child = children[index]!;
  let before: Spot<Item> | undefined = children[index - 1]!;
  let after: Spot<Item> | undefined = child;
  let beforeMoves = before.move;
  let afterMoves = after.move;
  let furthest: Reach = reach;
  while (before && after) {
    if (before.end > furthest.end && furthest.earlier) furthest = furthest.earlier;
    const overlap =
      beforeMoves + before.centre + before.breadth / 2 + spacing - (afterMoves + after.centre - after.breadth / 2);
    if (overlap > 0) {
      afterMoves += overlap;
      child.move += overlap;
      child.upperMoves += overlap;
      child.lowerMoves += overlap;
      spreadBetween(children, furthest.index, index, overlap);
    }
    const [beforeEnd, afterEnd] = [before.end, after.end];
    if (beforeEnd <= afterEnd) {
      before = alongLower(before);
      if (before) beforeMoves += before.move;
    }
    if (beforeEnd >= afterEnd) {
      after = alongUpper(after);
      if (after) afterMoves += after.move;
    }
  }
  if (after) followUpper(children[0]!, child, after, afterMoves);
  else if (before) followLower(children[index - 1]!, child, before, beforeMoves);
}

/** The child's subtree reaches further than all before it: their upper outline goes on along the child's. */
function followUpper<Item>(first: Spot<Item>, child: Spot<Item>, next: Spot<Item>, moves: number): void {
  const end = first.upperEnd;
  end.nextUpper = next;
  const gap = moves - next.move - first.upperMoves;
  end.move += gap;
  end.centre -= gap;
  first.upperEnd = child.upperEnd;
  first.upperMoves = child.upperMoves;
}

/** The subtrees before reach further than the child's: its lower outline goes on along theirs. */
function followLower<Item>(previous: Spot<Item>, child: Spot<Item>, next: Spot<Item>, moves: number): void {
  const end = child.lowerEnd;
  end.nextLower = next;
  const gap = moves - next.move - child.lowerMoves;
  end.move += gap;
  end.centre -= gap;
  child.lowerEnd = previous.lowerEnd;
  child.lowerMoves = previous.lowerMoves;
}

/** Shares out the distance that a child was pushed from an earlier one among those between them. */
function spreadBetween<Item>(children: Spot<Item>[], from: number, to: number, distance: number): void {
  const steps = to - from;
  if (steps < 2) return;
  children[from + 1]!.spread += distance / steps;
  children[to]!.spread -= distance / steps;
  children[to]!.spreadEnd -= distance - distance / steps;
}

function settleSpread<Item>({ children }: Spot<Item>): void {
  let step = 0;
  let moved = 0;
  for (const child of children) {
    step += child.spread;
    moved += step + child.spreadEnd;
    child.move += moved;
  }
}
