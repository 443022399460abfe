/*
 * Runs yt-dlp and plain file fetches as entries of the app's download list. Both kinds of grab
 * pass through `listed`, which makes a private work folder, lets a callback fill it, delivers the
 * result and clears up. `runTool` passes the tool's output on line by line; during a download
 * `follow` turns it into progress, a file name and an error, by which the loop in `runYtdlp`
 * judges the attempt. One abort signal per entry carries a cancel from the list down to the
 * process or the fetch.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, join, parse, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import type { DownloadItem, FoundMedia, GrabFormats } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { ownGroup } from '../commands/index.ts';
import type { DownloadList } from '../downloads/index.ts';
import { looksByItself } from '../looks/index.ts';
import { extensionOf, fetchAsPage, type Identity } from './direct.ts';
import type { Tools } from './tools.ts';
import {
  cookieText,
  downloadArgs,
  errorIn,
  friendlyError,
  isYoutube,
  type Job,
  planFor,
  qualitiesOf,
  retryNote,
  safeName,
} from './ytdlp.ts';

export interface RunnerPorts {
  folder: string;
  tools: Pick<Tools, 'tools'>;
  downloads: Pick<DownloadList, 'externalDownload' | 'uniquePath' | 'deliver'>;
}

/**
 * One run of yt-dlp within a grab. `follow` fills `file`, `err` and `log` while the tool runs;
 * `code` is set when it has ended. The attempts of a grab are kept together for `retryNote` and
 * the failure log.
 */
interface Attempt {
  signedIn: boolean;
  code: number;
  file: string;
  err: string;
  log: string[];
}

type Update = (fields: Partial<DownloadItem>) => void;

/**
 * Seven days in milliseconds: the age of the program file from which `freshen` updates it.
 */
const FRESH_MS = 604_800_000;
const UPDATE_TIME = 90_000;
const PROBE_TIME = 45_000;
const FORMATS_KEPT = 600_000;
const LOG_LINES = 60;
const SUB_EXT = /\.(?:srt|vtt)$/i;
const FAILURE_LOG = 'last-error.log';

/** Gives the exit code. Stopping it ends ffmpeg too. */
function runTool(program: string, args: string[], cwd: string, signal: AbortSignal, onLine: (line: string) => void) {
  // yt-dlp is a Program in Python; without this its output could come in the system's own encoding
  // and garble titles that aren't ASCII.
  const env = { ...process.env, PYTHONIOENCODING: 'utf-8' };
  // Outside Windows `detached` makes the child the leader of a new process group, so that the tool
  // and the ffmpeg it starts can be ended together.
  const options = { cwd, env, detached: process.platform !== 'win32', windowsHide: true };
  const { child, kill } = ownGroup(() => spawn(program, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] }));
  signal.addEventListener('abort', kill);
  // A signal that was aborted before the listener was added fires no event any more.
  if (signal.aborted) kill();
  for (const input of [child.stdout, child.stderr])
    createInterface({ input }).on('line', (line) => line.trim() && onLine(line.trim()));
  return new Promise<number>((resolve) => {
    child.on('error', ({ message }) => {
      // A program that can't be started prints nothing, so its failure is put in the form of
      // yt-dlp's own errors, which `follow` and `probe` already look for.
      onLine(`ERROR: ${message}`);
      resolve(-1);
    });
    // `close` waits until both pipes have ended, unlike `exit`. The code is null when a signal
    // ended the process; that counts as failure 1.
    child.on('close', (code) => resolve(code ?? 1));
  }).finally(kill);
}

