import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Frame, type FromPage, frameReader, fromSocket, own, type ToPage, toFrames } from '../codec/index.ts';
import type { AppWindow } from '../types.ts';
import { answer, hear } from './handlers.ts';
import { createHandovers } from './handovers.ts';
import { createPorts } from './ports.ts';
import { createReplayBuffer } from './replay-buffer.ts';

/** The connection between one page and the main process; it outlives the page's reloads. */
export interface Line {
  /** Known only to the page's main frame, which proves itself with it. */
  readonly token: string;
  send(channel: string, ...args: unknown[]): void;
  sendWithPort: AppWindow['sendWithPort'];
  sendPortTo: AppWindow['sendPortTo'];
  /** Lets the page send its last messages and waits for their answers, three seconds at most. */
  leave(): Promise<void>;
  /** The page has broken down: nobody is there to be waited for. */
  pageLost(): void;
  close(): void;
}

interface OpenLine extends Line {
  /** `again` when the page is still the same and only its connection broke. */
  accept(socket: WebSocket, again: boolean): void;
  /** Passes a socket on to the utility process that its ticket names; false when the ticket is good no more. */
  handOver(ticket: string, request: IncomingMessage, stream: Duplex, head: Buffer): boolean;
}

const lines = new Map<string, OpenLine>();
const sockets = new WebSocketServer({
  noServer: true,
  maxPayload: 2 ** 32 - 1,
  skipUTF8Validation: true,
  perMessageDeflate: false,
});
const patience = 3000;
/** Of the latest messages, so much is kept for a page whose connection has broken before they arrived. */
const keptCharacters = 4_000_000;
/** A longer answer is not kept, since nothing else would be. */
const longestKept = keptCharacters / 4;
/** After so many messages the page hears that they have come, and forgets them. */
const confirmedEach = 256;

interface Load {
  /** From 1. */
  number: number;
  /** Calls that are still being worked on. */
  unanswered: Set<number>;
  /** How many messages have come from it, and the number of the latest call. */
  arrived: number;
  lastCall: number;
}

const newLoad = (number: number): Load => ({ number, unanswered: new Set(), arrived: 0, lastCall: 0 });
const lengthOf = (frames: Frame[]) => frames.reduce((sum, { length }) => sum + length, 0);
const newReplay = () => createReplayBuffer(lengthOf, { characters: keptCharacters });

const brokenOff = 'ECONNRESET: connection reset, page';

/** Waits until `begin`'s argument is called, but not for long. */
const happens = (begin: (resolve: () => void) => void): Promise<void> =>
  new Promise((resolve) => {
    const timer = setTimeout(resolve, patience);
    begin(() => {
      clearTimeout(timer);
      resolve();
    });
  });

