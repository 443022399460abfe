/*
 * Turns a pair of pipes into calls that return promises, and into events. A reader, `readTexts` or
 * `readBytes`, cuts the incoming data into messages; `receive` then settles the request with the
 * same `id`, or tells the listeners when there is none. Once the input closes or either pipe
 * fails, all waiting requests are rejected, and so are later ones.
 */
import type { Readable, Writable } from 'node:stream';
import { decode, encode, HEAD, lengthOf } from './cbor.ts';

// biome-ignore lint/suspicious/noExplicitAny: the protocol's records are many and differ by method.
export type Fields = Record<string, any>;

export interface ProtocolEvent {
  method: string;
  params: Fields;
  sessionId?: string;
}

/** The DevTools Protocol over a pair of pipes: JSON texts, each ended by a zero byte, or CBOR. */
export interface Protocol {
  send(method: string, params?: Fields, session?: string): Promise<Fields>;
  on(listener: (event: ProtocolEvent) => void): () => void;
}

interface Waiting {
  method: string;
  resolve(result: Fields): void;
  reject(error: Error): void;
}

type Receive = (message: Fields) => void;

/** Puts messages together, however they are cut. */
const readTexts = (receive: Receive) => {
  // Pieces of a message whose zero byte hasn't come yet. They are decoded only when joined, since
  // a cut may go through a character.
  let begun: Buffer[] = [];
  return (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      receive(JSON.parse(Buffer.concat([...begun, data.subarray(start, end)]).toString()));
      begun = [];
      start = end + 1;
    }
    if (start < data.length) begun.push(data.subarray(start));
  };
};

const readBytes = (receive: Receive) => {
  let begun: Buffer[] = [];
  // How many bytes must still come before another look is worthwhile, so that a large picture
  // isn't joined anew for each piece. For a message of 100 bytes of which 60 are there, it becomes
  // 40. With 130 there, the message is delivered and the other 30 count towards the next `HEAD`.
  let missing = HEAD;
  return (data: Buffer) => {
    begun.push(data);
    missing -= data.length;
    while (missing <= 0) {
      const all = begun.length === 1 ? begun[0]! : Buffer.concat(begun);
      const length = lengthOf(all);
      const rest = all.subarray(length);
      if (length <= all.length) receive(decode(all.subarray(0, length)) as Fields);
      begun = [length <= all.length ? rest : all];
      missing = length <= all.length ? HEAD - rest.length : length - all.length;
    }
  };
};

/** With `asBytes` the browser sends pictures and files as bytes, else as Base64. */
export function connect(input: Readable, output: Writable, asBytes = false): Protocol {
  const waiting = new Map<number, Waiting>();
  const listeners = new Set<(event: ProtocolEvent) => void>();
  let count = 0;
  let open = true;

  const receive = (message: Fields) => {
    if (message.id === undefined) {
      // A copy, as a listener may add or remove others while it runs.
      for (const listener of [...listeners]) listener(message as ProtocolEvent);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`));
    else request?.resolve(message.result);
  };

  input.on('data', asBytes ? readBytes(receive) : readTexts(receive));

  // May run twice, for an error and the close after it; the second time nothing is waiting.
  const end = () => {
    open = false;
    for (const { method, reject } of waiting.values()) reject(new Error(`${method}: the browser has ended.`));
    waiting.clear();
  };
  input.on('close', end);
  input.on('error', end);
  output.on('error', end);

  return {
    send(method, params = {}, session) {
      if (!open) return Promise.reject(new Error(`${method}: the browser has ended.`));
      const id = ++count;
      const message = { id, method, params, sessionId: session };
      // JSON writes a zero character as an escape, so the byte can only be the end of a message.
      output.write(asBytes ? encode(message) : `${JSON.stringify(message)}\0`);
      return new Promise((resolve, reject) => waiting.set(id, { method, resolve, reject }));
    },
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** The value of an expression in a page, or its error. */
export async function evaluate(protocol: Protocol, session: string, expression: string, more?: Fields) {
  const params = { expression, awaitPromise: true, returnByValue: true, ...more };
  const { result, exceptionDetails: fault } = await protocol.send('Runtime.evaluate', params, session);
  // Not everything that a page throws has a description.
  if (fault) throw new Error(fault.exception?.description ?? fault.text);
  return result.value;
}
