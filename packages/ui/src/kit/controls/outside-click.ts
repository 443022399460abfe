import { type RefObject, useEffect, useRef } from 'react';
import { useLayer } from './layers.ts';

/** What lies on top of a popover or belongs to it without being inside it. */
const NEVER_OUTSIDE = '.menu-backdrop, .modal-backdrop, .toast, .win-ctl, .md-format-bar';
const MOST_MOVEMENT = 10;
const LONGEST_PRESS = 600;
const CLICK_DELAY = 400;
const GIVE_UP = 3000;

/** After a gesture or a press that closed something: keeps the click that follows from what lies under it. */
export function swallowNextClick(): void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const stop = () => listening.abort();
  let timer = setTimeout(stop, GIVE_UP);
  listening.signal.addEventListener('abort', () => clearTimeout(timer));
  document.addEventListener(
    'click',
    (event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      stop();
    },
    options,
  );
  document.addEventListener('pointerdown', stop, options);
  document.addEventListener('pointercancel', stop, options);
  document.addEventListener(
    'pointerup',
    () => {
      clearTimeout(timer);
      timer = setTimeout(stop, CLICK_DELAY);
    },
    { ...options, once: true },
  );
}

/** Where the selected text begins and ends; nothing while none is selected. */
function selectedText(): readonly unknown[] {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return [];
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  return [anchorNode, anchorOffset, focusNode, focusOffset];
}

interface Surroundings {
  /** Selects what is part of it without lying in it, such as the buttons that open it. */
  belonging?: string;
  /** Selects the part of the window that it lies over. Clicks beyond that are none of its business. */
  around?: string;
  /** False for what stands beside the page, which goes on taking keys and files. */
  covers?: boolean;
}

/**
 * Closes a popover by a tap or click beside it, which then reaches nothing else, and by Escape. A drag, a long press and
 * a click that selects text leave it open.
 */
export function useOutsideClick(
  ref: RefObject<Element | null>,
  open: boolean,
  onOutside: () => void,
  enabled = true,
  { belonging, around, covers }: Surroundings = {},
): void {
  const latest = useRef(onOutside);
  latest.current = onOutside;
  useLayer(ref, open && enabled, onOutside, covers);

  useEffect(() => {
    if (!open || !enabled) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let press: { id: number; x: number; y: number; at: number; selected: readonly unknown[] } | null = null;
    const inside = [NEVER_OUTSIDE, belonging].filter(Boolean).join(', ');
    const isOutside = (target: EventTarget | null): boolean =>
      target instanceof Element &&
      target.isConnected &&
      !ref.current?.contains(target) &&
      (!around || ref.current?.closest(around)?.contains(target) === true) &&
      target.closest(inside) === null;

    document.addEventListener(
      'pointerdown',
      (event) => {
        const { pointerId: id, clientX: x, clientY: y, timeStamp: at } = event;
        const outside = event.isPrimary && event.button === 0 && isOutside(event.target);
        press = outside ? { id, x, y, at, selected: selectedText() } : null;
      },
      options,
    );
    const forget = ({ isTrusted }: Event) => {
      // Not by what another popover tells those beneath.
      if (isTrusted) press = null;
    };
    document.addEventListener('pointercancel', forget, options);
    document.addEventListener(
      'pointerup',
      (event) => {
        const began = press;
        if (began === null || event.pointerId !== began.id) return;
        press = null;
        const moved = Math.hypot(event.clientX - began.x, event.clientY - began.y);
        if (moved > MOST_MOVEMENT || event.timeStamp - began.at > LONGEST_PRESS || !isOutside(event.target)) return;
        if (selectedText().some((end, index) => end !== began.selected[index])) return;
        event.stopPropagation();
        // What lies there has heard the press, and would wait for its end.
        event.target?.dispatchEvent(new PointerEvent('pointercancel', event));
        swallowClickAfterPress();
        latest.current();
      },
      options,
    );
    // A press inside an embedded page is seen only as the loss of the focus to it.
    window.addEventListener(
      'blur',
      () => {
        if (document.activeElement?.tagName === 'IFRAME' && isOutside(document.activeElement)) latest.current();
      },
      options,
    );
    return () => listening.abort();
  }, [open, enabled, ref, belonging, around]);
}

function swallowClickAfterPress(): void {
  const swallow = (event: Event) => {
    clearTimeout(timer);
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('click', swallow, { capture: true, once: true });
  const timer = setTimeout(() => document.removeEventListener('click', swallow, true), CLICK_DELAY);
}
