import type { Duplex } from 'node:stream';

/** So long a connection may take to ask for something. */
const SILENCE_MS = 15_000;
/** Of those that have not logged in. A browser opens six. */
const MOST_EACH = 48;
/** The tunnel and Tailscale bring everybody from this computer's own address. */
const MOST_LOCAL = 500;

type Connection = Pick<Duplex, 'destroy' | 'on'> & { remoteAddress?: string | undefined };

/** Counts the connections of strangers, so that no address can take the room of all others. */
export function watchStrangers() {
  const held = new Map<string, Set<unknown>>();
  const timers = new Map<unknown, NodeJS.Timeout>();

  const placeOf = ({ remoteAddress = '' }: Connection) => (remoteAddress.startsWith('127.') ? 'local' : remoteAddress);

  function heard(connection: unknown): void {
    clearTimeout(timers.get(connection));
    timers.delete(connection);
  }

  return {
    /** Somebody has connected; closes the connection where there are too many. */
    meet(connection: Connection): void {
      const place = placeOf(connection);
      const all = held.get(place) ?? new Set();
      if (all.size >= (place === 'local' ? MOST_LOCAL : MOST_EACH)) return void connection.destroy();
      held.set(place, all.add(connection));
      timers.set(connection, setTimeout(() => connection.destroy(), SILENCE_MS).unref());
      connection.on('close', () => {
        heard(connection);
        all.delete(connection);
        if (all.size === 0 && held.get(place) === all) held.delete(place);
      });
    },
    /** It has sent a whole request. */
    heard,
    /** Its device has logged in, and counts no more. */
    know(connection: Connection): void {
      held.get(placeOf(connection))?.delete(connection);
    },
  };
}
