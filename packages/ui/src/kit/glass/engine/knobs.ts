// A held switch or slider gives its knob up to one floating drop of glass. The control still keeps its own value.
import { reduceMotion } from '../../appearance/index.ts';
import { knobLensFilter } from '../lens/index.ts';
import { clamp, create, mix, onSpringFrame, px, Spring, setVars } from '../motion/index.ts';
import { isFullLens } from './level.ts';
import { muteClick } from './mute-click.ts';

/** The knob's size at rest, and lifted. */
const [REST, LIFTED_W, LIFTED_H] = [16, 34, 26];
/**
 * Shares by which full speed widens and flattens the drop: 34 px become about 41.5 across, and 26
 * px about 21.8 down.
 */
const [STRETCH_ACROSS, STRETCH_DOWN] = [0.22, 0.16];
/**
 * Pixels by which the drop can give way beyond the end of a range.
 */
const MOST_PULL = 10;
/**
 * The order matters: renderKnob sets opacities by index, and pressKnob puts the lens on the third.
 */
const LAYERS = ['rest', 'held', 'lens', 'frost', 'rim', 'face'];

/**
 * Measures in window pixels, with `a` and `b` as the knob's centre at either end, counted from the
 * control's left edge. A range 200 px wide gives 8 and 192 without zoom; a switch 40 px wide gives
 * 10 and 30, as its knob sits 2 px further in.
 */
function measure(control: HTMLInputElement) {
  const { left: x, top, width: w, height } = control.getBoundingClientRect();
  const zoom = w / (control.offsetWidth || 1);
  const isSwitch = control.type === 'checkbox';
  const a = (REST / 2 + (isSwitch ? 2 : 0)) * zoom;
  return { control, isSwitch, x, y: top + height / 2, w, zoom, a, b: w - a };
}

type Held = ReturnType<typeof measure>;

function positionOf({ control, isSwitch, a, b }: Held): number {
  const [min, max] = [Number(control.min), Number(control.max)];
  // With a = 8 and b = 192, the value 25 of 0 to 100 lies at 8 + 0.25 * 184 = 54. Where min equals
  // max, 0 / 0 is NaN and counts as 0.
  return mix(a, b, isSwitch ? Number(control.checked) : clamp((control.valueAsNumber - min) / (max - min) || 0));
}

