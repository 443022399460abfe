import { connect, createServer, type Socket } from 'node:net';
import { currentScope } from './scope.ts';

/** A line between a phone and the computer's port that can break, and that keeps what passed over it. */
export async function createLine(to: number) {
  const open = new Set<Socket>();
  const passed: Buffer[] = [];
  let whole = true;
  const server = createServer((near) => {
    if (!whole) return near.destroy();
    const far = connect(to, '127.0.0.1');
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      open.add(socket);
      socket.on('data', (data) => passed.push(data));
      socket.on('error', () => {});
      socket.on('close', () => {
        open.delete(socket);
        other.destroy();
      });
      socket.pipe(other);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  currentScope().resources.defer(() => {
    server.close();
    for (const socket of open) socket.destroy();
  });
  return {
    port: (server.address() as { port: number }).port,
    /** All bytes of both directions, in their order. */
    record: () => Buffer.concat(passed),
    cut(): void {
      whole = false;
      for (const socket of open) socket.destroy();
    },
    mend(): void {
      whole = true;
    },
  };
}
