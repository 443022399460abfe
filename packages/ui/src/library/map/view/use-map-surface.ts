import type { MindMap } from '@lumivane/core/formats';
import { type RefObject, useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useAppStore } from '../../../frame/app/index.ts';
import { useCardLook } from '../../card-fonts/index.ts';
import type { Point, Viewport } from '../../pan-zoom/index.ts';
import { prepareEditor } from '../card/CardBody.tsx';
import { useEditedText } from '../card/edited-text.ts';
import { applyDrop } from '../drag/apply-drop.ts';
import { type PlacedNode, touches } from '../scene/arrangement.ts';
import { measureAhead } from '../scene/measure-ahead.tsx';
import type { Detail } from '../scene/scene.ts';
import { spreadOut, useArrangement, useCardWidth } from '../scene/use-arrangement.ts';
import { type MapViewport, recallMapViewport, rememberMapViewport } from '../scene/viewport-memory.ts';
import { anchorOf, inTheMiddle, remainderOf, viewKeeping } from './anchor.ts';
import { bringIntoView, openingView, READABLE, stillWhole, wholeView } from './places.ts';
import { openSurface, type Surface, type SurfaceElements } from './surface.ts';
import { useGradually } from './use-gradually.ts';
import { keepInView } from './use-reveal.ts';
import { sightOf, useSight } from './use-sight.ts';

export interface MapSurfaceOptions {
  mapKey: string;
  map: MindMap;
  floating?: boolean;
  slot?: string;
  clickNode: (node: string) => void;
  openMenu: (node: string | undefined, at: Point, flow: Point) => void;
}

const CARDS_AT_ONCE = 16;
const NAMES_AT_ONCE = 120;
const NONE: string[] = [];

type Refs = { [Name in keyof SurfaceElements]: RefObject<SurfaceElements[Name] | null> } & {
  ahead: RefObject<HTMLDivElement | null>;
};

function useRefs(): Refs {
  const [refs] = useState<Refs>(() => {
    const ref = () => ({ current: null });
    return {
      stage: ref(),
      world: ref(),
      lines: ref(),
      moving: ref(),
      dropPath: ref(),
      dropLine: ref(),
      frame: ref(),
      ahead: ref(),
    };
  });
  return refs;
}

