/*
 * Watches the responses of browser tabs and keeps, per tab, a list of the media that could be
 * downloaded. `sniff` feeds every response to `note`, which has `classify` judge it by address,
 * type and size, merges repeated requests for one file and stores the rest. Changes are gathered
 * in `dirty` and broadcast after a short delay. The lists live in memory and go when the tab loads
 * a new document or closes.
 */
import type { FoundMedia } from '@lumivane/core/channels';
import { isAtOrBelow } from '@lumivane/core/text';
import type { Guest, GuestResponse } from '@lumivane/runtime/guests';
import { broadcast } from '../channels/index.ts';

const SITES = `youtube.com youtu.be bilibili.com b23.tv vimeo.com x.com twitter.com ted.com coursera.org khanacademy.org
  kaltura.com dailymotion.com twitch.tv nicovideo.jp weibo.com douyin.com ixigua.com zhihu.com xiaohongshu.com
  instagram.com tiktok.com facebook.com reddit.com soundcloud.com podcasts.apple.com archive.org zoom.us`.split(/\s+/);

/**
 * Matches the extension at the end or right before a query. Its first group holds the bare
 * extension, which `extensionOf` reads through `MEDIA_FILE`.
 */
const endsIn = (extensions: string) => new RegExp(`\\.(${extensions})(?:\\?|$)`, 'i');
const AUDIO = 'mp3|m4a|ogg|oga|opus|wav|flac';
const SEGMENT = endsIn('ts|m4s|aac|m4f|cmfv|cmfa|vtt|webvtt|key');
export const MEDIA_FILE = endsIn(`mp4|m4v|webm|mov|mkv|${AUDIO}`);
const RANGE_PARAMETERS = /^(?:range|bytestart|byteend|start|end|_|t|ts|timestamp|rbuf|rn|sq)$/;
const SMALLEST = 300 * 1024;
const MOST_ITEMS = 30;
const NOTIFY_DELAY = 300;

export function siteSupported(url: string): boolean {
  // An address that can't be parsed gives an empty host instead of an exception.
  const host = URL.parse(url)?.hostname ?? '';
  return SITES.some((site) => isAtOrBelow(host, site)) || /(?:^|\.)(?:mediaspace|panopto)\.[a-z.]+$/.test(host);
}

export function classify(url: string, type: string, size: number): Pick<FoundMedia, 'kind' | 'audio'> | null {
  // Playlists and manifests are recognised before anything is turned away, as they are often small
  // or served as `text/plain`.
  if (type.includes('mpegurl') || endsIn('m3u8').test(url)) return { kind: 'hls', audio: false };
  if (type.includes('dash+xml') || endsIn('mpd').test(url)) return { kind: 'dash', audio: false };
  if (SEGMENT.test(url) || type === 'video/mp2t' || type === 'video/iso.segment') return null;
  const isUntyped = /^(?:(?:application|binary)\/octet-stream)?$/.test(type);
  // Address and type must not disagree: `/a.mp4` as `text/html` is refused, while the same address
  // as `application/octet-stream` or without a type passes.
  if (!/^(?:video|audio)\//.test(type) && !(isUntyped && MEDIA_FILE.test(url))) return null;
  // A size of 0 means unknown and passes. A known one must reach 307200 bytes, which keeps out
  // jingles and short loops.
  if (size > 0 && size < SMALLEST) return null;
  return { kind: 'file', audio: type.startsWith('audio/') || endsIn(AUDIO).test(url) };
}

/** Range requests of one file differ in their query. */
function sameKey(url: string): string {
  const { origin, pathname, searchParams } = new URL(url);
  // Only the names of the parameters count, not their values: `v.mp4?sig=a&range=0-99` and
  // `v.mp4?sig=b&rn=2` both end in `v.mp4?sig`.
  const names = [...new Set(searchParams.keys())].filter((name) => !RANGE_PARAMETERS.test(name));
  return `${origin}${pathname}?${names.sort().join('&')}`;
}

const pages = new Map<number, FoundMedia[]>();
const dirty = new Set<number>();

export const foundIn = (guest: number): FoundMedia[] => pages.get(guest) ?? [];

function notify(guest: number): void {
  // A non-empty set means that a timer is already running, so this has to be asked before the
  // guest is added. A burst of finds thus gives one message per tab.
  if (dirty.size === 0)
    setTimeout(() => {
      for (const id of dirty) broadcast('grab:changed', id, foundIn(id).length);
      dirty.clear();
    }, NOTIFY_DELAY);
  dirty.add(guest);
}

function note(guest: number, { url, method, status, headers }: GuestResponse): void {
  if (method !== 'GET' || status >= 400) return;
  const mime = (headers['content-type'] ?? '').split(';')[0]!.trim();
  // The whole size stands behind the slash of a range: `bytes 0-99/5000` gives 5000, where the
  // content length would say 100. With neither header it is 0.
  const size = Number(/\/(\d+)$/.exec(headers['content-range'] ?? '')?.[1] ?? headers['content-length']) || 0;
  const media = classify(url, mime.toLowerCase(), size);
  if (!media) return;
  const known = foundIn(guest).find((item) => sameKey(item.url) === sameKey(url));
  if (known) {
    // Nobody is notified, because the broadcast carries the number of items and that hasn't
    // changed.
    known.size = Math.max(known.size, size);
    return;
  }
  const item = { id: Math.random().toString(36).slice(2, 9), url, mime, size, at: Date.now(), ...media };
  // Beyond 30 items the oldest drop out.
  pages.set(guest, [...foundIn(guest), item].slice(-MOST_ITEMS));
  notify(guest);
}

/** Keeps the list of the media that a tab's document loads. */
export function sniff(guest: Guest): void {
  guest.on('response', (response) => {
    // Told by the document's own response, which comes in order with those of its media.
    if (
      response.isMainFrame &&
      !/attachment/i.test(response.headers['content-disposition'] ?? '') &&
      pages.delete(guest.id)
    )
      notify(guest.id);
    // Comes after the clearing, so that a tab which opens a video file directly finds it in its
    // new list.
    note(guest.id, response);
  });
  guest.on('closed', () => pages.delete(guest.id));
}
