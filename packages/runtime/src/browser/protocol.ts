import type { Readable, Writable } from 'node:stream';

// biome-ignore lint/suspicious/noExplicitAny: the protocol's records are many and differ by method.
export type Fields = Record<string, any>;

export interface ProtocolEvent {
  method: string;
  params: Fields;
  sessionId?: string;
}

/** The DevTools Protocol over a pair of pipes: JSON texts, each ended by a zero byte. */
export interface Protocol {
  send(method: string, params?: Fields, session?: string): Promise<Fields>;
  on(listener: (event: ProtocolEvent) => void): () => void;
}

interface Waiting {
  method: string;
  resolve(result: Fields): void;
  reject(error: Error): void;
}

const PICTURE = Buffer.from('{"method":"Page.screencastFrame","params":{"data":"');
const QUOTE = 34;
/** A multiple of four, so that each piece is Base64 by itself. */
const PIECE = 48 * 1024;

/** A page's picture comes as bytes, made piece by piece: one long text alone takes milliseconds to make. */
function read(message: Buffer) {
  if (!PICTURE.equals(message.subarray(0, PICTURE.length))) {
    const other = JSON.parse(message.toString());
    // A browser may order the fields otherwise.
    if (other.method === 'Page.screencastFrame') other.params.data = Buffer.from(other.params.data, 'base64');
    return other;
  }
  const end = message.indexOf(QUOTE, PICTURE.length);
  const data = Buffer.allocUnsafeSlow(Math.ceil(((end - PICTURE.length) * 3) / 4));
  let length = 0;
  for (let at = PICTURE.length; at < end; at += PIECE)
    length += data.write(message.toString('latin1', at, Math.min(end, at + PIECE)), length, 'base64');
  const event = JSON.parse(`${PICTURE}${message.toString('utf8', end)}`);
  event.params.data = data.subarray(0, length);
  return event;
}

export function connect(input: Readable, output: Writable): Protocol {
  const waiting = new Map<number, Waiting>();
  const listeners = new Set<(event: ProtocolEvent) => void>();
  let count = 0;
  let open = true;

  const receive = (bytes: Buffer) => {
    const message = read(bytes);
    if (message.id === undefined) {
      for (const listener of [...listeners]) listener(message);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`));
    else request?.resolve(message.result);
  };

  let begun: Buffer[] = [];
  input.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      receive(Buffer.concat([...begun, data.subarray(start, end)]));
      begun = [];
      start = end + 1;
    }
    if (start < data.length) begun.push(data.subarray(start));
  });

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
      output.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`);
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
  if (fault) throw new Error(fault.exception?.description ?? fault.text);
  return result.value;
}
