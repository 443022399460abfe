// The name of an icon button, on a bubble of glass in place of the system's tooltip.
import { clamp, create } from '../motion/index.ts';

const LABELLED = ':is(.icon-btn, .seg > button, .lg-drop-btn)[title]';
/** Upright bars, whose labels would cover their next button. */
const SIDE_CONTAINERS = '.board-tools';
/**
 * The delay is in milliseconds, the others in pixels.
 */
const [DELAY, GAP, MARGIN] = [550, 6, 6];

/**
 * Takes the first place that lies in the window without being shifted: beside an upright bar,
 * below, above, then beside the anchor. The bubble must already be in the document, since its size
 * is measured here.
 */
function placeLabelBubble(anchor: Element, bubble: HTMLElement, pointer: { x: number; y: number }): void {
  bubble.classList.toggle('multi', bubble.offsetHeight > 30);
  const { offsetWidth: w, offsetHeight: h } = bubble;
  const own = anchor.getBoundingClientRect();
  const box = own.height > 96 || own.width === 0 ? new DOMRect(pointer.x, pointer.y - 12, 0, 24) : own;
  const fitX = (x: number) => clamp(x, MARGIN, innerWidth - MARGIN - w);
  const fitY = (y: number) => clamp(y, MARGIN, innerHeight - MARGIN - h);
  // On a wide anchor the label follows the pointer: a label of 80 px does so from a width above
  // 176 px.
  const [x, y] = [
    fitX((box.width > w + 96 ? pointer.x : box.x + box.width / 2) - w / 2),
    fitY(box.y + (box.height - h) / 2),
  ];
  const beside = (of?: DOMRect) =>
    of
      ? [
          [of.right + GAP, y],
          [of.left - GAP - w, y],
        ]
      : [];
  const places = [
    ...beside(anchor.closest(SIDE_CONTAINERS)?.getBoundingClientRect()),
    ...[
      [x, box.bottom + GAP],
      [x, box.top - GAP - h],
    ],
    ...beside(box),
  ] as [number, number][];
  const [left, top] = places.find(([left, top]) => fitX(left) === left && fitY(top) === top) ?? [
    x,
    fitY(pointer.y + 20),
  ];
  const transformOrigin = top < box.top ? '50% 100%' : '50% 0';
  Object.assign(bubble.style, { left: `${Math.round(left)}px`, top: `${Math.round(top)}px`, transformOrigin });
}

export function installHoverLabels(signal: AbortSignal): void {
  let shown:
    | { anchor: HTMLElement; text: string; bubble: HTMLElement; timer: ReturnType<typeof setTimeout> }
    | undefined;

  // Leaves `shown` set and the title blank, so after a press neither the label nor the system's
  // tooltip comes back until the pointer has moved to something else.
  function hide(): void {
    clearTimeout(shown?.timer);
    shown?.bubble.remove();
  }

  function leave(): void {
    hide();
    // Its view may have given it a new title meanwhile.
    if (shown?.anchor.getAttribute('title') === '') shown.anchor.title = shown.text;
    shown = undefined;
  }

  function entered({ target, pointerType, buttons, clientX: x, clientY: y }: PointerEvent): void {
    const anchor = target instanceof Element ? target.closest<HTMLElement>(LABELLED) : null;
    // Moving between the parts of one button changes nothing.
    if (anchor === shown?.anchor) return;
    leave();
    if (!anchor?.title || pointerType === 'touch' || buttons !== 0) return;
    const bubble = Object.assign(create('div', 'lg-label'), { textContent: anchor.title });
    bubble.toggleAttribute('data-floating');
    function show(): void {
      // Only what lies inside a fullscreen element is visible then.
      const layer = document.fullscreenElement ?? document.body;
      if (anchor!.isConnected) placeLabelBubble(anchor!, layer.appendChild(bubble), { x, y });
    }
    shown = { anchor, text: anchor.title, bubble, timer: setTimeout(show, DELAY) };
    // Blank rather than removed: the browser shows no tooltip, yet the button still matches
    // LABELLED while the pointer is on it.
    anchor.title = '';
  }

  const options = { capture: true, passive: true, signal };
  window.addEventListener('pointerover', entered, options);
  for (const type of ['pointerdown', 'keydown', 'wheel']) window.addEventListener(type, hide, options);
  document.documentElement.addEventListener('pointerleave', leave, { signal });
  signal.addEventListener('abort', leave);
}
