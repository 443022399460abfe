import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type Command, type EffectNode, fileOfEffect, REFUSALS } from '@lumivane/core/music';
import { type Context, leadsInto, refusal, type Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { keepSound, storedAmp, UnreadableAmp } from '../sound/index.ts';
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

/** Whose work a file of the sound library is stays known of its copy. */
function rememberPack(song: Song, path: string, source: string, libraryRoot: string): void {
  const place = pathFor(libraryRoot, source);
  const [packId, ...inside] = place.split('/');
  if (!libraryRoot || place === source || inside.length === 0) return;
  keepSound(song, path, {
    kind: 'instrument',
    instrument: { engine: 'one_shot', asset: { packId, path: inside.join('/') } },
  });
}

/** What `use` makes of a file once that lies in the project's folder; without it, no new copy stays there. */
async function takeIn<T>(song: Song, given: string, use: (path: string) => Promise<T>): Promise<T> {
  const source = resolve(song.folder, given);
  if (!existsSync(source))
    throw refusal(REFUSALS.fileMissing, `找不到文件：${given}`, `The file is not there: ${given}`);
  const own = leadsInto(song.folder, source) ? { path: source, isNew: false } : await copiedInto(song.folder, source);
  const path = pathFor(song.folder, own.path);
  try {
    return await use(path);
  } catch (error) {
    if (own.isNew) await rm(own.path, { force: true });
    throw error;
  }
}

/** A longer recording is a song picked by mistake, and convolving with it would take more than the time there is. */
const LONGEST_RESPONSE_SECONDS = 30;

type Measure = (path: string) => ReturnType<typeof measured>;
type FileEffect = Extract<EffectNode, { type: 'custom' }>;

/** The effect of a command that gives it another file than the strip's effects already have. */
function newFileEffect(song: Song, command: Command): FileEffect | undefined {
  const node =
    command?.cmd === 'addInsert' ? command.insert?.node : command?.cmd === 'updateInsert' ? command.node : undefined;
  if (node?.type !== 'custom') return undefined;
  const { inserts = [] } = song.tables.strips[(command as { stripId: string }).stripId] ?? {};
  const isThere = inserts.some((insert) => fileOfEffect(insert.node) === fileOfEffect(node));
  return isThere ? undefined : node;
}

function checkedAmp(file: string): void {
  try {
    storedAmp(file);
  } catch (error) {
    const { zh, en } =
      error instanceof UnreadableAmp
        ? { zh: error.zh, en: error.message }
        : { zh: '读不了这个文件', en: 'This file can’t be read' };
    throw refusal(REFUSALS.fileFormat, `${basename(file)}：${zh}`, `${basename(file)}: ${en}`);
  }
}

/** The effect with its file in the project's folder, once that is known to be one that it can use. */
async function withOwnFile(song: Song, node: FileEffect, measure: Measure): Promise<FileEffect> {
  if (node.kind === 'tessik.nam')
    return takeIn(song, node.assetPath, async (assetPath) => {
      checkedAmp(resolve(song.folder, assetPath));
      return { ...node, assetPath };
    });
  return takeIn(song, node.irPath, async (irPath) => {
    const { sampleRate, lengthSamples } = await measure(irPath);
    if (lengthSamples <= LONGEST_RESPONSE_SECONDS * sampleRate) return { ...node, irPath };
    throw refusal(
      REFUSALS.fileFormat,
      `脉冲响应最长 ${LONGEST_RESPONSE_SECONDS} 秒：${basename(irPath)}`,
      `An impulse response may last ${LONGEST_RESPONSE_SECONDS} seconds at most: ${basename(irPath)}`,
    );
  });
}

/** Whether commands name files of sounds or effects that have to be read before the song can have them. */
export const bringsSound = (song: Song, commands: readonly Command[]): boolean =>
  commands.some((command) => command?.cmd === 'addAudioClip' || newFileEffect(song, command) !== undefined);

/** The commands with all that they leave out about such files, which then lie in the project's folder. */
export async function withSound(
  song: Song,
  commands: readonly Command[],
  context: Pick<Context, 'ports' | 'options'>,
  signal?: AbortSignal,
): Promise<Command[]> {
  const measure: Measure = (path) => measured(song, path, context, signal);
  const ready: Command[] = [];
  for (const command of commands) {
    const effect = newFileEffect(song, command);
    if (command.cmd === 'addAudioClip' && command.lengthSamples === undefined) {
      const taken = await takeIn(song, command.path, async (path) => ({ ...command, path, ...(await measure(path)) }));
      rememberPack(song, taken.path, resolve(song.folder, command.path), context.options.libraryRoot);
      ready.push(taken);
    } else if (effect) {
      const node = await withOwnFile(song, effect, measure);
      ready.push(
        command.cmd === 'addInsert'
          ? { ...command, insert: { ...command.insert, node } }
          : ({ ...command, node } as Command),
      );
    } else ready.push(command);
  }
  return ready;
}
