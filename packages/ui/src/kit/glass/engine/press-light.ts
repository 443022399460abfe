// A press lights the glass under it, and dimly the controls beside it.
import { reduceMotion } from '../../appearance/index.ts';
import { create, px, setVars } from '../motion/index.ts';

const LIGHT_BEARING = '.btn, .icon-btn, .dial, .sheet-cancel, .lg-drop-btn';
const TRACKED = `${LIGHT_BEARING}, .seg > button, .sheet-row`;
const [LARGE_LIGHT, SMALL_LIGHT, NEIGHBOUR_SHARE] = [0.12, 0.22, 0.35];
/**
 * The outer share is written relative to the flash: a press of 0.22 gives 0.22 * 0.5 / 0.4 =
 * 0.275.
 */
const [FLASH, OUTER_SHARE, FLASH_RADIUS] = [0.4, 0.5, 24];
const FADE = { duration: 450, easing: 'ease-out', fill: 'forwards' } as const;
const TOUCH_DELAY = 110;

interface Light {
  host: HTMLElement;
  element: HTMLElement;
  opacity: number;
}

/**
 * One light for each host, shared by all pointers. A host that is pressed again while it fades
 * keeps its element.
 */
const lights = new Map<HTMLElement, Light>();

/** Without a point the whole host glows evenly. */
function showPressLight(host: HTMLElement, opacity: number, point?: { x: number; y: number }): void {
  const element = lights.get(host)?.element ?? create('i', 'lg-press');
  // A new record each time, even for a reused element: releasePressLight compares records to tell
  // whether its light is still the current one.
  lights.set(host, { host, element, opacity });
  // Read before the mark is set, and not again while the mark stands, so the host's own position
  // is what is kept.
  if (!host.hasAttribute('data-lg-press')) host.dataset.lgPress = getComputedStyle(host).position;
  // A fade fills forwards, so it would go on overriding the inline opacity set below.
  for (const animation of element.getAnimations()) animation.cancel();
  // Moving the pressed element's children in mid-press would cost it its click.
  if (element.parentElement !== host) host.append(element);
  element.style.opacity = String(opacity);
  element.classList.toggle('near', !point);
  // Clears what an earlier flash left behind. Without a point, fx and fy stay untouched.
  setVars(element, { fr: null, ff: null, ...(point && { fx: px(point.x), fy: px(point.y) }) });
}

function remove({ host, element }: Light): void {
  lights.delete(host);
  element.remove();
  for (const mark of ['data-lg-press', 'data-lg-near']) host.removeAttribute(mark);
}

function releasePressLight(light: Light, flash: boolean): void {
  const { host, element, opacity } = light;
  // The class `near` marks a light shown without a point. It has no centre for a circle to widen
  // from, so it just fades.
  const flashes = flash && !element.classList.contains('near');
  const keyframes: PropertyIndexedKeyframes = { opacity: [flashes ? FLASH : opacity, 0] };
  // Outside the widening circle the brightness stays as it was.
  if (flashes) setVars(element, { ff: (opacity * OUTER_SHARE) / FLASH });
  if (flashes && !reduceMotion()) keyframes['--lg-fr'] = [px(FLASH_RADIUS), px(4 * FLASH_RADIUS)];
  // The fade holds opacity 0 until the element is removed. If the host was lit again meanwhile,
  // the map holds another record and the light stays.
  element.animate(keyframes, FADE).onfinish = () => lights.get(host) === light && remove(light);
}

function neighboursOf(host: HTMLElement, box: DOMRect): HTMLElement[] {
  return [host.previousElementSibling, host.nextElementSibling].filter((other): other is HTMLElement => {
    if (!other?.matches(`:is(${LIGHT_BEARING}):enabled`)) return false;
    const { left, right, top, bottom } = other.getBoundingClientRect();
    // The largest of the four gaps decides, and overlap counts as negative. A button 8 px to the
    // right is a neighbour; one wrapped to a row 20 px below is not.
    return Math.max(left - box.right, box.left - right, top - box.bottom, box.top - bottom) < 16;
  });
}

