/*
 * Paints the meters of all strips on two canvases laid over the mixer, instead of giving each
 * meter its own. Elements with `data-meter` only reserve room: their boxes are measured into
 * places, and both painters go through these. Scale and bars are apart because bars change with
 * each frame of levels, while the scale changes with layout, kinds or palette. Levels are read
 * from the shared store at the moment of drawing, so the bars keep asking for another drawing
 * until they have come to rest.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { type CanvasPainter, createPainter, createPaletteSource, PaletteProbes } from '../../canvas/index.ts';
import { FLOOR_DB, type MeterState } from './ballistics.ts';
import { type MeterColors, MeterProbes, meterColors } from './colors.tsx';
import { levelPosition, type MeterScale, meterScale } from './scale.ts';
import { metersFor } from './store.ts';

/**
 * Coordinates count from the top left corner of the root, in CSS pixels.
 */
interface Place {
  strip: string;
  x: number;
  y: number;
  width: number;
  height: number;
  /** What scrolls is seen up to here. */
  until: number;
}

const GAP = 1;
const CLIP_HEIGHT = 4;
const LABELS_APART = 11;
/** So much taken away fills the whole height. */
const MOST_REDUCTION_DB = 24;

/**
 * Gives the places as they are on the page now. Scrolling makes them stale, so they have to be
 * measured again after it.
 */
function placesIn(root: HTMLElement): Place[] {
  const { left, top } = root.getBoundingClientRect();
  return [...root.querySelectorAll<HTMLElement>('[data-meter]')].map((element) => {
    const box = element.getBoundingClientRect();
    const strip = element.dataset.meter!;
    // A meter outside the scrolling strips has no edge to vanish under, so its limit is infinite.
    const until = element.closest('.mu-mx-strips')?.getBoundingClientRect().right ?? Number.POSITIVE_INFINITY;
    const { width, height } = box;
    return { strip, x: box.left - left, y: box.top - top, width, height, until: until - left };
  });
}

/** Draws each place, and nothing of what has scrolled away under its neighbour. */
function drawPlaces({ context, width, height }: CanvasPainter, places: Place[], draw: (place: Place) => void): void {
  context.clearRect(0, 0, width, height);
  // One clip serves all places that share an edge. A clip can only shrink, so each edge needs its
  // own save and restore.
  for (const until of new Set(places.map((place) => place.until))) {
    context.save();
    context.beginPath();
    context.rect(0, 0, Math.min(until, width), height);
    context.clip();
    for (const place of places) {
      if (place.until === until && place.x + place.width > 0 && place.x < Math.min(until, width)) draw(place);
    }
    context.restore();
  }
}

/**
 * The clip lamp and its gap take the top 5 pixels. In a place 105 high the top of the scale lies
 * at `y + 5` and its bottom at `y + 105`.
 */
const yOf = ({ y, height }: Place, scale: MeterScale, db: number) =>
  y + CLIP_HEIGHT + GAP + (1 - levelPosition(scale, db)) * (height - CLIP_HEIGHT - GAP);

function drawScale({ context }: CanvasPainter, place: Place, scale: MeterScale, colors: MeterColors): void {
  context.font = colors.font;
  context.textAlign = 'left';
  context.textBaseline = 'middle';
  // Starts one distance above the canvas, so that a first mark at 0 still gets its label.
  let last = -LABELS_APART;
  for (const { db, label } of scale.ticks) {
    const y = Math.round(yOf(place, scale, db));
    context.fillStyle = colors.tick;
    context.fillRect(place.x + place.width + 1, y, 3, 1);
    // The tick is already drawn; only a label that would run into the one above it is left out.
    // This relies on ticks that go from top to bottom.
    if (y - last < LABELS_APART) continue;
    last = y;
    context.fillStyle = colors.text;
    // Keeps the text inside the place where a mark lies right at its top or bottom.
    context.fillText(label, place.x + place.width + 6, Math.min(Math.max(y, place.y + 5), place.y + place.height - 4));
  }
}

/**
 * Stacks up to three coloured parts from the bottom, then lays the held peak over them as a thin
 * line. With hot at -6 and over at -0.1, a level of -3 is drawn in the ok colour up to -6 and in
 * the hot one from there to -3.
 */
function drawChannel(
  { context }: CanvasPainter,
  place: Place,
  scale: MeterScale,
  { level, hold }: MeterState,
  colors: MeterColors,
): void {
  const { x, width } = place;
  const bottom = place.y + place.height;
  const parts = [
    [colors.ok, scale.bottom, scale.hot],
    [colors.hot, scale.hot, scale.over],
    [colors.over, scale.over, scale.top],
  ] as const;
  for (const [color, from, to] of parts) {
    // The parts rise, so once the level does not reach one, it cannot reach those after it.
    if (level <= from) break;
    const high = yOf(place, scale, Math.min(level, to));
    const low = from === scale.bottom ? bottom : yOf(place, scale, from);
    context.fillStyle = color;
    context.fillRect(x, high, width, low - high);
  }
  if (hold <= scale.bottom) return;
  context.fillStyle = hold >= scale.over ? colors.over : colors.hold;
  context.fillRect(x, yOf(place, scale, hold), width, 1);
}

