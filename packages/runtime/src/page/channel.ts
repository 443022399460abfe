import { type Frame, type FromPage, frameReader, own, type ToPage, toFrames } from '../codec/index.ts';
import { relayPorts } from './ports.ts';

/** The channel between an application page and the main process. */
export interface Ipc {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: PageListener): void;
  off(channel: string, listener: PageListener): void;
}

export interface PageEvent {
  ports: MessagePort[];
}

// biome-ignore lint/suspicious/noExplicitAny: each channel has arguments of its own, typed by its callers.
export type PageListener = (event: PageEvent, ...args: any[]) => void;

export interface Channel extends Ipc {
  /** Gives an event to the page's listeners, with ports; false when there are none. */
  deliver(channel: string, args: unknown[], ports?: MessagePort[]): boolean;
  /** Resolves once everything asked for since the call has been answered. */
  quiet(): Promise<void>;
}

/** The part of a socket that the channel uses. */
export interface Wire {
  send(frame: Frame): void;
  addEventListener(type: 'open' | 'close', listener: () => void): void;
  addEventListener(type: 'message', listener: (event: { data: string | ArrayBuffer }) => void): void;
}

interface Waiting {
  channel: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const pause = 100;
/** A connection that is back before this is nobody's concern. */
const concernedAfter = 3000;

/** `connect` opens a wire; it is called again when one breaks, as some systems do to all of them when they sleep. */
export function openChannel(connect: (again: boolean) => Wire): Channel {
  const listeners = new Map<string, PageListener[]>();
  const waiting = new Map<number, Waiting>();
  let count = 0;
  let wire: Wire | undefined;
  /** What the main process may lack, in its order: nobody has told yet that it came. */
  let sent: { n: number; call?: number | undefined; frames: Frame[] }[] = [];
  let said = 0;
  let hasBegun = false;
  /** How many messages have come, over all wires. */
  let heard = 0;
  let concern: ReturnType<typeof setTimeout> | undefined;
  let isLost = false;

  const write = (message: FromPage) => {
    const frames = toFrames(message);
    sent.push({ n: ++said, call: message[0] === 'call' ? message[1] : undefined, frames });
    if (wire) for (const frame of frames) wire.send(frame);
  };
  const goOnWith = (next: Wire) => {
    if (wire === next) return;
    wire = next;
    for (const { frames } of sent) for (const frame of frames) next.send(frame);
  };

  const deliver = (name: string, args: unknown[], ports: MessagePort[] = []) => {
    const known = listeners.get(name) ?? [];
    for (const listener of known) {
      try {
        listener({ ports }, ...args);
      } catch (error) {
        reportError(error);
      }
    }
    return known.length > 0;
  };
  const relayed = relayPorts((name, ...args) => write(['tell', name, args]), deliver);

  const receive = (from: Wire, message: unknown) => {
    const [kind, first, second, code] = message as ToPage;
    if (kind === 'event' && first === own.arrived) {
      sent = sent.filter(({ n }) => n > Number(second[0]));
      return goOnWith(from);
    }
    heard++;
    if (kind === 'event') {
      if (!relayed.hear(first, second)) deliver(first, second);
      return;
    }
    // What was said before it has come too.
    sent = sent.slice(sent.findIndex(({ call }) => call === first) + 1);
    const request = waiting.get(first);
    waiting.delete(first);
    if (kind === 'done') request?.resolve(second);
    else request?.reject(Object.assign(new Error(second), { channel: request.channel, ...(code && { code }) }));
  };

  const report = (lost: boolean) => {
    if (lost === isLost) return;
    isLost = lost;
    deliver(own.connection, [!lost]);
  };

  const open = () => {
    const next = connect(hasBegun);
    const read = frameReader((message) => receive(next, message));
    next.addEventListener('message', ({ data }) => read(typeof data === 'string' ? data : new Uint8Array(data)));
    next.addEventListener('open', () => {
      clearTimeout(concern);
      concern = undefined;
      // The main process then says what has come, and which answers never will.
      const asked = [...waiting].map(([id, { channel }]) => [id, channel]);
      if (hasBegun) for (const frame of toFrames(['tell', own.resumed, [asked, heard]])) next.send(frame);
      else goOnWith(next);
      hasBegun = true;
      report(false);
    });
    next.addEventListener('close', () => {
      relayed.closeAll();
      wire = undefined;
      concern ??= setTimeout(report, concernedAfter, true);
      setTimeout(open, pause);
    });
  };
  open();

  return {
    invoke(name, ...args) {
      return new Promise((resolve, reject) => {
        const id = ++count;
        waiting.set(id, { channel: name, resolve, reject });
        try {
          write(['call', id, name, args]);
        } catch (error) {
          waiting.delete(id);
          reject(error);
        }
      });
    },
    send: (name, ...args) => write(['tell', name, args]),
    deliver,
    on(name, listener) {
      listeners.set(name, [...(listeners.get(name) ?? []), listener]);
    },
    off(name, listener) {
      const known = listeners.get(name) ?? [];
      const index = known.indexOf(listener);
      if (index >= 0) listeners.set(name, known.toSpliced(index, 1));
    },
    async quiet() {
      const before = count;
      // An answer may lead to the next request: only two looks in a row without one mean that it is quiet.
      for (let calm = 0; calm < 2; ) {
        await new Promise((resolve) => setTimeout(resolve, 4));
        calm = [...waiting.keys()].some((id) => id > before) ? 0 : calm + 1;
      }
    },
  };
}
