/*
 * Turns what a native pencil surface reports into edits of the ink targets. Stroke events name
 * their target by id, while lasso events work on a set of text box ids kept from the last
 * selection. Installing also sets up the triggers that make the native side hear of changes in
 * layout, theme and tool. Views that the native side reports go to the surface they belong to.
 */
import { tx } from '@lumivane/core/i18n';
import { insidePolygon, roundStroke, type Stroke, thinPoints } from '@lumivane/core/ink';
import { useAppStore } from '../../../frame/app/index.ts';
import { onThemeChange } from '../../../kit/appearance/index.ts';
import type { PencilSurface } from '../../../kit/platform/index.ts';
import { DIGITS, duplicated, type InkContent, replaceStrokes, shifted, union, without } from '../layer/content.ts';
import { type Recognition, recognizeLasso } from '../layer/recognize.ts';
import { addStroke, eraseStrokes, type InkTarget, inkTargets, toUnits } from '../layer/targets.ts';
import { normalizeColor } from '../tools/palette.ts';
import { pencilAction, useInkStore } from '../tools/store.ts';
import type { InkView } from '../view.ts';
import { rectOf, refresh, resendAll, resendTool, surfaces, targetsOn } from './surfaces.ts';

/** In pixels. */
const THINNING = 0.6;
const REFRESH_EVERY = 1000;

/**
 * Points are rounded and known colors become palette names before storing: '#D92D20' is kept as
 * 'c:red'.
 */
const normalized = (stroke: Stroke): Stroke => roundStroke({ ...stroke, color: normalizeColor(stroke.color) }, DIGITS);

function followStrokes(pencil: PencilSurface): void {
  // An event for a target that is no longer registered is dropped.
  const onTarget = <Payload>(event: string, handle: (target: InkTarget, payload: Payload) => void) =>
    pencil.on<Payload & { target: string }>(event, (payload) => {
      const target = inkTargets.get(payload.target);
      if (target) handle(target, payload);
    });
  onTarget<{ stroke: Stroke }>('stroke', (target, { stroke }) => {
    // Points are in units, so the pixel tolerance is divided by the pixels of one unit: 0.6 / 800
    // = 0.00075 on a page 800 pixels wide.
    const pts = thinPoints(stroke.pts, THINNING / toUnits(target.element).unit);
    addStroke(target, normalized({ ...stroke, pts }));
  });
  onTarget<{ ids: string[] }>('erase', (target, { ids }) => eraseStrokes(target, ids));
  onTarget<{ ids: string[]; adds: Stroke[] }>('replace', (target, { ids, adds }) =>
    target.edit(replaceStrokes(ids, adds.map(normalized)), tx('手写')),
  );
  // Goes past onTarget, since recognizeLasso tells the user itself when the target is missing.
  pencil.on<Recognition>('recognize', (asked) => void recognizeLasso(asked));
}

/** The text boxes of a surface whose middle lies in a polygon of the window (x, y, x, y, …). */
const selectLassoTexts = (surface: HTMLElement, polygon: number[]): HTMLElement[] =>
  [...surface.querySelectorAll<HTMLElement>('.ink-text')].filter((box) => {
    // A box without width is not laid out, so it cannot be chosen.
    const [x, y, w, h] = rectOf(box);
    return w > 0 && insidePolygon(x + w / 2, y + h / 2, polygon);
  });

/** The native lasso holds the strokes itself; the page keeps the text boxes that it also holds. */
function followLasso(pencil: PencilSurface): void {
  // Later lasso events carry no ids, so this set decides what they delete, move or copy.
  let ids = new Set<string>();
  const edit = (label: string, change: (content: InkContent, unit: number) => InkContent) => {
    // Keyed by the texts array, one target remains for each shared array. Without this a move
    // would be applied once per slice.
    const held = targetsOn(document.body).filter(({ content }) => content.texts?.some(({ id }) => ids.has(id)));
    // The slices of one PDF page are targets that hold the same boxes.
    for (const target of new Map(held.map((one) => [one.content.texts, one])).values())
      target.edit((content) => change(content, toUnits(target.element).unit), label);
  };
  pencil.on<{ surface: string; poly: (number | number[])[] }>('lassoSelect', ({ surface, poly }) => {
    const element = surfaces.get(surface)?.element;
    const boxes = element ? selectLassoTexts(element, poly.flat()) : [];
    ids = new Set(boxes.map((box) => box.dataset.inkText ?? ''));
    // Tells the native side how much room the chosen boxes take, in window pixels.
    pencil.selectionExtra?.({ surface, rect: union(boxes.map(rectOf)) }).catch(() => {});
  });
  type Shift = { dx: number; dy: number };
  pencil.on('lassoClear', () => {
    ids = new Set();
  });
  pencil.on('lassoDelete', () => edit(tx('删除文本框'), (content) => without(content, ids)));
  // The shift comes in pixels and is stored in units: 80 pixels at 800 to the unit are 0.1.
  pencil.on<Shift>('lassoTransform', ({ dx, dy }) =>
    edit(tx('移动文本框'), (content, unit) => shifted(content, ids, dx / unit, dy / unit)),
  );
  pencil.on<Shift>('lassoDuplicate', ({ dx, dy }) =>
    edit(tx('复制手写'), (content, unit) => duplicated(content, ids, dx / unit, dy / unit)),
  );
}

let isInstalled = false;

/** Connects the page with a tablet's native pencil surface, once, where there is one. */
export function installInkLayer(): void {
  const pencil = useAppStore.getState().platform?.pencil;
  if (!pencil || isInstalled) return;
  isInstalled = true;
  const refreshShown = () => surfaces.size > 0 && refresh();
  useInkStore.subscribe(resendTool);
  window.addEventListener('resize', refresh);
  onThemeChange(resendAll);
  // Menus and dialogs that open or close add nodes or change classes, and they may cover a
  // surface.
  new MutationObserver(refreshShown).observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class'],
  });
  // Catches shifts that cause neither a resize nor such a mutation, for example a changed inline
  // style.
  setInterval(refreshShown, REFRESH_EVERY);
  window.addEventListener('kq-pencil', (event) => pencilAction(((event as CustomEvent).detail ?? event).action));
  followStrokes(pencil);
  followLasso(pencil);
  pencil.on<InkView & { surface: string }>('view', ({ surface: id, ...view }) => {
    const surface = surfaces.get(id);
    if (!surface) return;
    // Kept for sendSurface, which compares it with the view that the page then shows.
    surface.nativeView = view;
    surface.options().onView?.(view);
  });
}