export function installKnobs(signal: AbortSignal): void {
  const layers = LAYERS.map((name) => create('i', `k-${name}`));
  const knob = create('div', 'lg-knob', ...layers);
  const [position, press, stretch] = [
    new Spring(0, [0.3, 0.86], 0.05),
    new Spring(0, [0.27, 0.625]),
    new Spring(0, [0.25, 0.6]),
  ];
  let held: Held | undefined;
  // Set only while the pointer is down. `held` lasts longer, until the springs have come to rest.
  let gesture: AbortController | undefined;
  let direction = 1;

  // Also runs with nothing held. The springs go back to 0, so the next control does not inherit a
  // lift or a stretch.
  function finish(): void {
    gesture?.abort();
    knob.remove();
    held?.control.classList.remove('lg-held', 'lg-down');
    if (held) setVars(held.control, { sw: null, at: null, ox: null });
    held = gesture = undefined;
    for (const spring of [position, press, stretch]) spring.jump(0);
  }

  function renderKnob(): void {
    if (!held) return;
    const { control, isSwitch, x, y, w, zoom, a, b } = held;
    // The control may take its new value a moment later, or refuse it.
    if (!gesture && position.g !== positionOf(held)) position.to(positionOf(held));
    // From 900 px a second on, the drop is fully stretched.
    const speed = clamp(Math.abs(position.v) / 900);
    if (speed !== stretch.g) stretch.to(speed);
    // At a standstill the last direction stays, so the lag dies away without changing sides.
    if (speed > 0) direction = Math.sign(position.v);
    if (!control.isConnected || !(gesture || position.isMoving || press.isMoving)) {
      finish();
      return;
    }

    const within = clamp(position.x, a, b);
    // Past an end the drop follows less and less: 60 px too far moves it tanh(1) * 10, about 7.6
    // px, and on a switch about 2.3 px.
    const pull = Math.tanh((position.x - within) / (6 * MOST_PULL)) * MOST_PULL * (isSwitch ? 0.3 : 1);
    const [P, S, Q] = [press.x, stretch.x, clamp(press.x)];
    const across = mix(REST / LIFTED_W, 1, P) * zoom * (1 + STRETCH_ACROSS * S);
    const down = mix(REST / LIFTED_H, 1, P) * zoom * (1 - STRETCH_DOWN * S);
    const lag = direction * STRETCH_ACROSS * S * LIFTED_W * zoom * 0.25;
    // Rounds to whole device pixels: at a ratio of 2, 10.3 becomes 10.5.
    const aligned = (value: number) => px(Math.round(value * devicePixelRatio) / devicePixelRatio);
    const place = [aligned(x + within + pull - lag - LIFTED_W / 2), aligned(y - LIFTED_H / 2)];
    knob.style.transform = `translate3d(${place.join()}, 0) scale(${across.toFixed(4)}, ${down.toFixed(4)})`;
    const opacities = [1 - Q, Q, 1, 1 - clamp(1.25 * P), Q, 1 - clamp(1.6 * P)];
    for (const [at, layer] of layers.entries()) layer.style.opacity = opacities[at]!.toFixed(3);

    const share = (within - a) / (b - a);
    // In the last 2 percent at either end, the fill glides from the knob's centre to the track's
    // own end. With w = 200, a = 8 and a share of 0.01, atEnd is 0.5, and the fill ends at 5.92,
    // midway between 9.84 and 2.
    const atEnd = clamp((0.02 - share) / 0.02) + clamp((share - 0.98) / 0.02);
    const filled = mix(within, w * share, atEnd) + (pull > 0 ? 6 : 0);
    setVars(control, isSwitch ? { sw: share } : { at: aligned(filled / zoom), ox: px(pull / zoom) });
  }

  function follow(down: PointerEvent, now: Held): void {
    const { control, isSwitch, x, zoom, a, b } = now;
    // A press more than 8 px from the knob's centre, before zoom, calls the knob to the pointer. A
    // nearer one takes it where it is and keeps the distance to the pointer.
    const isOnTrack = !isSwitch && Math.abs(down.clientX - x - position.x) > (REST / 2) * zoom;
    const from = isOnTrack ? down.clientX - x : position.x;
    if (isOnTrack) position.tune([0.3, 0.86]).to(from);
    let hasMoved = false;

    function moved({ pointerId, clientX }: PointerEvent): void {
      // Up to 3 px still count as a click, not a drag.
      hasMoved ||= pointerId === down.pointerId && Math.abs(clientX - down.clientX) > 3;
      if (hasMoved && pointerId === down.pointerId) position.tune([0.12, 0.9]).to(from + clientX - down.clientX);
    }

    function release(event: Event): void {
      // Another finger does not end the hold. The window's blur is no PointerEvent, so it does.
      if (event instanceof PointerEvent && event.pointerId !== down.pointerId) return;
      gesture?.abort();
      gesture = undefined;
      control.classList.remove('lg-down');
      // A dragged switch takes the side on which it is let go. The click that follows would turn it once more.
      if (isSwitch && hasMoved && event.type === 'pointerup') {
        muteClick(signal);
        // The spring's goal decides, not its present place, so a quick flick counts although the
        // drop lags behind.
        if (position.g > (a + b) / 2 !== control.checked) control.click();
      }
      position.tune([0.3, 0.86]);
      press.tune([0.35, 0.8]).to(0);
    }

    gesture = new AbortController();
    const options = { capture: true, passive: true, signal: gesture.signal };
    window.addEventListener('pointermove', moved, options);
    for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, release, options);
    window.addEventListener('blur', release, { signal: gesture.signal });
    // setPointerCapture throws for a pointer that isn't active, as with an event made by a script.
    if (isSwitch && down.isTrusted) control.setPointerCapture(down.pointerId);
  }

  function pressKnob(event: PointerEvent): void {
    const control = event.target;
    if (!(control instanceof HTMLInputElement) || !control.matches(':is(.switch, .rg):enabled')) return;
    if (event.button !== 0 || reduceMotion() || document.fullscreenElement) return;
    // The same control pressed again while its drop settles keeps place and lift. Any other
    // control first ends the former hold.
    const isSame = held?.control === control;
    if (isSame) gesture?.abort();
    else finish();
    held = measure(control);
    if (!isSame) position.jump(positionOf(held));
    const kind = held.isSwitch ? 'switch' : 'range';
    knob.dataset.kind = kind;
    Object.assign(knob.style, { width: px(LIFTED_W), height: px(LIFTED_H) });
    layers[2]!.style.backdropFilter = isFullLens() ? knobLensFilter(kind, LIFTED_W, LIFTED_H) : 'none';
    document.body.append(knob);
    control.classList.add('lg-held', 'lg-down');
    press.tune([0.27, 0.625]).to(1);
    follow(event, held);
    // Comes after `follow`, which has set the gesture that renderKnob takes as a sign of being
    // held.
    renderKnob();
  }

  function scrolled({ target }: Event): void {
    // The measured place no longer holds once something around the control has scrolled.
    if (held && target instanceof Node && target.contains(held.control)) finish();
  }
  onSpringFrame(renderKnob);
  window.addEventListener('pointerdown', pressKnob, { capture: true, signal });
  window.addEventListener('scroll', scrolled, { capture: true, passive: true, signal });
  signal.addEventListener('abort', finish);
}
