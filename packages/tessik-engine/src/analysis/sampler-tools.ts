/*
 * Turns audio clips into sampler instruments, either cut into slices with a key for each or as one
 * stretch across the keyboard. Both tools begin with the clip's seconds in its source, work out
 * zones, and return early on a dry run, before any file is saved or track changed. Otherwise
 * `fileFor` settles which file the zones point to, and the song is changed last, in one
 * transaction. The clip, time and bar helpers are exported for use elsewhere in the analysis.
 */
import { randomUUID } from 'node:crypto';
import { basename, extname, join, relative, sep } from 'node:path';
import {
  type AudioClipRow,
  audioClipEndTick,
  type Bar,
  barAt,
  type Command,
  heardSecond,
  PROJECT_ROW,
  REFUSALS,
  type SamplerZone,
  secondsAt,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import Type from 'typebox';
import {
  type Context,
  inFolder,
  makeFolderFor,
  oneOf,
  refusal,
  type Song,
  type Tool,
  type ToolCall,
  toolOf,
} from '../engine/index.ts';
import { type Material, materialsOf, readAll } from '../material/index.ts';
import { encodeWav } from '../signal/index.ts';
import { changedSoundOf } from '../sound/index.ts';
import { soundAt } from './places.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;
const seconds = Type.Number({ minimum: 0 });
const key = Type.Integer({ minimum: 0, maximum: 127 });
/**
 * Keeps four decimals, a tenth of a millisecond: 1.234567 becomes 1.2346.
 */
const round = (value: number) => Math.round(value * 10_000) / 10_000;

/** An audio clip with its stretch of the source, in seconds. */
export function clipAt({ tables }: Song, clipId: string): { clip: AudioClipRow; start: number; end: number } {
  const clip = tables.audioClips[clipId];
  if (!clip) throw refusal(REFUSALS.notFound, '这个音频片段已经不在了', 'This audio clip no longer exists');
  // Offsets count samples at the source's own rate. An offset of 24,000 and a length of 96,000 at
  // 48,000 give a stretch from 0.5 to 2.5 seconds.
  const { offsetSamples, lengthSamples, source } = clip;
  return { clip, start: offsetSamples / source.sampleRate, end: (offsetSamples + lengthSamples) / source.sampleRate };
}

/** Ticks of the song and seconds of a clip's source. */
export function clipTime(song: Song, { clip, start }: { clip: AudioClipRow; start: number }) {
  const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
  const { ppq } = metadata;
  const segments = tempoSegments(timelineMap, song.bars);
  const begin = secondsAt(segments, clip.startTick, ppq);
  // A clip that follows the tempo keeps a fixed number of ticks for each source second, so the
  // song's tempo map has no say in it. Any other clip goes through the tempo segments.
  const bpm = clip.loopMode?.followTempo ? clip.loopMode.sourceBpm : undefined;
  return {
    // At a source tempo of 120 and 480 ticks a beat, one second after the clip's start is 120 *
    // 480 / 60 = 960 ticks after `startTick`.
    tickOf: (second: number) =>
      bpm ? clip.startTick + ((second - start) * bpm * ppq) / 60 : tickAtSeconds(segments, begin + second - start, ppq),
    // The inverse of `tickOf`; the two must be changed together, or grid cuts and written notes
    // drift apart.
    secondOf: (tick: number) =>
      start + (bpm ? ((tick - clip.startTick) * 60) / (bpm * ppq) : secondsAt(segments, tick, ppq) - begin),
    endTick: audioClipEndTick(clip, segments, ppq),
    ppq,
  };
}

/** Notes at ticks of the song, as a clip's bars hold them. */
export function barsOf(
  song: Song,
  notes: { tick: number; length: number; midiPitch: number; velocity?: number }[],
): Bar[] {
  // Only bars in which a note begins are listed. A note that rings over a bar line stays whole in
  // the bar of its onset.
  const bars = new Map<number, Bar>();
  for (const { tick, length, midiPitch, velocity = 100 } of notes) {
    const { bar, tickInBar } = barAt(song.bars, Math.round(tick));
    const found = bars.get(bar) ?? { barNumber: bar, notes: [] };
    bars.set(bar, found);
    // However short a note is, it keeps at least one tick.
    const durationTicks = Math.max(1, Math.round(length));
    found.notes.push({ onsetTickInBar: Math.round(tickInBar), durationTicks, midiPitch, velocity });
  }
  // Notes may come in any order, so the bars are sorted by number at the end.
  return [...bars.values()].sort((a, b) => a.barNumber - b.barNumber);
}

export async function onsetsOf(context: Context, song: Song, path: string, { signal }: ToolCall) {
  const materials = materialsOf(context);
  // `ownRate` asks for the sound at its own sample rate; the frames are divided by that material's
  // rate below to get seconds of the source.
  const material = await materials.complete(song, signal, (find) => find({ path, ownRate: true }));
  if (material === 'missing')
    throw refusal(REFUSALS.fileMissing, `读不了这个音频：${path}`, `This sound can't be read: ${path}`);
  const onsets = await materials.onsetsOf(material);
  return onsets.map(({ frame, ...onset }) => ({ ...onset, second: frame / material.sampleRate }));
}

/** A file for an instrument: that of the recording, unless the clip's notes were changed. Both count the clip's seconds. */
async function fileFor(song: Song, clip: AudioClipRow, context: Context, changed: Material | undefined) {
  if (!changed) return clip.source.path;
  const { channels, sampleRate } = changed;
  const [left, right] = readAll(changed);
  const samples = new Float32Array(left.length * channels);
  // Interleaves the channels. In stereo, frame 3 fills places 6 and 7. In mono both lines write to
  // place 3, and the second value stays.
  for (let i = 0; i < left.length; i++) {
    samples[i * channels] = left[i];
    samples[(i + 1) * channels - 1] = right[i];
  }
  const folder = join(song.folder, 'recordings');
  await makeFolderFor(song, folder);
  const path = await inFolder(folder, nameOf(clip), '.wav');
  await context.ports.save(path, encodeWav(samples, { sampleRate, channels }, { bitDepth: '32f' }));
  // Stored relative to the project's folder and with forward slashes, so the path reads the same
  // on each platform and moves with the folder.
  return relative(song.folder, path).split(sep).join('/');
}

/** Slices that follow each other fade into each other in so long. */
const JOINT_MS = 1.5;

const nameOf = ({ source }: AudioClipRow) => basename(source.path, extname(source.path));

const sliceTool = (context: Context) =>
  toolOf({
    name: 'tessik_slice_audio',
    category: 'edit',
    description: {
      zh: '把音频片段切开，做成一个乐器：每片一个键，从 startKey（默认 36）往上。by：transient 按起音（sensitivity 0–1），beat 每拍 gridDivision 格。dryRun 只给出 slices（源文件里的秒数）。points 用自己的切点；writeClip 同时写一段音符，听起来和原来一样；stretch 让每片跟着歌的速度伸缩，音高不变。',
      en: 'Cuts an audio clip up and makes an instrument of it: one key for each slice, from startKey (36) upwards. by: transient at onsets (sensitivity 0 to 1), beat with gridDivision cuts a beat. dryRun only tells the slices (in seconds of the source file). points gives cuts of your own; writeClip also writes notes that sound like the clip; with stretch each slice lasts its beats at any tempo, at the same pitch.',
    },
    fields: {
      clipId: Type.String(),
      by: optional(oneOf('transient', 'beat')),
      sensitivity: optional(Type.Number({ minimum: 0, maximum: 1 })),
      gridDivision: optional(Type.Number({ minimum: 0.25, maximum: 16 })),
      points: optional(Type.Array(seconds, { maxItems: 127 })),
      startKey: optional(key),
      mono: optional(Type.Boolean()),
      writeClip: optional(Type.Boolean()),
      stretch: optional(Type.Boolean()),
      name: optional(Type.String()),
      dryRun: optional(Type.Boolean()),
    },
    // Finds the cuts, turns them into slices, gives each slice a key and a note, and then makes
    // the track. Cuts of the caller's own come before `by`, which is then not looked at.
    async run(song, args, call) {
      const place = clipAt(song, args.clipId);
      const { clip } = place;
      const { start, end } = place;
      const { by = 'transient', sensitivity = 0.5, gridDivision = 1, startKey = 36 } = args;
      const time = clipTime(song, place);
      let cuts: number[];
      if (args.points) cuts = args.points;
      else if (by === 'transient') {
        const onsets = await onsetsOf(context, song, clip.source.path, call);
        // Squaring gives finer control towards high sensitivity. The default 0.5 lets onsets of
        // strength 0.25 and up through, 0.9 those from 0.01, and 1 any that isn't negative.
        const least = (1 - sensitivity) ** 2;
        // Onsets are found in the untouched recording, so each is moved to the second at which the
        // clip lets it be heard before it is held against the clip's edges.
        cuts = onsets.filter(({ strength }) => strength >= least).map(({ second }) => heardSecond(clip, second));
      } else {
        // Ticks between cuts: at 480 ticks a beat, a `gridDivision` of 4 cuts every 120.
        const step = time.ppq / gridDivision;
        // A clip that follows the tempo has its grid from its own start. Others use the song's
        // grid: with a step of 120, a clip at tick 250 gets its first line at 360.
        const first = clip.loopMode?.followTempo ? clip.startTick : Math.ceil(clip.startTick / step) * step;
        // At most 1000 lines are made, however fine the grid. If the first line lies past the
        // clip's end, the count falls to zero.
        const count = Math.min(1000, Math.ceil((time.endTick - first) / step));
        cuts = Array.from({ length: Math.max(0, count) }, (_, index) => time.secondOf(first + index * step));
      }
      // Cuts within 10 ms of either end are dropped. This also takes out a grid line right on the
      // clip's start, which would make an empty slice.
      const inside = cuts.filter((cut) => cut > start + 0.01 && cut < end - 0.01).sort((a, b) => a - b);
      // Neighbours share an edge, so there is one slice more than there are cuts: edges 0, 0.5,
      // 1.2 and 2 make three slices.
      const edges = [start, ...inside, end];
      const slices = edges.slice(0, -1).map((from, index) => ({
        startSeconds: round(from),
        endSeconds: round(edges[index + 1]),
      }));
      const sourceBpm = clip.loopMode?.sourceBpm ?? null;
      if (args.dryRun) return { slices, sourceBpm };
      // Keys end at 127. From key 36 there is room for 128 - 36 = 92 slices.
      if (slices.length > 128 - startKey)
        throw refusal(
          REFUSALS.outOfRange,
          `切出了 ${slices.length} 片，键不够：调低灵敏度或起始键`,
          `There are ${slices.length} slices and not enough keys: lower the sensitivity or the first key`,
        );

      const notes = slices.map(({ startSeconds, endSeconds }, index) => {
        const tickOf = (second: number) => Math.round(time.tickOf(second));
        const tick = tickOf(startSeconds);
        // The length is the difference of two rounded ticks, not a rounded length. A slice ends on
        // the very tick at which the next begins, without gaps or overlaps adding up.
        return { tick, length: tickOf(endSeconds) - tick, midiPitch: startKey + index };
      });
      const path = await fileFor(song, clip, context, await changedSoundOf(context, song, clip, call.signal));
      const zones = slices.map((slice, index): SamplerZone => {
        const own = startKey + index;
        const keys = { rootKey: own, lowKey: own, highKey: own };
        // A note of 240 ticks at 480 a beat lasts 0.5 beats. Without `stretch` the field is left
        // out.
        const beats = args.stretch && { beats: notes[index].length / time.ppq };
        return { ...slice, path, ...keys, oneShot: true, fadeMs: JOINT_MS, ...beats };
      });
      // The id is made here because the second command has to name the track that the first one
      // adds.
      const trackId = `t${randomUUID().slice(0, 8)}`;
      const sampler = { zones, ...(clip.gainDb !== undefined && { gainDb: clip.gainDb }) };
      const track = {
        id: trackId,
        kind: 'instrument',
        name: args.name?.trim() || nameOf(clip),
        voicing: args.mono ? 'mono' : 'poly',
        instrument: { engine: 'sampler', sampler },
      } as const;
      // The clip's end tick is the first one after it. Taking one off keeps a clip that ends on a
      // bar line from claiming the next bar.
      const bars = { startBar: barAt(song.bars, clip.startTick).bar, endBar: barAt(song.bars, time.endTick - 1).bar };
      const commands: Command[] = [
        { cmd: 'addTrack', track },
        ...(args.writeClip ? [{ cmd: 'writeBarClip', trackId, ...bars, bars: barsOf(song, notes) } as const] : []),
      ];
      const { commit } = song.transact(commands, { actor: call.actor, label: call.label });
      return { slices, sourceBpm, sampler, trackId, issues: commit?.issues ?? [] };
    },
  });

const quickSamplerTool = (context: Context) =>
  toolOf({
    name: 'tessik_quick_sampler',
    category: 'edit',
    description: {
      zh: '把音频片段的一段变成能弹的乐器。dryRun 只听出根音、音分、包络和循环点。时间是源文件里的秒，包络是毫秒，sustain 是百分比；tuneCents 是素材比根音高多少。不给 toTrack 时新建一条轨。',
      en: 'Turns a stretch of an audio clip into an instrument. dryRun only finds its root key, tuning, envelope and loop points. Times are seconds of the source file, the envelope is in milliseconds, sustain in percent; tuneCents says how much higher than its root key the material sounds. Without toTrack it makes a new track.',
    },
    fields: {
      clipId: Type.String(),
      startSeconds: optional(seconds),
      endSeconds: optional(seconds),
      rootKey: optional(key),
      tuneCents: optional(Type.Number({ minimum: -1200, maximum: 1200 })),
      pitchTrack: optional(Type.Boolean()),
      oneShot: optional(Type.Boolean()),
      loopMode: optional(oneOf('auto', 'points', 'off')),
      loopStartSeconds: optional(seconds),
      loopEndSeconds: optional(seconds),
      attack: optional(seconds),
      decay: optional(seconds),
      sustain: optional(Type.Number({ minimum: 0, maximum: 100 })),
      release: optional(seconds),
      cutoffHz: optional(Type.Number({ minimum: 20, maximum: 20_000 })),
      resonanceDb: optional(Type.Number({ minimum: 0, maximum: 40 })),
      gainDb: optional(Type.Number({ minimum: -60, maximum: 12 })),
      name: optional(Type.String()),
      toTrack: optional(Type.String()),
      dryRun: optional(Type.Boolean()),
    },
    // Lets the `sampler` job listen to the stretch, then builds one zone and its settings, where
    // anything the caller gave wins over what was heard.
    async run(song, args, call) {
      const { clip, start, end } = clipAt(song, args.clipId);
      const { startSeconds = start, endSeconds = end, loopMode = 'auto', toTrack } = args;
      // Five milliseconds is the least; an end before the start is refused here too, as its length
      // is negative.
      if (endSeconds - startSeconds < 0.005)
        throw refusal(REFUSALS.outOfRange, '这一段太短了', 'This stretch is too short');
      const path = soundAt(context, song, clip.source.path);
      const changed = await changedSoundOf(context, song, clip, call.signal);
      // A changed sound is handed to the job as a piece of material in samples. From 0.5 to 1.5
      // seconds at 48,000 gives an offset of 24,000 and a length of 48,000.
      const piecesOf = (material: Material) => {
        const { sampleRate } = material;
        const [offset, last] = [startSeconds, endSeconds].map((second) => Math.round(second * sampleRate));
        return { pieces: [{ material, start: 0, offset, length: last - offset }], sampleRate };
      };
      const heardIn = changed ? piecesOf(changed) : { path, from: startSeconds, to: endSeconds };
      const facts = await work('sampler', heardIn, call);
      // The job counts loop points from the start of the stretch, while zones count from the start
      // of the file. For a stretch from 2 seconds, a loop of 0.3 to 0.8 becomes 2.3 to 2.8.
      const found = facts.loopPoints && {
        startSeconds: round(startSeconds + facts.loopPoints.startSeconds),
        endSeconds: round(startSeconds + facts.loopPoints.endSeconds),
      };
      // The uncorrected points are taken out, so that a dry run tells only those counted from the
      // start of the file.
      const { loopPoints: _, ...heard } = facts;
      if (args.dryRun) return { sampler: { ...heard, ...(found && { loopPoints: found }) } };

      const { loopStartSeconds = startSeconds, loopEndSeconds = endSeconds } = args;
      const own = { startSeconds: loopStartSeconds, endSeconds: loopEndSeconds };
      // `oneShot` and `off` win over any points. With `points` an end that isn't given falls back
      // to that of the stretch; with `auto` there may be no loop at all.
      const loop = args.oneShot || loopMode === 'off' ? undefined : loopMode === 'points' ? own : found;
      const zone: SamplerZone = {
        path: await fileFor(song, clip, context, changed),
        startSeconds,
        endSeconds,
        rootKey: args.rootKey ?? facts.rootKey,
        lowKey: 0,
        highKey: 127,
        ...(args.oneShot && { oneShot: true }),
        ...(loop && { loop }),
      };
      // Sustain comes in percent and is stored as a share, so 70 becomes 0.7. Resonance is only
      // stored along with a cutoff.
      const sampler = {
        zones: [zone],
        attackMs: args.attack ?? facts.adsr.attack,
        decayMs: args.decay ?? facts.adsr.decay,
        sustain: (args.sustain ?? facts.adsr.sustain) / 100,
        releaseMs: args.release ?? facts.adsr.release,
        tuneCents: args.tuneCents ?? facts.tuneCents,
        pitchTrack: args.pitchTrack ?? facts.pitchTrack,
        ...(args.cutoffHz !== undefined && { cutoffHz: args.cutoffHz, resonanceDb: args.resonanceDb ?? 0 }),
        ...(args.gainDb !== undefined && { gainDb: args.gainDb }),
      };
      const instrument = { engine: 'sampler', sampler } as const;
      const trackId = toTrack ?? `t${randomUUID().slice(0, 8)}`;
      const name = args.name?.trim() || nameOf(clip);
      // A track that is there is told only its kind and instrument; the name goes to a new track
      // alone.
      const command: Command = toTrack
        ? { cmd: 'updateTrack', trackId, kind: 'instrument', instrument }
        : { cmd: 'addTrack', track: { id: trackId, kind: 'instrument', name, instrument } };
      song.transact([command], { actor: call.actor, label: call.label });
      return { sampler, trackId };
    },
  });

export const samplerTools = (context: Context): Tool[] => [sliceTool(context), quickSamplerTool(context)];
