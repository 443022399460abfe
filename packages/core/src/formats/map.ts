import { expandKey, shortenKey } from './card-refs.ts';
import { isRecord, type JsonRecord, parseJson, toJsonFile, unknownKeys } from './json.ts';

export interface MapNode {
  /** Unique within the map. */
  node: string;
  /** The key of the card that the node shows. */
  card: string;
  collapsed?: boolean;
  w?: number;
  h?: number;
  children: MapNode[];
  /** Keys that this version does not know. */
  extra?: Record<string, unknown>;
}

/** A free-standing tree, placed on the canvas by its top node. */
export interface FloatNode extends MapNode {
  x: number;
  y: number;
}

export interface MindMap {
  id: string;
  set: string;
  title: string;
  root: MapNode;
  floats?: FloatNode[];
  complex?: true;
  /** Top-level keys that this version does not know. */
  extra?: Record<string, unknown>;
}

export const mapKey = (map: { set: string; id: string }): string => `${map.set}/${map.id}`;

/** The map's file, relative to the library root. */
export const mapPath = (map: { set: string; id: string }): string => `${map.set}/maps/${map.id}.map.json`;

const MAP_KEYS = new Set(['id', 'title', 'root', 'floats', 'complex']);
const NODE_KEYS = new Set(['node', 'card', 'collapsed', 'w', 'h', 'children', 'x', 'y']);

const isSize = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value !== 0;

function writeNode(node: MapNode, set: string): JsonRecord {
  return {
    node: node.node,
    card: shortenKey(node.card, set),
    ...(node.collapsed && { collapsed: true }),
    ...(isSize(node.w) && { w: node.w }),
    ...(isSize(node.h) && { h: node.h }),
    ...node.extra,
    children: node.children.map((child) => writeNode(child, set)),
  };
}

const wholeNumber = (value: number): number => (Number.isFinite(value) ? Math.round(value) : 0);

/** The text of the map's file. */
export function mapToJson(map: MindMap): string {
  return toJsonFile({
    ...map.extra,
    id: map.id,
    title: map.title,
    ...(map.complex && { complex: true }),
    root: writeNode(map.root, map.set),
    ...(map.floats?.length && {
      floats: map.floats.map((float) => ({
        x: wholeNumber(float.x),
        y: wholeNumber(float.y),
        ...writeNode(float, map.set),
      })),
    }),
  });
}

/** Whatever walks a map does so by recursion, and must not run out of stack. */
const DEEPEST = 1000;

function readNode(value: unknown, set: string, depth = 0): MapNode {
  if (depth > DEEPEST) throw new RangeError('too deep');
  if (!isRecord(value) || typeof value.node !== 'string' || typeof value.card !== 'string')
    throw new TypeError('not a map');
  const children = value.children ?? [];
  if (!Array.isArray(children)) throw new TypeError('not a map');
  const node: MapNode = { node: value.node, card: expandKey(value.card, set), children: [] };
  if (value.collapsed) node.collapsed = true;
  if (isSize(value.w)) node.w = value.w;
  if (isSize(value.h)) node.h = value.h;
  const extra = unknownKeys(value, NODE_KEYS);
  if (extra) node.extra = extra;
  for (const child of children) node.children.push(readNode(child, set, depth + 1));
  return node;
}

const isFloat = (value: unknown): value is JsonRecord =>
  isRecord(value) && typeof value.node === 'string' && typeof value.card === 'string';

/** A node's id that an edit by hand or a merge has repeated gets a number, the same one at every reading. */
function makeIdsUnique(trees: MapNode[]): void {
  const nodes = [...trees];
  for (const node of nodes) for (const child of node.children) nodes.push(child);
  const taken = new Set(nodes.map(({ node }) => node));
  if (taken.size === nodes.length) return;
  const lastNumbers = new Map<string, number>();
  for (const node of nodes) {
    const id = node.node;
    let number = (lastNumbers.get(id) ?? 0) + 1;
    if (number > 1) {
      while (taken.has(`${id}-${number}`)) number++;
      node.node = `${id}-${number}`;
    }
    lastNumbers.set(id, number);
  }
}

function readMap(file: JsonRecord, set: string): MindMap {
  if (typeof file.id !== 'string') throw new TypeError('not a map');
  const map: MindMap = {
    id: file.id,
    set,
    title: typeof file.title === 'string' ? file.title : '',
    root: readNode(file.root, set),
  };
  const floats = Array.isArray(file.floats) ? file.floats.filter(isFloat) : [];
  if (floats.length) {
    map.floats = floats.map((value) => ({ ...readNode(value, set), x: Number(value.x) || 0, y: Number(value.y) || 0 }));
  }
  makeIdsUnique([map.root, ...(map.floats ?? [])]);
  if (file.complex === true) map.complex = true;
  const extra = unknownKeys(file, MAP_KEYS);
  if (extra) map.extra = extra;
  return map;
}

/** The map in a file's text, or null when it is no readable map. */
export function parseMapJson(text: string, set: string): MindMap | null {
  const file = parseJson(text);
  if (!isRecord(file)) return null;
  try {
    return readMap(file, set);
  } catch {
    return null;
  }
}
