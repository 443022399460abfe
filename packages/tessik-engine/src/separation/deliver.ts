import { randomUUID } from 'node:crypto';
import { copyFile, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type Command, fileNameOf } from '@lumivane/core/music';
import { convert, findFfmpeg } from '../delivery/index.ts';
import { type Context, inFolder, leadsInto, makeFolderFor, type Song, type ToolCall } from '../engine/index.ts';
import { isSame } from './plan.ts';
import type { Source } from './source.ts';

/** Files in `audio` are not offered as instruments. */
export const STEMS_FOLDER = join('audio', 'separated');

export interface Stem {
  /** Which model of the chain gave it. */
  stage: number;
  /** As the model calls it. */
  stem: string;
  name: string;
  path: string;
  /** It lies where an earlier run has put it. */
  isKept: boolean;
}

export interface Place {
  outputDir?: string | undefined;
  outputDirExact?: boolean | undefined;
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    const part = `${to}.part`;
    try {
      await copyFile(from, part);
      await rename(part, to);
    } finally {
      await rm(part, { force: true });
    }
  }
}

/** Where the stems of a source go: into a folder of that name, unless the given one is meant itself. */
function folderFor(song: Song, { outputDir, outputDirExact }: Place, name: string) {
  const parent = resolve(song.folder, outputDir ?? STEMS_FOLDER);
  const isExact = outputDir !== undefined && outputDirExact;
  return { parent, folder: isExact ? parent : join(parent, fileNameOf(name, 'Stems')) };
}

/** Puts finished stems where they belong: all of them, or none. */
export async function bringOut(
  context: Context,
  song: Song,
  stems: readonly Stem[],
  { title, format, ...place }: Place & { title: string; format: 'wav' | 'flac' },
  signal: AbortSignal,
): Promise<Stem[]> {
  const { parent, folder } = folderFor(song, place, title);
  const placed: Stem[] = [];
  const moved: string[] = [];
  try {
    for (const stem of stems) {
      if (stem.isKept && leadsInto(parent, stem.path)) {
        placed.push(stem);
        continue;
      }
      let made = stem.path;
      if (format === 'flac' && !stem.isKept) {
        made = `${stem.path}.flac`;
        const output = { format, bitDepth: 24 } as const;
        await convert(findFfmpeg(context), { from: stem.path, to: made, output, info: {} }, signal);
      }
      signal.throwIfAborted();
      await makeFolderFor(song, folder);
      const path = await inFolder(folder, fileNameOf(stem.name, 'Stem'), `.${format}`);
      moved.push(path);
      if (stem.isKept) await copyFile(made, path);
      else await move(made, path);
      placed.push({ ...stem, path });
    }
    return placed;
  } catch (error) {
    // Whoever finds some of the stems would take them for all.
    for (const path of moved) await rm(path, { force: true });
    throw error;
  }
}

interface Placing {
  namePrefix?: string | undefined;
  /** All, unless some are named. */
  stems?: string[] | undefined;
}

/** Puts stems on tracks of their own, where the source sounds. */
export async function placeStems(
  song: Song,
  stems: readonly Stem[],
  { startTick, clip }: Source,
  { namePrefix = '', stems: wanted }: Placing,
  { actor, label, signal }: ToolCall,
): Promise<{ trackId: string; stem: string }[]> {
  const chosen = stems.filter(
    ({ stem, name }) => !wanted?.length || wanted.some((one) => isSame(one, stem) || isSame(one, name)),
  );
  const placed = chosen.map((stem) => ({ ...stem, trackId: `t${randomUUID().slice(0, 8)}` }));
  const commands = placed.flatMap(({ trackId, name, path }): Command[] => [
    { cmd: 'addTrack', track: { id: trackId, kind: 'audio', name: `${namePrefix} ${name}`.trim() } },
    { cmd: 'addAudioClip', trackId, startTick, path, ...clip },
  ]);
  if (commands.length > 0) song.transact(await song.withSound(commands, { actor, signal }), { actor, label });
  return placed.map(({ trackId, name }) => ({ trackId, stem: name }));
}
