import { flushSync } from 'react-dom';
import { isText, useAppStore } from '../../../frame/app/index.ts';
import { type InkTool, penUsed, toolInEffect, useInkStore } from '../tools/store.ts';
import { draw, encircle, erase, type InkPoint } from './gestures.ts';
import { type InkTarget, locator, preview, select, slicesOf, toUnits } from './targets.ts';

/** The other end of a pen. */
const ERASER_BUTTON = 5;
const MOUSE_PRESSURE = 0.75;

/** In pixels: what has come so far is a stroke, and not the first of two fingers. */
const STROKE = 30;
/** In pixels, what a tap slips: one that ends typing is not meant to leave a dot. */
const TAP = 8;

/** The press under way in this window; there is one at a time. */
let press: { type: string; isStroke: boolean; cancel(): void } | undefined;

export const isWriting = (): boolean => press !== undefined;

/** The tool that a press would use; none when it is left to scrolling and panning. */
function toolOf({ pointerType, button, isPrimary }: PointerEvent): InkTool | undefined {
  const state = useInkStore.getState();
  if (!state.active) return undefined;
  if (pointerType === 'pen' && button === ERASER_BUTTON) return 'eraser';
  if (button !== 0) return undefined;
  if (pointerType === 'pen') return toolInEffect(state);
  return pointerType === 'touch' && !(isPrimary && (state.finger || state.tool === 'text')) ? undefined : state.tool;
}

/** Whether this press belongs to handwriting: a canvas must not pan or select with it. */
export const drawsWith = (event: PointerEvent): boolean => toolOf(event) !== undefined;

const pressureOf = ({ pointerType, pressure }: PointerEvent): number =>
  pointerType === 'pen' ? Math.round((0.2 + 0.8 * pressure ** 0.75) * 100) / 100 : MOUSE_PRESSURE;

interface PointerPorts {
  target: InkTarget;
  placeText(x: number, y: number): void;
}

const SVG = 'http://www.w3.org/2000/svg';

/** The path that shows a press, and the copies of it in the page's other slices. */
function traceOn(target: InkTarget, pixel: number): [trace: SVGPathElement, ...copies: Element[]] {
  const trace = Object.assign(document.createElementNS(SVG, 'path'), { id: 'ink-trace' });
  const copies = slicesOf(target).flatMap((slice) => {
    const overlay = slice.element.querySelector<SVGElement>('.ink-trace');
    const shown = slice === target ? trace : document.createElementNS(SVG, 'use');
    overlay?.style.setProperty('--pixel', String(pixel));
    overlay?.append(shown);
    if (shown === trace) return [];
    shown.setAttribute('href', `#${trace.id}`);
    return shown;
  });
  return [trace, ...copies];
}

interface Down {
  event: PointerEvent;
  tool: InkTool;
  /** In pixels: it writes nothing until it has gone this far. */
  slip: number;
}

function follow(area: HTMLElement, { event: down, tool, slip }: Down, target: InkTarget, ended: AbortSignal): void {
  const state = useInkStore.getState();
  const pixel = 1 / toUnits(target.element).unit;
  const traces = traceOn(target, pixel);
  const sheet = { target, trace: traces[0], pixel };
  const gesture =
    tool === 'pen' || tool === 'marker'
      ? draw(sheet, tool, state)
      : tool === 'eraser'
        ? erase(sheet, state)
        : encircle(sheet);
  const own = { type: down.pointerType, isStroke: false, cancel: () => end(false) };
  let writes = false;
  const waiting: InkPoint[] = [];
  const move = (event: PointerEvent) => {
    const way = Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY);
    own.isStroke ||= way > STROKE;
    writes ||= way >= slip;
    const locate = locator(target);
    const all = event.getCoalescedEvents?.() ?? [];
    for (const one of all.length > 0 ? all : [event]) {
      const point = locate(one.clientX, one.clientY);
      if (point) waiting.push([...point, pressureOf(one)]);
    }
    if (writes && waiting.length > 0) gesture.move(waiting.splice(0));
  };
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true };
  const end = (keep: boolean) => {
    listening.abort();
    press = undefined;
    if (keep) gesture.finish();
    preview(target, null);
    for (const trace of traces) trace.remove();
  };
  // The stroke shows in the document before its trace goes.
  const lifted = (keep: boolean) => flushSync(() => end(keep));
  const ofPress = (handle: (event: PointerEvent) => void) => (event: PointerEvent) =>
    event.pointerId === down.pointerId && handle(event);
  window.addEventListener('pointermove', ofPress(move), options);
  window.addEventListener(
    'pointerup',
    ofPress(() => lifted(true)),
    options,
  );
  // A finger is taken away for scrolling; what a pen wrote until then was meant.
  window.addEventListener(
    'pointercancel',
    ofPress(() => lifted(down.pointerType !== 'touch')),
    options,
  );
  window.addEventListener('keydown', (event) => event.key === 'Escape' && end(false), options);
  ended.addEventListener('abort', () => end(true), { signal: listening.signal });
  press = own;
  area.setPointerCapture(down.pointerId);
  move(down);
}

