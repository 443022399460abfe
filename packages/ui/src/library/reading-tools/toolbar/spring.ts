interface SpringOptions {
  from: number;
  to: number;
  /** Units a second. */
  velocity: number;
  /** Seconds of one swing without damping. */
  response: number;
  /** 1 comes to rest without swinging over. */
  damping: number;
}

export interface SpringState {
  value: number;
  velocity: number;
  rests: boolean;
}

const STEP = 1 / 240;
const NEAR = 0.01;

/** The state of a spring after some seconds. */
export function springAfter(seconds: number, { from, to, velocity, response, damping }: SpringOptions): SpringState {
  const turn = (2 * Math.PI) / response;
  let value = from;
  let speed = velocity;
  for (let left = seconds; left > 0; left -= STEP) {
    const step = Math.min(left, STEP);
    speed += step * (turn * turn * (to - value) - 2 * damping * turn * speed);
    value += step * speed;
  }
  const rests = Math.abs(to - value) < NEAR && Math.abs(speed) < NEAR * turn;
  return rests ? { value: to, velocity: 0, rests } : { value, velocity: speed, rests };
}
