/*
 * Listens to an audio file and, if asked, writes what it heard to a MIDI file, new tracks or a
 * groove template. Names and paths are checked first, then come the optional separation, the
 * `song` job on the whole file and the `notes` job on each voice. The voices and one shared beat
 * feed both the MIDI file and `placeOn`, which only prepares commands. Changes to the song are
 * gathered and made in a single transaction at the end.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, extname, resolve } from 'node:path';
import { parseCues } from '@lumivane/core/media';
import {
  barAt,
  barStartTick,
  type Command,
  type InstrumentSetting,
  PROJECT_ROW,
  REFUSALS,
  soundOfRole,
} from '@lumivane/core/music';
import { decodeText } from '@lumivane/core/text';
import Type from 'typebox';
import { inFolder } from '../delivery/index.ts';
import {
  type Context,
  isAgent,
  issueOf,
  type Remark,
  refusal,
  type Song,
  type ToolCall,
  toolOf,
} from '../engine/index.ts';
import type { HeardNote } from './jobs/index.ts';
import { bpmOf } from './loop-tools.ts';
import { midiOf } from './midi.ts';
import { soundAt } from './places.ts';
import { barsOf } from './sampler-tools.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;

interface Voice {
  role: string;
  /** Of its track. */
  name: string;
  path: string;
  seconds: number;
  notes: HeardNote[];
}

/**
 * Matches anywhere in the role and in either case, so "Drums L" and "percussion" both count.
 */
const isDrums = (role: string) => /drum|perc|鼓/i.test(role);

/** A sound of the built-in bank for what was heard. */
const soundFor = (role: string): InstrumentSetting =>
  soundOfRole(role) ?? { engine: 'synth', program: /vocal|voice|melody/i.test(role) ? 73 : 0 };

/** When the music's beats fall. */
interface Beat {
  bpm: number;
  firstBarSeconds: number;
}

/**
 * Turns seconds into ticks so that the music's first full bar falls on a bar line of the song, and
 * gives back commands with a summary of each track. The caller carries them out.
 */
function placeOn(song: Song, voices: readonly Voice[], { bpm, firstBarSeconds }: Beat, startBar: number) {
  const { ppq } = song.tables.project[PROJECT_ROW].metadata;
  const origin = barStartTick(song.bars, startBar);
  // Negative before the first full bar. At 120 with 480 ticks a beat and the bar at 0.5 seconds,
  // second 1 gives 480 and second 0 gives -480.
  const fromDownbeat = (second: number) => Math.round(((second - firstBarSeconds) * bpm * ppq) / 60);
  // Notes before the first full bar get a bar of their own, unless they are only a little early.
  const earliest = voices
    .flatMap(({ notes }) => notes)
    .reduce((least, { startSeconds }) => Math.min(least, fromDownbeat(startSeconds)), 0);
  let downbeat = startBar;
  // Moves the downbeat on, a bar at a time, until the earliest note fits after `startBar`. With
  // 480 ticks a beat up to 60 ticks early is let pass; a note 480 early pushes the downbeat to the
  // next bar of 4/4.
  while (barStartTick(song.bars, downbeat) + earliest < origin - ppq / 8) downbeat++;
  // Notes within that allowance would still fall before `startBar`, so they are pulled onto its
  // first tick.
  const tickOf = (second: number) => Math.max(origin, barStartTick(song.bars, downbeat) + fromDownbeat(second));
  const placed = voices.flatMap(({ role, name, notes }) => {
    // A silent voice gets no track. This also keeps `Math.max` below from being called with
    // nothing.
    if (notes.length === 0) return [];
    const own = notes.map((note) => {
      const tick = tickOf(note.startSeconds);
      // Rounding, or the pull to the first tick, can put both ends on the same tick; the note then
      // lasts one.
      return { ...note, tick, end: Math.max(tick + 1, tickOf(note.endSeconds)) };
    });
    const trackId = `t${randomUUID().slice(0, 8)}`;
    // Ends are exclusive, so one is taken off to keep a note that stops on a bar line from adding
    // an empty bar.
    const endBar = barAt(song.bars, Math.max(...own.map(({ end }) => end)) - 1).bar;
    const bars = barsOf(
      song,
      own.map(({ tick, end, midiPitch, velocity }) => ({ tick, length: end - tick, midiPitch, velocity })),
    );
    const commands: Command[] = [
      { cmd: 'addTrack', track: { id: trackId, kind: 'instrument', name, role, instrument: soundFor(role) } },
      { cmd: 'writeBarClip', trackId, startBar, endBar, bars },
    ];
    return { commands, track: { trackId, name, role, noteCount: own.length, startBar, endBar } };
  });
  return { commands: placed.flatMap(({ commands }) => commands), tracks: placed.map(({ track }) => track) };
}

