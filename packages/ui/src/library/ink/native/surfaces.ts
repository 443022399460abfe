/*
 * Keeps the native pencil side informed of where each surface lies, what covers it, what ink it
 * shows and which tool is in use. Any number of refresh calls lead to one pass in the next
 * animation frame, which compares the present state with what was last sent and passes on only
 * differences. The resend functions forget what was sent, so that the following pass tells it
 * again.
 */
import type { PageRect } from '@lumivane/core/formats';
import type { Stroke } from '@lumivane/core/ink';
import { useAppStore } from '../../../frame/app/index.ts';
import { INK_UNITS } from '../../reading/index.ts';
import { overlap } from '../layer/content.ts';
import { type InkTarget, inkTargets } from '../layer/targets.ts';
import { inkColor } from '../tools/palette.ts';
import { sizeOf, toolInEffect, useInkStore } from '../tools/store.ts';
import type { InkView } from '../view.ts';

export interface SurfaceOptions {
  /** Of a canvas that can be moved. */
  view?: () => InkView;
  onView?: (view: InkView) => void;
  /** Handed to the native side as it is. */
  extra?: unknown;
}

interface Surface {
  element: HTMLElement;
  kind: string;
  options: () => SurfaceOptions;
  /** What the native side was last told, as JSON. */
  sent: string;
  /** The view that it last reported itself, which is not sent back. */
  nativeView?: InkView;
}

export const surfaces = new Map<string, Surface>();
/**
 * Compared by identity: an edit has to put a new ink array in place, as a stroke pushed into the
 * old one would not be noticed.
 */
let sentStrokes = new WeakMap<InkTarget, Stroke[]>();
let sentTool = '';
/**
 * Only goes up, so the id of a removed surface is not given to a later one.
 */
let count = 0;
/**
 * True from the request for a frame until that frame runs.
 */
let isDue = false;

const COVERING =
  '.ink-group, .ink-problem, .read-tools, .menu-backdrop, .modal-backdrop, .ink-box-backdrop, .ink-area, .excerpt-popup, .toast';
const MOST_BLOCKERS = 200;
/** Pixels of one unit while no target shows. */
const USUAL_SCALE = 800;

const pencil = () => useAppStore.getState().platform?.pencil;
const ignore = () => {};

export function rectOf(element: Element): PageRect {
  const { left, top, width, height } = element.getBoundingClientRect();
  return [left, top, width, height];
}

/**
 * An element contains itself, so a target that is the surface's own element counts too.
 */
export const targetsOn = (element: Element): InkTarget[] =>
  [...inkTargets.values()].filter((target) => element.contains(target.element));

/** The part of an element that its ancestors let show. */
export function visibleRect(element: HTMLElement, stop: Element = document.body): PageRect {
  let { left, top, right, bottom } = element.getBoundingClientRect();
  for (let above = element.parentElement; above && above !== stop; above = above.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(above);
    // An ancestor whose overflow is visible both ways cuts nothing off.
    if (overflowX === 'visible' && overflowY === 'visible') continue;
    const box = above.getBoundingClientRect();
    // For example, an element reaching from 0 to 1000 in a scroller from 100 to 700 keeps top 100
    // and bottom 700, thus a height of 600.
    [left, top, right] = [Math.max(left, box.left), Math.max(top, box.top), Math.min(right, box.right)];
    bottom = Math.max(top, Math.min(bottom, box.bottom));
  }
  return [left, top, Math.max(0, right - left), Math.max(0, bottom - top)];
}

/** What lies over a surface. The fifth number says how it is measured: 0 outside, 1 inside, 2 in the canvas's units. */
function collectBlockers(surface: HTMLElement, visible: PageRect, view?: InkView) {
  const blockers: number[][] = [];
  const names: string[] = [];
  for (const element of document.querySelectorAll(COVERING)) {
    const [x, y, w, h] = rectOf(element);
    // Whatever lies inside an ink target is part of the page itself and does not count as covering
    // it.
    if (!w || !h || !overlap([x, y, w, h], visible) || element.closest('[data-ink-target]')) continue;
    // Where the browser lacks checkVisibility the result is undefined, and the element counts as
    // covering.
    if (element.checkVisibility?.({ opacityProperty: true, visibilityProperty: true }) === false) continue;
    const isInside = surface.contains(element);
    const unit = INK_UNITS * (view?.z ?? 1);
    // Pushed in step with the blockers, so both lists share their indexes. The push below returns
    // the new length, which ends the loop once a pixel entry makes it 201.
    names.push(element.className);
    // Takes view.x and view.y as the point at the top left of the visible part. At zoom 2,
    // something 100 pixels to the right of it lies 100 / (2 * INK_UNITS) further along.
    if (view && isInside)
      blockers.push([view.x + (x - visible[0]) / unit, view.y + (y - visible[1]) / unit, w / unit, h / unit, 2]);
    else if (blockers.push([x, y, w, h, Number(isInside)].map(Math.round)) > MOST_BLOCKERS) break;
  }
  return { blockers, names };
}

