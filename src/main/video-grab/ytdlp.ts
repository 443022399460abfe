// What is said to yt-dlp, and what its answers mean.
import type { GrabFormats } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { isAtOrBelow } from '@lumivane/core/text';
import type { GuestCookie } from '@lumivane/runtime/guests';
import { getDomain } from 'tldts';

export interface Job {
  /** A whole page, in which yt-dlp finds the video, or one stream that the page has loaded. */
  mode: 'page' | 'item';
  url: string;
  referer: string;
  title: string;
  audioOnly?: boolean;
  height?: number;
}

export interface YtFormat {
  vcodec?: string;
  acodec?: string;
  height?: number;
  fps?: number;
  dynamic_range?: string;
  filesize?: number;
  filesize_approx?: number;
  abr?: number;
  tbr?: number;
  ext?: string;
  format_note?: string;
  protocol?: string;
}

const STALE_COOKIES =
  /page needs to be reloaded|cookies are no longer valid|cookies? (?:is|are) (?:invalid|expired)|HTTP Error 40[13]/i;
const TRANSIENT =
  /HTTP Error (?:403|429|5\d\d)|timed out|Connection (?:reset|aborted|refused)|IncompleteRead|Remote end closed/i;
const NEEDS_LOGIN = /Sign in|log ?in|confirm you.re not a bot|age[- ]restricted|inappropriate|members/i;

const isOn =
  (...domains: string[]) =>
  (url: string) =>
    domains.some((domain) => isAtOrBelow(URL.parse(url)?.hostname ?? '', domain));
export const isYoutube = isOn('youtube.com', 'youtu.be');
const isBilibili = isOn('bilibili.com', 'b23.tv');

/** Step by step, whether the sign-in goes along. On YouTube it soon turns stale, and puts the account at risk. */
export const planFor = ({ referer }: Job): boolean[] => (isYoutube(referer) ? [false, false, true] : [true, false]);

/** The note for a further attempt, or null when the last error gives it no chance. */
export function retryNote(job: Job, signedIn: boolean, last: { signedIn: boolean; err: string }): string | null {
  if (signedIn)
    return NEEDS_LOGIN.test(last.err) || (isYoutube(job.referer) && TRANSIENT.test(last.err))
      ? tx('带上登录状态重试')
      : null;
  if (last.signedIn) return STALE_COOKIES.test(last.err) ? tx('不带登录状态重试') : null;
  return TRANSIENT.test(last.err) ? tx('换一批下载地址重试') : null;
}

/** The page's site's cookies in the Netscape format; empty when it has none. */
export function cookieText(page: string, cookies: GuestCookie[]): string {
  const host = URL.parse(page)?.hostname ?? '';
  const related = [getDomain(host, { allowPrivateDomains: true }) ?? host];
  if (isYoutube(page)) related.push('youtube.com', 'google.com');
  if (isBilibili(page)) related.push('bilibili.com');
  const flag = (on: boolean) => (on ? 'TRUE' : 'FALSE');
  const lines = cookies
    .filter(({ domain }) => related.some((own) => isAtOrBelow(domain, own)))
    .map(({ domain, httpOnly, path, secure, expires, name, value }) => {
      const place = [(httpOnly ? '#HttpOnly_' : '') + domain, flag(domain.startsWith('.')), path || '/'];
      return `${[...place, flag(secure), Math.max(0, Math.floor(expires)), name, value].join('\t')}\n`;
    });
  return lines.length > 0 ? `# Netscape HTTP Cookie File\n${lines.join('')}` : '';
}

/** It runs in a folder of its own. A tab's title never enters the template, where yt-dlp would expand it. */
export function downloadArgs({ mode, referer, audioOnly, height }: Job, ffmpeg: string): string[] {
  const format = height ? `bv*[height<=${height}]+ba/b[height<=${height}]/bv*+ba/b` : 'bv*+ba/b';
  const video = [
    ...['-f', format, '-S', 'res,fps,hdr:sdr,+codec:avc:m4a,proto', '--merge-output-format', 'mp4'],
    ...['--write-subs', '--sub-langs', 'zh.*,en.*,ja,ko', '--convert-subs', 'srt'],
  ];
  return [
    ...(isBilibili(referer) ? ['--http-chunk-size', '8M'] : []),
    ...['--ignore-errors', '--newline', '--no-playlist', '--no-mtime', '--no-part', '--windows-filenames'],
    ...['--ffmpeg-location', ffmpeg, '-o', mode === 'page' ? '%(title).150B.%(ext)s' : 'video.%(ext)s'],
    '--progress-template',
    'download:PROG %(progress.downloaded_bytes)s %(progress.total_bytes)s %(progress.total_bytes_estimate)s',
    ...['--print', 'after_move:FILE %(filepath)s', '--no-quiet'],
    ...(audioOnly ? ['-f', 'ba[ext=m4a]/ba/b', '-x', '--audio-format', 'm4a'] : video),
  ];
}

