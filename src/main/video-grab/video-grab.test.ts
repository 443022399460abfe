/*
 * Tests the pure functions with tables, and the installer and the runner against real temporary
 * folders. The installer gets a fake `fetch` whose content can be changed between two tries. For
 * the runner, `grab` writes a shell script in place of yt-dlp, which records each run as one
 * character; so the tests can check which attempts were made, how the entry ended and what was
 * left on disk.
 */
import { hash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { GuestCookie } from '@lumivane/runtime/guests';
import { expect, it, vi } from 'vitest';
import { createRunner } from './runner.ts';
import { classify } from './sniff.ts';
import { createTools } from './tools.ts';
import { cookieText, qualitiesOf } from './ytdlp.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'grab-'));
const cookie = (domain: string) => ({ domain, name: 'n', value: 'v', path: '/', expires: -1 }) as GuestCookie;

// The rows cover a playlist with a misleading type, a segment that looks like a video, an untyped
// file of unknown size, a web page under a video's address, and a sound below the smallest size.
it.each([
  ['/a.m3u8?x', 'text/plain', 9, 'hls'],
  ['/a.m4s', 'video/mp4', 1e6, undefined],
  ['/a.mp4', 'application/octet-stream', 0, 'file'],
  ['/a.mp4', 'text/html', 1e6, undefined],
  ['/jingle', 'audio/mpeg', 1e5, undefined],
])('takes %s served as %s with %i bytes for %s', (path, type, size, kind) => {
  expect(classify(`https://site.test${path}`, type, size)?.kind).toBe(kind);
});

it.each([
  ['https://x.com/a', ['.x.com', 'api.x.com']],
  ['https://www.a.co.uk/', ['.a.co.uk']],
  ['https://youtu.be/a', ['.google.com']],
])('hands over only the cookies that belong to %s', (page, expected) => {
  const all = ['.x.com', 'api.x.com', '.dropbox.com', '.a.co.uk', '.bank.co.uk', '.google.com'].map(cookie);
  // Takes the first column of the cookie file, the domain, from each line in which a tab follows
  // it.
  expect(cookieText(page, all).match(/^\S+(?=\t)/gm)).toEqual(expected);
});

it('offers each height with the size of what would be downloaded', () => {
  const formats = [
    { height: 720, vcodec: 'avc1', acodec: 'mp4a', filesize: 500 },
    { height: 1080, vcodec: 'vp09', acodec: 'none', fps: 60, dynamic_range: 'HDR10', filesize: 9000 },
    { height: 1080, vcodec: 'avc1', acodec: 'none', fps: 30, filesize: 1000 },
    { height: 2160, vcodec: 'av01', acodec: 'none', fps: 59.94, dynamic_range: 'HDR10' },
    { height: 45, vcodec: 'images', ext: 'mhtml' },
    { vcodec: 'none', acodec: 'opus', abr: 160, filesize: 90 },
    { vcodec: 'none', acodec: 'mp4a', ext: 'm4a', abr: 128, filesize: 70 },
  ];
  // 2160 has no known size, and its 59.94 frames are rounded to 60. For 1080 the plain 1000 is
  // chosen over the HDR 9000, and the m4a sound of 70 is added: 1070. 720 brings its own sound and
  // stays at 500. The storyboard of height 45 is left out.
  const qualities = [
    { height: 2160, fps: 60, hdr: true },
    { height: 1080, size: 1070 },
    { height: 720, size: 500 },
  ];
  expect(qualitiesOf(formats)).toEqual({ qualities, audio: 70 });
});

it('installs a tool only with its publisher’s checksum', async () => {
  const folder = newFolder();
  let served = 'tampered';
  const sums = ['yt-dlp_linux', 'yt-dlp_linux_aarch64', 'yt-dlp_macos'].map(
    (name) => `${hash('sha256', 'real')}  ${name}`,
  );
  const fetch = async (url: string) => new Response(url.endsWith('SUMS') ? sums.join('\n') : served);
  // An empty file is enough for ffmpeg to count as installed, so only yt-dlp is fetched.
  writeFileSync(join(folder, 'ffmpeg'), '');
  const { install, tools } = createTools({ folder, fetch, report() {} });
  await expect(install()).rejects.toThrow('校验值对不上');
  // The refused download must leave nothing behind, or the next `tools()` would take it for an
  // installed program.
  expect(readdirSync(folder)).toEqual(['ffmpeg']);
  served = 'real';
  await install();
  expect(readFileSync(tools().ytdlp!, 'utf8')).toBe('real');
});

/** With a yt-dlp that notes whether it got cookies, begins a file and then does this. */
async function grab(referer: string, script: string) {
  const [bin, folder] = [newFolder(), newFolder()];
  const program = join(bin, 'yt-dlp');
  // Adds `+` for a run with cookies and `-` for one without, so `--+` reads as two anonymous runs
  // and then one signed in.
  const notes = `case "$*" in *--cookies*) printf + ;; *) printf - ;; esac >> ${bin}/runs`;
  writeFileSync(program, `#!/bin/sh\n${notes}\necho half > video.mp4\n${script}`, { mode: 0o755 });
  const finish = vi.fn();
  const externalDownload = vi.fn((_url: string, _name: string, _cancel: () => void) => ({ update() {}, finish }));
  // `uniquePath` and `deliver` may return nothing here, because the scripts in use fail or are
  // cancelled before anything is delivered.
  const downloads = { externalDownload, uniquePath: vi.fn(), deliver: vi.fn() };
  const { runYtdlp } = await createRunner({
    folder,
    downloads,
    tools: { tools: () => ({ ytdlp: program, ffmpeg: 'f' }) },
  });
  // Cookies exist for YouTube and `site.test` but not for `other.test`, whose signed-in attempt is
  // therefore skipped.
  const session = { userAgent: 'test', cookies: async () => ['.youtube.com', 'site.test'].map(cookie) };
  const ended = runYtdlp(session, { mode: 'page', url: referer, referer, title: 'title' });
  return { ended, finish, folder, externalDownload, runs: () => readFileSync(join(bin, 'runs'), 'utf8') };
}

// YouTube begins without cookies, other sites with them. A 403 there is tried again anonymously
// before the cookies are used, a request to sign in leads to them directly, and a 429 ends the
// grab after one run.
it.each([
  ['https://www.youtube.com/a', 'HTTP Error 403', '--+', '网站拒绝了下载（403）'],
  ['https://www.youtube.com/a', 'Sign in to confirm', '-+', '要先在内置浏览器里登录这个网站'],
  ['https://site.test/a', 'HTTP Error 401', '+-', 'HTTP Error 401'],
  ['https://site.test/a', 'HTTP Error 429', '+', 'HTTP Error 429'],
  ['https://other.test/a', 'HTTP Error 401', '-', 'HTTP Error 401'],
])('on %s after "%s" tries %s, and leaves only the log', async (page, error, tries, note) => {
  const { ended, finish, folder, runs } = await grab(page, `echo "ERROR: [site] ${error}" >&2; exit 1`);
  await ended;
  // Also checks that `finish` is called just once, however many attempts there were.
  expect([runs(), finish.mock.calls]).toEqual([tries, [['interrupted', { note }]]]);
  expect(readdirSync(folder)).toEqual(['last-error.log']);
});

it('stops the tool and its children when cancelled', async () => {
  const { ended, finish, folder, runs, externalDownload } = await grab('https://site.test/a', 'sleep 600');
  // Reading the record throws until the script has started, and `waitFor` repeats it until then.
  // Cancelling earlier could miss the process.
  await vi.waitFor(runs, 10_000);
  // The third argument of `externalDownload` is the cancel callback that the list would call.
  externalDownload.mock.calls[0]![2]();
  // `sleep` inherits the script's output pipes, so this settles in time only if the child is ended
  // along with the shell.
  await ended;
  // One run, no retry and an empty folder: a cancel writes no failure log.
  expect([runs(), finish.mock.calls[0]![0], readdirSync(folder)]).toEqual(['+', 'cancelled', []]);
});