/** Draws the meters over all elements with `data-meter` around it. The scale is drawn only when something has moved. */
export function MeterCanvases({ project, strips }: { project: ProjectClient; strips: unknown }) {
  const scaleCanvas = useRef<HTMLCanvasElement>(null);
  const barsCanvas = useRef<HTMLCanvasElement>(null);
  // Lets the second effect call what the first one has set up. Effects run in the order they are
  // written, so it is filled by then.
  const layout = useRef<() => void>(() => {});

  useEffect(() => {
    const root = scaleCanvas.current!.parentElement!;
    const meters = metersFor(project);
    const palette = createPaletteSource(root);
    let colors = meterColors(root);
    // Replaced as a whole by `measure`; both painters look it up when they draw, so they use the
    // latest.
    let places: Place[] = [];

    const scale = createPainter(scaleCanvas.current!, 'mixer', (painter) => {
      drawPlaces(painter, places, (place) => drawScale(painter, place, meterScale(meters.kindOf(place.strip)), colors));
    });
    const bars = createPainter(barsCanvas.current!, 'mixer', (painter) => {
      const { context } = painter;
      let moving = false;
      drawPlaces(painter, places, (place) => {
        const { kind, left, right, clipped, reductionDb } = meters.read(place.strip);
        const shown = meterScale(kind);
        const half = (place.width - GAP) / 2;
        context.fillStyle = colors.bg;
        context.fillRect(place.x, place.y + CLIP_HEIGHT + GAP, place.width, place.height - CLIP_HEIGHT - GAP);
        // Without clipping the lamp is painted in the background colour and disappears.
        context.fillStyle = clipped ? colors.over : colors.bg;
        context.fillRect(place.x, place.y, place.width, CLIP_HEIGHT);
        drawChannel(painter, { ...place, width: half }, shown, left, colors);
        drawChannel(painter, { ...place, x: place.x + half + GAP, width: half }, shown, right, colors);
        if (reductionDb !== null && reductionDb > 0) {
          // 12 dB fill half the height, growing down from the top; beyond 24 dB the bar stays
          // full.
          const share = Math.min(1, reductionDb / MOST_REDUCTION_DB);
          context.fillStyle = colors.hold;
          context.fillRect(place.x - 3, place.y, 2, share * place.height);
        }
        moving ||= [left, right].some(({ level, hold }) => level > FLOOR_DB || hold > FLOOR_DB);
      });
      // Levels fall by themselves between the engine's frames, and after the last one.
      if (moving) bars.invalidate();
    });

    const measure = () => {
      const { clientWidth, clientHeight } = root;
      places = placesIn(root);
      // Scrolling moves the places but leaves the size alone, so drawing again is enough.
      if (scale.width === clientWidth && scale.height === clientHeight) {
        scale.invalidate();
        bars.invalidate();
        return;
      }
      scale.resize(clientWidth, clientHeight);
      bars.resize(clientWidth, clientHeight);
    };
    const observer = new ResizeObserver(measure);
    layout.current = () => {
      // Starting afresh drops elements of strips that are gone and takes in the new ones.
      observer.disconnect();
      observer.observe(root);
      for (const element of root.querySelectorAll('[data-meter]')) observer.observe(element);
      measure();
    };
    layout.current();
    // Scroll events of inner elements do not bubble, so only the capture phase brings them to the
    // root.
    root.addEventListener('scroll', measure, { capture: true, passive: true });
    let kinds = '';
    const ends = [
      meters.subscribe(() => {
        bars.invalidate();
        // Frames arrive far more often than kinds change, so the scale is drawn again only when
        // this list differs.
        const now = places.map(({ strip }) => meters.kindOf(strip)).join();
        if (now !== kinds) scale.invalidate();
        kinds = now;
      }),
      palette.subscribe(() => {
        colors = meterColors(root);
        scale.invalidate();
        bars.invalidate();
      }),
    ];
    // Ends only what this effect began. The store goes on, since `metersFor` shares it.
    return () => {
      for (const end of ends) end();
      root.removeEventListener('scroll', measure, { capture: true });
      observer.disconnect();
      palette.dispose();
      scale.dispose();
      bars.dispose();
    };
  }, [project]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other strips have other places
  useEffect(() => layout.current(), [strips]);

  return (
    <>
      <canvas ref={scaleCanvas} className="mu-mx-cv mu-mx-cv-scale" aria-hidden />
      <canvas ref={barsCanvas} className="mu-mx-cv" aria-hidden />
      <PaletteProbes />
      <MeterProbes />
    </>
  );
}
