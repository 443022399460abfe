import type { RequestHandler, Sender } from '../types.ts';

const handlers = new Map<string, RequestHandler>();
const listeners = new Map<string, RequestHandler>();
const running = new Map<Promise<unknown>, number>();
let wrap = (_channel: string, handler: RequestHandler) => handler;

/** Answers the requests that pages send on a channel. */
export function handle(channel: string, handler: RequestHandler): void {
  if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`);
  handlers.set(channel, wrap(channel, handler));
}

/** Receives the one-way messages that pages send on a channel. */
export function listen(channel: string, listener: RequestHandler): void {
  if (listeners.has(channel)) throw new Error(`The channel ${channel} has a listener already.`);
  listeners.set(channel, listener);
}

/** Every handler registered from now on goes through `wrapper` first. */
export function wrapHandlers(wrapper: (channel: string, handler: RequestHandler) => RequestHandler): void {
  const inner = wrap;
  wrap = (channel, handler) => wrapper(channel, inner(channel, handler));
}

export function answer(sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
  const job = (async () => {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler for ${channel}.`);
    return handler(sender, ...args);
  })();
  running.set(job, performance.now());
  const done = () => running.delete(job);
  job.then(done, done);
  return job;
}

export function hear(sender: Sender, channel: string, args: unknown[]): void {
  const listener = listeners.get(channel);
  try {
    if (!listener) throw new Error('Nobody listens.');
    listener(sender, ...args);
  } catch (error) {
    console.error(`${channel}:`, error);
  }
}

/** Waits, `limit` milliseconds at most, for what was asked for lately; long jobs are left alone. */
export async function answersSettled(limit: number): Promise<void> {
  const since = performance.now() - 5000;
  const recent = [...running].filter(([, start]) => start > since).map(([job]) => job);
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise((resolve) => {
    timer = setTimeout(resolve, limit);
  });
  await Promise.race([Promise.allSettled(recent), patience]);
  clearTimeout(timer);
}
