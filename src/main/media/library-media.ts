import { extOf } from '@lumivane/core/library';
import type { SchemeHandler } from '@lumivane/runtime';
import { serveFile } from './serve-file.ts';

export const recordingTypes: Record<string, string> = {
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  wav: 'audio/wav',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/ogg',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mkv: 'video/x-matroska',
  ogv: 'video/ogg',
  vtt: 'text/vtt',
  srt: 'text/plain',
};

/** The library path in `kq-media://vault/…`. Each segment is decoded on its own, so `..%2F` reaches the path check. */
const libraryPath = (address: string) =>
  new URL(address).pathname.split('/').filter(Boolean).map(decodeURIComponent).join('/');

/** Streams library files to pages. Whatever is wrong, the page only learns that there is nothing. */
export const libraryMedia =
  (resolve: (path: string) => string): SchemeHandler =>
  async (request) => {
    try {
      const path = resolve(libraryPath(request.url));
      return await serveFile(path, request, {
        'Content-Type': recordingTypes[extOf(path)] ?? 'application/octet-stream',
      });
    } catch {
      return { status: 404 };
    }
  };
