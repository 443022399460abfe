import type { Clock } from '@lumivane/ai/bots/ports';

/** One timer of the platform waits no longer. */
const LONGEST = 2 ** 31 - 1;

function factor(): number {
  const wished = process.env.KQ_USER_DATA ? process.env.KQ_BOT_CLOCK : undefined;
  if (wished === 'fast') return 60;
  return Math.max(1, Number(wished) || 1);
}

/** The system's time. Tests let it run faster in an instance of their own. */
export function createClock(): Clock {
  const speed = factor();
  const start = Date.now();

  function after(ms: number, action: () => void): () => void {
    let timer: NodeJS.Timeout;
    function wait(left: number): void {
      const next = Math.min(left, LONGEST);
      timer = setTimeout(() => (left > next ? wait(left - next) : action()), next);
    }
    wait(Math.max(0, ms / speed));
    return () => clearTimeout(timer);
  }

  return {
    now: () => (speed === 1 ? Date.now() : start + (Date.now() - start) * speed),
    after,
    every(ms, action) {
      const timer = setInterval(action, Math.min(LONGEST, Math.max(10, ms / speed)));
      return () => clearInterval(timer);
    },
  };
}