const NO_NOTES: Remark = {
  code: 'analysis.no_notes',
  severity: 'warn',
  message: { zh: '听不出旋律，没有记下音符', en: 'No melody can be heard, and no notes were written down' },
};
const NO_GROOVE: Remark = {
  code: 'analysis.no_groove',
  severity: 'warn',
  message: {
    zh: '听不出律动，没有注册模板：起音太少',
    en: 'No groove was kept: too few beats can be heard',
  },
};

/** The share of the work that taking the sound apart is: nearly all. */
const SEPARATING = 0.9;

/** The sound as stems, which lie in the project's folder from then on. */
function separate({ tools }: Context, { id: project }: Song, args: Record<string, unknown>, call: ToolCall) {
  const { actor, signal } = call;
  const progress = (fraction: number) => call.progress(fraction * SEPARATING);
  // Runs the other tool under the same actor and signal, so cancelling this call reaches the
  // separation too.
  const run = tools.run({ project, name: 'tessik_separate_audio', args, actor }, { signal, progress });
  return run as Promise<{ stems: { name: string; path: string }[] }>;
}

/** The user was asked by the save dialog; an agent never replaces a file. */
async function midiFileFor(song: Song, given: string, { actor }: ToolCall): Promise<string> {
  const path = resolve(song.folder, given);
  const ending = extname(path).toLowerCase();
  // Any other ending is kept as part of the name: `tune.v2` becomes `tune.v2.mid`.
  const named = ending === '.mid' || ending === '.midi' ? path : `${path}.mid`;
  if (!isAgent(actor) || !existsSync(named)) return named;
  return inFolder(dirname(named), basename(named, extname(named)), extname(named).toLowerCase());
}