export const errorIn = (line: string): string => line.replace(/^ERROR:\s*(?:\[[^\]]*\]\s*)?/, '');

export function friendlyError(text: string): string {
  if (!text) return tx('下载失败');
  if (text === 'fetch failed') return tx('在浏览器外面连不上这个网站，所以下载不了');
  if (/Unsupported URL/i.test(text)) return tx('这个网页里没找到能下载的视频');
  if (/page needs to be reloaded/i.test(text)) return tx('网站要求重新加载页面：刷新一下网页再下载');
  if (/Sign in|login|cookies|confirm you.re not a bot/i.test(text)) return tx('要先在内置浏览器里登录这个网站');
  if (/DRM/i.test(text)) return tx('视频有版权保护（DRM），下载不了');
  if (/HTTP Error 403/i.test(text)) return tx('网站拒绝了下载（403）');
  return /private|unavailable/i.test(text) ? tx('视频不可用（私密或已删除）') : text.slice(0, 160);
}

/** Also short enough in bytes: disks take 255, and a Chinese character has three. */
export function safeName(text: string): string {
  const letters = [...text.replace(/[\\/:*?"<>|\u0000-\u001f\s]+/g, ' ').trim()].slice(0, 120);
  while (Buffer.byteLength(letters.join('')) > 220) letters.pop();
  return letters.join('') || 'video';
}

const sizeOf = (format?: YtFormat) => format?.filesize || format?.filesize_approx || 0;
const isHdr = ({ dynamic_range }: YtFormat) => (dynamic_range ?? 'SDR') !== 'SDR';
const codecRank = ({ vcodec }: YtFormat) =>
  [/^(?:avc|h264)/, /^vp0?9/, /^av0?1/, /^/].findIndex((kind) => kind.test(vcodec ?? ''));

/** The one with the lowest first key, then second, and so on. */
const best = (formats: YtFormat[], keys: (format: YtFormat) => number[]): YtFormat | undefined =>
  formats.toSorted(
    (a, b) =>
      keys(a)
        .map((key, at) => key - keys(b)[at]!)
        .find(Boolean) ?? 0,
  )[0];

/** In the order that the download's sort argument makes yt-dlp apply. */
export function qualitiesOf(formats: YtFormat[]): GrabFormats {
  const videos = formats.filter(
    ({ vcodec, height, ext, format_note }) =>
      vcodec !== 'none' && (height ?? 0) > 0 && ext !== 'mhtml' && !/storyboard/i.test(format_note ?? ''),
  );
  const sounds = formats.filter(({ vcodec, acodec }) => vcodec === 'none' && acodec !== 'none');
  const audio = sizeOf(best(sounds, ({ ext, abr, tbr }) => [Number(ext !== 'm4a'), -(abr ?? tbr ?? 0)]));
  const qualities = Array.from(
    Map.groupBy(videos, ({ height }) => height!),
    ([height, group]) => {
      const chosen = best(group, (one) => [
        +isHdr(one),
        -(one.fps ?? 0),
        codecRank(one),
        +/m3u8/.test(one.protocol ?? ''),
      ])!;
      const hasSound = Boolean(chosen.acodec) && chosen.acodec !== 'none';
      return {
        height,
        ...((chosen.fps ?? 0) > 30 && { fps: Math.round(chosen.fps!) }),
        ...(group.every(isHdr) && { hdr: true }),
        ...(sizeOf(chosen) > 0 && { size: sizeOf(chosen) + (hasSound ? 0 : audio) }),
      };
    },
  );
  return { qualities: qualities.sort((a, b) => b.height - a.height), ...(audio > 0 && { audio }) };
}
