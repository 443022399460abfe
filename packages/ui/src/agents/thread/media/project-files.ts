import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { toPageAddress } from '../../../kit/platform/index.ts';
import { agentBridge } from '../place.ts';
import { drawScaled } from './pictures.ts';

/** An address under which the page can load a file of a project; `revision` gets past what it loaded before. */
export function projectFileUrl(path: string, revision?: number): string | undefined {
  const address = agentBridge()?.fileUrl?.(path);
  return address && `${toPageAddress(address)}${revision === undefined ? '' : `?v=${revision}`}`;
}

/** The first `most` bytes of a project's file, or all of it; null when it can't be read. */
export async function readProjectFile(path: string, most?: number): Promise<Blob | null> {
  const address = projectFileUrl(path);
  if (!address) return null;
  const headers = most ? { Range: `bytes=0-${most - 1}` } : undefined;
  const response = await fetch(address, { cache: 'no-store', headers }).catch(() => null);
  return response?.ok ? response.blob() : null;
}

/** A picture or page that an outside shell's event has named. An SVG gets no type, so it is only shown from its project. */
export async function readShellMedia(path: string): Promise<Blob | null> {
  const bytes = /\.svg$/i.test(path) ? null : await agentBridge()?.corvash.media(path);
  return bytes ? new Blob([bytes as Uint8Array<ArrayBuffer>]) : null;
}

/** The text of a file of `size` bytes, or the lines in its first `most` bytes. Null for a file that is no text. */
export async function readProjectText(path: string, size: number, most: number): Promise<string | null> {
  if (size === 0) return '';
  const file = await readProjectFile(path, most);
  if (!file) throw new Error(tx('读不出这个文件'));
  const bytes = await file.bytes();
  if (bytes.subarray(0, 8000).includes(0)) return null;
  if (size <= most) return decodeText(bytes);
  // A character that is cut in two would make the whole text pass for another encoding.
  const end = bytes.lastIndexOf(10) + 1 || bytes.findLastIndex((byte) => (byte & 0xc0) !== 0x80);
  return decodeText(bytes.subarray(0, end));
}

const PRESENT = Promise.resolve(true);
const MOST_CHECKS = 2000;
const checks = new Map<string, { at: number; answer: Promise<boolean> }>();

/** A file that is there is believed for a minute, a missing one for five seconds. */
function recentCheck(path: string): Promise<boolean> | undefined {
  const known = checks.get(path);
  return known && Date.now() - known.at < (known.answer === PRESENT ? 60_000 : 5000) ? known.answer : undefined;
}

/** Whether a check of a moment ago has found the file. */
export const isKnownFile = (path: string): boolean => recentCheck(path) === PRESENT;

export function fileExistsCached(path: string): Promise<boolean> {
  const fileInfo = agentBridge()?.fileInfo;
  if (!fileInfo) return Promise.resolve(false);
  const known = recentCheck(path);
  if (known) return known;
  const answer = fileInfo(path).then(Boolean, () => false);
  checks.set(path, { at: Date.now(), answer });
  if (checks.size > MOST_CHECKS) checks.delete(checks.keys().next().value!);
  void answer.then((exists) => {
    if (exists && checks.has(path)) checks.set(path, { at: Date.now(), answer: PRESENT });
  });
  return answer;
}

interface Thumbnail {
  result: Promise<string | undefined>;
  url?: string;
  bytes?: number;
}

const THUMBNAIL_BUDGET = 24 * 2 ** 20;
/** Least recently used first. */
const thumbnails = new Map<string, Thumbnail>();
let thumbnailBytes = 0;

/** A view may have been given the address a moment ago. */
const releaseLater = (url: string) => setTimeout(() => URL.revokeObjectURL(url), 60_000);

function trimThumbnails(): void {
  for (const [key, { url, bytes = 0 }] of thumbnails) {
    if (thumbnailBytes <= THUMBNAIL_BUDGET) return;
    thumbnails.delete(key);
    thumbnailBytes -= bytes;
    if (url) releaseLater(url);
  }
}

async function drawThumbnail(path: string, large: boolean): Promise<Blob | null> {
  const picture = await readProjectFile(path);
  return picture && drawScaled(picture, { longest: large ? 720 : 160, type: 'image/webp', quality: 0.8 });
}

/** The address of a small copy of a picture, made once for each version of its file. */
export async function thumbnailUrl(path: string, large = false): Promise<string | undefined> {
  const info = await agentBridge()
    ?.fileInfo?.(path)
    .catch(() => null);
  if (!info) return undefined;
  const key = `${path}|${info.mtime}:${info.size}${large ? ':large' : ''}`;
  const keep = (blob: Blob | null): string | undefined => {
    const cached = thumbnails.get(key) === entry;
    if (!blob) return void (cached && thumbnails.delete(key));
    const url = URL.createObjectURL(blob);
    if (cached) {
      Object.assign(entry, { url, bytes: blob.size });
      thumbnailBytes += blob.size;
      trimThumbnails();
    } else releaseLater(url);
    return url;
  };
  const entry: Thumbnail = thumbnails.get(key) ?? { result: drawThumbnail(path, large).then(keep, () => keep(null)) };
  thumbnails.delete(key);
  thumbnails.set(key, entry);
  return entry.result;
}
