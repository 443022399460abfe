/*
 * Fetches one web page and hands it back as text for a model. The address is checked first, then
 * requested; with a guard each redirect is handled here, so that every new address is asked about
 * before it is sent, while without one `fetch` follows redirects by itself. The content type of
 * the final response then decides between a short notice, the body as it came and Markdown made
 * from HTML. Errors from sending and from reading the body pass through the same explanation,
 * which lets the caller's own abort through unchanged.
 */
import { mt } from '@lumivane/core/i18n';
import { contentType, readBody } from './body.ts';
import { pageText } from './page-text.ts';

export const BROWSER_UA =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36';

const ACCEPT = 'text/html,application/xhtml+xml,text/plain,application/json;q=0.9,*/*;q=0.5';
const TIME_LIMIT_MS = 25_000;
const MAX_TEXT_LENGTH = 40_000;
const MAX_TITLE_LENGTH = 300;

export class FetchBlocked extends Error {
  readonly blocked: 'private' | 'redirects';
  readonly url: string;

  constructor(blocked: FetchBlocked['blocked'], url: string) {
    super(
      blocked === 'private'
        ? mt(`不能访问这个地址：${url}`, `This address may not be visited: ${url}`)
        : mt(`重定向太多：${url}`, `Too many redirects: ${url}`),
    );
    this.blocked = blocked;
    this.url = url;
  }
}

export interface FetchOptions {
  signal?: AbortSignal;
  fetch?: (url: string, init: RequestInit) => Promise<Response>;
  /** Asked before every hop. It may wait for the user: its time does not count towards the limit. */
  guard?: (url: URL) => boolean | Promise<boolean>;
  redirects?: number;
}

function webAddress(address: string, base?: URL): URL {
  const url = URL.canParse(address, base?.href) ? new URL(address, base) : undefined;
  if (url && /^https?:$/.test(url.protocol) && (base || /^https?:\/\//i.test(address))) return url;
  throw new Error(mt('只能读 http:// 或 https:// 开头的网址', 'Only http:// and https:// addresses can be read'));
}

export const requestFailed = (why: string): Error => new Error(`${mt('请求失败：', 'Request failed: ')}${why}`);

/** Says why, where the network's own error only says that the fetch failed. */
export function explainFailure(error: unknown, signal?: AbortSignal): never {
  // Comes first so that a caller who aborted gets the reason of their own signal, not a failed
  // request.
  signal?.throwIfAborted();
  if (error instanceof FetchBlocked) throw error;
  const { name, message, cause } = error as Error & { cause?: { message?: string; code?: string } };
  throw requestFailed(name === 'TimeoutError' ? mt('超时', 'timed out') : cause?.message || cause?.code || message);
}

/**
 * Whichever signal fires first wins. A timeout aborts with an error named `TimeoutError`, the name
 * by which `explainFailure` tells it from the rest.
 */
export const limited = (ms: number, signal?: AbortSignal): AbortSignal =>
  AbortSignal.any([AbortSignal.timeout(ms), ...(signal ? [signal] : [])]);

const discard = (response: Response) => void response.body?.cancel().catch(() => {});

async function request(address: string, { signal, fetch: send = fetch, guard, redirects = 5 }: FetchOptions) {
  let url = webAddress(address);
  let remainingMs = TIME_LIMIT_MS;
  for (let hops = 0; ; hops++) {
    if (guard && !(await guard(url))) throw new FetchBlocked('private', url.href);
    const sentAt = Date.now();
    // The time left can fall below zero after a slow hop, and `AbortSignal.timeout` throws on a
    // negative number.
    const stop = limited(Math.max(remainingMs, 0), signal);
    const response = await send(url.href, {
      headers: { 'user-agent': BROWSER_UA, accept: ACCEPT },
      redirect: guard ? 'manual' : 'follow',
      signal: stop,
    }).catch((error) => explainFailure(error, signal));
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location');
    // A response built by hand has an empty `url`, hence the fallback to the address that was
    // asked for.
    if (!guard || !location) return { response, final: response.url || url.href };
    discard(response);
    // `hops` counts the redirects already followed: with the default of 5, the sixth redirect in a
    // row throws.
    if (hops >= redirects) throw new FetchBlocked('redirects', url.href);
    url = webAddress(location, url);
    // The clock started after the guard had answered. If the first hop took 5 s, the next one has
    // 20 s left.
    remainingMs -= Date.now() - sentAt;
  }
}

/** The `web_fetch` tool: one page as text for a model. */
export async function webFetchText(address: string, options: FetchOptions = {}): Promise<string> {
  const { response, final } = await request(address.trim(), options);
  const type = contentType(response);
  const isFile = /pdf|octet-stream|image\/|audio\/|video\//.test(type);
  if (!response.ok || isFile) discard(response);
  if (!response.ok) throw requestFailed(`HTTP ${response.status}`);
  if (isFile)
    return `${final}\n${mt(
      `这是 ${type} 文件，不是网页；需要的话用 bash 下载后处理。`,
      `This is a ${type} file, not a web page; if needed, download it with bash and process it.`,
    )}`;

  const { body, whole } = await readBody(response).catch((error) => explainFailure(error, options.signal));
  options.signal?.throwIfAborted();
  // The cut may split a surrogate pair; `toWellFormed` replaces the half that is left over.
  const cut = (text: string, length = MAX_TEXT_LENGTH) => text.slice(0, length).toWellFormed();
  if (/json|text\/plain|markdown/.test(type)) return `${final}\n\n${cut(body)}`;
  const { title, text } = pageText(body, final);
  const note = whole && text.length <= MAX_TEXT_LENGTH ? '' : `\n\n${mt('…（太长已截断）', '… (truncated: too long)')}`;
  return `# ${cut(title, MAX_TITLE_LENGTH) || final}\n${final}\n\n${cut(text)}${note}`;
}
