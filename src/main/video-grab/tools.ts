import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { BrowserEvents, GrabTools } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { windowsProgram } from '@lumivane/runtime';
import { which } from '../commands/index.ts';

type Progress = BrowserEvents['grab:install'][0];

export interface ToolPorts {
  folder: string;
  fetch(url: string): Promise<Response>;
  report(progress: Progress): void;
}

/** `sums` lists the publisher's SHA-256; without it that lies beside the file, wherever the address leads. */
interface Release {
  url: string;
  sums?: string;
}

const { platform, arch } = process;
const SYSTEM_DIRS =
  platform === 'win32' ? [] : ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', join(homedir(), '.local/bin')];
const REPORT_EVERY = 200;

const exe = (name: string) => (platform === 'win32' ? `${name}.exe` : name);
const run = promisify(execFile);

function ytdlpRelease(): Release {
  const names: Partial<Record<NodeJS.Platform, string>> = {
    darwin: 'yt-dlp_macos',
    win32: 'yt-dlp.exe',
    linux: arch === 'arm64' ? 'yt-dlp_linux_aarch64' : 'yt-dlp_linux',
  };
  if (!names[platform]) throw new Error(tx('这个系统上没有现成的 yt-dlp'));
  const latest = 'https://github.com/yt-dlp/yt-dlp/releases/latest/download';
  return { url: `${latest}/${names[platform]}`, sums: `${latest}/SHA2-256SUMS` };
}

function ffmpegRelease(): Release {
  const builds = 'https://github.com/yt-dlp/FFmpeg-Builds/releases/download/latest';
  if (platform === 'win32')
    return { url: `${builds}/ffmpeg-master-latest-win64-gpl.zip`, sums: `${builds}/checksums.sha256` };
  if (platform !== 'darwin' && platform !== 'linux') throw new Error(tx('这个系统上没有现成的 ffmpeg'));
  const [system, processor] = [platform === 'darwin' ? 'macos' : 'linux', arch === 'arm64' ? 'arm64' : 'amd64'];
  const kind = system === 'macos' && processor === 'arm64' ? 'snapshot' : 'release';
  return { url: `https://ffmpeg.martin-riedl.de/redirect/latest/${system}/${processor}/${kind}/ffmpeg.zip` };
}

export type Tools = ReturnType<typeof createTools>;

export function createTools({ folder, fetch, report }: ToolPorts) {
  const own = (name: string) => join(folder, exe(name));
  let installing: Promise<void> | undefined;

  /** A yt-dlp of the computer's own is never used: it is mostly too old for the sites. */
  const tools = (): GrabTools => ({
    ytdlp: existsSync(own('yt-dlp')) ? own('yt-dlp') : null,
    ffmpeg: existsSync(own('ffmpeg')) ? own('ffmpeg') : (which('ffmpeg', SYSTEM_DIRS) ?? null),
  });

  async function fetchTo({ url, sums }: Release, target: string, stage: Progress['stage']): Promise<void> {
    const failed = (status: string | number) => new Error(tx('下载 {stage} 失败（{status}）', { stage, status }));
    async function get(address: string): Promise<Response> {
      const reply = await fetch(address).catch((error) => Promise.reject(failed(error.cause?.code ?? error.message)));
      if (!reply.ok || !reply.body) throw failed(reply.status);
      return reply;
    }
    const reply = await get(url);
    const total = Number(reply.headers.get('content-length'));
    const hash = createHash('sha256');
    const part = `${target}.part`;
    let [received, reported] = [0, 0];
    {
      await using file = await open(part, 'w', 0o644);
      for await (const chunk of reply.body!) {
        await file.writeFile(chunk);
        hash.update(chunk);
        received += chunk.length;
        if (Date.now() - reported <= REPORT_EVERY) continue;
        reported = Date.now();
        report({ stage, received, total });
      }
      await file.sync();
    }
    const lines = (await (await get(sums ?? `${reply.url}.sha256`)).text()).trim().split(/\r?\n/);
    const line = sums ? lines.find((line) => line.split(/[ *]+/)[1] === url.split('/').at(-1)) : lines[0];
    if (line?.slice(0, 64).toLowerCase() !== hash.digest('hex')) {
      await rm(part);
      throw new Error(tx('下载到的 {stage} 和发布者给的校验值对不上，没有安装。请再试一次', { stage }));
    }
    await chmod(part, 0o755);
    await rename(part, target);
    report({ stage, received, total: total || received });
  }

  async function unzipTool(archive: string): Promise<void> {
    const unpacked = join(folder, 'unzip-tmp');
    const clear = () => rm(unpacked, { recursive: true, force: true });
    await clear();
    await mkdir(unpacked);
    try {
      const unpacking =
        platform === 'win32'
          ? run(windowsProgram('tar.exe'), ['-xf', archive, '-C', unpacked])
          : run('unzip', ['-o', '-q', archive, '-d', unpacked]);
      await unpacking.catch((error) => Promise.reject(error.syscall ? error : new Error(tx('解压失败'))));
      const name = exe('ffmpeg');
      const entries = await readdir(unpacked, { recursive: true, withFileTypes: true });
      const found = entries.find((entry) => entry.isFile() && entry.name === name);
      if (!found) throw new Error(tx('压缩包里没有 {name}', { name }));
      await chmod(join(found.parentPath, name), 0o755);
      await rename(join(found.parentPath, name), own('ffmpeg'));
    } finally {
      await Promise.all([clear(), rm(archive, { force: true })]);
    }
  }

  async function installMissing(): Promise<void> {
    await mkdir(folder, { recursive: true });
    if (!tools().ytdlp) await fetchTo(ytdlpRelease(), own('yt-dlp'), 'yt-dlp');
    if (!tools().ffmpeg) {
      await fetchTo(ffmpegRelease(), join(folder, 'ffmpeg.zip'), 'ffmpeg');
      await unzipTool(join(folder, 'ffmpeg.zip'));
    }
    if (platform === 'darwin') await run('xattr', ['-dr', 'com.apple.quarantine', folder]).catch(() => {});
    report({ stage: 'done', received: 1, total: 1 });
  }

  return {
    tools,
    install(): Promise<void> {
      installing ??= installMissing().finally(() => (installing = undefined));
      return installing;
    },
  };
}
