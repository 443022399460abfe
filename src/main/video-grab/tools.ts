/*
 * Finds yt-dlp and ffmpeg, and installs whichever is missing into the app's own folder. For each,
 * `published` learns the address and the checksum, `fetchTo` downloads against that checksum and
 * reports progress, and `unzipTool` unpacks ffmpeg, which comes as an archive. Whether a tool is
 * there is decided by its file existing, so a file may take its final name only once it is
 * complete and can be run.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { BrowserEvents, GrabTools } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Damaged, fetchVerified, HttpFailure, isFull, isOfDisk, reasonOf } from '@lumivane/downloads';
import { windowsProgram } from '@lumivane/runtime';
import { which } from '../commands/index.ts';

type Progress = BrowserEvents['grab:install'][0];

export interface ToolPorts {
  folder: string;
  fetch(url: string, init?: RequestInit): Promise<Response>;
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
const TRIES = 4;

const exe = (name: string) => (platform === 'win32' ? `${name}.exe` : name);
const run = promisify(execFile);

function ytdlpRelease(): Release {
  const names: Partial<Record<NodeJS.Platform, string>> = {
    darwin: 'yt-dlp_macos',
    win32: 'yt-dlp.exe',
    linux: arch === 'arm64' ? 'yt-dlp_linux_aarch64' : 'yt-dlp_linux',
  };
  // Any other system has no entry in the table and ends in a message for the user.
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
  // Set while an installation runs. The temporary names in the folder are fixed, so two at once
  // would destroy each other's files.
  let installing: Promise<void> | undefined;

  /** A yt-dlp of the computer's own is never used: it is mostly too old for the sites. */
  const tools = (): GrabTools => ({
    ytdlp: existsSync(own('yt-dlp')) ? own('yt-dlp') : null,
    ffmpeg: existsSync(own('ffmpeg')) ? own('ffmpeg') : (which('ffmpeg', SYSTEM_DIRS) ?? null),
  });

  /** Where the file lies today, and the digest that its publisher gives for it. */
  async function published({ url, sums }: Release): Promise<{ url: string; sha256: string | undefined }> {
    async function get(address: string): Promise<Response> {
      const reply = await fetch(address);
      if (!reply.ok) throw new HttpFailure(reply);
      return reply;
    }
    if (sums) {
      // A line of such a list is a digest, blanks, perhaps an asterisk, and a file name. `ab12
      // *yt-dlp.exe` splits into `ab12` and `yt-dlp.exe`, and the name is compared with the last
      // part of the address.
      const lines = (await (await get(sums)).text()).split(/\r?\n/).map((line) => line.split(/[ *]+/));
      return { url, sha256: lines.find(([, name]) => name === url.split('/').at(-1))?.[0] };
    }
    // Asked only to see where the redirects end; the body is dropped unread.
    const reply = await get(url);
    await reply.body?.cancel();
    // The digest is taken beside the final address, and that address is what gets downloaded, so
    // the two can't belong to different builds when the redirect moves on. A SHA-256 has 64 hex
    // digits; a file name behind them is cut off.
    return { url: reply.url, sha256: (await (await get(`${reply.url}.sha256`)).text()).trim().slice(0, 64) };
  }

  async function fetchTo(release: Release, file: string, stage: Progress['stage']): Promise<void> {
    let last: Progress = { stage, received: 0, total: 0 };
    let reported = 0;
    let damages = 0;
    try {
      const { url, sha256 } = await published(release);
      // No digest, or something else such as an error page, counts as damage, and the file isn't
      // even requested.
      if (!/^[\da-f]{64}$/i.test(sha256 ?? '')) throw new Damaged();
      await fetchVerified({
        ...{ file, urls: [url], sha256, mode: 0o755, fetch, tries: TRIES },
        // Doubles with each failure: 1, 2, then 4 seconds.
        pause: (failed) => 1000 * 2 ** (failed - 1),
        // The first time it may have been the beginning of an older release.
        isLasting: (error) =>
          error instanceof Damaged ? ++damages > 1 : isOfDisk(error) || (error as HttpFailure).status === 404,
        onBytes(received, total = 0) {
          // Remembered even when it isn't reported, so that the closing report has the last
          // figures.
          last = { stage, received, total };
          if (Date.now() - reported <= REPORT_EVERY) return;
          reported = Date.now();
          report(last);
        },
      });
    } catch (error) {
      // Damage is told apart first, as it calls for a different message than a full disk or a
      // failing server.
      if (error instanceof Damaged)
        throw new Error(tx('下载到的 {stage} 和发布者给的校验值对不上，没有安装。请再试一次', { stage }));
      if (isFull(error)) throw new Error(tx('硬盘满了：腾出一些空间，再继续下载'));
      const status = error instanceof HttpFailure ? error.status : reasonOf(error);
      throw new Error(tx('下载 {stage} 失败（{status}）', { stage, status }));
    }
    // If the server gave no length the total is 0; the received bytes then stand in for it, so
    // that the stage ends as complete.
    report({ ...last, total: last.total || last.received });
  }

  async function unzipTool(archive: string): Promise<void> {
    const unpacked = join(folder, 'unzip-tmp');
    const clear = () => rm(unpacked, { recursive: true, force: true });
    // A run that was broken off may have left the folder behind, and `mkdir` would fail on it.
    await clear();
    await mkdir(unpacked);
    try {
      const unpacking =
        platform === 'win32'
          ? run(windowsProgram('tar.exe'), ['-xf', archive, '-C', unpacked])
          : run('unzip', ['-o', '-q', archive, '-d', unpacked]);
      // An error with `syscall` means that the unpacking program couldn't be started, and is
      // passed on as it is. A failing exit code has none and gets the short message.
      await unpacking.catch((error) => Promise.reject(error.syscall ? error : new Error(tx('解压失败'))));
      const name = exe('ffmpeg');
      // Searched at any depth, so the layout of the publisher's archive doesn't matter.
      const entries = await readdir(unpacked, { recursive: true, withFileTypes: true });
      const found = entries.find((entry) => entry.isFile() && entry.name === name);
      if (!found) throw new Error(tx('压缩包里没有 {name}', { name }));
      // Made executable before the move, since `tools` takes the file as ready as soon as it has
      // its final name.
      await chmod(join(found.parentPath, name), 0o755);
      await rename(join(found.parentPath, name), own('ffmpeg'));
    } finally {
      // The archive goes after a failure too, so the next installation fetches a new one.
      await Promise.all([clear(), rm(archive, { force: true })]);
    }
  }

  async function installMissing(): Promise<void> {
    await mkdir(folder, { recursive: true });
    // Each tool is looked for separately, so after a failure in the second step a new try keeps
    // the yt-dlp that is already there.
    if (!tools().ytdlp) await fetchTo(ytdlpRelease(), own('yt-dlp'), 'yt-dlp');
    if (!tools().ffmpeg) {
      await fetchTo(ffmpegRelease(), join(folder, 'ffmpeg.zip'), 'ffmpeg');
      await unzipTool(join(folder, 'ffmpeg.zip'));
    }
    // Takes off the mark by which macOS may refuse to start downloaded programs. An error, as when
    // no file carries it, is ignored.
    if (platform === 'darwin') await run('xattr', ['-dr', 'com.apple.quarantine', folder]).catch(() => {});
    report({ stage: 'done', received: 1, total: 1 });
  }

  return {
    tools,
    install(): Promise<void> {
      // A second call joins the running installation. Clearing the field at the end, also after an
      // error, makes another try possible.
      installing ??= installMissing().finally(() => (installing = undefined));
      return installing;
    },
  };
}
