/*
 * Runs a real WebDAV server as a child process for a test, until the test disposes of it.
 * `startDav` makes a temporary folder, has the chosen entry of `SERVERS` write its configuration
 * there and return a command line, starts that program from the unpacked packages and asks it over
 * HTTP until it answers. The caller gets the settings for a client and the path of the same files
 * on disk, so a test can work from both sides.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { TestContext } from 'vitest';
import { inProject } from './project.ts';

const unpacked = (...path: string[]) => inProject('.peers', 'servers', ...path);
const [user, password] = ['me', 'pass wört'];
const isRoot = process.getuid?.() === 0;

/** Each gives its command line, after writing what it needs into the folder `home`. */
type Start = (at: { home: string; root: string; port: number; write(name: string, text: string): string }) => string[];

/**
 * The first item of each command line is the program's path below the unpacked folder. lighttpd
 * and rclone ask for the user and password; the configurations of apache2 and nginx set up no
 * login.
 */
const SERVERS = {
  lighttpd: ({ home, root, port, write }) => [
    ...['usr/sbin/lighttpd', '-D', '-m', unpacked('usr/lib/lighttpd'), '-f'],
    write(
      'conf',
      `server.modules = ("mod_auth", "mod_authn_file", "mod_webdav")
      server.bind = "127.0.0.1"
      server.port = ${port}
      server.document-root = "${root}"
      server.upload-dirs = ("${home}")
      server.stat-cache-engine = "disable"
      server.max-keep-alive-requests = 10000
      # It keeps each file open for a while after sending it, and crashes when it may open no more.
      server.max-fds = 65535
      webdav.activate = "enable"
      auth.backend = "plain"
      auth.backend.plain.userfile = "${write('users', `${user}:${password}\n`)}"
      auth.require = ("/" => ("method" => "basic", "realm" => "dav", "require" => "valid-user"))`,
    ),
  ],
  apache2: ({ home, root, port, write }) => [
    ...['usr/sbin/apache2', '-DFOREGROUND', '-d', home, '-f'],
    write(
      'conf',
      `${['mpm_event', 'authz_core', 'dav', 'dav_fs'].map((name) => `LoadModule ${name}_module ${unpacked(`usr/lib/apache2/modules/mod_${name}.so`)}`).join('\n')}
      ${isRoot ? 'User nobody\nGroup nogroup' : ''}
      ServerName localhost
      Listen 127.0.0.1:${port}
      DefaultRuntimeDir ${home}
      PidFile ${home}/pid
      ErrorLog ${home}/log
      DavLockDB ${home}/locks
      DocumentRoot ${root}
      <Directory ${root}>
        Dav On
      </Directory>`,
    ),
  ],
  nginx: ({ home, root, port, write }) => [
    ...['usr/sbin/nginx', '-e', 'stderr', '-p', home, '-c'],
    write(
      'conf',
      `load_module ${unpacked('usr/lib/nginx/modules/ngx_http_dav_ext_module.so')};
      daemon off; master_process off; pid ${home}/pid; events {}
      http {
        access_log off;
        ${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((kind) => `${kind}_temp_path ${home}/${kind};`).join(' ')}
        server {
          listen 127.0.0.1:${port}; root ${root};
          dav_methods PUT DELETE MKCOL MOVE; dav_ext_methods PROPFIND OPTIONS;
        }
      }`,
    ),
  ],
  rclone: ({ root, port }) => [
    ...['usr/bin/rclone', 'serve', 'webdav', root, '--addr', `127.0.0.1:${port}`],
    ...['--user', user, '--pass', password, '--dir-cache-time', '0s'],
  ],
} satisfies Record<string, Start>;

export type DavServerName = keyof typeof SERVERS;

/**
 * Port 0 has the system choose a free one. It is released before the return, as the server has to
 * bind it itself.
 */
async function unusedPort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}

/** A real WebDAV server on loopback, over a new folder. Without it the test is skipped. */
export async function startDav(test: Pick<TestContext, 'skip'>, name: DavServerName = 'lighttpd') {
  // `skip` throws, so nothing below is created for a server that isn't there.
  if (!['bin', 'sbin'].some((folder) => existsSync(unpacked('usr', folder, name))))
    test.skip(`${name} is missing; "npm run peers" fetches it`);
  // A server that gives up root's rights can't reach into a test's own folder.
  const home = mkdtempSync(join(name === 'apache2' ? '/tmp' : tmpdir(), 'kq-dav-'));
  const root = join(home, 'files');
  mkdirSync(root);
  // `mkdtempSync` lets nobody but the owner in, and the umask trims what `mkdirSync` grants.
  // Started by root, apache2 serves as `nobody` and must still write here.
  for (const folder of [home, root]) chmodSync(folder, 0o777);
  const write = (file: string, text: string) => {
    writeFileSync(join(home, file), `${text}\n`);
    return join(home, file);
  };
  const port = await unusedPort();
  const [program, ...args] = SERVERS[name]({ home, root, port, write });
  // The unpacked programs find their shared libraries through this list, since they aren't
  // installed where the system looks.
  const libraries = readdirSync(unpacked('usr/lib')).map((folder) => unpacked('usr/lib', folder));
  const server = spawn(unpacked(program!), args, {
    env: { HOME: home, LD_LIBRARY_PATH: libraries.join(delimiter) },
    stdio: ['ignore', 'ignore', 'pipe'],
    detached: name === 'apache2',
  });
  let output = '';
  // Reading also keeps the pipe from filling up, which would block a talkative server.
  server.stderr.on('data', (text) => (output += text));
  // A test process that exits early never gets to the disposal; this handler then ends the server.
  const kill = () => void server.kill();
  process.on('exit', kill);
  // Listens from the start: if the server exited before anyone listened, the wait in the disposal
  // would never end.
  const ended = once(server, 'exit');

  const url = `http://127.0.0.1:${port}`;
  // Any answer will do, even a 401 for the missing password, as `fetch` rejects only when no
  // response comes.
  while (!(await fetch(url, { method: 'OPTIONS' }).catch(() => null))) {
    if (server.exitCode !== null) throw new Error(`${name} did not start: ${output}`);
    await sleep(20);
  }
  return {
    /** What `sync:configure` and `Dav` take. */
    settings: { url, user, password, folder: 'lumivane' },
    /** Where the sync folder lies on this disk. */
    folder: join(root, 'lumivane'),
    async [Symbol.asyncDispose]() {
      process.off('exit', kill);
      // apache2 has worker processes, which its parent ends on SIGTERM and would leave behind on
      // SIGKILL. The others can be killed outright.
      server.kill(name === 'apache2' ? 'SIGTERM' : 'SIGKILL');
      // The folder goes only after the server, which could otherwise still write into it.
      await ended;
      rmSync(home, { recursive: true, force: true });
    },
  };
}

export type DavServer = Awaited<ReturnType<typeof startDav>>;