function isInScroller(element: Element | null): boolean {
  if (!element) return false;
  // Overflowing content alone is not enough: the style must also let it scroll vertically. The
  // search climbs until the root.
  const scrolls =
    element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);
  return scrolls || isInScroller(element.parentElement);
}

export function installPressLight(signal: AbortSignal): void {
  // By pointer. `lit` stays empty while a touch waits, which is how settle() knows that nothing
  // was shown yet.
  const presses = new Map<number, { lit: HTMLElement[]; pending?: ReturnType<typeof setTimeout>; press(): void }>();

  function settle(pointerId: number, flash: boolean): void {
    const held = presses.get(pointerId);
    presses.delete(pointerId);
    clearTimeout(held?.pending);
    // A tap that was quicker than the delay.
    if (flash && held?.lit.length === 0) held.press();
    // A quick tap has just filled `lit` through press(), so its flash starts right away. A host
    // whose light is already gone is skipped.
    for (const host of held?.lit ?? []) if (lights.has(host)) releasePressLight(lights.get(host)!, flash);
  }

  function pressed({ target, clientX, clientY, pointerId, pointerType, button }: PointerEvent): void {
    const host = target instanceof Element ? target.closest<HTMLElement>(TRACKED) : null;
    if (!host) return;
    const box = host.getBoundingClientRect();
    const point = { x: clientX - box.left, y: clientY - box.top };
    // Grows the longer side by about 3 px for a mouse and 8 px otherwise: 100 px wide gives a
    // scale of 1.03 or 1.08. Sides under 30 px count as 30, which limits the scale of tiny
    // controls.
    const growth = (pointerType === 'mouse' ? 3 : 8) / Math.max(box.width, box.height, 30);
    // Set before the checks below, so tracked rows and segments get the point and scale though
    // they bear no light.
    setVars(host, { px: px(point.x), py: px(point.y), ps: reduceMotion() ? '1' : 1 + growth });
    if (button !== 0 || !host.matches(`:is(${LIGHT_BEARING}):enabled`)) return;

    // A press of the same pointer that never saw its release would otherwise lose its record, and
    // its light would stay on.
    settle(pointerId, false);
    const lit: HTMLElement[] = [];
    const press = () => {
      showPressLight(host, Math.min(box.width, box.height) >= 60 ? LARGE_LIGHT : SMALL_LIGHT, point);
      // The host comes first, so that slice(1) leaves just the neighbours.
      lit.push(host, ...neighboursOf(host, box));
      for (const neighbour of lit.slice(1)) {
        neighbour.toggleAttribute('data-lg-near', true);
        showPressLight(neighbour, SMALL_LIGHT * NEIGHBOUR_SHARE);
      }
    };
    // A touch that becomes a scroll lights nothing.
    const waits = pointerType !== 'mouse' && isInScroller(host.parentElement);
    presses.set(pointerId, { lit, press, pending: waits ? setTimeout(press, TOUCH_DELAY) : undefined });
    if (!waits) press();
  }

  function settleAll(): void {
    for (const pointerId of presses.keys()) settle(pointerId, false);
  }
  const options = { capture: true, passive: true, signal };
  window.addEventListener('pointerdown', pressed, options);
  window.addEventListener('pointerup', ({ pointerId }) => settle(pointerId, true), options);
  window.addEventListener('pointercancel', ({ pointerId }) => settle(pointerId, false), options);
  window.addEventListener('blur', settleAll, { signal });
  signal.addEventListener('abort', () => {
    // Comes first, as it also clears the timers that could still light something. The lights that
    // it set fading are then removed at once.
    settleAll();
    for (const light of lights.values()) remove(light);
    for (const element of document.querySelectorAll<HTMLElement>(TRACKED))
      setVars(element, { px: null, py: null, ps: null });
  });
}
