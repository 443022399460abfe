// Phones come in without a network; their pairing is taken for granted.
import type { ServerPorts } from '../../../src/main/remote/door/server.ts';
import type { Host } from '../computer.ts';

declare const simulation: Host;

export function createRemoteServer({ onSocket, changed }: ServerPorts) {
  let isOpen = false;
  return {
    state: () => ({ running: isOpen, port: isOpen ? 1 : 0, error: null }),
    exists: () => isOpen,
    async start() {
      isOpen = true;
      simulation.openDoor(onSocket);
      changed();
    },
    stop() {
      isOpen = false;
    },
  };
}
