// The launcher itself: a process of its own, which does what the application orders and tells what comes of it.
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { listen, type News, type Order, tell } from './messages.ts';

/**
 * By the application's number, from a successful start until `close`. Orders for other numbers
 * find nothing and are dropped.
 */
const children = new Map<number, ChildProcessByStdio<Writable, Readable, Readable>>();

function start(id: number, { program, args, options }: Order & { do: 'start' }): void {
  const report = (news: News, bytes?: Buffer, sent?: () => void) => tell(process.stdout, id, news, bytes, sent);
  const fail = ({ message, code }: NodeJS.ErrnoException) => report({ type: 'failed', message, code });
  try {
    const child = spawn(program, args, { ...options, stdio: 'pipe', windowsHide: true });
    // A child without a pid did not start. Later errors, as from a failed kill, must not be told
    // as a failed start.
    child.on('error', (error) => child.pid === undefined && fail(error));
    if (child.pid === undefined) return;
    report({ type: 'started', pid: child.pid });
    children.set(id, child);
    // Without a listener, writing to a program that has closed its input would end the launcher,
    // and all other programs with it.
    child.stdin.on('error', () => {});
    for (const pipe of ['stdout', 'stderr'] as const) {
      const stream = child[pipe].on('error', () => {});
      stream.on('data', (bytes) => {
        // The bytes are taken even when the pipe is full. Pausing keeps more from piling up here
        // until they have gone.
        if (!report({ type: 'output', pipe }, bytes, () => stream.resume())) stream.pause();
      });
    }
    child.on('exit', (code, signal) => report({ type: 'exit', code, signal }));
    // Comes after the exit and the end of both outputs, so the application can forget the number
    // then.
    child.on('close', (code, signal) => {
      children.delete(id);
      report({ type: 'close', code, signal });
    });
  } catch (error) {
    fail(error as Error);
  }
}

listen<Order>(process.stdin, (id, order, bytes) => {
  if (order.do === 'start') return start(id, order);
  // Orders are handled in turn, so the answer also shows that a `start` sent before it did not get
  // stuck.
  if (order.do === 'answer') return void tell(process.stdout, id, { type: 'answer' });
  const child = children.get(id);
  if (order.do === 'write') child?.stdin.write(bytes);
  else if (order.do === 'end') child?.stdin.end();
  else if (order.do === 'kill') child?.kill(order.signal);
  else child?.[order.pipe].destroy();
});
// The application has ended. What still runs is left to the reaper.
process.stdin.on('close', () => process.exit());
process.stdout.on('error', () => process.exit());