export function openLine(window: AppWindow): Line {
  const token = randomBytes(24).toString('base64url');
  let current: WebSocket | undefined;
  let load = newLoad(0);
  /** For a page that has no connection yet, or has lost it for a moment. */
  let held: [frames: Frame[], isEvent: boolean][] | undefined = [];
  /** What this load of the page was sent. */
  let replay = newReplay();
  let isPageThere = false;
  let back = () => {};
  let gone = () => {};
  const ports = createPorts((channel, ...args) => line.send(channel, ...args));
  const handovers = createHandovers((channel, ...args) => line.send(channel, ...args));

  const sendNow = (frames: Frame[]) => {
    if (current?.readyState === current?.OPEN) for (const frame of frames) current?.send(frame);
  };
  const send = (frames: Frame[], isEvent: boolean) => {
    replay.add(() => (isEvent || lengthOf(frames) < longestKept ? frames : []));
    sendNow(frames);
  };
  const confirm = () => sendNow(toFrames(['event', own.arrived, [load.arrived]] satisfies ToPage));
  const write = (message: ToPage) => {
    const frames = toFrames(message);
    const isEvent = message[0] === 'event';
    if (held) held.push([frames, isEvent]);
    else send(frames, isEvent);
  };
  const release = () => {
    for (const [frames, isEvent] of held ?? []) send(frames, isEvent);
    held = undefined;
  };
  const fail = (id: number, channel: string, error: unknown) => {
    const text = `Error invoking remote method '${channel}': ${error}`;
    const code = error instanceof Error && 'code' in error ? error.code : undefined;
    write(typeof code === 'string' ? ['failed', id, text, code] : ['failed', id, text]);
  };

  /**
   * The page tells what it waits for, and how many messages it has had. The others were on their way when the connection
   * broke, and so were those of the page's that it now says again. An answer that was too long to keep is lost.
   */
  const resume = (asked: [id: number, channel: string][], heard: number) => {
    confirm();
    for (const frames of replay.after(heard)) sendNow(frames);
    release();
    const isLost = (id: number) => id <= load.lastCall && !load.unanswered.has(id);
    for (const [id, channel] of asked) if (isLost(id)) fail(id, channel, new Error(brokenOff));
  };

  const receive = async (from: Load, message: FromPage) => {
    const sender = { page: window.id, load: from.number, window };
    if (message[0] === 'tell' && message[1] === own.resumed)
      return resume(...(message[2] as Parameters<typeof resume>));
    from.arrived++;
    if (from === load && from.arrived % confirmedEach === 0) confirm();
    if (message[0] === 'tell') {
      const [, channel, args] = message;
      if (channel === own.left) gone();
      else if (!ports.hear(channel, args) && !handovers.hear(channel, args)) hear(sender, channel, args);
      return;
    }
    const [, id, channel, args] = message;
    from.unanswered.add(id);
    from.lastCall = id;
    const [result] = await Promise.allSettled([answer(sender, channel, args)]);
    from.unanswered.delete(id);
    // Another load counts its calls from one again.
    if (from !== load) return;
    try {
      if (result.status === 'rejected') throw result.reason;
      write(['done', id, result.value]);
    } catch (error) {
      fail(id, channel, error);
    }
  };

  const line: OpenLine = {
    token,
    accept(socket, again) {
      if (!again) {
        load = newLoad(load.number + 1);
        replay = newReplay();
        if (load.number > 1) handovers.endAll();
      }
      const from = load;
      current = socket;
      isPageThere = true;
      const read = frameReader((message) => receive(from, message as FromPage));
      // What else comes over a connection that the page has given up, it says again over the next.
      const isGivenUp = () => from === load && current !== socket;
      socket.on('message', (data: Buffer, binary) => isGivenUp() || read(fromSocket(data, binary)));
      socket.on('error', (error) => console.error('The connection to a page broke:', error.message));
      socket.on('close', () => {
        if (current !== socket) return;
        current = undefined;
        held = isPageThere ? [] : undefined;
        ports.closeAll();
        gone();
      });
      // What the page has missed comes first.
      if (again) held ??= [];
      else if (load.number === 1) release();
      else {
        ports.closeAll();
        held = undefined;
      }
      back();
    },
    send: (channel, ...args) => write(['event', channel, args]),
    sendWithPort(channel, args, onMessage) {
      const port = ports.send(channel, args, onMessage);
      if (!lines.has(token) || !(held || current)) port.close();
      return port;
    },
    async sendPortTo(utility, channel, args, message) {
      if (!lines.has(token) || !(held || current)) return 'gone';
      return handovers.offer(utility, channel, args, message);
    },
    handOver: handovers.accept,
    async leave() {
      // Words may wait behind a connection that is down for a moment.
      if (!current && isPageThere) await happens((resolve) => (back = resolve));
      if (!current) return;
      await happens((resolve) => {
        gone = resolve;
        write(['event', own.leave, []]);
      });
    },
    pageLost() {
      isPageThere = false;
      held = undefined;
      ports.closeAll();
      handovers.endAll();
      back();
    },
    close() {
      lines.delete(token);
      line.pageLost();
      // Last words may still be on their way; the page's end closes the socket.
      setTimeout(() => current?.terminate(), patience).unref();
    },
  };
  lines.set(token, line);
  return line;
}

const partsOf = (address: string) => {
  const [token = '', query] = address.split('?');
  return { line: lines.get(token), query };
};

/** Whether the address holds the token of an open page. */
export const hasLine = (address: string): boolean => partsOf(address).line !== undefined;

/**
 * Completes a socket request whose sender has been checked; false when no page has the token in its address, or the
 * ticket for another process is good no more.
 */
export function acceptSocket(address: string, request: IncomingMessage, stream: Duplex, head: Buffer): boolean {
  const { line, query } = partsOf(address);
  if (!line) return false;
  if (query?.startsWith('port=')) return line.handOver(query.slice('port='.length), request, stream, head);
  sockets.handleUpgrade(request, stream, head, (socket) => line.accept(socket, query !== undefined));
  return true;
}
