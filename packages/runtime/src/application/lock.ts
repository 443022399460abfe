import { lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { homedir, tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import type { SecondLaunch } from '../types.ts';
import { isReady, tellApp } from './events.ts';
import { getFolder } from './folders.ts';
import { isQuitting } from './quit.ts';

/**
 * One data folder belongs to one running application. True when this process has it; false when another one has,
 * which then has received this launch as `secondLaunch`, and this process should exit.
 */
export async function takeInstanceLock(data: unknown = null): Promise<boolean> {
  const folder = getFolder('userData');
  mkdirSync(folder, { recursive: true });
  const address = lockAddress(folder);
  const launch: SecondLaunch = { args: process.argv.slice(1), folder: process.cwd(), data };
  for (;;) {
    if (await holdLock(address)) return true;
    if ((await handOver(address, launch)) || (await tookLeftover(address, launch))) return false;
  }
}

/** Makes the folder; false when it is another user's, who could keep this one from starting or hear what it opens. */
function isOwn(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const found = lstatSync(folder);
    return found.isDirectory() && found.uid === userInfo().uid && (found.mode & 0o022) === 0;
  } catch {
    return false;
  }
}

export function lockAddress(folder: string, platform = process.platform): string {
  // Imported by its name, this module would hold up every start.
  const id = () => process.getBuiltinModule('node:crypto').hash('sha256', folder).slice(0, 24);
  if (platform === 'win32') return `\\\\.\\pipe\\lumivane-${id()}`;
  const near = join(folder, 'instance.sock');
  if (Buffer.byteLength(near) < 100) return near;
  // Socket addresses are short, data folders may lie deep.
  const places = [join(tmpdir(), `lumivane-${userInfo().uid}`), join(homedir(), '.lumivane')];
  const own = places.find(isOwn);
  if (!own) throw new Error(`No other user may be able to write into ${places[0]}. Remove it, then try again.`);
  return join(own, id());
}

/** Milliseconds after which a launch that waits for this process's end is looked at again. */
const WAIT = 250;

let lock: Server | undefined;

/** Lets the next one have the data folder, who may be in this very process. */
export const releaseInstanceLock = (): void => void lock?.close();

function holdLock(address: string): Promise<boolean> {
  const server = createServer((socket) => receive(socket));
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
    );
    server.listen(address, () => {
      server.unref();
      lock = server;
      resolve(true);
    });
  });
}

function receive(socket: Socket): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('error', () => {});
  socket.on('data', (part) => {
    text += part;
    if (text.endsWith('\n')) answer(socket, JSON.parse(text));
  });
}

function answer(socket: Socket, launch: SecondLaunch): void {
  let isEnding = () => false;
  if (isReady() && !isQuitting())
    tellApp('launchWaits', launch, (ask) => {
      isEnding = ask;
    });
  const decide = () => {
    // One that comes while this application quits waits for its end, and then has the lock.
    if (isQuitting() || socket.destroyed) return;
    if (isEnding()) return void setTimeout(decide, WAIT).unref();
    socket.end('taken\n');
    if (isReady()) tellApp('secondLaunch', launch);
  };
  decide();
}

/** False when nobody listens any more. */
function handOver(address: string, launch: SecondLaunch): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(`${JSON.stringify(launch)}\n`));
    socket.on('data', () => resolve(true));
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(false));
  });
}

/**
 * Clears what a crash left behind. It is moved aside and asked once more before it goes, since another process
 * may have taken the lock a moment ago.
 */
async function tookLeftover(address: string, launch: SecondLaunch): Promise<boolean> {
  if (process.platform === 'win32') return false;
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
    const alive = await handOver(aside, launch);
    if (alive) renameSync(aside, address);
    else rmSync(aside);
    return alive;
  } catch {
    return false;
  }
}