/** Reads a download's output into the attempt and the list's entry. */
function follow(attempt: Attempt, job: Job, update: Update): (line: string) => void {
  const notes = new Map([
    ['[Merger]', tx('合并音视频')],
    ['[ExtractAudio]', tx('提取音频')],
    ['[FixupM3u8]', tx('整理文件')],
  ]);
  let parts = 0;
  let isSubtitle = false;
  return (line) => {
    const [word = '', ...values] = line.split(' ');
    if (word === 'PROG') {
      // Fields that aren't numbers become 0: `PROG 1024 NA 4096` gives received 1024 and total 0,
      // so the estimate 4096 stands in as the total.
      const [received = 0, total, estimate] = values.map((value) => Math.round(Number(value)) || 0);
      const note = parts > 1 ? tx('第 {parts} 部分', { parts }) : undefined;
      if (!isSubtitle) update({ received, total: total || estimate || 0, note });
      return;
    }
    // Progress lines have returned by now, so they can't push the telling lines out of the 60 that
    // are kept.
    attempt.log = [...attempt.log, line].slice(-LOG_LINES);
    const destination = /^\[download\] Destination: (.+)/.exec(line)?.[1];
    // Splitting and joining at single spaces loses nothing, so a path with spaces comes back
    // whole.
    if (word === 'FILE') attempt.file = values.join(' ');
    else if (word === 'ERROR:') attempt.err = errorIn(line);
    else if (notes.has(word)) update({ note: notes.get(word) });
    else if (destination) {
      // Stays set until the next destination, so that the progress of a subtitle file doesn't
      // overwrite that of the video, nor count as a part.
      isSubtitle = SUB_EXT.test(destination);
      if (isSubtitle) return;
      parts++;
      // Video and sound may arrive as separate files marked with a format: `Talk.f137.mp4` is
      // shown as `Talk.mp4`. For an item the name from the job's title stays.
      if (job.mode === 'page') update({ filename: basename(destination).replace(/\.f\d[\w-]*(?=\.\w+$)/, '') });
    }
  };
}

