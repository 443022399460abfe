/*
 * Defines the tools that list, analyze, preview and place loops and single sounds. A path given by
 * the caller is first resolved through soundAt, and facts about a file come from the shared loops
 * store. Previews are rendered once and kept as files in a private temporary folder. Only the tool
 * that sets the loop mode changes the song: it works out tempo and commands first and commits them
 * in one transaction.
 */
import { createHash, randomUUID } from 'node:crypto';
import { chmod, lstat, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import {
  barAt,
  barStartTick,
  bpmAt,
  type Command,
  type Loop,
  type MusicToolName,
  PROJECT_ROW,
  REFUSALS,
  type Texts,
  tempoSegments,
} from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, oneOf, refusal, type Song, type Tool, toolOf } from '../engine/index.ts';
import type { Loops } from './loops.ts';
import { soundAt } from './places.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;

/**
 * The tempo of the song at a tick, by default at its very start.
 */
export function bpmOf({ tables, bars }: Song, tick = 0): number {
  return bpmAt(tempoSegments(tables.project[PROJECT_ROW].timelineMap, bars), tick);
}

/**
 * Shared by both listing tools, which differ only in name and description.
 */
const search = {
  dirs: optional(Type.Array(Type.String(), { description: 'Only these folders' })),
  query: optional(Type.String({ description: 'Words in the name, the key or the folder' })),
  kind: optional(oneOf('loop', 'oneshot', 'sound')),
  bpm: optional(Type.Number({ description: 'Loops near this tempo first', minimum: 20, maximum: 400 })),
  limit: optional(Type.Integer({ minimum: 1, maximum: 5000 })),
};

