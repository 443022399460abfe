// The named pipe of the Virtual Display Driver. It reads one command from a connection and then hangs up.
import { connect } from 'node:net';
import { mt } from '@lumivane/core/i18n';

export const VDD_PIPE = '\\\\.\\pipe\\MTTVirtualDisplayPipe';
/** The driver reads 128 characters, one of which ends the text. */
const PIPE_MAX_CHARS = 127;
const TIMEOUT_MS = 1000;

export interface PipeReply {
  /** The command was delivered. */
  ok: boolean;
  reply: string;
  /** The driver hung up. */
  closed: boolean;
  code?: string;
  error?: string;
}

export function encodePipeCommand(command: string): Buffer {
  if (!command || command.length > PIPE_MAX_CHARS || /[\0\r\n]/.test(command))
    throw new Error(mt('管道命令不对：', 'Bad pipe command: ') + command.slice(0, 40));
  return Buffer.from(command, 'utf16le');
}

export const decodePipeReply = (bytes: Buffer): string => bytes.toString().replaceAll('\0', '');

/** The driver's log may come through the pipe too, without a gap after the answer. */
export const hasPong = (reply: string): boolean => reply.includes('PONG');

interface PipeOptions {
  timeoutMs?: number;
  /** Whether the reply so far is the answer. Without it the exchange lasts until the driver hangs up. */
  done?(reply: string): boolean;
}

/** Sends one command. What goes wrong with the pipe is in the result. */
export async function pipeSend(
  path: string,
  command: string,
  { timeoutMs = TIMEOUT_MS, done }: PipeOptions = {},
): Promise<PipeReply> {
  const bytes = encodePipeCommand(command);
  const parts: Buffer[] = [];
  let isSent = false;
  const { promise, resolve } = Promise.withResolvers<Omit<PipeReply, 'reply'>>();
  const socket = connect(path);
  const timer = setTimeout(() => {
    const error = mt('管道没有回应', 'The pipe did not answer');
    resolve({ ok: false, closed: false, code: 'TIMEOUT', error });
  }, timeoutMs);
  const onClose = () => {
    const error = mt('管道没等命令就断开了', 'The pipe closed before the command was sent');
    resolve(isSent ? { ok: true, closed: true } : { ok: false, closed: true, code: 'CLOSED', error });
  };
  socket.on('connect', () => {
    isSent = true;
    socket.write(bytes);
  });
  socket.on('data', (part) => {
    parts.push(part);
    if (done?.(decodePipeReply(Buffer.concat(parts)))) resolve({ ok: true, closed: false });
  });
  socket.on('end', onClose).on('close', onClose);
  socket.on('error', ({ code = 'ERROR', message }: NodeJS.ErrnoException) => {
    // Hanging up is how the driver says that it has read the command.
    if (isSent && (code === 'EPIPE' || code === 'ECONNRESET')) onClose();
    else resolve({ ok: false, closed: false, code, error: message });
  });
  const outcome = await promise;
  clearTimeout(timer);
  socket.destroy();
  return { ...outcome, reply: decodePipeReply(Buffer.concat(parts)) };
}

/** Whether the driver runs. */
export const pingPipe = async (path = VDD_PIPE, timeoutMs = TIMEOUT_MS): Promise<boolean> =>
  (await pipeSend(path, 'PING', { timeoutMs, done: hasPong })).ok;
