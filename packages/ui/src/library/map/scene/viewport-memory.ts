import type { Point, Viewport } from '../../pan-zoom/index.ts';

const ITEM = 'kq:map-viewports';
const PAUSE = 300;
const MOST = 200;

interface Place {
  /** The map is shown in a side pane instead of the set's screen. */
  floating?: boolean;
  /** Which place of the side pane. */
  slot?: string;
}

/** Where a card's corner was in the view. It still says where that was when cards have got other heights. */
export interface CardInView extends Point {
  node: string;
}

/** A map's viewport, and a card that was seen in it. Older ones name none. */
export interface MapViewport extends Viewport {
  card?: CardInView;
}

type Stored = Record<string, MapViewport & { t?: number }>;

/** This page's latest viewports: of side panes by slot and map, and of set screens by map. */
const floating = new Map<string, MapViewport>();
const recent = new Map<string, MapViewport>();
let pending: { timer: ReturnType<typeof setTimeout>; store: () => void } | undefined;

const read = (): Stored => JSON.parse(localStorage.getItem(ITEM) ?? '{}') as Stored;

const rounded = ({ x, y }: Point): Point => ({ x: Math.round(x), y: Math.round(y) });

function write(map: string, { x, y, zoom, card }: MapViewport): void {
  try {
    const stored = read();
    stored[map] = { ...rounded({ x, y }), zoom: Math.round(zoom * 1000) / 1000, t: Date.now() };
    if (card) stored[map].card = { node: card.node, ...rounded(card) };
    const keys = Object.keys(stored).sort((a, b) => (stored[a]?.t ?? 0) - (stored[b]?.t ?? 0));
    for (const key of keys.slice(0, Math.max(0, keys.length - MOST))) delete stored[key];
    localStorage.setItem(ITEM, JSON.stringify(stored));
  } catch {
    // The place in a map is not worth a message.
  }
}

/** Remembers where a map was looked at. Call it on every movement; only the last one is stored. */
export function rememberMapViewport(map: string, viewport: MapViewport, { floating: inPane, slot }: Place = {}): void {
  if (inPane) {
    if (slot !== undefined) floating.set(`${slot}|${map}`, { ...viewport });
    return;
  }
  recent.set(map, { ...viewport });
  clearTimeout(pending?.timer);
  const store = () => {
    pending = undefined;
    write(map, viewport);
  };
  pending = { timer: setTimeout(store, PAUSE), store };
}

window.addEventListener('pagehide', () => pending?.store());

/** Where the map was looked at last, if that is known. */
export function recallMapViewport(map: string, { floating: inPane, slot }: Place = {}): MapViewport | undefined {
  if (inPane) return slot === undefined ? undefined : floating.get(`${slot}|${map}`);
  const known = recent.get(map);
  if (known) return known;
  try {
    const { x, y, zoom, card } = read()[map] ?? {};
    if (![x, y, zoom].every(Number.isFinite) || (zoom as number) <= 0) return undefined;
    const isKnown = typeof card?.node === 'string' && Number.isFinite(card.x) && Number.isFinite(card.y);
    return { x: x!, y: y!, zoom: zoom!, ...(isKnown && { card }) };
  } catch {
    return undefined;
  }
}