function fits({ name, key = '', origin }: Loop, query = ''): boolean {
  const text = `${name} ${key} ${origin.name}`.toLowerCase();
  // Each word must occur somewhere, in any order and also inside longer words, so "min drum" finds
  // drums in A minor.
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

/** How far a loop has to be bent to another tempo; half and double count as the same. */
const bend = (loop: Loop, bpm: number) => {
  // Only the distance to the nearest whole octave counts: 75 against 150 is 0, 97 against 111
  // about 0.19. A loop without a tempo is set half an octave away, the largest distance there is,
  // and so sorts behind the others.
  const octaves = Math.log2((loop.bpm ?? bpm * Math.SQRT2) / bpm);
  return Math.abs(octaves - Math.round(octaves));
};

const PREVIEW_FOLDER = 'tessik-loop-previews';
const PREVIEW_SECONDS = 60;
/**
 * Previews are kept for a day after they were written; playing one again does not extend that.
 */
const KEPT_MS = 24 * 3_600_000;

/** Anybody on this computer can write into the folder for temporary files, so ours is used only if it is ours alone. */
async function previewFolder(): Promise<string> {
  const folder = join(tmpdir(), PREVIEW_FOLDER);
  // A failure is ignored because the folder usually exists already; the checks below decide
  // whether it can be used.
  await mkdir(folder, { mode: 0o700 }).catch(() => undefined);
  // lstat doesn't follow links, so a link put in this place is no directory and is refused. Where
  // getuid doesn't exist, as on Windows, the owner is not compared.
  const info = await lstat(folder).catch(() => undefined);
  if (!info?.isDirectory() || (process.getuid !== undefined && info.uid !== process.getuid()))
    throw refusal(
      REFUSALS.pathRefused,
      `试听用的文件夹被别人占了：${folder}`,
      `The folder for previews belongs to somebody else: ${folder}`,
    );
  // An existing folder may have wider rights than mkdir would give: 0o755 leaves 0o055 here and is
  // narrowed to 0o700.
  if ((info.mode & 0o077) !== 0) await chmod(folder, 0o700);
  for (const name of await readdir(folder)) {
    const old = join(folder, name);
    // A file that vanished since readdir, perhaps removed by another call, gets the present time
    // and is passed over.
    const { mtimeMs = Date.now() } = (await lstat(old).catch(() => undefined)) ?? {};
    if (Date.now() - mtimeMs > KEPT_MS) await rm(old, { force: true, recursive: true });
  }
  return folder;
}

export function loopTools(context: Context, loops: Loops): Tool[] {
  const listing = (name: MusicToolName, description: Texts) =>
    toolOf({
      name,
      category: 'read',
      description,
      pathParams: ['dirs'],
      fields: search,
      async run(song, { dirs, query, kind, bpm, limit = 1000 }, call) {
        const places = dirs?.map((dir) => soundAt(context, song, dir));
        const { loops: all, pending } = await loops.list(song, places, call);
        const found = all.filter((loop) => fits(loop, query) && (!kind || loop.kind === kind));
        // Sorting in place is fine here, since filter has made a new array and the list of the
        // store keeps its order.
        if (bpm !== undefined) found.sort((a, b) => bend(a, bpm) - bend(b, bpm));
        // total counts all matches, also those that the limit cuts off.
        return { loops: found.slice(0, limit), total: found.length, pending };
      },
    });

  const analyze = toolOf({
    name: 'tessik_analyze_loop',
    category: 'read',
    description: {
      zh: '听一个声音文件：速度、调、几小节、是不是鼓、能不能循环。',
      en: 'Listens to a sound file: tempo, key, bars, whether it is drums, and whether it goes round.',
    },
    pathParams: ['path'],
    fields: { path: Type.String() },
    async run(song, { path }, call) {
      return { path, ...(await known(song, path, call)) };
    },
  });

  // Facts about a file, or a refusal if there are none, so that the tools need no check of their
  // own.
  async function known(song: Song, given: string, call: Parameters<Loops['factsOf']>[1]) {
    const path = soundAt(context, song, given);
    const facts = await loops.factsOf(path, call);
    if (facts) return facts;
    throw refusal(
      REFUSALS.fileFormat,
      `这个文件里没有能放的声音：${basename(path)}`,
      `There is no sound in this file that can be played: ${basename(path)}`,
    );
  }

  const preview = toolOf({
    name: 'tessik_preview_loop',
    category: 'read',
    description: {
      zh: '把循环按工程的速度渲染成一个 WAV，给用户试听。',
      en: 'Renders a loop at the song’s tempo as a WAV file for the user to listen to.',
    },
    pathParams: ['path'],
    fields: { id: optional(Type.String()), path: optional(Type.String()) },
    // An id stands in for the path when no path is given, and is resolved in the same way.
    async run(song, { id, path: given = id }, call) {
      if (!given) throw refusal(REFUSALS.badRequest, '要给出 id 或 path', 'id or path is missing');
      const path = soundAt(context, song, given);
      const { kind, bpm } = await known(song, path, call);
      // Above 1 is faster: a loop of 97 in a song of 150 gives about 1.55. One-shots, other sounds
      // and loops without a tempo play as they are.
      const rate = kind === 'loop' && bpm ? bpmOf(song) / bpm : 1;
      const { size, mtimeMs } = await stat(path);
      const folder = await previewFolder();
      // Size, time of change and rate are in the key, so an edited file or a new song tempo leads
      // to a new preview. The preview length and bit depth are not: after changing those, earlier
      // files would still be found until they expire.
      const key = createHash('sha256')
        .update(JSON.stringify([path, size, mtimeMs, rate]))
        .digest('hex')
        .slice(0, 32);
      const previewPath = join(folder, `${key}.wav`);
      const made = await lstat(previewPath).catch(() => undefined);
      // Only a plain file counts as made already; a link under that name does not.
      if (!made?.isFile()) {
        const place = { path, to: PREVIEW_SECONDS };
        const wav = await work('bend', { ...place, rate, bitDepth: 16 }, call);
        await context.ports.save(previewPath, wav);
      }
      return { previewPath };
    },
  });

  const setMode = toolOf({
    name: 'tessik_set_loop_mode',
    category: 'edit',
    description: {
      zh: '把一个声音文件放到音频轨的某一小节；不给 trackId 时新建一条轨。听得出速度的循环跟着工程的速度走，别的保持原速；followTempo 和 sourceBpm 可以另外指定。给 audioClipId 时改已有的片段。',
      en: 'Puts a sound file on an audio track at a bar; without trackId on a new one. Loops with a clear tempo follow that of the song, all else keeps its speed; followTempo and sourceBpm say otherwise. With audioClipId it changes a clip that is there.',
    },
    pathParams: ['path'],
    fields: {
      path: optional(Type.String()),
      audioClipId: optional(Type.String()),
      startBar: optional(Type.Integer({ minimum: 1 })),
      trackId: optional(Type.String()),
      followTempo: optional(Type.Boolean()),
      sourceBpm: optional(Type.Number({ minimum: 20, maximum: 400 })),
    },
    async run(song, args, call) {
      const { audioClipId, startBar = 1, followTempo, sourceBpm } = args;
      const clip = audioClipId === undefined ? undefined : song.tables.audioClips[audioClipId];
      if (audioClipId !== undefined && !clip)
        throw refusal(REFUSALS.notFound, '这个片段已经不在了', 'This clip no longer exists');
      // For an existing clip the path may be left out; its own source is analyzed then.
      const given = args.path ?? clip?.source.path;
      if (!given) throw refusal(REFUSALS.badRequest, '要给出 path', 'path is missing');
      const path = soundAt(context, song, given);
      const facts = await known(song, path, call);
      // From the most to the least explicit: the caller's value, the one the clip already has, the
      // measured tempo, then the first candidate.
      const bpm = sourceBpm ?? clip?.loopMode?.sourceBpm ?? facts.bpm ?? facts.tempoCandidates[0]?.bpm;
      // Naming a sourceBpm implies following, unless followTempo says otherwise. Without either,
      // only loops follow.
      const follows = followTempo ?? (sourceBpm !== undefined || facts.kind === 'loop');
      // Following needs a tempo to start from; without one the sound keeps its speed even if
      // followTempo was asked for.
      const loopMode = follows && bpm ? { sourceBpm: bpm, followTempo: true } : undefined;
      const options = { actor: call.actor, label: call.label };
      // On an existing clip only the loop mode is written, with null for none; startBar and
      // trackId play no part.
      if (clip) {
        song.transact([{ cmd: 'updateAudioClip', audioClipId: clip.id, loopMode: loopMode ?? null }], options);
        return { audioClipId: clip.id, trackId: clip.trackId, analysis: facts };
      }
      // The id is made here because the command that adds the clip must name the track before it
      // exists.
      const trackId = args.trackId ?? `t${randomUUID().slice(0, 8)}`;
      const name = basename(path, extname(path));
      const startTick = barStartTick(song.bars, startBar);
      // The order counts: the track has to come before its clip, and the clip's command stays last
      // because its id is read from the last output.
      const commands: Command[] = [
        ...(args.trackId ? [] : [{ cmd: 'addTrack', track: { id: trackId, kind: 'audio', name } } as const]),
        { cmd: 'addAudioClip', trackId, startTick, path, ...(loopMode && { loopMode }) },
      ];
      // This may take a while, so it is awaited before the transaction and can be stopped by the
      // caller's signal.
      const ready = await song.withSound(commands, { actor: call.actor, signal: call.signal });
      const { commit } = song.transact(ready, options);
      const created = commit?.outputs.at(-1)?.created.find(({ table }) => table === 'audioClips');
      // A loop that follows changes length with the tempo: 10 s at 75 last 5 s at 150. The tempo
      // at the start bar is used for the whole length.
      const seconds = loopMode ? (facts.seconds * loopMode.sourceBpm) / bpmOf(song, startTick) : facts.seconds;
      const { ppq } = song.tables.project[PROJECT_ROW].metadata;
      // At 150 beats a minute and 960 ticks a beat, 5 s are 12000 ticks. The hundredth of a beat
      // taken off below keeps a sound that ends on a bar line, give or take rounding, from
      // counting as reaching into the next bar.
      const endTick = startTick + (seconds * bpmOf(song, startTick) * ppq) / 60;
      // Where the next sound can begin.
      const endBar = barAt(song.bars, Math.max(startTick, endTick - ppq / 100)).bar;
      return { audioClipId: created?.id, trackId, analysis: facts, endBar };
    },
  });

  return [
    listing('tessik_find_loops', {
      zh: '按名字、调、速度找循环和单个声音（工程文件夹、音源库、用户的文件夹）。pending 是还没听的文件数，再问一次会更全。',
      en: 'Finds loops and single sounds by name, key and tempo (project folder, sound library, the user’s folders). pending counts the files not yet listened to: ask again for more.',
    }),
    listing('tessik_loop_library', {
      zh: '列出所有循环和单个声音，带速度、调和小节数。',
      en: 'Lists all loops and single sounds with their tempo, key and bars.',
    }),
    analyze,
    preview,
    setMode,
  ];
}
