import type { Life } from './clock.ts';

type Listener = (...args: never[]) => void;
type Data = string | Uint8Array;

const ABNORMAL = 1006;
/** By then a browser notices by itself that nobody is at the other end. */
const KEEP_ALIVE = 45_000;

/**
 * The connection between a page and the main process, as the package `ws` shows it to the one and a browser to the other.
 * What is on its way when it breaks never arrives.
 */
export function createLine(computer: Life, page: Life, delay: () => number, heard?: (text: string) => void) {
  /** A silent line carries nothing, and neither side is told. */
  let state: 'open' | 'silent' | 'closed' = 'open';
  const listeners = new Map<string, Listener[]>();
  const emit = (event: string, ...args: unknown[]) => {
    for (const listener of listeners.get(event) ?? []) listener(...(args as never[]));
  };
  const pageEnd = { message(_data: Data): void {}, close(_code: number): void {} };

  /** Keeps the order of what travels one way. */
  function road(to: Life) {
    let last = 0;
    return (arrive: () => void) => {
      const now = to.globals.performance.now();
      last = Math.max(last, now + delay());
      to.later(last - now, () => state === 'open' && arrive());
    };
  }
  const toComputer = road(computer);
  const toPage = road(page);

  function close(code: number, pageCode = code): void {
    if (state === 'closed') return;
    const wasSilent = state === 'silent';
    state = 'closed';
    computer.later(delay(), () => emit('close', wasSilent ? ABNORMAL : code));
    page.later(wasSilent ? KEEP_ALIVE : delay(), () => pageEnd.close(pageCode));
  }

  let pieces: Buffer[] = [];
  const socket = {
    OPEN: 1,
    get readyState() {
      return state === 'closed' ? 3 : 1;
    },
    on(event: string, listener: Listener) {
      listeners.set(event, [...(listeners.get(event) ?? []), listener]);
    },
    send(data: Data, ...[options, done]: [{ binary?: boolean; fin?: boolean }?, ((error?: Error) => void)?]) {
      const hear = typeof options === 'function' ? (options as typeof done) : done;
      if (state === 'closed') return void hear?.(new Error('closed'));
      const isText = typeof data === 'string' || options?.binary === false;
      if (!isText) toPage(() => pageEnd.message(data));
      else {
        pieces.push(Buffer.from(data as string));
        if (options?.fin !== false) {
          const whole = String(Buffer.concat(pieces));
          pieces = [];
          heard?.(`<- ${whole}`);
          toPage(() => pageEnd.message(whole));
        }
      }
      if (hear) computer.later(0, () => hear());
    },
    ping: () => toPage(() => toComputer(() => emit('pong'))),
    close: (code = 1000) => close(code),
    terminate: () => close(ABNORMAL),
  };

  return {
    socket,
    pageEnd,
    isOpen: () => state !== 'closed',
    /** Says something from the page's side. */
    say(data: Data): void {
      heard?.(`-> ${data}`);
      const copy = Buffer.from(data as string);
      toComputer(() => emit('message', copy, typeof data !== 'string'));
    },
    /** The page hangs up; it hears no more of it. */
    leave: (code: number) => close(code),
    break: () => close(ABNORMAL),
    fallSilent(): void {
      if (state === 'open') state = 'silent';
    },
  };
}

export type Line = ReturnType<typeof createLine>;