const isOnDark = ({ element }: InkTarget): boolean => {
  const { colorScheme } = getComputedStyle(element);
  // A scheme of "light dark" counts as light; only dark on its own gives the colors for dark
  // paper.
  return colorScheme.includes('dark') && !colorScheme.includes('light');
};

function sendSurface(id: string, surface: Surface): void {
  const { element, kind, options, nativeView } = surface;
  const view = options().view?.();
  const rect = visibleRect(element);
  const targets = targetsOn(element);
  // The tolerance absorbs rounding on the view's way through the page. A view that matches becomes
  // undefined below, which JSON leaves out.
  const isNatives =
    view && nativeView && (['x', 'y', 'z'] as const).every((key) => Math.abs(view[key] - nativeView[key]) < 1e-9);
  const state = {
    id,
    kind,
    rect,
    ...collectBlockers(element, rect, view),
    view: isNatives ? undefined : view,
    extra: options().extra,
    targets: targets.map((target) => ({ id: target.id, rect: rectOf(target.element), bounded: target.bounded })),
  };
  // Strokes stay out of the compared JSON, so a long page is not turned into text at each pass;
  // only targets with a new ink array send theirs.
  const dirty = targets.filter((target) => sentStrokes.get(target) !== target.content.ink);
  const text = JSON.stringify(state);
  if (text === surface.sent && dirty.length === 0) return;
  surface.sent = text;
  const strokes = dirty.map((target) => {
    const onDark = isOnDark(target);
    sentStrokes.set(target, target.content.ink);
    // The native side gets colors already resolved for the background, not palette names.
    return [target.id, target.content.ink.map((stroke) => ({ ...stroke, color: inkColor(stroke.color, onDark) }))];
  });
  pencil()
    ?.setSurface({ ...state, strokes: Object.fromEntries(strokes) })
    .catch(ignore);
}

function syncPencilTool(): void {
  const state = useInkStore.getState();
  // A canvas counts as soon as it has a width, a page only while part of its height is within the
  // window.
  const shown = [...inkTargets.values()].find(({ element, bounded }) => {
    const { width, top, bottom } = element.getBoundingClientRect();
    return width > 0 && (!bounded || (bottom > 0 && top < innerHeight));
  });
  // Turns stroke sizes into pixels: a size of 0.004 at a scale of 800 gives a width of 3.2.
  const scale = shown ? rectOf(shown.element)[2] * shown.sizeFactor : USUAL_SCALE;
  const inEffect = toolInEffect(state);
  // While ink is not active the tool is 'off', and with the text tool chosen fingers do not draw,
  // whatever the setting says.
  const tool = {
    tool: state.active ? inEffect : 'off',
    color: inkColor(inEffect === 'marker' ? state.markerColor : state.penColor, shown && isOnDark(shown)),
    width: Math.round(sizeOf(state, inEffect) * scale * 10) / 10,
    finger: state.finger && state.tool !== 'text',
    eraser: state.eraserMode,
  };
  const text = JSON.stringify(tool);
  if (text === sentTool) return;
  sentTool = text;
  pencil()
    ?.setTool(tool)
    .catch((error) => console.error('Pencil setTool', error));
}

/** Tells the native side, in one pass, what differs from what it was last told. */
export function refresh(): void {
  if (isDue || !pencil()) return;
  isDue = true;
  requestAnimationFrame(() => {
    // Cleared before the pass, so that a refresh asked for during it gets a frame of its own.
    isDue = false;
    for (const [id, surface] of surfaces) sendSurface(id, surface);
    syncPencilTool();
  });
}

export function resendTool(): void {
  sentTool = '';
  refresh();
}

export function resendAll(): void {
  for (const [id, surface] of surfaces) {
    pencil()?.removeSurface(id).catch(ignore);
    // Forgetting the reported view as well makes the next message carry the view again.
    Object.assign(surface, { sent: '', nativeView: undefined });
  }
  // A change of theme leaves the ink arrays as they are but alters the resolved colors, so
  // identity alone would not get them sent.
  sentStrokes = new WeakMap();
  resendTool();
}

/** Gives the function that takes the surface away again. */
export function addSurface(element: HTMLElement, kind: string, options: () => SurfaceOptions): () => void {
  const id = `s${++count}`;
  const watching = new ResizeObserver(refresh);
  // The first child is watched too, because the content can grow while the scrolling element keeps
  // its size.
  for (const watched of [element, element.firstElementChild]) if (watched) watching.observe(watched);
  element.dataset.inkSurface = id;
  element.addEventListener('scroll', refresh);
  surfaces.set(id, { element, kind, options, sent: '' });
  refresh();
  return () => {
    watching.disconnect();
    surfaces.delete(id);
    element.removeEventListener('scroll', refresh);
    delete element.dataset.inkSurface;
    pencil()?.removeSurface(id).catch(ignore);
  };
}
