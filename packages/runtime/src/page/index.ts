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

const later = (): never => {
  throw new Error('Not built yet.');
};

export const connectPage = (): Ipc => later();
/** The local path of a file that was dropped or picked; an empty text when it has none. */
export const pathFor = (_file: File): string => later();
/** `kq-media://…` and its siblings as an address that the DOM or a fetch can load; others stay as they are. */
export const toPageAddress = (_address: string): string => later();
export const fromPageAddress = (_address: string): string => later();
