/** The response time in seconds, and the damping ratio: 1 does not overshoot. */
export type SpringPair = readonly [response: number, ratio: number];

export const constantsOf = ([response, ratio]: SpringPair) => ({
  k: ((2 * Math.PI) / response) ** 2,
  c: (4 * Math.PI * ratio) / response,
});

/** Every spring has arrived after so many seconds. Where frames are rare it skips the rest of its way. */
const LONGEST = 0.8;

const moving = new Set<Spring>();
const listeners = new Set<() => void>();
let frame = 0;
let lastTime = 0;

export class Spring {
  x: number;
  v = 0;
  g: number;
  k = 0;
  c = 0;
  /** The seconds since it got its goal. */
  age = 0;
  /** The distance at which it counts as there: less for a share than for pixels. */
  readonly near: number;

  constructor(value: number, pair: SpringPair, near = 0.002) {
    this.x = this.g = value;
    this.near = near;
    this.tune(pair);
  }

  get isMoving(): boolean {
    return moving.has(this);
  }

  tune(pair: SpringPair): this {
    return Object.assign(this, constantsOf(pair));
  }

  to(goal: number): void {
    [this.g, this.age] = [goal, 0];
    moving.add(this);
    frame ||= requestAnimationFrame(stepSprings);
  }

  jump(value: number): void {
    [this.x, this.g, this.v] = [value, value, 0];
    moving.delete(this);
  }
}

function stepSprings(time: number): void {
  const passed = lastTime ? (time - lastTime) / 1000 : 1 / 120;
  const dt = Math.min(1 / 30, passed);
  const steps = Math.max(1, Math.ceil(dt * 240));
  for (const spring of moving) {
    for (let step = 0; step < steps; step++) {
      spring.v += (-spring.k * (spring.x - spring.g) - spring.c * spring.v) * (dt / steps);
      spring.x += spring.v * (dt / steps);
    }
    spring.age += passed;
    const isThere = Math.abs(spring.x - spring.g) < spring.near && Math.abs(spring.v) < spring.near * 20;
    if (isThere || spring.age > LONGEST) spring.jump(spring.g);
  }
  frame = 0;
  for (const listener of [...listeners]) listener();
  lastTime = moving.size > 0 ? time : 0;
  if (moving.size > 0) frame ||= requestAnimationFrame(stepSprings);
}

/** Runs after each frame in which a spring has moved, the last one included. */
export function onSpringFrame(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function stopSprings(): void {
  for (const spring of moving) spring.jump(spring.g);
  listeners.clear();
  cancelAnimationFrame(frame);
  frame = lastTime = 0;
}

/** Calls `draw` with a progress from 0 to 1, and then `end`. The result skips to the end. */
export function tween(duration: number, draw: (progress: number) => void, end: () => void): () => void {
  const began = performance.now();
  let handle = 0;
  function finish(): void {
    if (handle < 0) return;
    cancelAnimationFrame(handle);
    handle = -1;
    end();
  }
  function step(): void {
    const progress = Math.min(1, (performance.now() - began) / duration);
    draw(progress);
    if (progress < 1) handle = requestAnimationFrame(step);
    else finish();
  }
  step();
  return finish;
}
