export interface MapNode {
  /** Unique within the map. */
  node: string;
  /** The key of the card that the node shows. */
  card: string;
  collapsed?: boolean;
  w?: number;
  h?: number;
  children: MapNode[];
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
