// Steps the glass down where frames come too slowly. It measures only while the user moves something.
const STORED = 'kq:glass-lite';
const FRAME_BUDGET = 20;
const TOO_SLOW = 28;
const SAMPLE_SIZE = 24;
const BUSY_FACTOR = 2;
const IDLE_GAP = 250;
/**
 * One gap is a pause. So many in a row, or while the user keeps moving with no smooth sample between them, are a computer
 * that hardly draws at all.
 */
const MOST_GAPS = 5;
const WINDOW = 300;
const DAY = 86_400_000;

/** Judges frames by their times alone. */
export class GlassGovernor {
  #samples: number[] = [];
  #busy = 0;
  #cooldown = 0;
  #gaps = 0;

  /**
   * `ownWork` is the time that the page's scripts took of it, and `isMoving` says that the user moved something in it.
   * True when a full sample was too slow.
   */
  frame(interval: number, ownWork: number, isMoving = false): boolean {
    if (this.#cooldown-- > 0) return false;
    const isBusy = interval > FRAME_BUDGET && ownWork > interval / 2;
    if (interval > IDLE_GAP && !isBusy) this.#gaps++;
    else if (!isMoving) this.#gaps = 0;
    if (this.#gaps === MOST_GAPS) {
      [this.#gaps, this.#cooldown] = [0, 2];
      return true;
    }
    if (isBusy) this.#busy++;
    else this.#samples.push(interval);
    const isVoid = interval > IDLE_GAP || this.#busy > BUSY_FACTOR * SAMPLE_SIZE;
    if (!isVoid && this.#samples.length < SAMPLE_SIZE) return false;
    const percentile = this.#samples.sort((a, b) => a - b)[Math.floor(0.9 * SAMPLE_SIZE)]!;
    [this.#samples, this.#busy, this.#cooldown] = [[], 0, isVoid ? 0 : 2];
    if (!isVoid) this.#gaps = 0;
    return !isVoid && percentile > TOO_SLOW;
  }
}

function stored(): [until: number, sticky: number] {
  try {
    const [until = 0, sticky = 0] = (localStorage.getItem(STORED) ?? '').split(',').map((part) => Number(part) || 0);
    return [until, sticky];
  } catch {
    return [0, 0];
  }
}

/** The full glass is tried again after a day. A computer that is too slow a second time in that week keeps the lite one. */
function remember(): void {
  const [until] = stored();
  // Another window has just found the same.
  if (until > Date.now()) return;
  try {
    localStorage.setItem(STORED, `${Date.now() + DAY},${Number(Date.now() - until < 7 * DAY)}`);
  } catch {}
}

/** `stepDown` is called with 1 for the lite state, and with 2 when even that is too slow. */
export function installFrameGovernor(stepDown: (level: 1 | 2) => void, signal: AbortSignal): void {
  const [until, sticky] = stored();
  let level = until > Date.now() || sticky !== 0 ? 1 : 0;
  if (level > 0) stepDown(1);

  const governor = new GlassGovernor();
  const { port1, port2 } = new MessageChannel();
  let [frame, end, lastTime, posted, messageDelay] = [0, 0, 0, 0, 0];
  let hasMoved = false;
  port1.onmessage = () => {
    messageDelay = performance.now() - posted;
  };

  function governorFrame(time: number): void {
    const now = performance.now();
    // A single frame may take longer than the whole window.
    frame = now > end && !hasMoved ? 0 : requestAnimationFrame(governorFrame);
    const isSlow = frame && lastTime && governor.frame(time - lastTime, now - time + messageDelay, hasMoved);
    hasMoved = false;
    [lastTime, posted, messageDelay] = [frame && time, now, 0];
    port2.postMessage(null);
    if (!isSlow || level === 2) return;
    if (level++ === 0) remember();
    stepDown(level as 1 | 2);
  }

  function moved(event: Event): void {
    if (level === 2 || (event instanceof PointerEvent && event.buttons === 0)) return;
    [end, hasMoved] = [performance.now() + WINDOW, true];
    frame ||= requestAnimationFrame(governorFrame);
  }
  for (const type of ['scroll', 'wheel', 'resize', 'pointermove'])
    window.addEventListener(type, moved, { capture: true, passive: true, signal });
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(frame);
    port1.close();
  });
}
