/*
 * Takes pictures out of tool results and keeps them as files in one folder per day. `imageBlocks`
 * yields blocks, `stashImage` writes each one, and `pruneImageStash` removes old days. They share
 * the folder given to `setImageStash`; until that is called, nothing is written or pruned.
 */
import { randomInt } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { oldestKept } from '@lumivane/core/retention';

export interface ImgBlock {
  /** Base64. */
  data: string;
  mime: string;
}

/**
 * Below the reading limit in `whitelist.ts`, so a picture that was kept is not too large to be
 * served.
 */
const STASH_MAX = 20 * 1024 * 1024;
const MIME_EXT = new Map([
  ...['png', 'jpg', 'gif', 'webp', 'avif', 'bmp'].map((ending) => [`image/${ending}`, ending] as const),
  ['image/jpeg', 'jpg'],
  ['image/svg+xml', 'svg'],
]);

let stash: string | undefined;

export const stashFolder = (): string | undefined => stash;

export function setImageStash(folder: string): void {
  // An empty name switches the stash off.
  stash = folder ? resolve(folder) : undefined;
}

const imageOf = (data: unknown, mime: unknown): ImgBlock[] =>
  typeof data === 'string' && data ? [{ data, mime: typeof mime === 'string' && mime ? mime : 'image/png' }] : [];

/** The pictures in a tool's result, in the shapes of Anthropic, MCP and Codex. */
export const imageBlocks = (content: unknown): ImgBlock[] =>
  (Array.isArray(content) ? content : []).flatMap((block) => {
    // `Object` turns null into an empty object, so odd blocks fall through to an empty list.
    const { type, source, data, mimeType, mime_type, imageUrl, image_url } = Object(block);
    if (type === 'image' && source?.type === 'base64' && source.data) return imageOf(source.data, source.media_type);
    if (type === 'image') return imageOf(data, mimeType ?? mime_type);
    if (type !== 'inputImage' && type !== 'input_image') return [];
    // A missing URL is matched as the text `undefined`, fails, and leaves both parts undefined.
    const [, mime, encoded] = /^data:(image\/[\w.+-]+);base64,(.*)$/s.exec(imageUrl ?? image_url) ?? [];
    return imageOf(encoded, mime);
  });

/** Gives the new file's path; nothing when the picture can't be kept, and the card then goes without it. */
export function stashImage(key: string, { data, mime }: ImgBlock): string | undefined {
  const ending = MIME_EXT.get(mime.toLowerCase());
  // Four Base64 characters hold three bytes, so the size is judged before anything is decoded.
  if (!stash || !ending || (data.length * 3) / 4 > STASH_MAX) return undefined;
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length === 0) return undefined;
  // Slashes become underscores: `../../up` gives `.._.._up`, which stays inside the day's folder.
  const name = key.replace(/[^\w.-]+/g, '_').slice(0, 80) || 'x';
  const unique = Date.now().toString(36) + randomInt(36 ** 3, 36 ** 4).toString(36);
  const file = join(stash, new Date().toISOString().slice(0, 10), `${name}-${unique}.${ending}`);
  try {
    mkdirSync(dirname(file), { recursive: true });
    // `wx` fails on an existing file instead of overwriting it.
    writeFileSync(file, bytes, { flag: 'wx' });
    return file;
  } catch {
    return undefined;
  }
}

export async function pruneImageStash(days = 60, now = Date.now()): Promise<void> {
  // Held locally, as the shared folder may be changed during the awaits.
  const folder = stash;
  if (!folder) return;
  const names = (await readdir(folder).catch(() => [])).filter((name) => /^\d{4}-\d\d-\d\d$/.test(name));
  const oldest = oldestKept(names.map(Date.parse), days, now);
  for (const name of names)
    if (Date.parse(name) < oldest) await rm(join(folder, name), { recursive: true }).catch(() => {});
}
