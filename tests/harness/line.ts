import { connect, createServer, type Socket } from 'node:net';
import { currentScope } from './scope.ts';

/** A line between a phone and the computer's port that can break, and that keeps what passed over it. */
export async function createLine(to: number) {
  const open = new Set<Socket>();
  /** Connections that a silence has ended without anybody hearing of it. */
  const deaf = new WeakSet<Socket>();
  const passed: Buffer[] = [];
  /** What the phone has sent, by connection. */
  const sent: Buffer[][] = [];
  let whole = true;
  let silent = false;
  const server = createServer((near) => {
    if (!whole) return near.destroy();
    const far = connect(to, '127.0.0.1');
    const own: Buffer[] = [];
    sent.push(own);
    near.on('data', (data) => own.push(data));
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      open.add(socket);
      socket.on('data', (data) => {
        passed.push(data);
        if (!silent && !deaf.has(socket)) other.write(data);
      });
      socket.on('error', () => {});
      socket.on('close', () => {
        open.delete(socket);
        other.destroy();
      });
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  currentScope().resources.defer(() => {
    server.close();
    for (const socket of open) socket.destroy();
  });
  return {
    port: (server.address() as { port: number }).port,
    /** All bytes of both directions. */
    record: () => Buffer.concat(passed),
    /** Every request that the phone has sent, as it stood on the wire. */
    requests: () =>
      sent.flatMap((chunks) => {
        const text = Buffer.concat(chunks).toString('latin1');
        return [...text.matchAll(/(?:GET|POST) (\S+) HTTP\/1\.1\r\n[\s\S]*?\r\n\r\n/g)].map(
          ({ 0: head, 1: path, index }) => {
            const length = Number(/^content-length: (\d+)/im.exec(head)?.[1] ?? 0);
            return { path: path!, bytes: Buffer.from(text.slice(index, index + head.length + length), 'latin1') };
          },
        );
      }),
    cut(): void {
      whole = false;
      for (const socket of open) socket.destroy();
    },
    /** Swallows everything and closes nothing, as when the computer sleeps. What was open then stays dead. */
    silence(): void {
      silent = true;
      for (const socket of open) deaf.add(socket);
    },
    mend(): void {
      whole = true;
      silent = false;
    },
  };
}
