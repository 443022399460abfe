import { execFile, execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { lstat, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { Agent, type ClientRequest, request } from 'node:http';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { Dav, mergeSyncedFile, needsBase, type SyncState, syncOnce, type WebRequest } from '@lumivane/core/sync';
import { flushFolder } from '../src/main/save/index.ts';
import { nodeLocal } from '../src/main/sync/local.ts';
import { webRequest } from '../src/main/sync/web-request.ts';
import { createSandbox } from '../tests/harness/index.ts';
import { type DavServer, startDav } from '../tests/harness/webdav.ts';
import { sandboxWithSets } from './libraries.ts';
import { middlePair, timed } from './measuring.ts';

type Settings = DavServer['settings'];
const CONNECTIONS = 32;
/** So often is a copy made over a line of so many milliseconds. */
const ROUNDS = new Map([
  [0, 5],
  [20, 3],
]);

async function inParallel<Item>(items: Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  const queue = items.values();
  const worker = async () => {
    for (const item of queue) await work(item);
  };
  await Promise.all(Array.from({ length: CONNECTIONS }, worker));
}

/**
 * Copies files and nothing else. Down, it does what any sync must that may be cut off in the middle and has to know at its
 * next run what was changed since: each file is written beside, flushed and renamed, and its hash, size and time are noted.
 */
function plainClient({ url, user, password, folder }: Settings, delay: number) {
  const agent = new Agent({ keepAlive: true, timeout: 2000 });
  async function ask(method: string, path: string, body?: Buffer): Promise<Buffer> {
    if (delay) await sleep(delay);
    const options = { method, agent, auth: `${user}:${password}`, headers: method === 'PROPFIND' ? { Depth: 1 } : {} };
    return new Promise((resolve, reject) => {
      const chunks: Buffer[] = [];
      const sent: ClientRequest = request(`${url}/${folder}/${encodeURI(path)}`, options, (reply) => {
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
      await ask('MKCOL', '');
      for (const level of Object.values(Object.groupBy(folders, (path) => path.split('/').length)))
        await inParallel(level!, (path) => ask('MKCOL', `${path}/`));
      const files = pathsOf(found.filter((entry) => entry.isFile()));
      await inParallel(files, async (path) => ask('PUT', path, await readFile(join(root, path))));
    },
    async down(root: string) {
      const files: string[] = [];
      const known = new Map<string, object>();
      for (let level = ['']; level.length > 0; ) {
        const next: string[] = [];
        await inParallel(level, async (path) => {
          await mkdir(join(root, path), { recursive: true });
          const [, ...children] = String(await ask('PROPFIND', path)).matchAll(/<D:href>\/[^/]+\/([^<]*)/g);
          for (const [, href] of children) (href!.endsWith('/') ? next : files).push(decodeURIComponent(href!));
        });
        level = next;
      }
      await inParallel(files, async (path) => {
        const bytes = await ask('GET', path);
        const place = join(root, path);
        await writeFile(`${place}.partial`, bytes, { flag: 'wx', flush: true });
        await rename(`${place}.partial`, place);
        const { size, mtimeMs } = await lstat(place);
        known.set(path, { hash: hash('sha256', bytes), size, mtimeMs });
      });
      await inParallel([...new Set(files.map(dirname))], async (path) => flushFolder(join(root, path)));
      return known;
    },
  };
}

/** One run, with what it asked of the server and how many files it read. */
async function run(root: string, settings: Settings, delay = 0, state: SyncState = { files: {} }) {
  const counts = { requests: 0, reads: 0 };
  const delayed: WebRequest = async (call) => {
    counts.requests++;
    if (delay) await sleep(delay);
    return webRequest(call);
  };
  const local = nodeLocal(root);
  const counted =
    <Result>(read: (path: string) => Result) =>
    (path: string) => {
      counts.reads++;
      return read(path);
    };
  const outcome = await syncOnce({
    local: { ...local, read: counted(local.read), hash: counted(local.hash) },
    dav: new Dav(delayed, settings),
    ...{ state, remoteName: 'Server', merge: mergeSyncedFile, keepBase: needsBase },
  });
  return { ...outcome, ...counts };
}

export async function peakMemory(roots: string[], settings: Settings): Promise<number> {
  for (const root of roots) await run(root, settings);
  return process.resourceUsage().maxRSS / 1024;
}

/** Of a process of its own that sends one file of this size up and fetches it into another library. */
async function peakMemoryWith(megabytes: number, settings: Settings): Promise<number> {
  const sandbox = createSandbox();
  const [film, other] = [sandbox.path('one/film'), sandbox.path('other')];
  for (const folder of [dirname(film), other]) mkdirSync(folder);
  writeFileSync(film, '');
  truncateSync(film, megabytes * 2 ** 20);
  const given = JSON.stringify([[dirname(film), other], { ...settings, folder: `film${megabytes}` }]);
  const script = `import(${JSON.stringify(import.meta.url)}).then((bench) => bench.peakMemory(...${given})).then(console.log)`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  execFileSync('cmp', [film, join(other, 'film')]);
  await sandbox.remove();
  return Number(stdout);
}

/** With a server of its own, or with another one: lighttpd sometimes crashes under so many requests, whoever sends them. */
async function onServer<Result>(measure: (server: DavServer) => Promise<Result>): Promise<Result> {
  for (let tries = 3; ; tries--) {
    await using server = await startDav({
      skip(reason) {
        throw new Error(String(reason));
      },
    });
    try {
      return await measure(server);
    } catch (error) {
      // Its connections break a moment before its end is known.
      await sleep(1000);
      if (tries === 1 || !server.crashed) throw error;
    }
  }
}

export default async function* measure() {
  const sandbox = sandboxWithSets(100);
  let folders = 0;
  const newFolder = () => {
    mkdirSync(sandbox.path(`copy${++folders}`));
    return sandbox.path(`copy${folders}`);
  };

  for (const [delay, rounds] of ROUNDS) {
    const [ups, downs]: [[number, number][], [number, number][]] = [[], []];
    for (let round = 0; round < rounds; round++) {
      const [plainUp, up, plainDown, down] = await onServer(async ({ settings }) => {
        const plain = plainClient({ ...settings, folder: 'plain' }, delay);
        return [
          await timed(() => plain.up(sandbox.library)),
          await timed(() => run(sandbox.library, settings, delay)),
          await timed(() => plain.down(newFolder())),
          await timed(() => run(newFolder(), settings, delay)),
        ] as const;
      });
      ups.push([up, plainUp]);
      downs.push([down, plainDown]);
    }
    yield { name: `10,000 files up, ${delay} ms away`, ...middlePair(ups), unit: 'ms', aim: 1.3 };
    yield { name: `down into an empty library, ${delay} ms away`, ...middlePair(downs), unit: 'ms', aim: 1.3 };
  }

  const { result, requests, reads, baseline } = await onServer(async ({ settings, folder }) => {
    const { state } = await run(sandbox.library, settings);
    const found = await readdir(folder, { recursive: true, withFileTypes: true });
    const baseline = found.filter((entry) => entry.isDirectory()).length + 1;
    return { ...(await run(sandbox.library, settings, 0, state)), baseline };
  });
  yield { name: 'a run without changes', value: result.ms, unit: 'ms' };
  yield { name: 'its requests, against one a folder', value: requests, baseline, unit: 'requests', aim: 1 };
  yield { name: 'files that it reads', value: reads, unit: 'files', aim: 0 };

  const [small, large] = await onServer(async ({ settings }) => [
    await peakMemoryWith(128, settings),
    await peakMemoryWith(1024, settings),
  ]);
  yield {
    name: 'peak memory for a 1 GB source, against 128 MB',
    value: large!,
    baseline: small!,
    unit: 'MB',
    aim: 1.3,
  };
}
