import type { PartFrame } from '@lumivane/core/remote';

/** In characters. */
const PIECE = 65_536;
/** How much of a text may be on its way before the computer has confirmed any of it. */
const AHEAD = 4 * PIECE;

interface Outgoing {
  id: number;
  text: string;
}

/**
 * Sends calls in their order, long ones in pieces: a line that breaks again and again then carries on where it was, and
 * one that is only slow shows that it lives.
 */
export function createOutgoing() {
  const held = new Map<number, number>();
  let socket: Pick<WebSocket, 'readyState' | 'send'> | undefined;
  let waiting: Outgoing[] = [];
  let sent = 0;

  function begin(calls: Outgoing[]): void {
    waiting = calls;
    sent = held.get(calls[0]?.id ?? 0) ?? 0;
  }

  /** Whether all of it is on its way. */
  function sendPieces(to: NonNullable<typeof socket>, { id, text }: Outgoing): boolean {
    for (; sent < text.length; sent += PIECE) {
      if (sent - (held.get(id) ?? 0) >= AHEAD) return false;
      const frame: PartFrame = { part: id, at: sent, of: text.length, text: text.slice(sent, sent + PIECE) };
      to.send(JSON.stringify(frame));
    }
    return true;
  }

  function pump(): void {
    while (socket?.readyState === WebSocket.OPEN && waiting[0]) {
      const [call] = waiting;
      if (call.text.length <= PIECE) socket.send(call.text);
      else if (!sendPieces(socket, call)) return;
      begin(waiting.slice(1));
    }
  }

  return {
    add(call: Outgoing): void {
      if (waiting.length === 0) begin([call]);
      else waiting.push(call);
      pump();
    },
    /** Goes on over a new line, on which all these calls still lack their answer. */
    attach(next: NonNullable<typeof socket>, calls: Outgoing[], isKnown: boolean): void {
      if (!isKnown) held.clear();
      socket = next;
      begin(calls);
      pump();
    },
    confirm(id: number, length: number): void {
      held.set(id, length);
      pump();
    },
    forget: (id: number) => void held.delete(id),
  };
}
