import { tx } from '@lumivane/core/i18n';
import type { EngineClient } from '../client/index.ts';

/** The part of a page's window through which the bridge script hands over the engine's port. */
export interface PortWindow {
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
  removeEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
  postMessage(message: unknown, targetOrigin: string): void;
}

/**
 * Gives a client the engine's port, now and after each restart of the engine. Returns the function that ends this and
 * leaves the client as it is.
 */
export function connectWindow(client: EngineClient, page: PortWindow = window): () => void {
  function receive({ source, data, ports }: MessageEvent): void {
    if (source !== page) return;
    if (data?.type === 'tessik:port' && ports[0]) {
      client.attachPort(ports[0], data.gen).catch((error) => console.error(tx('tessik：接引擎端口失败'), error));
    }
    if (data?.type === 'tessik:state' && data.status?.state === 'failed') {
      client.markFailed(data.status.lastExit?.message);
    }
  }
  page.addEventListener('message', receive);
  page.postMessage({ type: 'tessik:request-port' }, '*');
  return () => page.removeEventListener('message', receive);
}
