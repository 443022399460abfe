import type { Ipc, Port } from '@lumivane/core/capabilities';
import { Subscribers } from './subscribers.ts';

/** Frames of the computer's screen: the newest port carries them, to every subscriber. */
export function livePicture(ipc: Ipc): (handler: (frame: unknown) => void) => () => void {
  const subscribers = new Subscribers<[frame: unknown]>();
  let held: Port | undefined;
  ipc.on('desktop:live-port', ({ ports }) => {
    const port = ports?.[0];
    if (!port) return;
    held?.close();
    held = port;
    port.onmessage = ({ data }: { data: unknown }) => {
      subscribers.tell('desktop:live', data);
      // A page that hangs gets no more of them.
      port.postMessage('taken');
    };
    port.start();
  });
  return subscribers.add;
}
