// What the application and its launcher say to each other, each through a pipe.
import type { Readable, Writable } from 'node:stream';

export interface ProgramOptions {
  cwd?: string;
  /** The program's whole environment. */
  env: NodeJS.ProcessEnv;
  /** It leads a process group of its own, which the caller has to end. Others end with the application. */
  detached?: boolean;
}

export type Pipe = 'stdin' | 'stdout' | 'stderr';

export type Order =
  | { do: 'start'; program: string; args: string[]; options: ProgramOptions }
  /** With bytes. */
  | { do: 'write' }
  | { do: 'end' }
  | { do: 'kill'; signal: NodeJS.Signals }
  | { do: 'close'; pipe: Pipe }
  /** Wants an answer, whatever the programs do. */
  | { do: 'answer' };

/** The code is null after a signal. */
export interface Ending {
  code: number | null;
  signal: NodeJS.Signals | null;
}

export type News =
  | { type: 'answer' }
  | { type: 'started'; pid: number }
  | { type: 'failed'; message: string; code?: string }
  /** With bytes. */
  | { type: 'output'; pipe: 'stdout' | 'stderr' }
  | ({ type: 'exit' | 'close' } & Ending);

const LENGTHS = 8;

/**
 * The number says which program is meant. The bytes go beside the message as they are. Gives false while the pipe is
 * full, and calls `sent` when they have gone.
 */
export function tell(
  pipe: Writable,
  id: number,
  message: Order | News,
  bytes?: Uint8Array,
  sent?: (error?: Error | null) => void,
): boolean {
  const text = Buffer.from(JSON.stringify([id, message]));
  const head = Buffer.allocUnsafe(LENGTHS);
  head.writeUInt32LE(text.length, 0);
  head.writeUInt32LE(bytes?.length ?? 0, 4);
  pipe.cork();
  pipe.write(head);
  if (bytes) pipe.write(text);
  const hasRoom = pipe.write(bytes ?? text, sent);
  pipe.uncork();
  return hasRoom;
}

export function listen<Message extends Order | News>(
  pipe: Readable,
  hear: (id: number, message: Message, bytes: Buffer) => void,
): void {
  let rest: Buffer = Buffer.alloc(0);
  pipe.on('data', (chunk: Buffer) => {
    rest = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk;
    while (rest.length >= LENGTHS) {
      const start = LENGTHS + rest.readUInt32LE(0);
      const end = start + rest.readUInt32LE(4);
      if (rest.length < end) break;
      const [id, message] = JSON.parse(rest.toString('utf8', LENGTHS, start));
      const bytes = rest.subarray(start, end);
      rest = rest.subarray(end);
      hear(id, message, bytes);
    }
  });
}
