import { baseOf } from '@lumivane/core/remote';

export type RemoteLink = { chat: string | undefined } | { code: string; urls: string[]; name: string };

/** What a link of the app's scheme asks for: a conversation on the computer, or a pairing. Null when it is neither. */
export function readRemoteLink(address: string): RemoteLink | null {
  const url = URL.parse(address.replace(/^lumivane:\/\//i, 'https://'));
  if (!url) return null;
  if (url.hostname === 'zarize') {
    const chat = decoded(url.pathname.slice(1));
    return { chat: /^[\w.-]{1,40}::[\w-]{1,80}$/.test(chat) ? chat : undefined };
  }
  const query = url.searchParams;
  const code = (query.get('c') ?? '').replace(/\D/g, '');
  const given = [...query.getAll('l'), query.get('t'), query.get('u')];
  const urls = given.flatMap((one) => (one && baseOf(one)) || []);
  return code.length === 6 && urls.length > 0 ? { code, urls, name: query.get('h') ?? '' } : null;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

export const isNtfyLink = (link: unknown): link is string =>
  typeof link === 'string' && /^ntfy:\/\/[\w.-]+(:\d+)?\/[\w-]+(\?secure=false)?$/.test(link);
