/*
 * Keeps a `cloudflared` process running towards a local port and tells listeners how it fares.
 * `startTunnel` downloads the program if needed and calls `launch`, which reads the public address
 * from the output; an exit while the tunnel is still wanted leads to a new `launch` after a
 * growing wait. `wanted` holds what was asked for and `child` the process whose events count, so
 * late events of an abandoned process change nothing but its release. Every change of state passes
 * through `set`.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { chmod, mkdir, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { TunnelState } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

/** Describes the newest release of the tunnel's client, with the digest of each file. */
const RELEASE = 'https://api.github.com/repos/cloudflare/cloudflared/releases/latest';
/**
 * The lookahead refuses an address that runs on into a longer host name.
 */
const ADDRESS = /https:\/\/[a-z\d-]+\.trycloudflare\.com(?![\w.-])/;
/**
 * In bytes. A file of this size or less counts as not installed and is downloaded anew.
 */
const SMALLEST_PROGRAM = 1_000_000;
/**
 * In characters. Just the tail of the output is kept, so a tunnel that runs for days does not fill
 * the memory.
 */
const KEPT_OUTPUT = 8000;

const OFF: TunnelState = { state: 'off', url: null, error: null, progress: 0 };

/**
 * Every processor but arm64 gets the amd64 build, and every system but macOS and Windows the Linux
 * one: darwin with arm64 gives "cloudflared-darwin-arm64.tgz".
 */
export function assetName(platform: NodeJS.Platform, arch: string): string {
  const processor = arch === 'arm64' ? 'arm64' : 'amd64';
  if (platform === 'darwin') return `cloudflared-darwin-${processor}.tgz`;
  return platform === 'win32' ? `cloudflared-windows-${processor}.exe` : `cloudflared-linux-${processor}`;
}

export interface TunnelPorts {
  /** Where the program lies. */
  folder: string;
  fetch(url: string): Promise<Response>;
  /** Starts a program that ends with the application, also when that crashes. */
  start(spawn: () => ChildProcess): ChildProcess;
  /**
   * Called when a child has exited or could not be started, also for one that `stopTunnel` has
   * already let go.
   */
  released(child: ChildProcess): void;
}

/** The wait before the n-th new start in a row. */
export const restartWait = (retry: number): number =>
  retry <= 1 ? 500 : Math.min(60_000, 2000 * 2 ** Math.min(retry - 1, 5));