/** The living canvas of a map: what is laid out where, and which cards are near enough to be drawn. */
export function useMapSurface(options: MapSurfaceOptions) {
  const { mapKey, map, floating, slot } = options;
  const refs = useRefs();
  const [surface, setSurface] = useState<Surface | null>(null);
  const [measured, measure] = useReducer((times: number) => times + 1, 0);
  const width = useCardWidth(map.set);
  const banded = spreadOut.use();
  const look = useCardLook();
  const arrangement = useArrangement(map, width, banded, surface?.heights, measured + look);
  /** The view in which the map was opened, and what it was taken from. */
  const opened = useRef<{ view: Viewport; remembered?: MapViewport; whole?: boolean }>(null);
  const latest = useRef({ ...options, arrangement });
  latest.current = { ...options, arrangement };

  useLayoutEffect(() => {
    const elements = Object.fromEntries(Object.entries(refs).map(([name, ref]) => [name, ref.current]));
    const place = { floating, slot };
    const made = openSurface(elements as unknown as SurfaceElements, {
      root: () => latest.current.map.root.node,
      // Before the frame is painted, so that no card is seen in a wrong place.
      measured: () => flushSync(measure),
      click: (node) => latest.current.clickNode(node),
      menu: (node, at) => latest.current.openMenu(node, at, made.camera.toCanvas(at)),
      drop: (target, record, at) => applyDrop(mapKey, target, record, at),
    });
    const remembered = recallMapViewport(mapKey, place);
    made.camera.set(openingView(made.camera, latest.current.arrangement, remembered));
    opened.current = { view: made.camera.view, remembered };
    made.camera.listen((view) => {
      // Nobody has chosen it, and it suits this size of the window alone.
      if (view === opened.current?.view) return;
      const node = inTheMiddle(latest.current.arrangement, made.camera.sight);
      const card = node && { node: node.id, x: node.box.x * view.zoom + view.x, y: node.box.y * view.zoom + view.y };
      rememberMapViewport(mapKey, { ...view, card }, place);
    });
    // Until somebody moves the map or selects a card, it opens anew in a window of another size.
    let { size } = made.camera;
    const resized = new ResizeObserver(() => {
      const former = size;
      size = made.camera.size;
      if (size.w === former.w && size.h === former.h) return;
      const { node, editing } = useAppStore.getState();
      if (editing !== null) return keepInView(made, former);
      const isOpening = opened.current?.view === made.camera.view;
      const isChosen = !isOpening || opened.current?.remembered !== undefined;
      const { arrangement: now } = latest.current;
      // The selected card must stay readable.
      const whole = stillWhole(made.camera, now.bounds, former, isChosen, node === null ? undefined : READABLE);
      if (!whole && (!isOpening || node !== null)) return keepInView(made, former);
      const view = whole ?? openingView(made.camera, now, remembered);
      opened.current = whole ? { view, whole: true } : { view, remembered };
      made.camera.set(view);
    });
    resized.observe(made.camera.stage);
    setSurface(made);
    prepareEditor();
    return () => {
      resized.disconnect();
      made.stop();
    };
  }, [refs, mapKey, floating, slot]);

  const rev = useAppStore((app) => app.rev);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new heights alone are no reason to start again
  useEffect(() => {
    const { vault } = useAppStore.getState();
    if (!refs.ahead.current || !surface) return;
    const cards = arrangement.nodes.flatMap(({ id, card: key, h, box }) => {
      const card = h === undefined ? vault?.card(key) : undefined;
      return card ? [{ card, width: box.w, root: id === map.root.node }] : [];
    });
    return measureAhead(refs.ahead.current, cards, surface.busy, measure);
  }, [refs, surface, map, rev, width, look]);

  const drawn = useRef<{ map: MindMap; banded: boolean }>(null);
  const isChanged = drawn.current !== null && (drawn.current.map !== map || drawn.current.banded !== banded);
  /** Where the camera goes with a new arrangement. */
  const follow = (): { opening?: MapViewport; anchor?: string; view: Viewport } | undefined => {
    const before = surface?.scene.arrangement;
    if (!surface || !before || before === arrangement) return undefined;
    const { camera } = surface;
    const { node, multi } = useAppStore.getState();
    // Until somebody moves, changes or selects something, cards whose heights were only guessed don't lead the view away.
    if (!isChanged && opened.current?.view === camera.view && node === null && multi.length === 0) {
      const { whole, remembered } = opened.current;
      const opening = whole ? wholeView(camera, arrangement.bounds) : openingView(camera, arrangement, remembered);
      return { opening, view: opening };
    }
    const anchor = anchorOf(before, arrangement, camera.destination, node);
    return { anchor, view: viewKeeping(camera.view, before, arrangement, anchor) };
  };

  const [drawnSight, draw] = useSight(surface?.camera ?? null);
  // A card that keeps its place on the screen must not go for a moment, though the canvas moves below it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new arrangement takes the camera along
  const sight = useMemo(() => {
    const next = follow();
    return surface && drawnSight && next ? sightOf(surface.camera, drawnSight, next.view) : drawnSight;
  }, [surface, arrangement, drawnSight]);
  const detail: Detail = sight?.detail ?? 'cards';
  const editing = useAppStore((app) => app.editing);
  const selected = useAppStore((app) => app.node);
  const edited = useEditedText(({ node }) => node);
  // From afar all cards are blocks but the selected ones, or nobody would see which those are.
  const chosen = useAppStore(({ multi }) => (detail === 'blocks' ? multi : NONE));
  const near = useMemo((): PlacedNode[] => {
    if (!sight) return [];
    const always = new Set([editing, edited, selected, ...chosen.slice(0, NAMES_AT_ONCE)]);
    return arrangement.nodes.filter(
      ({ id, box }) =>
        always.has(id) || surface?.scene.isHeld(id) || (sight.detail !== 'blocks' && touches(box, sight.box)),
    );
  }, [surface, arrangement, sight, editing, edited, selected, chosen]);

  const shown = useGradually(near, surface?.camera.sight ?? null, detail === 'cards' ? CARDS_AT_ONCE : NAMES_AT_ONCE);

  useLayoutEffect(() => {
    if (!surface || !sight) return;
    const { scene, camera } = surface;
    const vault = useAppStore.getState().vault;
    const { opening, anchor } = follow() ?? {};
    const before = scene.arrangement;
    if (sight !== drawnSight) draw(sight);
    if (opening && opened.current) {
      opened.current.view = opening;
      camera.set(opening);
    }
    const { node } = useAppStore.getState();
    const left =
      isChanged && before && !anchor ? remainderOf(before, arrangement, camera.destination, node) : undefined;
    scene.show(arrangement, sight, ({ card }) => vault?.card(card)?.color, { anchor, glide: isChanged });
    if (left) bringIntoView(camera, left, 0);
    drawn.current = { map, banded };
  });

  return { surface, refs, shown, detail };
}
