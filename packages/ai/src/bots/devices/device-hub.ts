/*
 * Keeps the offered phones by connection id and matches each command sent with its later answer. A
 * call waits under a fresh request id until a reply, the timeout, a withdrawal or a failed send
 * ends it. All of these go through take, which removes the waiting call as it hands it out, so the
 * first one wins. Listeners hear of offers and withdrawals, not of calls.
 */
import { isRecord } from '@lumivane/core/formats';

const CALL_MS = 30_000;

export interface DeviceCommand {
  id: string;
  c: string;
  a: unknown;
}

export interface OfferedDevice {
  /** Of the connection's client. */
  id: string;
  /** Of the paired device. */
  device: string;
  name: string;
  kind: 'phone';
  /** When it first offered itself. */
  since: number;
}

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout>;
}

interface Entry {
  device: OfferedDevice;
  send(command: DeviceCommand): void;
  waiting: Map<string, Waiting>;
}

/** The connected phones that let this computer operate them. */
export function createDeviceHub() {
  const entries = new Map<string, Entry>();
  const listeners = new Set<() => void>();
  let commands = 0;

  // Goes through a copy, so a listener may add or remove listeners without changing this round.
  const changed = () => {
    for (const listener of [...listeners]) listener();
  };

  // Gives undefined for an id that is unknown or already settled, which callers pass over with
  // "?.".
  function take(entry: Entry, id: string): Waiting | undefined {
    const waiting = entry.waiting.get(id);
    clearTimeout(waiting?.timer);
    entry.waiting.delete(id);
    return waiting;
  }

  return {
    offer(id: string, device: string, offer: unknown, send: Entry['send']): void {
      if (!isRecord(offer) || typeof offer.name !== 'string' || offer.kind !== 'phone') return;
      // A repeated offer replaces the name and send but carries on since and the same waiting map,
      // so calls begun under the old entry can still be answered or time out.
      const old = entries.get(id);
      const since = old?.device.since ?? Date.now();
      entries.set(id, {
        device: { id, device, name: offer.name.slice(0, 80), kind: 'phone', since },
        send,
        waiting: old?.waiting ?? new Map(),
      });
      changed();
    },
    withdraw(id: string): void {
      const entry = entries.get(id);
      if (!entry) return;
      // Without this, callers would wait for their timeout although the phone has left.
      for (const command of [...entry.waiting.keys()]) take(entry, command)?.reject(new Error('device gone'));
      entries.delete(id);
      changed();
    },
    reply(id: string, answer: unknown): void {
      const entry = entries.get(id);
      if (!entry || !isRecord(answer)) return;
      const waiting = take(entry, String(answer.id));
      if (answer.ok === true) waiting?.resolve(answer.r);
      else waiting?.reject(new Error(typeof answer.e === 'string' ? answer.e : 'device error'));
    },
    list: (): OfferedDevice[] => [...entries.values()].map(({ device }) => device),
    async call(id: string, command: string, args: unknown, timeout = CALL_MS): Promise<unknown> {
      const entry = entries.get(id);
      if (!entry) throw new Error('device gone');
      const request = `d${++commands}`;
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      const timer = setTimeout(() => take(entry, request)?.reject(new Error('device timeout')), timeout);
      // Registered before sending, so an answer that comes during send already finds its call.
      entry.waiting.set(request, { resolve, reject, timer });
      try {
        entry.send({ id: request, c: command, a: args });
      } catch (error) {
        // Also stops the timer, which would otherwise reject a promise that no caller ever
        // received.
        take(entry, request);
        throw error;
      }
      return promise;
    },
    /** Answers what removes the listener. */
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export type DeviceHub = ReturnType<typeof createDeviceHub>;