/** A public address for this computer through a free tunnel that needs no account. */
export function createTunnel({ folder, fetch, start, released }: TunnelPorts) {
  const program = join(folder, process.platform === 'win32' ? 'cloudflared.exe' : 'cloudflared');
  const listeners = new Set<(state: TunnelState) => void>();
  let current = OFF;
  let child: ChildProcess | undefined;
  let wanted = false;
  let port = 0;
  let retry = 0;
  let timer: NodeJS.Timeout | undefined;
  // Set while a download runs, so that a second start waits for the same one.
  let fetching: Promise<void> | undefined;

  function set(change: Partial<TunnelState>): void {
    current = { ...current, ...change };
    for (const listener of listeners) listener(current);
  }

  const isThere = () => (statSync(program, { throwIfNoEntry: false })?.size ?? 0) > SMALLEST_PROGRAM;

  async function get(url: string): Promise<Response> {
    const answer = await fetch(url);
    if (!answer.ok || !answer.body) throw new Error(tx('下载通道程序失败（{status}）', { status: answer.status }));
    return answer;
  }

  /** The file's address and digest, both of one release. */
  async function release(name: string): Promise<{ url: string; digest: string }> {
    const about: unknown = await (await get(RELEASE)).json();
    const assets = isRecord(about) && Array.isArray(about.assets) ? about.assets : [];
    const asset = assets.find((one) => isRecord(one) && one.name === name);
    // An absent asset turns into the text "undefined", which fails the pattern just as a missing
    // digest does. Either way nothing is installed.
    const digest = /^sha256:([\da-f]{64})$/i.exec(String(asset?.digest))?.[1];
    if (!digest) throw new Error(tx('发布者没有给出通道程序的校验值，没有安装'));
    return { url: String(asset.browser_download_url), digest: digest.toLowerCase() };
  }

  // Writes beside the final name and installs after the digest has matched, so a download that
  // broke off is not taken for the program.
  async function download(): Promise<void> {
    set({ state: 'downloading', progress: 0, error: null });
    await mkdir(folder, { recursive: true });
    const name = assetName(process.platform, process.arch);
    const { url, digest } = await release(name);
    const answer = await get(url);
    // A missing header gives 0, and the progress then stays at 0.
    const total = Number(answer.headers.get('content-length'));
    const part = join(folder, `${name}.part`);
    const hash = createHash('sha256');
    let received = 0;
    {
      // The handle closes at the end of this block, before the file is removed or renamed; Windows
      // can refuse both for an open file.
      await using file = await open(part, 'w', 0o644);
      for await (const chunk of answer.body!) {
        // On an open handle this writes from the current position, so the chunks follow one
        // another.
        await file.writeFile(chunk);
        hash.update(chunk);
        received += chunk.length;
        const progress = total ? Math.round((received / total) * 100) : 0;
        // After `stopTunnel` the download goes on silently, so its progress does not disturb the
        // state `off`.
        if (wanted && progress !== current.progress) set({ progress });
      }
      await file.sync();
    }
    if (hash.digest('hex') !== digest) {
      await rm(part);
      throw new Error(tx('下载到的通道程序和发布者给的校验值对不上，没有安装'));
    }
    await install(part, name);
  }

  async function install(part: string, name: string): Promise<void> {
    let made = part;
    const unpacked = join(folder, 'x');
    if (name.endsWith('.tgz')) {
      // An earlier attempt may have left this folder behind, and `mkdir` would fail on it.
      await rm(unpacked, { recursive: true, force: true });
      await mkdir(unpacked);
      await promisify(execFile)('tar', ['-xzf', part, '-C', unpacked]);
      made = join(unpacked, 'cloudflared');
    }
    // Made executable before the rename, so the final name does not stand for a file that cannot
    // run.
    await chmod(made, 0o755);
    await rename(made, program);
    if (made === part) return;
    await Promise.all([unpacked, part].map((path) => rm(path, { recursive: true, force: true })));
  }

  function launch(): void {
    // Both `startTunnel` and the restart timer come here; the guard prevents a second process and
    // a start after a stop.
    if (!wanted || child) return;
    set({ state: 'starting', url: null, error: null });
    const args = ['tunnel', '--no-autoupdate', '--url', `http://127.0.0.1:${port}`];
    const detached = process.platform !== 'win32';
    const own = start(() => spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], detached, windowsHide: true }));
    child = own;
    let output = '';
    let url: string | undefined;
    const hear = (chunk: Buffer) => {
      if (child !== own) return;
      // Chunks can split an address or a message, so the search runs over the joined text.
      output = (output + chunk).slice(-KEPT_OUTPUT);
      url ??= ADDRESS.exec(output)?.[0];
      // The address alone is not enough: the connection must be registered too. Only then is
      // `retry` reset, so starts that never get this far wait longer each time.
      if (url && current.state !== 'ready' && output.includes('Registered tunnel connection')) {
        retry = 0;
        set({ state: 'ready', url, error: null });
      }
      if (current.state !== 'ready' && /429 Too Many Requests|rate limit/i.test(output))
        set({ error: tx('Cloudflare 暂时限制了新建通道，稍后自动重试') });
    };
    own.stdout?.on('data', hear);
    own.stderr?.on('data', hear);
    own.on('error', (error) => {
      // `error` can also come from a process that did start, such as a failed kill. With a pid the
      // `exit` handler takes care of it.
      if (own.pid !== undefined) return;
      released(own);
      if (child !== own) return;
      child = undefined;
      wanted = false;
      set({ state: 'error', url: null, error: `${tx('通道程序启动失败：')}${error.message}` });
    });
    own.on('exit', () => {
      released(own);
      if (child !== own) return;
      child = undefined;
      if (!wanted) return;
      retry++;
      set({ state: 'starting', url: null, error: retry > 2 ? tx('外网通道断了，正在重建…') : null });
      // The waits are 500, 4000, 8000, 16000 and 32000 ms, then 60000 from the sixth on. The
      // message above appears from the third exit in a row.
      timer = setTimeout(launch, restartWait(retry));
    });
  }

  return {
    tunnelState: (): TunnelState => current,
    onTunnel(listener: (state: TunnelState) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async startTunnel(to: number): Promise<void> {
      port = to;
      if (wanted && child) return;
      wanted = true;
      try {
        if (!isThere()) fetching ??= download().finally(() => (fetching = undefined));
        await fetching;
      } catch (error) {
        wanted = false;
        const why = error instanceof Error ? error.message : String(error);
        return set({ state: 'error', url: null, error: `${why}${tx('（检查网络后重新打开开关）')}` });
      }
      // A restart may be pending; it is dropped because the launch happens now.
      clearTimeout(timer);
      // If `stopTunnel` was called during the download, `wanted` is false and this does nothing.
      launch();
    },
    stopTunnel(): void {
      wanted = false;
      clearTimeout(timer);
      child?.kill();
      // Cleared before the exit arrives, so the handler does not take it for a broken tunnel and
      // start again.
      child = undefined;
      retry = 0;
      if (current.state !== 'off') set(OFF);
    },
  };
}
