import { readFile, stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { type Clips, encodeClip } from '@lumivane/ai/listening';
import type { ListeningClip } from '@lumivane/core/music';
import { isInside, realOf } from '../../workspace/index.ts';

/** Mid and Side of one check. */
const CLIPS_MAX = 2;
const SRC_MAX_BYTES = 24 * 2 ** 20;
/** Of base64 in one request. Providers take 20 MB in all. */
const INLINE_MAX_B64 = 12 * 2 ** 20;
const MOST_KEPT = 9;

type Encoded = { data: string; seconds: number };

/** By path and time of change, so that a repeated request needs no second encoding. */
const encoded = new Map<string, Encoded>();

async function encode(file: string): Promise<Encoded | undefined> {
  const { mtimeMs, size } = await stat(file);
  const key = `${file}:${mtimeMs}`;
  const known = encoded.get(key);
  if (known || size > SRC_MAX_BYTES) return known;
  const clip = encodeClip(await readFile(file));
  if (!clip) return undefined;
  if (encoded.size >= MOST_KEPT) encoded.delete(encoded.keys().next().value!);
  const made = { data: Buffer.from(clip.wav).toString('base64'), seconds: clip.seconds };
  encoded.set(key, made);
  return made;
}

/** The clips that the engine names, as a model gets them. Only files that really lie in the song's folder are read. */
export async function clipBlocks(
  dir: string,
  clips: readonly (Pick<ListeningClip, 'path'> & Partial<ListeningClip>)[],
): Promise<Clips> {
  const found: Clips = { blocks: [], names: [], seconds: 0, bytes: 0 };
  const folder = realOf(dir);
  for (const { path, kind } of clips.slice(0, CLIPS_MAX)) {
    if (typeof path !== 'string' || path === '') continue;
    const file = realOf(resolve(dir, path));
    if (file === folder || !isInside(file, folder)) continue;
    const clip = await encode(file).catch(() => undefined);
    if (!clip) continue;
    if (found.bytes + clip.data.length > INLINE_MAX_B64) break;
    found.blocks.push({ type: 'image', data: clip.data, mimeType: 'audio/wav' });
    found.names.push(kind || basename(path));
    found.seconds += clip.seconds;
    found.bytes += clip.data.length;
  }
  return found;
}
