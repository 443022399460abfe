import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type Command, REFUSALS } from '@lumivane/core/music';
import { type Context, leadsInto, refusal, type Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { pathFor } from './paths.ts';

const FOLDER = 'audio';

async function hashOfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

async function isSame(path: string, other: string): Promise<boolean> {
  const [one, two] = await Promise.all([stat(path), stat(other)]);
  return one.size === two.size && (await hashOfFile(path)) === (await hashOfFile(other));
}

/** A copy of a file in the project's own folder; a file that is there already is not copied again. */
async function copiedInto(folder: string, source: string): Promise<{ path: string; isNew: boolean }> {
  const target = join(folder, FOLDER);
  // Not with its parents: a project's folder that is gone stays gone.
  await mkdir(target).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  const ending = extname(source);
  const stem = basename(source, ending);
  let path = join(target, stem + ending);
  for (let number = 2; existsSync(path); number++) {
    if (await isSame(path, source)) return { path, isNew: false };
    path = join(target, `${stem} (${number})${ending}`);
  }
  const part = `${path}.part`;
  try {
    await copyFile(source, part);
    // A read-only file's copy could not be flushed. Some network drives let nobody change permissions.
    await chmod(part, (await stat(part)).mode | 0o600).catch(() => {});
    await using copy = await open(part, 'r+');
    await copy.sync();
    await rename(part, path);
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  return { path, isNew: true };
}

async function measured(song: Song, path: string, context: Pick<Context, 'ports'>, signal?: AbortSignal) {
  const found = await materialsOf(context).complete(song, signal, (find) => find({ path }));
  if (found === 'missing')
    throw refusal(
      REFUSALS.fileFormat,
      `这个文件里没有能放的声音：${basename(path)}`,
      `There is no sound in this file that can be played: ${basename(path)}`,
    );
  return { sampleRate: found.sampleRate, lengthSamples: found.frames };
}

/** The commands with all that they leave out about sound files, which then lie in the project's folder. */
export async function withSound(
  song: Song,
  commands: readonly Command[],
  context: Pick<Context, 'ports'>,
  signal?: AbortSignal,
): Promise<Command[]> {
  const ready: Command[] = [];
  for (const command of commands) {
    if (command.cmd !== 'addAudioClip' || command.lengthSamples !== undefined) {
      ready.push(command);
      continue;
    }
    const source = resolve(song.folder, command.path);
    if (!existsSync(source))
      throw refusal(REFUSALS.fileMissing, `找不到文件：${command.path}`, `The file is not there: ${command.path}`);
    const own = leadsInto(song.folder, source) ? { path: source, isNew: false } : await copiedInto(song.folder, source);
    const path = pathFor(song.folder, own.path);
    try {
      ready.push({ ...command, path, ...(await measured(song, path, context, signal)) });
    } catch (error) {
      if (own.isNew) await rm(own.path, { force: true });
      throw error;
    }
  }
  return ready;
}