/** Between the two fingers that scroll. They may lie on two pages, which both hear of it. */
let lastMiddle: { x: number; y: number } | undefined;

/** Where one finger writes, two scroll. A canvas does that by itself. */
function scrollByTwo(area: HTMLElement, signal: AbortSignal): void {
  const middle = ({ touches: [one, other] }: TouchEvent) =>
    one && other && !press && useInkStore.getState().finger
      ? { x: (one.clientX + other.clientX) / 2, y: (one.clientY + other.clientY) / 2 }
      : undefined;
  const follow = (event: TouchEvent) => {
    const now = middle(event);
    if (event.type === 'touchmove' && lastMiddle && now)
      area
        .closest('.read-view')
        ?.scrollBy({ left: lastMiddle.x - now.x, top: lastMiddle.y - now.y, behavior: 'instant' });
    lastMiddle = now;
  };
  for (const type of ['touchstart', 'touchmove', 'touchend'] as const)
    area.addEventListener(type, follow, { signal, passive: true });
}

/** Lets mouse, pen and finger write on a target, by presses on `area`. Gives the function that ends it. */
export function writeWithPointer(area: HTMLElement, ports: PointerPorts): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let taken = false;
  const take = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };

  function pressed(event: PointerEvent): void {
    const { pointerType, target } = event;
    // The hand that rests on the screen neither draws nor scrolls. The pen takes over from a finger, and so does a second
    // finger from one that has hardly moved.
    if (press && (press.type !== 'touch' || (press.isStroke && pointerType === 'touch'))) {
      take(event);
      return;
    }
    press?.cancel();
    if (pointerType === 'pen') penUsed();
    const tool = toolOf(event);
    const isOwnPress = target instanceof Element && target.closest('.ink-own, .ink-texts.editable .ink-text');
    const isNative = useAppStore.getState().platform?.pencil && pointerType !== 'mouse' && tool !== 'text';
    taken = tool !== undefined && !isOwnPress && !isNative;
    if (!tool || !taken) return;
    // A canvas counts the fingers on it.
    if (pointerType === 'touch') event.preventDefault();
    else take(event);
    const slip = isText(document.activeElement) ? TAP : 0;
    // As any press would, this ends the typing in a field and leaves the keys to the view that is written in.
    const view = area.closest<HTMLElement>('[tabindex]');
    if (view) view.focus({ preventScroll: true });
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    select(ports.target, null);
    if (tool !== 'text') follow(area, { event, tool, slip }, ports.target, signal);
  }

  function clicked(event: MouseEvent): void {
    if (!taken) return;
    take(event);
    const isPen = event instanceof PointerEvent && event.pointerType === 'pen';
    if (event.type === 'click' && useInkStore.getState().tool === 'text' && !isPen)
      ports.placeText(...toUnits(ports.target.element).at(event.clientX, event.clientY));
  }

  const options = { signal, capture: true };
  area.addEventListener('pointerdown', pressed, options);
  area.addEventListener('click', clicked, options);
  area.addEventListener('dblclick', clicked, options);
  // Browsers scroll with a pen as with a finger, and decide before it touches.
  area.addEventListener(
    'pointerover',
    (event) => area.toggleAttribute('data-pen', event.pointerType === 'pen' || press?.type === 'pen'),
    options,
  );
  area.addEventListener('touchstart', (event) => press && event.cancelable && event.preventDefault(), {
    ...options,
    passive: false,
  });
  scrollByTwo(area, signal);
  area.addEventListener('contextmenu', (event) => press && take(event), options);
  return () => listening.abort();
}
