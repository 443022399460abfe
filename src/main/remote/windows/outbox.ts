import { randomBytes, randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { type FramePiece, framePieces, type HostFrame } from '@lumivane/core/remote';
import { createReplayBuffer } from '@lumivane/runtime';
import type { WebSocket } from 'ws';

const MOST_FRAMES = 50_000;
const MOST_CHARACTERS = 64 * 1024 * 1024;
/** Bytes of one fragment before base64: a multiple of three, and little enough that a ping soon gets its turn. */
const FRAGMENT = 192 * 1024;
/** From this size on, bytes of an answer wait to be fetched: a browser takes them five times as fast as over a socket. */
const APART = 128 * 1024;

const mark = randomUUID();

const lengthOf = (pieces: FramePiece[]): number =>
  pieces.reduce((sum, piece) => sum + (typeof piece === 'string' ? piece.length : Math.ceil(piece.length / 3) * 4), 0);

function* fragmentsOf(pieces: FramePiece[]): Generator<Buffer> {
  for (const piece of pieces) {
    const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece;
    for (let start = 0; start < bytes.length; start += FRAGMENT) {
      const part = Buffer.from(bytes.buffer, bytes.byteOffset + start, Math.min(FRAGMENT, bytes.length - start));
      yield typeof piece === 'string' ? part : Buffer.from(part.toString('base64'), 'latin1');
    }
  }
}

/**
 * Sends whole frames one after another. A long one goes in fragments, each once the last has left, so that pings pass
 * in between: else a slow line that carries a large file would look dead.
 */
export function createFrameSender(socket: WebSocket) {
  const waiting: FramePiece[][] = [];
  let busy = false;

  const send = (data: Buffer, fin: boolean) =>
    new Promise<void>((resolve, reject) => {
      socket.send(data, { binary: false, fin }, (error) => (error ? reject(error) : resolve()));
    });

  async function work(): Promise<void> {
    for (let pieces = waiting.shift(); pieces; pieces = waiting.shift()) {
      let held: Buffer | undefined;
      for (const fragment of fragmentsOf(pieces)) {
        if (held) await send(held, false);
        held = fragment;
        // A fast line takes each at once, and everybody else would wait for the last.
        await setImmediate();
      }
      if (held) await send(held, true);
    }
    busy = false;
  }

  return (pieces: FramePiece[]) => {
    if (socket.readyState !== socket.OPEN) return;
    if (!busy && lengthOf(pieces) <= FRAGMENT) {
      const text = pieces.map((piece) => (typeof piece === 'string' ? piece : Buffer.from(piece).toString('base64')));
      return socket.send(text.join(''), () => {});
    }
    waiting.push(pieces);
    if (busy) return;
    busy = true;
    // What did not leave goes out again on the next connection.
    work().catch(() => socket.terminate());
  };
}

export type FrameSender = ReturnType<typeof createFrameSender>;

export const piecesOf = (frame: unknown): FramePiece[] => framePieces(frame, mark);

/**
 * The numbered frames for one page, kept until it says that it has them. Does it take large bytes `apart`, a frame only
 * names them, and they are kept beside it.
 */
export function createOutbox(apart: boolean) {
  const frames = createReplayBuffer(lengthOf, { items: MOST_FRAMES, characters: MOST_CHARACTERS });
  /** By names that nobody can guess. */
  const bytesApart = new Map<string, { n: number; bytes: Uint8Array }>();

  function setApart(n: number, bytes: Uint8Array): string {
    const name = randomBytes(16).toString('base64url');
    bytesApart.set(name, { n, bytes });
    return name;
  }

  return {
    add: (frame: HostFrame): FramePiece[] =>
      frames.add((n) => {
        const names: string[] = [];
        const [first, ...rest] = piecesOf(frame).map((piece) => {
          if (!apart || !('v' in frame) || typeof piece === 'string' || piece.length < APART) return piece;
          names.push(setApart(n, piece));
          return names.at(-1) as string;
        });
        const about = names.length > 0 ? `{"n":${n},"apart":${JSON.stringify(names)},` : `{"n":${n},`;
        return [about + String(first).slice(1), ...rest];
      }),
    ack(n: number): void {
      frames.ack(n);
      for (const [name, { n: frame }] of bytesApart) if (frame <= n) bytesApart.delete(name);
    },
    /** What a page lacks that holds all up to `n`; null when some of it is gone. */
    after: (n: number): FramePiece[][] | null => (frames.isWholeAfter(n) ? frames.after(n) : null),
    bytesApart: (name: string): Uint8Array | undefined => bytesApart.get(name)?.bytes,
    /** Keeps no more for a page that is away than of the frames themselves; it then starts anew. */
    trim(): void {
      let sum = 0;
      for (const [name, { n, bytes }] of [...bytesApart].reverse()) {
        sum += bytes.length;
        if (sum <= MOST_CHARACTERS) continue;
        bytesApart.delete(name);
        frames.giveUp(n);
      }
    },
    clear(): void {
      frames.clear();
      bytesApart.clear();
    },
  };
}
