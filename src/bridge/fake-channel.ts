/*
 * Plays the main process's side of the channel and of a port in memory, so that a test can see
 * what was sent and decide what arrives. Nothing is delivered unless the test calls `deliver`,
 * `deliverWith` or `receive`, and listeners run before these return.
 */
import type { Ipc, Listener, Port } from '@lumivane/core/capabilities';

/** A channel for tests: notes requests, answers them from `replies`, and delivers events by hand. */
export class FakeChannel implements Ipc {
  requests: unknown[][] = [];
  replies: Record<string, unknown> = {};
  #listeners = new Map<string, Set<Listener>>();

  /**
   * The request is noted before `invoke` returns, so tests may check it without awaiting. A
   * channel without a reply resolves to undefined, and an `Error` as the reply makes the call
   * fail.
   */
  async invoke(...request: [channel: string, ...args: unknown[]]): Promise<unknown> {
    this.requests.push(request);
    const reply = this.replies[request[0]];
    if (reply instanceof Error) throw reply;
    return reply;
  }

  on(channel: string, listener: Listener): void {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
  }

  off(channel: string, listener: Listener): void {
    this.#listeners.get(channel)?.delete(listener);
  }

  deliver(channel: string, ...args: unknown[]): void {
    this.deliverWith([], channel, ...args);
  }

  deliverWith(ports: Port[], channel: string, ...args: unknown[]): void {
    for (const listener of this.#listeners.get(channel) ?? []) listener({ ports }, ...args);
  }

  /**
   * Channels whose listeners have all left are omitted.
   */
  listening = (): string[] =>
    [...this.#listeners].filter(([, listeners]) => listeners.size > 0).map(([channel]) => channel);
}

export class FakePort implements Port {
  onmessage: ((event: never) => void) | null = null;
  posted: unknown[] = [];
  started = false;
  closed = false;

  postMessage(message: unknown): void {
    this.posted.push(message);
  }
  start(): void {
    this.started = true;
  }
  close(): void {
    this.closed = true;
  }
  /**
   * Delivers whatever `started` and `closed` say; these merely record the calls.
   */
  receive(data: unknown): void {
    this.onmessage?.({ data } as never);
  }
}
