import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Issue, REFUSALS } from '@lumivane/core/music';
import { type Call, type Context, issueOf, refusal, type Song, tellRefusal } from '../engine/index.ts';
import { isWhole, type Material, materialsOf } from '../material/index.ts';
import { unmadeSounds } from '../samplers/index.ts';
import type { Loudness, Spectrum } from '../signal/index.ts';
import { locatorOf, lostIn, type Output, render, type SongPlan, songPlan } from '../sound/index.ts';

/** Echoes and long notes may sound on for so long after the last bar. */
const TAIL_SECONDS = 15;

export interface Rendered {
  plan: SongPlan;
  /** For what is made on the way; it goes with the end of the work. */
  folder: string;
  frames: number;
  files: string[];
  loudness: (Loudness | undefined)[];
  spectra: (Spectrum | undefined)[];
  /** Measures the same stretch as another mix would make it. */
  measure(plan: SongPlan, outputs: Omit<Output, 'file'>[]): Promise<(Loudness | undefined)[]>;
}

export interface Range {
  from?: number;
  to?: number;
  tailSeconds?: number | undefined;
}

/** The cache may be emptied while a song is rendered from it; what was not read yet would be silent. */
async function isStillThere({ tracks }: SongPlan): Promise<boolean> {
  const played = tracks.flatMap(({ clips, program }) => [
    ...clips.map(({ material }) => material),
    ...Object.values(program?.sampled?.materials ?? {}),
  ]);
  const materials = new Map(played.map((material): [string, Material] => [material.file, material]));
  return (await Promise.all([...materials.values()].map(isWhole))).every(Boolean);
}

/**
 * Renders strips of a song, at the version that it has now, and hands over what came of it. Refuses when a recording that
 * would be heard is lost: nobody should take the rest for the song.
 */
export async function withRendered<Result>(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  call: Call,
  choose: (plan: SongPlan) => { outputs: Omit<Output, 'file'>[]; range?: Range; plan?: SongPlan },
  use: (rendered: Rendered) => Promise<Result>,
): Promise<Result> {
  const { cacheFolder } = context.ports;
  await mkdir(cacheFolder, { recursive: true });
  const folder = await mkdtemp(join(cacheFolder, 'render-'));
  const letGo = materialsOf(context).holdAll();
  try {
    const whole = await songPlan(context, song, call.signal);
    const { outputs, range = {}, plan = whole } = choose(whole);
    const files = outputs.map((_, index) => join(folder, `${index}.f32`));
    const { from = 0, to = plan.end, tailSeconds = TAIL_SECONDS } = range;
    const job = { plan, from, to, tailSeconds, outputs: outputs.map((one, index) => ({ ...one, file: files[index] })) };
    const lost = lostIn(job);
    if (lost.length > 0)
      throw refusal(
        REFUSALS.fileMissing,
        `有录音不在了，或者读不出来：${lost.join('、')}`,
        `Recordings are missing or can't be read: ${lost.join(', ')}`,
      );
    const { frames, loudness, spectra } = await render(job, call);
    if (!(await isStillThere(plan)))
      throw refusal(
        REFUSALS.fileMissing,
        '导出的时候，缓存里的录音被清掉了，请再导出一次',
        'The cached recordings were cleared during the export: export once more',
      );
    const measure: Rendered['measure'] = async (other, wanted) => {
      const { signal } = call;
      const measured = wanted.map((output) => ({ ...output, measure: true }));
      return (await render({ ...job, plan: other, outputs: measured }, { signal, progress: () => undefined })).loudness;
    };
    return await use({ plan, folder, frames, files, loudness, spectra, measure });
  } finally {
    letGo();
    await rm(folder, { recursive: true, force: true });
  }
}

/** A track or bus that doesn't sound as it should, and the files that its instrument and effects lack. */
export interface Incomplete {
  track: string;
  files: string[];
}

export function incompleteIn({ tracks, strips }: SongPlan, { tables }: Pick<Song, 'tables'>): Incomplete[] {
  const instruments = new Map(tracks.map(({ id, missing = [] }) => [id, missing]));
  return strips.flatMap(({ id, mute, inserts }) => {
    const responses = inserts.flatMap(({ missing, bypass }) => (missing && !bypass ? missing : []));
    const files = [...(instruments.get(id) ?? []), ...responses];
    const name = tables.tracks[id]?.name ?? tables.strips[id]?.name ?? id;
    return files.length > 0 && !mute ? { track: name, files } : [];
  });
}

/** Tracks whose instruments ask for sounds that no file holds and nothing here makes. */
export function unmadeIn(context: Context, song: Song): { track: string; sounds: string[] }[] {
  const locate = locatorOf(context, song);
  return Object.values(song.tables.tracks).flatMap(({ name, kind, instrument }) => {
    if (kind !== 'instrument' || instrument?.engine !== 'sfz' || !instrument.asset) return [];
    const sounds = unmadeSounds(locate(instrument.asset));
    return sounds.length > 0 ? [{ track: name, sounds }] : [];
  });
}

/** A track that keeps its own voice though it is given that of a model. */
export interface Unconverted {
  track: string;
  issue: Issue;
}

export const unconvertedIn = (
  { tracks }: SongPlan,
  { tables }: Pick<Song, 'tables'>,
  lang: 'zh' | 'en',
): Unconverted[] =>
  tracks.flatMap(({ id, ownVoice }) =>
    ownVoice && !tables.strips[id]?.mute ? [{ track: tables.tracks[id].name, issue: issueOf(ownVoice, lang) }] : [],
  );

/** A song can be exported without all of its voices and instruments, but not without a word. Gives what the reply says of it. */
export function tellMissingSounds(
  context: Context,
  song: Song,
  plan: SongPlan,
): { missing?: Incomplete[]; unconverted?: Unconverted[] } {
  const unconverted = unconvertedIn(plan, song, context.lang());
  if (unconverted.length > 0) {
    const said = unconverted.map(({ track, issue }) => `${track}: ${issue.message}`).join('; ');
    tellRefusal(
      context,
      song,
      refusal(
        unconverted[0].issue.code,
        `导出里这些轨是原声，没有换声：${said}`,
        `In the export these tracks have their own voice, not the one they were given: ${said}`,
      ),
    );
  }
  return { ...tellMissingFiles(context, song, plan), ...(unconverted.length > 0 && { unconverted }) };
}

function tellMissingFiles(context: Context, song: Song, plan: SongPlan): { missing?: Incomplete[] } {
  const missing = incompleteIn(plan, song);
  if (missing.length === 0) return {};
  const names = missing.map(({ track }) => track);
  const incomplete = refusal(
    REFUSALS.fileMissing,
    `这些轨的乐器或效果缺了文件，导出里没有声音、换了音色或者少了效果：${names.join('、')}`,
    `Files of these tracks' instruments or effects are missing. In the export they are silent, sound different or lack the effect: ${names.join(', ')}`,
  );
  tellRefusal(context, song, incomplete);
  return { missing };
}

/** Levels as replies carry them: to a tenth, and absent where there is nothing to hear. */
export const told = (value: number | undefined): number | undefined =>
  value !== undefined && Number.isFinite(value) ? Math.round(value * 10) / 10 : undefined;
