/*
 * Compares `syncOnce` with a plain WebDAV client that does only the necessary work, over the same
 * library and with the same delay before each request. Each round sends the library up and then
 * fetches it into a new folder, with one server for each client, and the pairs of times are
 * reduced by `middlePair`. After that, a second run that starts from the `reached` of a first one
 * shows what a sync without changes costs in requests and reads. Last comes peak memory, taken in
 * child processes that import this module and call `memoryToSync`.
 */
import { execFile, execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { lstat, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { Agent, type ClientRequest, request } from 'node:http';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { Dav, mergeSyncedFile, needsBase, type Reached, syncOnce, type WebRequest } from '@lumivane/core/sync';
import { flushFolder } from '../src/main/save/index.ts';
import { nodeLocal } from '../src/main/sync/local.ts';
import { webRequest } from '../src/main/sync/web-request.ts';
import { createSandbox } from '../tests/harness/index.ts';
import { type DavServer, startDav } from '../tests/harness/webdav.ts';
import { sandboxWithSets } from './libraries.ts';
import { middlePair, orSkip, peakMemory, timed } from './measuring.ts';

type Settings = DavServer['settings'];
const CONNECTIONS = 32;
/** So often is a copy made over a line of so many milliseconds. */
const ROUNDS = new Map([
  [0, 7],
  [20, 1],
]);

async function inParallel<Item>(items: Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  // All workers draw from this one iterator, so each item is handed out once and a slow one holds
  // up only its own worker. If `work` fails, the whole call rejects at once, but the other workers
  // go on with what is left.
  const queue = items.values();
  const worker = async () => {
    for (const item of queue) await work(item);
  };
  await Promise.all(Array.from({ length: CONNECTIONS }, worker));
}

/**
 * Copies files and does what any sync must that may be cut off in the middle: it notes the hash, size and time of each, to
 * know at its next run what was changed since, writes over nothing there, and here writes beside, flushes and renames.
 */
function plainClient({ url, user, password, folder }: Settings, delay: number) {
  // Sockets stay open between requests, so that a file does not pay for a connection of its own.
  const agent = new Agent({ keepAlive: true, timeout: 2000 });
  // Depth 1 lists a folder with its direct children only. `If-None-Match: *` lets the server
  // refuse a PUT where something already exists, which is how nothing there is written over.
  const conditions: Record<string, object> = { PROPFIND: { Depth: 1 }, PUT: { 'If-None-Match': '*' } };
  const known = new Map<string, object>();
  async function note(path: string, place: string, bytes: Buffer): Promise<void> {
    const { size, mtimeMs } = await lstat(place);
    known.set(path, { hash: hash('sha256', bytes), size, mtimeMs });
  }
  async function ask(method: string, path: string, body?: Buffer): Promise<Buffer> {
    // Stands for the distance to the server: each request waits once, so 320 requests over 32
    // workers at 20 ms wait about 200 ms in all.
    if (delay) await sleep(delay);
    const options = { method, agent, auth: `${user}:${password}`, headers: { ...conditions[method] } };
    return new Promise((resolve, reject) => {
      const chunks: Buffer[] = [];
      const sent: ClientRequest = request(`${url}/${folder}/${encodeURI(path)}`, options, (reply) => {
        // The reply is still read to its end after a failure, and the later `resolve` then has no
        // effect, as a promise settles only once.
        if (reply.statusCode! >= 300) reject(new Error(`${method} ${path}: ${reply.statusCode}`));
        reply.on('data', (chunk) => chunks.push(chunk)).on('end', () => resolve(Buffer.concat(chunks)));
      });
      sent.on('error', reject).end(body);
    });
  }
  return {
    async up(root: string) {
      const found = await readdir(root, { recursive: true, withFileTypes: true });
      const pathsOf = (entries: typeof found) =>
        entries
          .map(({ parentPath, name }) => relative(root, join(parentPath, name)))
          .filter((path) => !path.startsWith('.sync'));
      const folders = pathsOf(found.filter((entry) => entry.isDirectory()));
      // The empty path is the library's own folder on the server, which has to exist before
      // anything can go into it.
      await ask('MKCOL', '');
      // A folder can be made only inside one that exists, so they go level by level: `a` is in
      // group 1, `a/b` in group 2. Keys that are whole numbers come out in ascending order,
      // whatever order `readdir` gave, and within a level the order does not matter.
      for (const level of Object.values(Object.groupBy(folders, (path) => path.split('/').length)))
        await inParallel(level!, (path) => ask('MKCOL', `${path}/`));
      const files = pathsOf(found.filter((entry) => entry.isFile()));
      await inParallel(files, async (path) => {
        const place = join(root, path);
        const bytes = await readFile(place);
        await ask('PUT', path, bytes);
        // Noted only after the server took the file; a PUT that fails leaves no entry in `known`.
        await note(path, place, bytes);
      });
    },
    async down(root: string) {
      const files: string[] = [];
      // Walks the server's tree by levels: the folders found in one level are the next one to
      // list, and the loop ends at a level without subfolders. Files are only gathered here, so
      // every local folder exists before the first file is written.
      for (let level = ['']; level.length > 0; ) {
        const next: string[] = [];
        await inParallel(level, async (path) => {
          await mkdir(join(root, path), { recursive: true });
          // The first match is the listed folder itself and is dropped. The pattern also cuts off
          // the first segment of the path, so `/lib/Set%201/cards/` yields `Set%201/cards/`, which
          // becomes `Set 1/cards/` once decoded.
          const [, ...children] = String(await ask('PROPFIND', path)).matchAll(/<D:href>\/[^/]+\/([^<]*)/g);
          for (const [, href] of children) (href!.endsWith('/') ? next : files).push(decodeURIComponent(href!));
        });
        level = next;
      }
      await inParallel(files, async (path) => {
        const bytes = await ask('GET', path);
        const place = join(root, path);
        // The bytes are flushed before the rename, so that the final name never stands for a
        // half-written file after a crash. With `wx`, a leftover `.partial` is an error and is not
        // written over.
        await writeFile(`${place}.partial`, bytes, { flag: 'wx', flush: true });
        await rename(`${place}.partial`, place);
        await note(path, place, bytes);
      });
      // A rename is lasting only once its folder is flushed too. Doing this at the end, through a
      // set, flushes each folder once and not once for each file.
      await inParallel([...new Set(files.map(dirname))], async (path) => flushFolder(join(root, path)));
    },
  };
}

/** One run, with what it asked of the server and how many files it read. */
async function run(root: string, settings: Settings, delay = 0, { state }: Reached = { state: { files: {} } }) {
  const counts = { requests: 0, reads: 0 };
  const delayed: WebRequest = async (call) => {
    // Counted as the call comes in, so a request that fails counts as well.
    counts.requests++;
    if (delay) await sleep(delay);
    return webRequest(call);
  };
  const local = nodeLocal(root);
  // Wraps a function that takes a path, counts the call and hands its result on untouched, be it a
  // promise or not. `read` and `hash` share the one counter, because both have to go through a
  // file's contents.
  const counted =
    <Result>(read: (path: string) => Result) =>
    (path: string) => {
      counts.reads++;
      return read(path);
    };
  // Nothing is saved: what the run reached is in its outcome, and a caller who wants to continue
  // passes that outcome back in. Without it the state names no files, as at a first sync.
  const outcome = await syncOnce({
    local: { ...local, read: counted(local.read), hash: counted(local.hash) },
    dav: new Dav(delayed, settings),
    states: { read: async () => state, save: async () => {} },
    ...{ remoteName: 'Server', merge: mergeSyncedFile, keepBase: needsBase },
  });
  return { ...outcome, ...counts };
}

/**
 * Exported because the child process calls it by name. The roots are synced in turn with the same
 * server folder: the first sends its files up, the second is empty and receives them. A process's
 * peak never falls again, hence a process for each size.
 */
export async function memoryToSync(roots: string[], settings: Settings): Promise<number> {
  for (const root of roots) await run(root, settings);
  return peakMemory();
}

/** Of a process of its own that sends one file of this size up and fetches it into another library. */
async function memoryToSyncFilm(megabytes: number, settings: Settings): Promise<number> {
  const sandbox = createSandbox();
  const [film, other] = [sandbox.path('one/film'), sandbox.path('other')];
  for (const folder of [dirname(film), other]) mkdirSync(folder);
  writeFileSync(film, '');
  // Extends the empty file to its full size without writing the contents, which then read as
  // zeros: 128 MB are 134,217,728 bytes.
  truncateSync(film, megabytes * 2 ** 20);
  // Each size gets a server folder of its own, such as `film128`, so that the larger film does not
  // meet the smaller one under the same name. The outer array holds the two arguments that the
  // script spreads into the call.
  const given = JSON.stringify([[dirname(film), other], { ...settings, folder: `film${megabytes}` }]);
  const script = `import(${JSON.stringify(import.meta.url)}).then((bench) => bench.memoryToSync(...${given})).then(console.log)`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  // `cmp` exits with an error when the files differ, and this then throws, so a figure is given
  // only for a film that arrived whole.
  execFileSync('cmp', [film, join(other, 'film')]);
  await sandbox.remove();
  return Number(stdout);
}

const startServer = () => startDav(orSkip);

/** By turns one of them comes first: the second one meets a disk that is still busy. */
async function timedBoth(round: number, ours: () => unknown, plain: () => unknown): Promise<[number, number]> {
  // Odd rounds start with ours, even ones with the plain client, so over seven rounds the plain
  // one leads four times. The pair is in the same order either way: ours, then plain.
  if (round % 2) return [await timed(ours), await timed(plain)];
  const baseline = await timed(plain);
  return [await timed(ours), baseline];
}

export default async function* measure() {
  const sandbox = sandboxWithSets(100);
  let folders = 0;
  // A new number each time, since a download must find nothing there: the plain client would not
  // write over it, and ours would have less to fetch.
  const newFolder = () => {
    mkdirSync(sandbox.path(`copy${++folders}`));
    return sandbox.path(`copy${folders}`);
  };

  for (const [delay, rounds] of ROUNDS) {
    const [ups, downs]: [[number, number][], [number, number][]] = [[], []];
    for (let round = 0; round < rounds; round++) {
      // Each has its own: no server may open all files of both.
      await using forPlain = await startServer();
      await using forOurs = await startServer();
      const plain = plainClient(forPlain.settings, delay);
      const ours = (root: string) => run(root, forOurs.settings, delay);
      ups.push(
        await timedBoth(
          round,
          () => ours(sandbox.library),
          () => plain.up(sandbox.library),
        ),
      );
      // Has to follow the upload of the same round, as each client fetches what it has just put on
      // its own server.
      downs.push(
        await timedBoth(
          round,
          () => ours(newFolder()),
          () => plain.down(newFolder()),
        ),
      );
    }
    yield { name: `10,000 files up, ${delay} ms away`, ...middlePair(ups), unit: 'ms', aim: 1.3 };
    yield { name: `down into an empty library, ${delay} ms away`, ...middlePair(downs), unit: 'ms', aim: 1.3 };
  }

  await using server = await startServer();
  // Fills the server and gives the state from which the next run starts; only that second run is
  // reported.
  const { reached } = await run(sandbox.library, server.settings);
  const found = await readdir(server.folder, { recursive: true, withFileTypes: true });
  // `readdir` does not list the folder it starts from, so one is added for it: 200 folders found
  // make a baseline of 201 requests.
  const baseline = found.filter((entry) => entry.isDirectory()).length + 1;
  const { result, requests, reads } = await run(sandbox.library, server.settings, 0, reached);
  yield { name: 'a run without changes', value: result.ms, unit: 'ms' };
  yield { name: 'its requests, against one a folder', value: requests, baseline, unit: 'requests', aim: 1 };
  yield { name: 'files that it reads', value: reads, unit: 'files', aim: 0 };

  const small = await memoryToSyncFilm(128, server.settings);
  const large = await memoryToSyncFilm(1024, server.settings);
  yield {
    name: 'peak memory for a 1 GB source, against 128 MB',
    value: large,
    baseline: small,
    unit: 'MB',
    aim: 1.3,
  };
}
