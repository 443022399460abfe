import type { Ipc, MessageEvent as PortEvent } from '@lumivane/core/capabilities';

/**
 * Passes the music engine's port and status on to the page as window messages. Nothing is asked of the main process
 * until the page does.
 */
export function forwardMusicPort(ipc: Ipc & { send(channel: string): void }, page: Window): void {
  page.addEventListener('message', ({ source, data }) => {
    const asks = typeof data === 'object' && data !== null && 'type' in data && data.type === 'tessik:request-port';
    if (source === page && asks) ipc.send('tessik:request-port');
  });
  ipc.on('tessik:port', ({ ports }: PortEvent, message?: { gen?: number }) => {
    const port = ports?.[0] as MessagePort | undefined;
    const data = { type: 'tessik:port', gen: message?.gen ?? 0 };
    // A port that is transferred would copy each message, such as a whole song.
    if (port) page.dispatchEvent(new MessageEvent('message', { data, source: page, ports: [port] }));
  });
  ipc.on('tessik:state', (_event, status: unknown) => page.postMessage({ type: 'tessik:state', status }, '*'));
}
