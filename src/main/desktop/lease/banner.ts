/*
 * Shows a small window with the name of whoever has the mouse, a countdown and a stop button, and
 * moves it away from places it would cover. openLeaseBanner fills the window from bannerPage and
 * returns a handle, whose avoid has freeCorner pick the new spot. Rectangles from callers go
 * through fromSystem before they are compared with the banner and the displays, and the banner's
 * own bounds go back through toSystem.
 */
import type { Rect } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type Display, displays, fromSystem, openBanner, toSystem } from '@lumivane/runtime';
import type { Point } from '../rects.ts';
import type { Lease, LeaseBanner } from './lease.ts';

const SIZE = { width: 330, height: 64 };
const MARGIN = 12;
/** A click this close to it could still land on it. */
const CLEAR = 8;

const escaped = (text: string) => text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`);

export function bannerPage({ who, until }: Pick<Lease, 'who' | 'until'>): string {
  // Escaping comes before the span is put in, or its tags would show as text. This needs tx to
  // leave {time} standing when it gets no value for it.
  const left = escaped(tx('{who} · 剩余 {time}', { who })).replace('{time}', '<span id="time"></span>');
  // The page gets the end time once and counts down by itself: 65 seconds show as 1:05, and after
  // the end it stays at 0:00.
  return `<!doctype html><meta charset="utf-8"><title>Lumivane</title><style>
* { box-sizing: border-box }
body { margin: 0; height: 100vh; padding: 0 14px; display: flex; align-items: center; gap: 12px; overflow: hidden;
  background: #26262a; color: #fff; font: 13px/1.45 system-ui, sans-serif; user-select: none; cursor: default }
i { width: 10px; height: 10px; flex: none; border-radius: 5px; background: #ff9f0a; animation: pulse 1.4s infinite }
@keyframes pulse { 50% { opacity: .35 } }
div { flex: 1; min-width: 0 }
p { margin: 0; overflow: hidden; white-space: nowrap; text-overflow: ellipsis }
p + p { font-size: 12px; opacity: .7; font-variant-numeric: tabular-nums }
button { flex: none; height: 32px; padding: 0 16px; border: 0; border-radius: 8px; background: #e5342b; color: #fff;
  font: 600 13px system-ui, sans-serif }
button:hover { background: #f0493f }
</style><i></i><div><p>${escaped(tx('Lumivane 正在使用你的鼠标键盘'))}</p><p>${left}</p></div>
<button onclick="tell('stop')">${escaped(tx('停止'))}</button>
<script>
function draw() {
  const seconds = Math.max(0, Math.ceil((${until} - Date.now()) / 1000));
  document.getElementById('time').textContent = Math.floor(seconds / 60) + ':' + String(seconds % 60).padStart(2, '0');
}
draw();
setInterval(draw, 500);
</script>`;
}

/**
 * Edges that only touch do not overlap, so a display starting at 1440 is clear of one that ends
 * there.
 */
const overlap = (one: Rect, other: Rect): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;

/** The corners of a display, as the banner tries them. */
function corners({ workArea: { x, y, width, height } }: Display, size: Pick<Rect, 'width' | 'height'>): Point[] {
  const [left, right] = [x + MARGIN, x + width - size.width - MARGIN];
  const [top, bottom] = [y + MARGIN, y + height - size.height - MARGIN];
  // The order is the preference: top right comes first, and is also where the banner opens.
  return [
    { x: right, y: top },
    { x: left, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ];
}

/** Where a banner goes that lies over one of the places; undefined when it covers none, or there is no corner for it. */
export function freeCorner(
  banner: Rect,
  places: readonly Rect[],
  hidden: readonly Rect[],
  all: readonly Display[],
): Point | undefined {
  const grown = places.map(({ x, y, width, height }) => ({
    x: x - CLEAR,
    y: y - CLEAR,
    width: width + 2 * CLEAR,
    height: height + 2 * CLEAR,
  }));
  // A corner replaces only x and y and keeps the banner's size; passing the banner itself tests
  // where it is now.
  const covers = (at: Point) => grown.some((place) => overlap({ ...banner, ...at }, place));
  if (!covers(banner)) return undefined;
  // Nobody sees it on the agents’ own screen, nor can press its button.
  const seen = all.filter(({ bounds }) => !hidden.some((rect) => overlap(bounds, rect)));
  // All corners of one display are tried before those of the next.
  return seen.flatMap((display) => corners(display, banner)).find((corner) => !covers(corner));
}

/** The small window that is always in view while an agent has the mouse. Closing it counts as its button. */
export async function openLeaseBanner(lease: Pick<Lease, 'who' | 'until'>, stop: () => void): Promise<LeaseBanner> {
  // Each press calls stop and so does closing the window, so stop must bear being called again.
  const banner = await openBanner({
    ...SIZE,
    html: bannerPage(lease),
    place: async (size) => corners((await displays())[0]!, size)[0]!,
    tell(text) {
      if (text === 'stop') stop();
    },
    closed: stop,
  });
  return {
    bounds: async () => (await toSystem([await banner.bounds()]))[0]!,
    async avoid(places, hidden) {
      const [avoided, out] = await Promise.all([fromSystem(places), fromSystem(hidden)]);
      const corner = freeCorner(await banner.bounds(), avoided, out, await displays());
      if (corner) await banner.move(corner);
      // False means either that nothing was covered or that no corner was free.
      return corner !== undefined;
    },
    close: () => void banner.close(),
  };
}
