/*
 * Runs the server behind the local socket. `listen` first clears the path, which fails if another
 * instance answers there, then starts listening and narrows the file's permissions. Errors from
 * any of these steps end in `fail`, which keeps the text for `status` and reports the change.
 * `close` takes the socket file away again.
 */
import { chmodSync, rmdirSync, rmSync } from 'node:fs';
import { chmod, lstat, mkdir, rm } from 'node:fs/promises';
import { connect, createServer, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import { extPrivateSocketDir, listenPrivate, privateDirTrusted } from '../../agent-socket/index.ts';

const PROBE_LIMIT = 800;
/**
 * On Windows the path names a pipe, so there is no file to clear, protect or delete.
 */
const hasSocketFile = process.platform !== 'win32';

function ignoringFailure(step: () => void): void {
  try {
    step();
  } catch {}
}

const somebodyListens = (path: string) =>
  new Promise<boolean>((resolve) => {
    // The `timeout` event doesn't close a socket by itself, so the probe is destroyed here. If a
    // second event calls this again, the promise keeps its first answer.
    const end = (listens: boolean) => {
      probe.destroy();
      resolve(listens);
    };
    const probe = connect({ path, timeout: PROBE_LIMIT }, () => end(true));
    probe.on('error', () => end(false)).on('timeout', () => end(false));
  });

async function clearPlace(path: string): Promise<void> {
  const own = extPrivateSocketDir(path);
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  if (own) {
    // `chmod` would follow a symbolic link and change its target, so it runs only on a real
    // folder.
    if ((await lstat(own)).isDirectory()) await chmod(own, 0o700).catch(() => {});
    if (!privateDirTrusted(own))
      throw new Error(
        mt(
          `套接字目录不安全（不是你自己的私有目录）：${own}`,
          `The socket folder is not safe (it is not your own private folder): ${own}`,
        ),
      );
  }
  const found = await lstat(path).catch(() => null);
  if (!found) return;
  // A socket file left by a crash would make listening fail, yet it looks like one in use. Only a
  // connection attempt tells them apart.
  if (await somebodyListens(path))
    throw new Error(mt('另一个 Lumivane 正在用这个数据目录', 'Another Lumivane is using this data folder'));
  // A path chosen by hand may name one of the user's files by mistake.
  if (found.isSocket() || !process.env.LUMIVANE_SOCKET) await rm(path).catch(() => {});
}

/** The local socket. After a failure it stays down until the next start, and `status` says why. */
export function createSocketServer(path: string, accept: (socket: Socket) => void, changed: () => void) {
  const server = createServer(accept);
  let listenError: string | null = null;

  function fail(error: Error): void {
    listenError = error.message;
    changed();
  }
  server.on('error', fail);

  return {
    status: () => ({ running: server.listening, error: listenError }),

    async listen(): Promise<void> {
      try {
        if (hasSocketFile) await clearPlace(path);
        listenPrivate(server, path, () => {
          if (hasSocketFile) ignoringFailure(() => chmodSync(path, 0o600));
          changed();
        });
      } catch (error) {
        fail(error as Error);
      }
    },

    /** Where this instance never listened, the socket is another's and stays. */
    close(): void {
      if (!server.listening) return;
      server.close();
      if (!hasSocketFile) return;
      ignoringFailure(() => {
        rmSync(path, { force: true });
        const own = extPrivateSocketDir(path);
        // This removes an empty folder only; if anything else lies in it, the call throws and the
        // folder stays.
        if (own) rmdirSync(own);
      });
    },
  };
}
