/*
 * Computes where the nodes, edges, labels and groups of a diagram go, without touching the page.
 * Node sizes come first, from the wrapped texts; dagre then places the centres and bends, and the
 * routes are rebuilt from these with ends of their own. Group boxes are drawn around the placed
 * members rather than taken from the library. At the end everything is shifted so that the drawing
 * begins at 0,0. All lists keep the order of the parts, which callers rely on to match them.
 */
import { type EdgeLabel, Graph, type GraphLabel, layout, type NodeLabel } from '@dagrejs/dagre';
import { type Point, wrapNodeLabel } from './outlines.ts';

/** A diagram with its texts filled in. */
export interface DiagramParts {
  nodes: { id: string; label: string; sub: string; shape?: string; group?: string }[];
  /**
   * `from` and `to` have to be ids of nodes, since they are looked up without a fallback.
   */
  edges: { from: string; to: string; label: string }[];
  groups: { id: string; label: string }[];
}

/** `x` and `y` are its centre. */
export interface Box extends Point {
  w: number;
  h: number;
}

/** The lists are in the order of the parts. A group without nodes has no box. */
export interface DiagramLayout {
  dir: 'LR' | 'TB';
  width: number;
  height: number;
  nodes: (Box & { lines: string[]; subLines: string[] })[];
  /** The route of a loop is one cubic curve. */
  edges: { route: Point[]; label: Point; loop?: boolean }[];
  groups: (Box | undefined)[];
}

/**
 * Handed in by the caller, so that the layout needs no page to measure on.
 */
export type Measure = (text: string, size: number, weight?: number) => number;

/**
 * The drawing spaces its lines by these same heights, so boxes and words change together.
 */
export const LINE_HEIGHT = 17;
export const SUB_LINE_HEIGHT = 14;
const WIDEST_LABEL = 150;
const MARGIN = 6;
const LOOP_SIZE = 30;
const ARROW_LENGTH = 7;
/** Beyond this `layoutSize` the search for fewer crossings takes seconds. */
const LARGEST_UNTANGLED = 800;

/**
 * Sorting gives a to b and b to a the same key. JSON quotes the ids, so no character within one
 * can blur where it ends.
 */
const pairOf = ({ from, to }: { from: string; to: string }) => JSON.stringify([from, to].sort());

function sizedNode({ label, sub, shape }: DiagramParts['nodes'][number], measure: Measure) {
  const labelWidth = (text: string) => measure(text, 13, 500);
  const subWidth = (text: string) => measure(text, 11);
  const lines = wrapNodeLabel(label, WIDEST_LABEL, labelWidth);
  const subLines = sub ? wrapNodeLabel(sub, WIDEST_LABEL, subWidth) : [];
  const w = Math.max(36, ...lines.map(labelWidth), ...subLines.map(subWidth));
  const h = lines.length * LINE_HEIGHT + subLines.length * SUB_LINE_HEIGHT;
  if (shape === 'diamond') return { lines, subLines, w: w * 1.5 + 24, h: h * 2 + 24 };
  return { lines, subLines, w: w + 28, h: h + (shape === 'cylinder' ? 34 : shape === 'doc' ? 28 : 20) };
}

/**
 * The result is given by its centre, like any `Box`. At least one box is needed, as the minimum of
 * none is Infinity.
 */
function around(boxes: Box[], side: number, top = side): Box {
  const left = Math.min(...boxes.map(({ x, w }) => x - w / 2)) - side;
  const right = Math.max(...boxes.map(({ x, w }) => x + w / 2)) + side;
  const upper = Math.min(...boxes.map(({ y, h }) => y - h / 2)) - top;
  const lower = Math.max(...boxes.map(({ y, h }) => y + h / 2)) + side;
  return { x: (left + right) / 2, y: (upper + lower) / 2, w: right - left, h: lower - upper };
}

/** About how many helper nodes the layout needs, which decides its time: one for each layer that an edge or a group spans. */
export function layoutSize({ nodes, edges, groups }: DiagramParts): number {
  const layers = new Map<string, number>();
  // Counts the longest way from a node to one without successors: in a to b to c, c is 0, b is 1
  // and a is 2. The map spares a second visit to a node that several edges reach.
  function layerOf(id: string): number {
    if (!layers.has(id)) {
      // Stands while its successors are visited, which ends a cycle.
      layers.set(id, 0);
      layers.set(id, Math.max(0, ...edges.filter(({ from }) => from === id).map(({ to }) => layerOf(to) + 1)));
    }
    return layers.get(id)!;
  }
  for (const { id } of nodes) layerOf(id);
  // The outer maximum turns the -Infinity of a group without nodes into 0.
  const spanOf = (ids: string[]) => Math.max(0, Math.max(...ids.map(layerOf)) - Math.min(...ids.map(layerOf)));
  const members = groups.map(({ id }) => nodes.filter(({ group }) => group === id).map((node) => node.id));
  // Three nodes with the edges a to b, b to c and a to c give 3 + 1 + 1 + 2 = 7.
  return [...edges.map(({ from, to }) => [from, to]), ...members].reduce((sum, ids) => sum + spanOf(ids), nodes.length);
}

