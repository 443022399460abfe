/*
 * Lets two threads call each other's functions over a message port. A call gets a number and its
 * promise waits in a map until an answer with that number settles it; the receiving side runs the
 * named function and sends back its value or its failure. Messages travel in arrays, so both ends
 * have to speak through callsOver.
 */
import type { TransferListItem } from 'node:worker_threads';

/** A thread, or its way back. */
interface Port {
  postMessage(message: unknown, moved: readonly TransferListItem[]): void;
  on(event: 'message', listener: (message: Message[]) => void): unknown;
}

/**
 * Parameters of type `never` let functions of any signature be listed here, at the price of a cast
 * where they are called.
 */
export type Answers = Record<string, (...args: never[]) => unknown>;

interface Failure {
  message: string;
  status?: number;
  code?: string;
}

type Message =
  /** Without an id nobody waits for an answer. */
  { id?: number; name: string; args: unknown[] } | { id: number; value: unknown } | { id: number; failure: Failure };

function failureOf(error: unknown): Failure {
  // Object() allows even a thrown null to be taken apart: it has no message, so String(error)
  // gives "null".
  const { message = String(error), status, code } = Object(error) as Partial<Failure>;
  return { message, status, code };
}

const errorOf = ({ message, ...marks }: Failure): Error => Object.assign(new Error(message), marks);

/** Gives the function that calls what the other side of the port answers. Bytes are copied once, and no more of them. */
export function callsOver(port: Port, answers: Answers) {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let count = 0;
  let outgoing: Message[] = [];

  function flush(): void {
    const moved: TransferListItem[] = [];
    // The queue is swapped for an empty one, so the next send finds itself first and schedules
    // another flush.
    const messages = outgoing;
    outgoing = [];
    for (const message of messages) {
      const values = 'args' in message ? message.args : 'value' in message ? [message.value] : [];
      for (const value of values) if (value instanceof Uint8Array) moved.push(value.buffer as ArrayBuffer);
    }
    port.postMessage(messages, moved);
  }
  /** Each message wakes a thread, so those of one moment go together. */
  function send(message: Message): void {
    if (outgoing.push(message) === 1) setImmediate(flush);
  }
  // Moving a buffer makes it unusable on this side, and a view may cover only part of a larger
  // buffer. The copy has a buffer of its own, so the caller's bytes stay usable. Bytes nested
  // inside an object are neither copied here nor moved by flush.
  const own = (value: unknown) => (value instanceof Uint8Array ? new Uint8Array(value) : value);

  port.on('message', (messages: Message[]) => {
    for (const message of messages) {
      if ('name' in message) {
        const { id, name, args } = message;
        // A function that throws at once, or a name without a function, becomes a rejection too
        // and doesn't break the loop over the other messages.
        const answer = Promise.try(answers[name] as (...args: unknown[]) => unknown, ...args);
        if (id === undefined) answer.catch(console.error);
        else
          answer.then(
            (value) => send({ id, value: own(value) }),
            (error) => send({ id, failure: failureOf(error) }),
          );
        continue;
      }
      const call = waiting.get(message.id)!;
      waiting.delete(message.id);
      if ('failure' in message) call.reject(errorOf(message.failure));
      else call.resolve(message.value);
    }
  });

  return {
    call<Result>(name: string, ...args: unknown[]): Promise<Result> {
      const answer = Promise.withResolvers<unknown>();
      waiting.set(++count, answer);
      send({ id: count, name, args: args.map(own) });
      return answer.promise as Promise<Result>;
    },
    tell(name: string, ...args: unknown[]): void {
      send({ name, args: args.map(own) });
    },
    // Counts only calls; what `tell` sent has no entry in the map.
    isWaiting: (): boolean => waiting.size > 0,
    /** The other side has gone. */
    end(error: Error): void {
      for (const { reject } of waiting.values()) reject(error);
      waiting.clear();
    },
  };
}

export type Calls = ReturnType<typeof callsOver>;
