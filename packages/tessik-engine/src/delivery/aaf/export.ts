/*
 * Turns the chosen tracks of a song into one AAF file on disk. Tracks with a reason in `why` are
 * rendered first, the others keep their recordings; then all are gathered with their sounds and
 * the container is written under a passing name. Without anything to render, the same closing step
 * runs by itself and takes the whole range of progress. The folder for sounds is made beforehand
 * and outlives the call only when the export succeeds and the sounds lie beside the file.
 */
import { mkdir, mkdtemp, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type DeliveryOutput, PROJECT_ROW, REFUSALS } from '@lumivane/core/music';
import { type Call, type Context, freeName, refusal } from '../../engine/index.ts';
import type { SongPlan } from '../../sound/index.ts';
import { type Rendered, withRendered } from '../rendering.ts';
import { type Composition, fileOf } from './composition.ts';
import { writeContainer } from './container.ts';
import { Sounds } from './sounds.ts';
import { type Gathered, gatherTracks } from './tracks.ts';
import { isAutomated, type SongState, type Way } from './ways.ts';

export interface ExportOptions extends Pick<Composition, 'timecode' | 'length' | 'isEmbedded'> {
  isSplit: boolean;
  withInserts: boolean;
  bitDepth: NonNullable<DeliveryOutput['bitDepth']>;
}

export interface Exported extends Gathered {
  path: string;
  /** Of what was rendered. */
  plan?: SongPlan;
}

/** Rendering is the longest part of the work, writing the rest. */
const RENDERING = 0.7;

/** The song as the chosen tracks are heard by themselves. */
function planFor(plan: SongPlan, song: SongState, ids: ReadonlySet<string>, withInserts: boolean): SongPlan {
  const strips = plan.strips.map((strip) => {
    if (!ids.has(strip.id)) return { ...strip, solo: false };
    // A plain mute is lifted, so that a muted track that was asked for still sounds. An automated
    // one stays, because its curve belongs to what is heard.
    const mute = strip.mute && isAutomated(song.tables, strip.id, 'mute');
    return { ...strip, solo: false, mute, ...(!withInserts && { inserts: [] }) };
  });
  return { ...plan, strips };
}

/** The file has its name only when it is whole. */
async function write(path: string, composition: Composition, call: Call): Promise<string> {
  const unfinished = await freeName(path, '.part');
  try {
    await using file = await open(unfinished, 'wx');
    await writeContainer(file, fileOf(composition), call);
    // The content has to reach the disk before the file gets its final name. The handle is closed
    // at the end of this block, before the rename.
    await file.sync();
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
  // The name is looked for only now, since another file may have taken it during the writing. The
  // path returned can therefore differ from the one asked for.
  const free = await freeName(path, '.aaf');
  await rename(unfinished, free);
  return free;
}

/** Writes tracks of a song as an AAF file to a free path. Whatever fails leaves nothing behind. */
export async function exportAaf(
  context: Context,
  song: SongState,
  path: string,
  ways: readonly Way[],
  options: ExportOptions,
  call: Call,
): Promise<Exported> {
  const { timecode, length, isEmbedded, isSplit, withInserts, bitDepth } = options;
  const { signal } = call;
  const { title, sampleRate } = song.tables.project[PROJECT_ROW].metadata;
  // Fits the progress of one step into its share of the whole: from 0.7 to 1, a step that is half
  // done reports 0.85.
  const part = (from: number, to: number): Call => ({
    signal,
    progress: (done) => call.progress(from + (to - from) * done),
  });
  const made = ways.filter(({ why }) => why.length > 0);
  const ids = new Set(made.map(({ id }) => id));
  const { cacheFolder } = context.ports;
  await mkdir(cacheFolder, { recursive: true });
  // Cuts off four characters, so the path has to end in `.aaf`: `Song.aaf` leads to `Song Media`.
  const folder = isEmbedded ? await mkdtemp(join(cacheFolder, 'render-')) : await freeName(path.slice(0, -4), ' Media');
  // Fails if the folder exists by now. This stands before the `try`, so a folder that isn't ours
  // is never removed below.
  if (!isEmbedded) await mkdir(folder);

  async function finish(rendered?: Rendered): Promise<Exported> {
    const sounds = new Sounds({ folder, isEmbedded, isSplit, signal });
    const gathered = await gatherTracks(song, ways, { rendered, made }, sounds, { bitDepth, signal });
    const { tracks } = gathered;
    if (tracks.length === 0) throw refusal(REFUSALS.notFound, '这些轨里没有声音', 'There is no sound in these tracks');
    const composition = { title, sampleRate, timecode, length, tracks, isEmbedded };
    const written = await write(path, composition, part(made.length > 0 ? RENDERING : 0, 1));
    return { path: written, ...gathered, ...(rendered && { plan: rendered.plan }) };
  }

  let isDone = false;
  try {
    const outputs = made.map(({ id, isAutomated }) => {
      // `isAutomated` is the field of the way here and hides the imported function of that name.
      return { strip: id, tap: isAutomated ? ('post' as const) : ('pre' as const), measure: true };
    });
    const choose = (plan: SongPlan) => ({ outputs, plan: planFor(plan, song, ids, withInserts) });
    const exported =
      made.length > 0 ? await withRendered(context, song, part(0, RENDERING), choose, finish) : await finish();
    isDone = true;
    return exported;
  } finally {
    // Embedded sounds are part of the container by now, so their folder goes in any case. A folder
    // beside the file goes only after a failure.
    if (isEmbedded || !isDone) await rm(folder, { recursive: true, force: true });
  }
}
