import type { Ipc, MessageEvent } from '@lumivane/core/capabilities';

/** The part of a window that hands the engine's port to the page. */
export interface PageWindow {
  addEventListener(type: 'message', listener: (event: { source: unknown; data: unknown }) => void): void;
  postMessage(message: unknown, origin: string, transfer?: Transferable[]): void;
}

/**
 * Passes the music engine's port and status on to the page as window messages. Nothing is asked of the main process
 * until the page does.
 */
export function forwardMusicPort(ipc: Ipc & { send(channel: string): void }, page: PageWindow): void {
  page.addEventListener('message', ({ source, data }) => {
    const asks = typeof data === 'object' && data !== null && 'type' in data && data.type === 'tessik:request-port';
    if (source === page && asks) ipc.send('tessik:request-port');
  });
  ipc.on('tessik:port', ({ ports }: MessageEvent, message?: { gen?: number }) => {
    const port = ports?.[0];
    if (port) page.postMessage({ type: 'tessik:port', gen: message?.gen ?? 0 }, '*', [port as unknown as Transferable]);
  });
  ipc.on('tessik:state', (_event, status: unknown) => page.postMessage({ type: 'tessik:state', status }, '*'));
}
