/*
 * Lets two threads call each other's functions by name over one port. `ask` numbers a message and
 * keeps a promise under that number; the other side runs the function and sends the number back
 * with a result or an error. Both ends use the same code, so a message with a name is a request
 * and any other is an answer.
 */
import type { MessagePort, Worker } from 'node:worker_threads';

/** What one thread does for the other. */
type Services = { [name: string]: (...args: never[]) => unknown };
type ArgsOf<F> = F extends (...args: infer Args) => unknown ? Args : never;
type ResultOf<F> = F extends (...args: never[]) => infer Result ? Awaited<Result> : never;

type Message =
  | { id: number; name: string; args: never[] }
  | { answers: number; result: unknown }
  | { answers: number; error: Error };

/** Two threads ask each other, in order. A bare `ArrayBuffer` is handed over, everything else copied. */
export function connectThreads<Theirs extends object>(port: MessagePort | Worker, own: Services) {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lost: Error | undefined;
  let last = 0;

  async function answer(id: number, name: string, args: never[]): Promise<void> {
    try {
      // Posting is inside the `try`, so a result that cannot be cloned also reaches the asker as
      // an error instead of leaving it waiting.
      port.postMessage({ answers: id, result: await own[name]!(...args) });
    } catch (error) {
      port.postMessage({ answers: id, error: new Error((error as Error).message) });
    }
  }

  port.on('message', (message: Message) => {
    if ('name' in message) return void answer(message.id, message.name, message.args);
    const asked = waiting.get(message.answers);
    waiting.delete(message.answers);
    if ('error' in message) asked?.reject(message.error);
    else asked?.resolve(message.result);
  });

  const ask = async (name: string, ...args: unknown[]): Promise<unknown> => {
    if (lost) throw lost;
    const asked = Promise.withResolvers<unknown>();
    // A buffer handed over is detached on this side and has length 0 afterwards. If an argument
    // cannot be cloned, this throws before anything is put in `waiting`, and the caller gets a
    // rejection.
    port.postMessage(
      { id: ++last, name, args },
      args.filter((arg) => arg instanceof ArrayBuffer),
    );
    waiting.set(last, asked);
    return asked.promise;
  };

  return {
    ask: ask as <Name extends keyof Theirs & string>(
      name: Name,
      ...args: ArgsOf<Theirs[Name]>
    ) => Promise<ResultOf<Theirs[Name]>>,
    /** Waits for no answer. */
    tell: <Name extends keyof Theirs & string>(name: Name, ...args: ArgsOf<Theirs[Name]>): void =>
      void ask(name, ...args).catch(() => {}),
    /** The other thread has ended: fails what is asked of it, now and later. */
    lose(reason: Error): void {
      // The first reason is kept, and later calls of `ask` throw it without posting.
      lost ??= reason;
      for (const { reject } of waiting.values()) reject(lost);
      waiting.clear();
    },
  };
}
