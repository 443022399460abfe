import type { Viewport } from '../../pan-zoom/index.ts';

const ITEM = 'kq:map-viewports';
const PAUSE = 300;
const MOST = 200;

interface Place {
  /** The map is shown in a side pane instead of the set's screen. */
  floating?: boolean;
  /** Which place of the side pane. */
  slot?: string;
}

type Stored = Record<string, Viewport & { t?: number }>;

/** This page's latest viewports: of side panes by slot and map, and of set screens by map. */
const floating = new Map<string, Viewport>();
const recent = new Map<string, Viewport>();
let pending: { timer: ReturnType<typeof setTimeout>; store: () => void } | undefined;

const read = (): Stored => JSON.parse(localStorage.getItem(ITEM) ?? '{}') as Stored;

function write(map: string, { x, y, zoom }: Viewport): void {
  try {
    const stored = read();
    stored[map] = { x: Math.round(x), y: Math.round(y), zoom: Math.round(zoom * 1000) / 1000, t: Date.now() };
    const keys = Object.keys(stored).sort((a, b) => (stored[a]?.t ?? 0) - (stored[b]?.t ?? 0));
    for (const key of keys.slice(0, Math.max(0, keys.length - MOST))) delete stored[key];
    localStorage.setItem(ITEM, JSON.stringify(stored));
  } catch {
    // The place in a map is not worth a message.
  }
}

/** Remembers where a map was looked at. Call it on every movement; only the last one is stored. */
export function rememberMapViewport(map: string, viewport: Viewport, { floating: inPane, slot }: Place = {}): void {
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
export function recallMapViewport(map: string, { floating: inPane, slot }: Place = {}): Viewport | undefined {
  if (inPane) return slot === undefined ? undefined : floating.get(`${slot}|${map}`);
  const known = recent.get(map);
  if (known) return known;
  try {
    const { x, y, zoom } = read()[map] ?? {};
    return [x, y, zoom].every(Number.isFinite) && (zoom as number) > 0 ? { x: x!, y: y!, zoom: zoom! } : undefined;
  } catch {
    return undefined;
  }
}
