import { type Frame, type FromPage, frameReader, type ToPage, toFrames } from '../codec/index.ts';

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
  /** Resolves once everything asked for since the call has been answered. */
  quiet(): Promise<void>;
}

/** The part of a socket that the channel uses. */
export interface Wire {
  send(frame: Frame): void;
  addEventListener(type: 'message', listener: (event: { data: string | ArrayBuffer }) => void): void;
}

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export function openChannel(wire: Wire, opened: Promise<void>): Channel {
  const listeners = new Map<string, PageListener[]>();
  const waiting = new Map<number, Waiting>();
  let count = 0;
  let early: Frame[] | undefined = [];

  const write = (message: FromPage) => {
    const frames = toFrames(message);
    if (early) early.push(...frames);
    else for (const frame of frames) wire.send(frame);
  };
  opened.then(() => {
    const held = early ?? [];
    early = undefined;
    for (const frame of held) wire.send(frame);
  });

  const read = frameReader((message) => {
    const [kind, first, second] = message as ToPage;
    if (kind === 'event') {
      for (const listener of [...(listeners.get(first) ?? [])]) {
        try {
          listener({ ports: [] }, ...second);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(first);
    waiting.delete(first);
    if (kind === 'done') request?.resolve(second);
    else request?.reject(new Error(second));
  });
  wire.addEventListener('message', ({ data }) => read(typeof data === 'string' ? data : new Uint8Array(data)));

  const channel: Channel = {
    invoke(name, ...args) {
      return new Promise((resolve, reject) => {
        const id = ++count;
        waiting.set(id, { resolve, reject });
        try {
          write(['call', id, name, args]);
        } catch (error) {
          waiting.delete(id);
          reject(error);
        }
      });
    },
    send: (name, ...args) => write(['tell', name, args]),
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
  return channel;
}
