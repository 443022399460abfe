/*
 * Hands each requested turn to the page's handler and carries its answers back over the port that
 * came with the request, until an answer ends the turn and closes the port.
 */
import type { CliTurnHandler, Ipc, MessageEvent } from '@lumivane/core/capabilities';

const intermediate = ['progress', 'started', 'receipt'];

/**
 * `{ progress: 'half' }` leaves the turn open; `{ id: 1, text: 'done' }` and `null` end it.
 */
const endsTurn = (message: unknown): boolean =>
  typeof message !== 'object' || message === null || !intermediate.some((field) => field in message);

/** Turns that the command-line tool asks of this page, each over a port of its own. */
export const onCliTurn =
  (ipc: Ipc) =>
  (handler: CliTurnHandler): (() => void) => {
    const listener = ({ ports }: MessageEvent, request: unknown) => {
      const port = ports?.[0];
      if (!port) return;
      let input: ((message: unknown) => void) | undefined;
      // Messages that come before the handler has set its input function are dropped, not queued.
      port.onmessage = ({ data }: { data: unknown }) => input?.(data);
      port.start();
      const reply = (message: unknown) => {
        port.postMessage(message);
        if (endsTurn(message)) port.close();
      };
      handler(request, reply, (next) => {
        input = next;
      });
    };
    ipc.on('ext:cli-turn', listener);
    return () => ipc.off('ext:cli-turn', listener);
  };