export const songTool = (context: Context) =>
  toolOf({
    name: 'tessik_analyze_audio',
    category: 'heavy',
    description: {
      zh: '听一个音频文件：速度、调、每小节的能量、段落和律动。给 midiPath 或 toTracks 时把旋律记成音符（一次一个声部；有分轨就放在 stems 里，每个文件一个声部），写成 MIDI 文件或放到新轨道上。subtitlePaths 读歌词。registerGroove 把律动记成模板，动机能套用。separate 先把声音分成茎（写法和 tessik_separate_audio 的 preset、presetArgs 一样），再记每个茎的音符。',
      en: 'Listens to an audio file: tempo, key, the energy of each bar, form and groove. With midiPath or toTracks it writes down the melody (one voice at a time; where there are stems, give them, one voice for each file), as a MIDI file or on new tracks. subtitlePaths reads lyrics. registerGroove keeps the groove under a name, for motifs. separate takes the sound apart first (preset and presetArgs as in tessik_separate_audio), and then writes down each stem.',
    },
    pathParams: ['audioPath', 'subtitlePaths', 'stems[].path', 'midiPath'],
    fields: {
      audioPath: Type.String(),
      subtitlePaths: optional(Type.Array(Type.String(), { maxItems: 50 })),
      stems: optional(Type.Array(Type.Object({ role: Type.String(), path: Type.String() }), { maxItems: 32 })),
      midiPath: optional(Type.String()),
      toTracks: optional(Type.Object({ startBar: Type.Integer({ minimum: 1 }) })),
      separate: optional(Type.Object({ preset: Type.String(), presetArgs: Type.Object({}) })),
      registerGroove: optional(Type.String()),
      replaceGroove: optional(Type.Boolean()),
    },
    async run(song, args, call) {
      const grooveId = args.registerGroove?.trim();
      // `hasOwn` keeps a name such as "constructor" from being found on every object's prototype.
      const isTaken = (name: string) => Object.hasOwn(song.tables.project[PROJECT_ROW].grooves ?? {}, name);
      // Refused before any listening, so a taken name doesn't cost the long work first.
      if (grooveId && isTaken(grooveId) && !args.replaceGroove)
        throw refusal(
          REFUSALS.badRequest,
          `已经有叫「${grooveId}」的律动模板`,
          `There is already a groove called “${grooveId}”`,
        );
      const audioPath = soundAt(context, song, args.audioPath);
      const given = (args.stems ?? []).map((stem) => ({ ...stem, path: soundAt(context, song, stem.path) }));
      // Lyrics are read up front too, so an unreadable file ends the call before the jobs start.
      const texts = await Promise.all(
        (args.subtitlePaths ?? []).map((path) => readFile(soundAt(context, song, path)).then(decodeText)),
      );
      const writes = args.midiPath !== undefined || args.toTracks !== undefined;
      const separation = args.separate && (await separate(context, song, { audioPath, ...args.separate }, call));
      const stems = [...given, ...(separation?.stems.map(({ name, path }) => ({ role: name, path })) ?? [])];
      const whole = { role: 'melody', name: { zh: '旋律', en: 'Melody' }[context.lang()], path: audioPath };
      const named = stems.map((stem) => ({ ...stem, name: stem.role }));
      // Without stems the whole file stands in as one melody, but only if notes are to be written.
      // Stems are listened to in any case, since the answer tells their note counts.
      const heard = stems.length === 0 && writes ? [whole] : named;
      const begin = separation ? SEPARATING : 0;
      // Divides what is left of the progress among the song and the voices. After a separation
      // with two voices, the first one half done tells 0.9 + 0.1 * 1.5 / 3 = 0.95.
      const share = (index: number) => ({
        ...call,
        progress: (fraction: number) => call.progress(begin + (1 - begin) * ((index + fraction) / (heard.length + 1))),
      });
      const facts = await work('song', { path: audioPath }, share(0));
      const voices: Voice[] = [];
      // One voice after another, which keeps the progress moving forwards and the voices in the
      // order of `heard`.
      for (const [index, voice] of heard.entries()) {
        const { path, role } = voice;
        voices.push({ ...voice, ...(await work('notes', { path, drums: isDrums(role) }, share(index + 1))) });
      }

      // If no tempo is heard, the song's own is used and the first bar is taken to start with the
      // file.
      const beat = { bpm: facts.tempo?.bpm ?? bpmOf(song), firstBarSeconds: facts.tempo?.firstBarSeconds ?? 0 };
      const result: Record<string, unknown> = { ...facts, ...(separation && { separation }) };
      if (stems.length > 0)
        result.stems = voices.map(({ role, path, notes, seconds }) => ({
          role,
          path,
          noteCount: notes.length,
          durationS: seconds,
        }));
      if (texts.length > 0) {
        // Cues of several files are joined in the order the files were given, not sorted by time.
        const lines = texts
          .flatMap(parseCues)
          .map(({ start, text }) => ({ startSeconds: start, text: text.replaceAll('\n', ' ') }));
        result.subtitles = { lineCount: lines.length, files: args.subtitlePaths, lines };
      }
      if (args.midiPath !== undefined) {
        // Beats in the MIDI file count from the start of the audio, not from its first bar, so a
        // lead-in is kept: 1.5 seconds at 120 is beat 3.
        const beats = (second: number) => (second * beat.bpm) / 60;
        const tracks = voices.map(({ role, name, notes }) => ({
          name,
          program: soundFor(role).program ?? 0,
          drums: isDrums(role),
          notes: notes.map(({ startSeconds, endSeconds, ...note }) => ({
            ...note,
            start: beats(startSeconds),
            length: beats(endSeconds - startSeconds),
          })),
        }));
        const path = await midiFileFor(song, args.midiPath, call);
        await context.ports.save(path, midiOf(beat.bpm, tracks));
        result.midi = {
          path,
          bpm: beat.bpm,
          tracks: tracks.map(({ name, notes }) => ({ name, noteCount: notes.length })),
        };
      }
      const remarks: Remark[] = [];
      // When `writes` holds there is at least one voice, so `every` can't be true here merely for
      // an empty list.
      if (writes && voices.every(({ notes }) => notes.length === 0)) remarks.push(NO_NOTES);
      if (grooveId && !facts.groove) remarks.push(NO_GROOVE);
      result.issues = remarks.map((remark) => issueOf(remark, context.lang()));
      const changes: Command[] = [];
      if (args.toTracks) {
        const { commands, tracks } = placeOn(song, voices, beat, args.toTracks.startBar);
        changes.push(...commands);
        result.placedTracks = tracks;
      }
      if (grooveId && facts.groove) {
        const { swingPercent, offsets } = facts.groove;
        const replace = args.replaceGroove ?? false;
        // The name was checked before the long listening, and the song may have changed since, so
        // the choice to replace goes along with the command.
        changes.push({ cmd: 'setGroove', grooveId, groove: { swingPercent, offsets }, replace });
        result.registeredGroove = { id: grooveId, swingPercent };
      }
      // Listening alone gathers no commands and so leaves no edit in the song.
      if (changes.length > 0) song.transact(changes, { actor: call.actor, label: call.label });
      return result;
    },
  });
