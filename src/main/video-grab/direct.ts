/*
 * Streams one media file from the web to disk with the user agent, referer and cookies of the page
 * it was found on, and works out the file's extension. The cookies are read once, then filtered
 * anew for the address of each hop, since a redirect may lead to another host. A good reply is
 * written chunk by chunk while the caller hears of the progress; other replies are either followed
 * or end in an error.
 */
import { open } from 'node:fs/promises';
import type { FoundMedia } from '@lumivane/core/channels';
import { isAtOrBelow } from '@lumivane/core/text';
import type { GuestCookie, GuestSession } from '@lumivane/runtime/guests';
import { MEDIA_FILE } from './sniff.ts';
import type { Job } from './ytdlp.ts';

export type Identity = Pick<GuestSession, 'cookies' | 'userAgent'>;

const MOST_REDIRECTS = 10;

export function extensionOf({ url, mime, audio }: FoundMedia): string {
  // The address wins over the MIME type: `/a.mov` served as `video/mp4` gives `.mov`. Without a
  // known extension `audio` decides, so `/jingle` as `audio/mpeg` gives `.m4a`.
  const own = MEDIA_FILE.exec(new URL(url).pathname)?.[1]?.toLowerCase();
  return `.${own ?? (mime.includes('webm') ? 'webm' : audio ? 'm4a' : 'mp4')}`;
}

function cookieHeader({ hostname, pathname, protocol }: URL, cookies: GuestCookie[]): string {
  // A domain without a leading dot fits that very host only. Both paths end in a slash before they
  // are compared, so a cookie for `/a` goes to `/a/b` but not to `/ab`.
  const fits = ({ domain, path, secure }: GuestCookie) =>
    (domain.startsWith('.') ? isAtOrBelow(hostname, domain.slice(1)) : hostname === domain) &&
    `${pathname}/`.startsWith(path.replace(/\/?$/, '/')) &&
    (!secure || protocol === 'https:');
  return cookies
    .filter(fits)
    .map(({ name, value }) => `${name}=${value}`)
    .join('; ');
}

/** Fetches a file as the page would. Redirects are followed by hand, so that each host gets its own cookies only. */
export async function fetchAsPage(
  session: Identity,
  { url, referer }: Job,
  target: string,
  signal: AbortSignal,
  onProgress: (received: number, total: number) => void,
): Promise<void> {
  const cookies = await session.cookies();
  for (let address = new URL(url), hops = 0; ; hops++) {
    const headers = { 'User-Agent': session.userAgent, Referer: referer, Cookie: cookieHeader(address, cookies) };
    const reply = await fetch(address, { headers, redirect: 'manual', signal });
    if (reply.ok && reply.body) {
      await using file = await open(target, 'w');
      let received = 0;
      for await (const chunk of reply.body) {
        await file.writeFile(chunk);
        received += chunk.length;
        onProgress(received, Number(reply.headers.get('content-length')));
      }
      return;
    }
    // The unread body is dropped before the next hop, or it could hold its connection open.
    await reply.body?.cancel();
    const next = reply.headers.get('location');
    // `hops` starts at 0, so ten redirects are followed and the eleventh reply must be the file. A
    // 404 without a location ends here at once.
    if (!next || hops === MOST_REDIRECTS) throw new Error(`HTTP Error ${reply.status}`);
    address = new URL(next, address);
  }
}
