import type { Built } from './describe.ts';
import type { capabilities } from './table.ts';

/** What the other end sent along with a message. */
export interface MessageEvent {
  ports?: readonly Port[];
}

/** A message port as the bridge uses it. */
export interface Port {
  onmessage: ((event: never) => void) | null;
  postMessage(message: unknown): void;
  start(): void;
  close(): void;
}

// biome-ignore lint/suspicious/noExplicitAny: each channel has arguments of its own, typed by its listener.
export type Listener = (event: MessageEvent, ...args: any[]) => void;

/** The channel between a page and the main process, under the capability object. */
export interface Ipc {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** For what needs no answer, where the channel can do without. */
  send?(channel: string, ...args: unknown[]): void;
  /** Listeners get an event record first, then the message's arguments. */
  on(channel: string, listener: Listener): void;
  off(channel: string, listener: Listener): void;
}

export interface Features {
  /** The window can show the translucent material of Windows 11. */
  mica?: boolean;
  /** The page runs on a phone. */
  remote?: boolean;
  /** Local path of a file dropped on the page. */
  pathFor?: (file: unknown) => string | null;
}

/** The capability object `kq`: all that a page can reach of the main process. */
export type Api = Built<typeof capabilities> & {
  os: string;
  features: Features;
  agent: { readonly readingDials: true };
};
