import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { own } from '../codec/index.ts';
import type { PortEnding, Utility } from '../types.ts';
import type { OwnUtility } from '../utility/index.ts';

const TICKET_MS = 10_000;

/** The ports between one page and utility processes. The page opens a socket with a ticket, and the process gets it. */
export function createHandovers(send: (channel: string, ...args: unknown[]) => void) {
  const open = new Map<number, (how: PortEnding) => void>();
  const tickets = new Map<string, { utility: OwnUtility; message: unknown }>();
  let count = 0;

  function end(id: number, how: PortEnding): void {
    open.get(id)?.(how);
    open.delete(id);
  }

  return {
    offer(utility: Utility, channel: string, args: unknown[], message: unknown): Promise<PortEnding> {
      const id = ++count;
      const ticket = randomBytes(16).toString('base64url');
      const { promise, resolve } = Promise.withResolvers<PortEnding>();
      open.set(id, resolve);
      tickets.set(ticket, { utility: utility as OwnUtility, message });
      setTimeout(() => tickets.delete(ticket), TICKET_MS).unref();
      send(own.portOffered, id, ticket, channel, args);
      // A socket that was on its way when the process died would otherwise stay open, with nobody at its other end.
      void utility.ended.then(() => open.has(id) && send(own.portEnded, id));
      return promise;
    },

    /** Takes a socket that the page has opened; false when its ticket is good no more. */
    accept(ticket: string, request: IncomingMessage, stream: Duplex, head: Buffer): boolean {
      const goal = tickets.get(ticket);
      tickets.delete(ticket);
      return goal?.utility.handOver(goal.message, request, stream, head) ?? false;
    },

    /** Takes what the page says of its ends; false for a message of any other channel. */
    hear(channel: string, [id, how]: unknown[]): boolean {
      if (channel !== own.portEnded) return false;
      end(id as number, how as PortEnding);
      return true;
    },

    /** The page that held them is no more. */
    endAll(): void {
      tickets.clear();
      for (const id of [...open.keys()]) end(id, 'gone');
    },
  };
}