/** The library is given numbers for names, since it keeps them in plain objects. */
function layeredGraph(
  parts: DiagramParts,
  sizes: { w: number; h: number }[],
  dir: string,
  measure: Measure,
  grouped: boolean,
) {
  // `multigraph` keeps parallel edges apart by their names, and `setParent` works only on a
  // compound graph.
  const graph = new Graph<GraphLabel, NodeLabel, EdgeLabel>({ multigraph: true, compound: grouped });
  graph.setGraph({
    rankdir: dir as 'LR' | 'TB',
    nodesep: grouped ? 34 : 22,
    edgesep: grouped ? 20 : 12,
    ranksep: grouped ? 34 : 52,
  });
  const nameOf = new Map(parts.nodes.map(({ id }, index) => [id, `n${index}`]));
  // A group enters the graph with its first member, so an empty one never reaches the library.
  parts.nodes.forEach(({ group }, index) => {
    graph.setNode(`n${index}`, { width: sizes[index]!.w, height: sizes[index]!.h });
    const parent = grouped ? parts.groups.findIndex(({ id }) => id === group) : -1;
    if (parent >= 0) graph.setNode(`g${parent}`, { width: 0, height: 0 }).setParent(`n${index}`, `g${parent}`);
  });
  // dagre writes the points and the label's place into these very objects, which is why they are
  // returned. A loop is not handed over, but its object keeps the indices in step with the parts.
  const edges = parts.edges.map(({ from, to, label }, index) => {
    const edge: EdgeLabel = label ? { width: measure(label, 11) + 6, height: 16, labelpos: 'c' } : {};
    if (from !== to) graph.setEdge(nameOf.get(from)!, nameOf.get(to)!, edge, `e${index}`);
    return edge;
  });
  layout(graph, { disableOptimalOrderHeuristic: layoutSize(parts) > LARGEST_UNTANGLED });
  return { centres: parts.nodes.map((_, index) => graph.node(`n${index}`) as Point), edges };
}

