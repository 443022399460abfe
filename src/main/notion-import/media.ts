/*
 * Settles where media of an imported page are to be stored, without touching the disk. The ending
 * comes from the name in the download address, else from the content type. It then decides between
 * the folder of pictures, a source beside the page and the folder for other files.
 */
import { createHash } from 'node:crypto';
import { sourceKindOf } from '@lumivane/core/library';
import { decodeAddress } from '@lumivane/core/text';
import { type Media, notionId } from './markup/index.ts';
import { safeName } from './names.ts';

const IMAGE = /^(?:png|jpe?g|gif|webp|avif|svg|bmp|heic|tiff?)$/;

const EXTENSIONS = new Map(
  Object.entries({
    'image/png': 'png',
    'image/jpeg': 'jpg',
    'image/gif': 'gif',
    'image/webp': 'webp',
    'image/avif': 'avif',
    'image/svg+xml': 'svg',
    'application/pdf': 'pdf',
    'application/zip': 'zip',
    'audio/mpeg': 'mp3',
    'audio/mp4': 'm4a',
    'audio/wav': 'wav',
    'video/mp4': 'mp4',
    'video/quicktime': 'mov',
    'video/webm': 'webm',
    'text/plain': 'txt',
    'text/csv': 'csv',
  }),
);

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address);

const fileNameOf = (address: string): string => decodeAddress(URL.parse(address)?.pathname.split('/').at(-1) ?? '');

const extensionOf = (address: string, type: string, pattern: RegExp) =>
  pattern.exec(fileNameOf(address))?.[1]?.toLowerCase() ?? EXTENSIONS.get(type.replace(/;.*/, '').trim().toLowerCase());

export const coverPath = (pageId: string, address: string, type: string): string =>
  `assets/notion/cover-${pageId.slice(0, 12)}.${extensionOf(address, type, /\.([a-z\d]{2,5})$/i) ?? 'jpg'}`;

/** Where a download belongs: a source beside its page, or in this folder of the set. */
export function placeOf({ kind, src, caption }: Media, address: string, type: string) {
  const ending = /\.([a-z\d]{1,8})$/i;
  const extension = extensionOf(address, type, ending) ?? (kind === 'image' ? 'png' : 'bin');
  // Without an id in the source, the address is hashed without its query, so addresses that differ
  // only there give the same name.
  const id = notionId(src) ?? createHash('sha256').update(address.replace(/\?.*/, '')).digest('hex').slice(0, 32);
  // Another kind with a picture's ending counts as a picture too, except `file`: an attached
  // photo.png goes on to the checks below.
  if (kind === 'image' || (kind !== 'file' && IMAGE.test(extension))) {
    return { folder: 'assets/notion', stem: id, extension };
  }
  const name = safeName(fileNameOf(address).replace(ending, '')) || safeName(caption) || kind;
  const sourceKind = sourceKindOf(`a.${extension}`);
  // No folder means beside the page. Markdown goes to the files folder instead.
  if (sourceKind && sourceKind !== 'md') return { stem: name, extension };
  return { folder: 'assets/notion/files', stem: `${id}-${name}`, extension };
}
