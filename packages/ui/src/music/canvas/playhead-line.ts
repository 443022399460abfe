/** The line runs on by itself for so long; by then a playing engine has reported again. */
const RUN_MS = 3000;
/** Smaller differences to the playhead are left as they are, or the line would tremble: a pixel, or so much of its way. */
const TOLERANCE_PX = 1;
const TOLERANCE_MS = 10;

/**
 * The line at the playhead. While the song plays the browser moves it, in whole pixels of the screen, so that the
 * page does nothing for it between the engine's reports.
 */
export class PlayheadLine {
  readonly #element: HTMLElement;
  #run: { animation: Animation; x: number; at: number; speed: number } | null = null;
  #shown = Number.NaN;

  constructor(element: HTMLElement) {
    this.#element = element;
  }

  /** Puts the line at `x`, to go on from there at `speed` pixels a second. */
  place(x: number, speed: number, density: number): void {
    const now = performance.now();
    if (speed > 0) {
      if (this.#isNear(x, speed, now)) return;
      this.#stop();
      this.#start(x, speed, density, now);
      return;
    }
    this.#stop();
    const shown = Math.round(x * density) / density;
    if (shown === this.#shown) return;
    this.#shown = shown;
    this.#element.style.transform = `translateX(${shown}px)`;
  }

  dispose(): void {
    this.#stop();
  }

  #isNear(x: number, speed: number, now: number): boolean {
    const run = this.#run;
    if (!run || now - run.at > RUN_MS * 0.8 || Math.abs(speed - run.speed) > speed * 0.02) return false;
    const tolerance = Math.max(TOLERANCE_PX, (speed * TOLERANCE_MS) / 1000);
    return Math.abs(run.x + ((now - run.at) * run.speed) / 1000 - x) <= tolerance;
  }

  #start(x: number, speed: number, density: number, now: number): void {
    const pixelMs = 1000 / (speed * density);
    const steps = Math.ceil(RUN_MS / pixelMs) + 1;
    const from = Math.floor(x * density);
    const frames = [from, from + steps].map((at) => ({ transform: `translateX(${at / density}px)` }));
    const timing = { duration: steps * pixelMs, easing: `steps(${steps})`, fill: 'forwards' } as const;
    const animation = this.#element.animate(frames, timing);
    animation.currentTime = (x * density - from) * pixelMs;
    this.#run = { animation, x, at: now, speed };
    this.#shown = Number.NaN;
  }

  #stop(): void {
    this.#run?.animation.cancel();
    this.#run = null;
  }
}