/** A layered layout (Sugiyama), with edges that leave and reach the sides that face each other. */
export function layOutDiagram(parts: DiagramParts, dir: 'LR' | 'TB', measure: Measure): DiagramLayout {
  const sizes = parts.nodes.map((node) => sizedNode(node, measure));
  let graph: ReturnType<typeof layeredGraph>;
  // The second attempt also leaves the groups out of the graph. Their boxes are still drawn later,
  // around wherever the members then lie.
  try {
    graph = layeredGraph(parts, sizes, dir, measure, parts.groups.length > 0);
  } catch {
    // The library fails on some tangles of groups and parallel edges.
    graph = layeredGraph({ ...parts, edges: distinctEdges(parts) }, sizes, dir, measure, false);
  }
  const nodes = sizes.map((size, index) => ({ ...size, x: graph.centres[index]!.x, y: graph.centres[index]!.y }));
  const indexOf = new Map(parts.nodes.map(({ id }, index) => [id, index]));
  // Naming the axes by the flow lets the code below serve both directions: for LR, `along` is x
  // and `length` is the width.
  const [along, across, length, breadth] =
    dir === 'LR' ? (['x', 'y', 'w', 'h'] as const) : (['y', 'x', 'h', 'w'] as const);

  // The point lies on the side that faces `towards` and slides along it by a third of the offset,
  // at most a quarter of the side. With a side of 40, an offset of 15 moves it by 5 and one of 60
  // by 10. Diamonds and pills have their tip in the middle, so there it stays put.
  function port(index: number, towards: Point): Point {
    const node = nodes[index]!;
    const room = /^(?:diamond|pill)$/.test(parts.nodes[index]!.shape ?? '') ? 0 : node[breadth] / 4;
    const point = { x: node.x, y: node.y };
    point[along] += (Math.sign(towards[along] - node[along]) * node[length]) / 2;
    point[across] += Math.max(-room, Math.min(room, (towards[across] - node[across]) / 3));
    return point;
  }

  const edges = parts.edges.map(({ from, to, label }, index) => {
    const [start, end] = [indexOf.get(from)!, indexOf.get(to)!];
    if (start === end) return selfLoop(nodes[start]!, dir, measure(label, 11));
    // An edge that the second attempt turned into a loop has no points. It runs straight between
    // its ports, with the label in the middle.
    const { points = [], x, y } = graph.edges[index]!;
    const alone = !parts.edges.some((other, at) => at !== index && pairOf(other) === pairOf({ from, to }));
    // A bend is needed to pass a layer of nodes, or to keep parallel edges apart.
    const passes = (point: Point) => nodes.some((node) => Math.abs(node[along] - point[along]) < node[length] / 2);
    // The first and last points are the library's own ends, which the ports replace.
    const direct = alone && !points.slice(1, -1).some(passes);
    const isLabel = (point: Point) => point.x === x && point.y === y;
    // Parallel edges keep every bend. An edge on its own keeps those beside a node, and the one at
    // its label, so that the line still meets its words.
    const bends = direct ? [] : points.slice(1, -1).filter((point) => !alone || passes(point) || isLabel(point));
    const [first, last] = [port(start, bends[0] ?? nodes[end]!), port(end, bends.at(-1) ?? nodes[start]!)];
    // The last piece runs straight along the flow, so the arrowhead meets the side squarely. For a
    // node centred at 100 and 40 wide, a port at 80 gives 73.
    const beforeArrow = { ...last, [along]: last[along] + Math.sign(last[along] - nodes[end]![along]) * ARROW_LENGTH };
    const middle = { x: (first.x + beforeArrow.x) / 2, y: (first.y + beforeArrow.y) / 2 };
    return {
      route: [first, ...bends, beforeArrow, last],
      label: direct ? middle : { x: x ?? middle.x, y: y ?? middle.y },
    };
  });
  const groups = parts.groups.map(({ id, label }) => {
    const members = nodes.filter((_, index) => parts.nodes[index]!.group === id);
    if (members.length === 0) return undefined;
    const box = around(members, 10, label ? 26 : 10);
    // A long label widens the box to both sides, as its centre stays.
    return { ...box, w: Math.max(box.w, measure(label, 11, 500) + 20) };
  });

  // Labels and bends can reach beyond the nodes, and would be cut off if they did not count
  // towards the whole.
  const labels = edges.map(({ label }, index) => ({ ...label, w: measure(parts.edges[index]!.label, 11), h: 16 }));
  const bends = edges.flatMap(({ route }) => route.map((point) => ({ ...point, w: 0, h: 0 })));
  const whole = around([...nodes, ...labels, ...bends, ...groups.filter((box) => box !== undefined)], MARGIN);
  const moved = <P extends Point>(point: P): P => ({
    ...point,
    x: point.x - whole.x + whole.w / 2,
    y: point.y - whole.y + whole.h / 2,
  });
  return {
    dir,
    width: whole.w,
    height: whole.h,
    nodes: nodes.map(moved),
    edges: edges.map(({ route, label, loop }) => ({ loop, route: route.map(moved), label: moved(label) })),
    groups: groups.map((box) => box && moved(box)),
  };
}

/** Every further edge between two nodes becomes a loop, which the layout passes over. */
function distinctEdges({ edges }: DiagramParts): DiagramParts['edges'] {
  // Of a to b and b to a, the second becomes b to b. It is replaced rather than removed, so the
  // indices still fit.
  return edges.map((edge, index) =>
    edges.findIndex((other) => pairOf(other) === pairOf(edge)) < index ? { ...edge, to: edge.from } : edge,
  );
}

/** Out of the side across the flow, and back into it. */
function selfLoop({ x, y, w, h }: Box, dir: 'LR' | 'TB', labelWidth: number): DiagramLayout['edges'][number] {
  if (dir === 'LR') {
    const top = y - h / 2;
    // The middle two points are controls, which the curve does not reach: it rises three quarters
    // of `LOOP_SIZE`, 22.5, and leaves the label at 30 clear of the line.
    const route = [
      { x: x - 9, y: top },
      { x: x - 22, y: top - LOOP_SIZE },
      { x: x + 22, y: top - LOOP_SIZE },
      { x: x + 9, y: top },
    ];
    return { loop: true, route, label: { x, y: top - LOOP_SIZE } };
  }
  const side = x + w / 2;
  const route = [
    { x: side, y: y - 9 },
    { x: side + LOOP_SIZE, y: y - 22 },
    { x: side + LOOP_SIZE, y: y + 22 },
    { x: side, y: y + 9 },
  ];
  return { loop: true, route, label: { x: side + LOOP_SIZE + labelWidth / 2, y } };
}
