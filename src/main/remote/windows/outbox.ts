import { randomUUID } from 'node:crypto';
import { type FramePiece, framePieces, type HostFrame } from '@lumivane/core/remote';
import type { WebSocket } from 'ws';

const MOST_FRAMES = 50_000;
const MOST_CHARACTERS = 64 * 1024 * 1024;
/** Bytes of one fragment before base64: a multiple of three, and little enough that a ping soon gets its turn. */
const FRAGMENT = 192 * 1024;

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

/** The numbered frames for one page, kept until it says that it has them. */
export function createOutbox() {
  let frames: { n: number; pieces: FramePiece[]; length: number }[] = [];
  let last = 0;
  let characters = 0;
  let dropped = 0;

  function dropOldest(): void {
    const oldest = frames.shift();
    characters -= oldest?.length ?? 0;
  }

  return {
    add(frame: HostFrame): FramePiece[] {
      const n = ++last;
      const [first, ...rest] = piecesOf(frame);
      const pieces = [`{"n":${n},${String(first).slice(1)}`, ...rest];
      const length = lengthOf(pieces);
      frames.push({ n, pieces, length });
      characters += length;
      while (frames.length > MOST_FRAMES || characters > MOST_CHARACTERS) {
        dropped = frames[0]?.n ?? dropped;
        dropOldest();
      }
      return pieces;
    },
    ack(n: number): void {
      while (frames[0] && frames[0].n <= n) dropOldest();
    },
    /** What a page lacks that holds all up to `n`; null when some of it is gone. */
    after: (n: number): FramePiece[][] | null => (n < dropped ? null : frames.map(({ pieces }) => pieces)),
    clear(): void {
      frames = [];
      characters = 0;
    },
  };
}