/** Every grab works in a folder of its own; only what is finished moves on to the downloads. */
export async function createRunner({ folder, tools, downloads }: RunnerPorts) {
  await mkdir(folder, { recursive: true });
  // Work folders and cookie files that an earlier run of the app left behind go; the last
  // failure's log stays. Grabs under way in this folder would lose their files too, so this must
  // run before the first of them.
  for (const name of await readdir(folder))
    if (name !== FAILURE_LOG) await rm(join(folder, name), { recursive: true, force: true });
  const formats = new Map<string, { at: number; formats: GrabFormats }>();
  // The update that is running, if any. It is shared, so that two grabs never replace the program
  // file at the same time.
  let updating: Promise<number> | undefined;

  function installed(name: 'ytdlp' | 'ffmpeg'): string {
    const program = tools.tools()[name];
    if (!program) throw new Error(tx('还没装好下载工具'));
    return program;
  }

  function renew(program: string): Promise<number> {
    updating ??= runTool(program, ['--ignore-config', '-U'], folder, AbortSignal.timeout(UPDATE_TIME), () => {})
      .then(async (code) => {
        // The file's modification time serves as the time of the last try. It is set even when the
        // update failed or found nothing new, else each download would try again.
        await utimes(program, new Date(), new Date()).catch(() => {});
        return code;
      })
      .finally(() => (updating = undefined));
    return updating;
  }

  async function freshen(update: Update): Promise<void> {
    const program = installed('ytdlp');
    // If the file can't be examined its age counts as about 0, which means no update.
    const age = Date.now() - ((await stat(program).catch(() => null))?.mtimeMs ?? Date.now());
    // An update that is already running is waited for whatever the age, since the program file may
    // be changing just then.
    if (!updating && (age < FRESH_MS || !looksByItself())) return;
    update({ note: tx('更新下载工具') });
    // The exit code is ignored: after a failed update the download goes on with the version at
    // hand.
    await renew(program);
  }

  /** `cookies` lie in a file for as long as it runs. */
  async function ytdlp(
    session: Identity,
    job: Job,
    { args, cookies, cwd, signal }: { args: string[]; cookies: string; cwd: string; signal: AbortSignal },
    onLine: (line: string) => void,
  ): Promise<number> {
    // A random name keeps runs that overlap from sharing or deleting each other's cookies. Mode
    // 0o600 lets only the file's owner read them.
    const cookieFile = join(folder, `cookies-${randomUUID()}.txt`);
    const common = [job.url, '--ignore-config', '--js-runtimes', `node:${process.execPath}`];
    const identity = ['--user-agent', session.userAgent, '--referer', job.referer];
    try {
      if (cookies) await writeFile(cookieFile, cookies, { mode: 0o600 });
      const all = [...common, ...identity, ...(cookies ? ['--cookies', cookieFile] : []), ...args];
      return await runTool(installed('ytdlp'), all, cwd, signal, onLine);
    } finally {
      await rm(cookieFile, { force: true });
    }
  }

  /** Lists a download. `work` fills a private folder, and gives the file there and the name that it is to have. */
  async function listed(
    url: string,
    filename: string,
    work: (own: string, signal: AbortSignal, update: Update) => Promise<{ file: string; name: string }>,
  ): Promise<void> {
    const stop = new AbortController();
    const { update, finish } = downloads.externalDownload(url, filename, () => stop.abort());
    let own: string | undefined;
    async function deliver(file: string, name: string): Promise<string> {
      // The free name is chosen at the moment of delivery, as the downloads folder may have
      // changed since the grab began.
      const path = await downloads.uniquePath(name);
      await downloads.deliver(file, path);
      return path;
    }
    try {
      own = await mkdtemp(join(folder, 'work-'));
      const { file, name } = await work(own, stop.signal, update);
      // Measured before delivery, after which the file may no longer lie at this path.
      const { size } = await stat(file);
      const path = await deliver(file, name);
      const { dir, name: stem } = parse(file);
      const extras: string[] = [];
      // Subtitles follow the name that the video got. If `Talk.mp4` was delivered as `Talk
      // (1).mp4`, then `Talk.en.srt` becomes `Talk (1).en.srt`.
      for (const other of await readdir(dir))
        if (other.startsWith(`${stem}.`) && SUB_EXT.test(other))
          extras.push(await deliver(join(dir, other), parse(path).name + other.slice(stem.length)));
      finish('completed', { path, filename: basename(path), received: size, total: size, extras, note: undefined });
    } catch (error) {
      // Stopping the tool or the fetch also surfaces as an error; the signal tells a cancel from a
      // real failure.
      if (stop.signal.aborted) finish('cancelled', { note: undefined });
      else finish('interrupted', { note: friendlyError((error as Error).message) });
    } finally {
      // Retried because a file can stay locked for a moment after its process has ended, above all
      // on Windows. A folder that still can't be removed is only logged, and is cleared at the
      // next start.
      if (own) await rm(own, { recursive: true, force: true, maxRetries: 3 }).catch(console.error);
    }
  }

  function logFailure({ mode, url, height, audioOnly }: Job, attempts: Attempt[]): Promise<void> {
    const lines = [
      `${new Date().toISOString()}  ${mode}  ${url}`,
      `height=${height ?? 'best'} audioOnly=${Boolean(audioOnly)}`,
      ...attempts.flatMap(({ code, log }, at) => [`--- attempt ${at + 1} (exit ${code})`, ...log]),
    ];
    // Replaces the log of the failure before. An error in writing it is swallowed, so that it
    // doesn't hide the error of the download itself.
    return writeFile(join(folder, FAILURE_LOG), `${lines.join('\n')}\n`).catch(() => {});
  }

  return {
    async look(): Promise<void> {
      const { ytdlp } = tools.tools();
      // Updates whatever the program's age, and unlike `freshen` reports a failure. Without a
      // yt-dlp of its own there is nothing to do.
      if (ytdlp && (await renew(ytdlp)) !== 0) throw new Error(tx('yt-dlp 没能更新自己。请检查网络，然后重试'));
    },

    async probe(session: Identity, job: Job): Promise<GrabFormats> {
      const known = formats.get(job.url);
      // Answers are kept for ten minutes per address, so reopening the choice of formats doesn't
      // run the tool again.
      if (known && Date.now() - known.at < FORMATS_KEPT) return known.formats;
      installed('ytdlp');
      const cookies = cookieText(job.referer, await session.cookies());
      let failure = '';
      // YouTube is asked without cookies first, other sites with them. The set folds the two tries
      // into one when there are no cookies, as both are then the empty string.
      for (const sent of new Set(isYoutube(job.referer) ? ['', cookies] : [cookies, ''])) {
        const lines: string[] = [];
        const run = { args: ['-J', '--no-playlist', '--no-warnings'], cookies: sent, cwd: folder };
        const code = await ytdlp(session, job, { ...run, signal: AbortSignal.timeout(PROBE_TIME) }, (line) =>
          lines.push(line),
        );
        // Both output streams land in `lines`, so the JSON is searched for by its opening brace
        // rather than taken from the first line.
        const answer = code === 0 && parseJson(lines.find((line) => line.startsWith('{')) ?? '');
        if (answer) {
          const found = qualitiesOf(Object(answer).formats ?? []);
          formats.set(job.url, { at: Date.now(), formats: found });
          return found;
        }
        const said = errorIn(lines.find((line) => line.startsWith('ERROR:')) ?? lines.join('\n'));
        // The second try overwrites the failure of the first, so the user is told about the last
        // one.
        failure = code === 0 ? tx('读不出这个视频的格式') : said;
      }
      throw new Error(friendlyError(failure));
    },

    saveMedia(session: Identity, job: Job, item: FoundMedia): Promise<void> {
      const name = safeName(job.title) + extensionOf(item);
      return listed(job.url, name, async (own, signal, update) => {
        // The plain name avoids trouble with characters of the title on disk; the real name is
        // given at delivery.
        const file = join(own, 'media');
        await fetchAsPage(session, job, file, signal, (received, total) => update({ received, total }));
        return { file, name };
      });
    },

    /** Resolves when the grab has ended in any way; fails only when the tools are missing. */
    async runYtdlp(session: Identity, job: Job): Promise<void> {
      // Both tools are checked before `listed`, which would turn a missing one into a note on an
      // entry. Here the error reaches the caller and no entry appears.
      installed('ytdlp');
      const args = downloadArgs(job, installed('ffmpeg'));
      await listed(job.url, job.title, async (own, signal, update) => {
        update({ note: tx('准备中') });
        await freshen(update);
        const attempts: Attempt[] = [];
        for (const signedIn of planFor(job)) {
          // A cancelled tool merely gives a failing exit code, so without this the loop would
          // start the next attempt.
          signal.throwIfAborted();
          const last = attempts.at(-1);
          // Undefined before the first attempt, which then runs without a retry note. Null from
          // `retryNote` means that this step of the plan isn't worth trying after the last
          // failure.
          const note = last && retryNote(job, signedIn, last);
          const cookies = signedIn ? cookieText(job.referer, await session.cookies()) : '';
          // Signed in without any cookies would be the same as an anonymous attempt, so it is
          // skipped.
          if (note === null || (signedIn && !cookies)) continue;
          if (note) update({ received: 0, total: 0, note });
          const attempt: Attempt = { signedIn, code: 0, file: '', err: '', log: [] };
          // Half a file of an earlier attempt would count as downloaded.
          const cwd = await mkdtemp(join(own, 'attempt-'));
          attempts.push(attempt);
          attempt.code = await ytdlp(session, job, { args, cookies, cwd, signal }, follow(attempt, job, update));
          // `resolve` accepts both a relative and an absolute path. With an empty `file` it would
          // give the folder itself, which exists; hence the separate check for a name below.
          const file = resolve(cwd, attempt.file);
          if (attempt.code === 0 && attempt.file && existsSync(file))
            return { file, name: job.mode === 'page' ? basename(file) : safeName(job.title) + parse(file).ext };
        }
        // A cancel during the last attempt ends here, before a log is written for something that
        // didn't fail.
        signal.throwIfAborted();
        await logFailure(job, attempts);
        throw new Error(attempts.at(-1)?.err);
      });
    },
  };
}
