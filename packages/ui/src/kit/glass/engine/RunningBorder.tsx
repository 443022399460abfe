/*
 * Runs lights round the outline of the parent element. The component decides whether they are
 * mounted and may move. startRunDots then measures the parent, turns its outline into keyframes
 * and gives each dot an endless animation, made anew on a resize and paused while the window is
 * blurred. The dots carry their numbers in data attributes, from which the layout reads them back.
 */
import { useEffect, useRef, useState } from 'react';
import { px, radiusOf, setVars } from '../motion/index.ts';
import { hasMark, useLevel, WANTS_PLAIN, WANTS_STILL } from './level.ts';

/** The phase in laps, the length as a share of the outline, the opacity, the colour, and the speed in laps. */
const DOTS = [
  [0, 0.09, 1, 1, 1],
  [0.2, 0.06, 0.8, 2, 1.3],
  [0.45, 0.08, 0.9, 3, 0.8],
  [0.65, 0.05, 0.7, 4, -0.9],
  [0.82, 0.07, 0.85, 5, 1.15],
] as const;
/** Pixels a second. */
const SPEED = 150;
/**
 * Milliseconds for which the element stays mounted once it is no longer on.
 */
const FADE_OUT = 520;

/** The outline as keyframes for a steady speed, and its length. */
function roundedRectPath(w: number, h: number, r: number) {
  // Centres of the corner arcs, clockwise from the bottom right, as y points down. Corner 1 at
  // step 4 has the angle 1.5 * 90 = 135 degrees, the middle of the bottom left arc.
  const centres = [
    [w - r, h - r],
    [r, h - r],
    [r, r],
    [w - r, r],
  ] as const;
  const points = centres.flatMap(([x, y], corner) =>
    Array.from({ length: 9 }, (_, at) => {
      const angle = ((corner + at / 8) * Math.PI) / 2;
      return [x + r * Math.cos(angle), y + r * Math.sin(angle)] as const;
    }),
  );
  let length = 0;
  // The straight sides are the gaps between one arc's last point and the next one's first. The
  // first point comes again to close the lap.
  const stops = [...points, points[0]!].map(([x, y], at) => {
    const [fromX, fromY] = points[at - 1] ?? [x, y];
    length += Math.hypot(x - fromX, y - fromY);
    return { transform: `translate(${px(x)}, ${px(y)})`, at: length };
  });
  return { length, keyframes: stops.map(({ transform, at }) => ({ transform, offset: Math.min(1, at / length) })) };
}

function startRunDots(run: HTMLElement): () => void {
  const container = run.parentElement!;
  const animations = new Map<HTMLElement, Animation>();

  function followFocus(): void {
    for (const animation of animations.values()) hasMark('win-blur') ? animation.pause() : animation.play();
  }

  function layOut(): void {
    const { offsetWidth: w, offsetHeight: h } = container;
    // Too small an outline keeps whatever animations it had.
    if (w < 40 || h < 20) return;
    const { keyframes, length } = roundedRectPath(w, h, radiusOf(container));
    setVars(run, { 'run-b': px(Math.min(h / 2 - 2, 34)) });
    for (const dot of run.querySelectorAll<HTMLElement>('.lg-run-dot')) {
      const [phase, share, speed] = [dot.dataset.ph, dot.dataset.len, dot.dataset.v].map(Number) as [
        number,
        number,
        number,
      ];
      // An outline of 1800 px takes 1800 / 150 = 12 s, and a dot of speed 1.3 does it in about 9.2
      // s. The floor of 9 s applies before that division.
      const [lap, half] = [Math.max(9000, (length / SPEED) * 1000) / Math.abs(speed), Math.round(length * share)];
      Object.assign(dot.style, { width: px(2 * half), marginLeft: px(-half) });
      const before = animations.get(dot);
      // After a resize a dot goes on from the share of the lap it had reached. This must be read
      // before the cancel, which clears currentTime.
      const laps = before ? Number(before.currentTime) / Number(before.effect!.getTiming().duration) : phase;
      before?.cancel();
      // So slow a light needs no more than 30 pictures a second.
      const easing = `steps(${Math.round(lap * 0.03)})`;
      const animation = dot.animate(keyframes, {
        duration: lap,
        iterations: Infinity,
        easing,
        direction: speed < 0 ? 'reverse' : 'normal',
      });
      // Whole laps don't change the place: 6.25 laps go on as 4.25.
      animation.currentTime = lap * (4 + (laps % 1));
      animations.set(dot, animation);
    }
    // New animations start out running, even in a blurred window.
    followFocus();
  }

  const [sizes, marks] = [new ResizeObserver(layOut), new MutationObserver(followFocus)];
  sizes.observe(container);
  marks.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => {
    sizes.disconnect();
    marks.disconnect();
    for (const animation of animations.values()) animation.cancel();
  };
}

const dots = DOTS.map(([phase, length, opacity, colour, speed]) => (
  <i
    key={colour}
    className={`lg-run-dot c${colour}`}
    data-ph={phase}
    data-len={length}
    data-v={speed}
    style={{ opacity }}
  />
));

/**
 * The lighter level, lg-lite, still lets the lights run.
 */
const mayRun = () => !hasMark('lg-low') && !matchMedia(`${WANTS_STILL}, ${WANTS_PLAIN}`).matches;

export function RunningBorder({ on }: { on: boolean }) {
  const run = useRef<HTMLElement>(null);
  const [lingers, setLingers] = useState(on);
  const [shown, runs] = [on || lingers, useLevel(mayRun)];
  useEffect(() => {
    if (on) return setLingers(true);
    // Turned on again in time, the effect's cleanup drops this timer and the lights stay.
    const timer = setTimeout(setLingers, FADE_OUT, false);
    return () => clearTimeout(timer);
  }, [on]);
  useEffect(() => (shown && runs ? startRunDots(run.current!) : undefined), [shown, runs]);
  if (!shown) return null;

  return (
    <i ref={run} className={on ? 'lg-run on' : 'lg-run'} aria-hidden>
      <i className="lg-run-glow">
        <i className="lg-run-band">{dots}</i>
      </i>
      <i className="lg-run-line">{dots}</i>
    </i>
  );
}
