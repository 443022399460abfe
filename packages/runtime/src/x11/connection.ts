import { readFileSync } from 'node:fs';
import { createConnection, type Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** A connection to the X server, as far as windows have to be found, withdrawn and moved into others. */
export interface X11 {
  readonly root: number;
  /** Sends a request; the result holds the answer, for requests that have one. */
  ask(opcode: number, detail: number, body: Buffer): Promise<Buffer>;
  tell(opcode: number, detail: number, body: Buffer): void;
  /** A number for a window that this connection creates. */
  newId(): number;
  /** Whether one program has made both windows. */
  areOfOne(window: number, other: number): boolean;
  end(): void;
}

const padded = (data: Buffer) => Buffer.concat([data, Buffer.alloc((4 - (data.length % 4)) % 4)]);

const cookieName = 'MIT-MAGIC-COOKIE-1';

/** The secret for a display, from the file where the session keeps it. */
export function findCookie(file: Buffer, display: string): Buffer {
  let at = 0;
  const next = () => {
    const size = file.readUInt16BE(at);
    at += 2 + size;
    return file.subarray(at - size, at);
  };
  while (at + 2 < file.length) {
    at += 2;
    const [, number, name, data] = [next(), next(), next(), next()];
    if (name.toString() === cookieName && (number.length === 0 || number.toString() === display)) return data;
  }
  return Buffer.alloc(0);
}

function readCookie(display: string): Buffer {
  try {
    return findCookie(readFileSync(process.env.XAUTHORITY ?? join(homedir(), '.Xauthority')), display);
  } catch {
    return Buffer.alloc(0);
  }
}

/** Reads exactly so many bytes at a time from a socket. */
function reader(socket: Socket) {
  let held = Buffer.alloc(0);
  let wanted: { size: number; resolve(data: Buffer): void; reject(error: Error): void } | undefined;
  const serve = () => {
    if (!wanted || held.length < wanted.size) return;
    const { size, resolve } = wanted;
    wanted = undefined;
    const data = held.subarray(0, size);
    held = held.subarray(size);
    resolve(data);
  };
  socket.on('data', (data) => {
    held = Buffer.concat([held, data as Buffer]);
    serve();
  });
  const fail = () => wanted?.reject(new Error('The X server does not answer.'));
  socket.on('error', fail);
  socket.on('close', fail);
  return (size: number) =>
    new Promise<Buffer>((resolve, reject) => {
      wanted = { size, resolve, reject };
      serve();
    });
}

export async function connectX11(display = process.env.DISPLAY ?? ''): Promise<X11> {
  const number = /^:(\d+)/.exec(display)?.[1];
  if (!number) throw new Error(`The display ${display} is not on this computer.`);
  const socket = createConnection(`/tmp/.X11-unix/X${number}`);
  const read = reader(socket);

  const cookie = readCookie(number);
  const name = Buffer.from(cookie.length > 0 ? cookieName : '');
  const hello = Buffer.alloc(12);
  hello.write('l');
  hello.writeUInt16LE(11, 2);
  hello.writeUInt16LE(name.length, 6);
  hello.writeUInt16LE(cookie.length, 8);
  socket.write(Buffer.concat([hello, padded(name), padded(cookie)]));

  const head = await read(8);
  const setup = await read(head.readUInt16LE(6) * 4);
  if (head[0] !== 1) throw new Error('The X server refuses the connection.');
  const vendor = setup.readUInt16LE(16);
  const root = setup.readUInt32LE(32 + vendor + ((4 - (vendor % 4)) % 4) + setup[21]! * 8);

  let sent = 0;
  let ids = 0;
  /** By the request's number, of which answers repeat the last 16 bits. */
  const waiting = new Map<number, PromiseWithResolvers<Buffer>>();
  const tell = (opcode: number, detail: number, body: Buffer) => {
    const start = Buffer.from([opcode, detail, 0, 0]);
    start.writeUInt16LE(1 + padded(body).length / 4, 2);
    sent = (sent + 1) & 0xffff;
    socket.write(Buffer.concat([start, padded(body)]));
  };
  const ask = (opcode: number, detail: number, body: Buffer) => {
    const answer = Promise.withResolvers<Buffer>();
    tell(opcode, detail, body);
    if (socket.destroyed) answer.reject(new Error('The X server does not answer.'));
    else waiting.set(sent, answer);
    return answer.promise;
  };
  const readAnswers = async () => {
    for (;;) {
      const head = await read(32);
      if (head[0]! > 1) continue;
      const rest = head[0] === 1 ? await read(head.readUInt32LE(4) * 4) : null;
      const answer = waiting.get(head.readUInt16LE(2));
      waiting.delete(head.readUInt16LE(2));
      if (rest) answer?.resolve(Buffer.concat([head, rest]));
      else answer?.reject(new Error(`The X server refuses request ${head[10]}.`));
    }
  };
  readAnswers().catch((error) => {
    for (const { reject } of waiting.values()) reject(error);
  });
  return {
    root,
    ask,
    tell,
    newId: () => setup.readUInt32LE(4) + ++ids,
    // A program chooses only these bits of a number.
    areOfOne: (window, other) => ((window ^ other) & ~setup.readUInt32LE(8)) === 0,
    end: () => socket.destroy(),
  };
}
