/*
 * Turns a song's tables into USTX text, and USTX text into commands for a song. Writing gathers
 * the vocal tracks, turns onsets within bars into ticks from the song's start, and rescales these
 * to the file's resolution. Reading changes nothing itself: it returns commands in the order in
 * which they have to run, with remarks on what was lost. It measures by the bars of the song that
 * receives the notes, so the file's tempo and meters are not taken over.
 */
import { isRecord, recordsIn } from '@lumivane/core/formats';
import {
  type Bar,
  type BarMap,
  barAt,
  barStartTick,
  buildBarMap,
  type Command,
  PROJECT_ROW,
  REFUSALS,
  type Tables,
  type Timeline,
  tempoSegments,
  tempoSteps,
} from '@lumivane/core/music';
import { parse, stringify } from 'yaml';
import { MAX_BARS } from '../document/index.ts';
import { type Remark, refusal, type Song } from '../engine/index.ts';
import { curvesOf, readCurve } from './ustx-curves.ts';

/** Ticks of a quarter note in USTX files. */
const RESOLUTION = 480;

/**
 * All notes share these nested objects through a spread; `aliasDuplicateObjects: false` below
 * makes the YAML spell them out in place of anchors and aliases.
 */
const plainNote = {
  pitch: {
    data: [
      { x: -40, y: 0, shape: 'io' },
      { x: 40, y: 0, shape: 'io' },
    ],
    snap_first: true,
  },
  vibrato: { length: 0, period: 175, depth: 25, in: 10, out: 10, shift: 0, drift: 0 },
  phoneme_expressions: [],
  phoneme_overrides: [],
};

/**
 * Ticks stay in the song's own resolution here. Rounding to thousandths turns 119.99996 into 120,
 * and the import compares against the same rounded figure.
 */
const tempiOf = (timeline: Timeline, bars: BarMap) =>
  tempoSteps(tempoSegments(timeline, bars), barStartTick(bars, bars.totalBars + 1), bars.ppq).map(({ tick, bpm }) => ({
    tick,
    bpm: Math.round(bpm * 1000) / 1000,
  }));

/** The vocal tracks with their notes, lyrics and curves, as editors of sung voices read them. */
export function ustxOf(tables: Tables): string {
  const { metadata, timelineMap, trackOrder } = tables.project[PROJECT_ROW];
  const bars = buildBarMap(timelineMap, metadata.ppq);
  const scaled = (tick: number) => Math.round((tick * RESOLUTION) / metadata.ppq);
  const voices = trackOrder.map((id) => tables.tracks[id]).filter((track) => track?.kind === 'vocal');
  if (voices.length === 0) throw refusal(REFUSALS.badRequest, '工程里没有人声轨', 'The song has no vocal track');
  const parts = voices.map(({ id, name }, index) => {
    const notes = Object.values(tables.notes)
      .filter((note) => note.midiPitch !== undefined && tables.clips[note.clipId]?.trackId === id)
      .map((note) => ({ ...note, tick: barStartTick(bars, note.bar) + note.onsetTickInBar }))
      .sort((a, b) => a.tick - b.tick);
    // The part starts at 0 and spans the whole song, so positions in it are song positions. A
    // duration is the difference of two rounded ends, which lets neighbours meet: at 960 ticks to
    // a quarter, notes 0–3 and 3–6 become 0–2 and 2–3, where rounding lengths alone would end the
    // second at 4.
    return {
      duration: scaled(barStartTick(bars, bars.totalBars + 1)),
      name,
      comment: '',
      track_no: index,
      position: 0,
      notes: notes.map(({ tick, durationTicks, midiPitch, lyric }) => ({
        position: scaled(tick),
        duration: Math.max(1, scaled(tick + durationTicks) - scaled(tick)),
        tone: midiPitch,
        lyric: lyric?.text || 'a',
        ...plainNote,
      })),
      curves: curvesOf(tables, id, notes, RESOLUTION / metadata.ppq),
    };
  });
  const [meter] = bars.meters;
  const tempos = tempiOf(timelineMap, bars).map(({ tick, bpm }) => ({ position: scaled(tick), bpm }));
  // Bars count from 1 in the song and from 0 in the file. A fader at -60 is written as -24, and a
  // pan of 0.5 as 50.
  return stringify(
    {
      name: metadata.title,
      comment: '',
      output_dir: 'Vocal',
      cache_dir: 'UCache',
      ustx_version: '0.6',
      resolution: RESOLUTION,
      bpm: tempos[0].bpm,
      beat_per_bar: meter.numerator,
      beat_unit: meter.denominator,
      expressions: {},
      time_signatures: bars.meters.map(({ bar, numerator, denominator }) => ({
        bar_position: bar - 1,
        beat_per_bar: numerator,
        beat_unit: denominator,
      })),
      tempos,
      tracks: voices.map(({ id, name }) => ({
        phonemizer: 'OpenUtau.Core.DefaultPhonemizer',
        track_name: name,
        mute: tables.strips[id]?.mute ?? false,
        solo: tables.strips[id]?.solo ?? false,
        volume: Math.max(-24, tables.strips[id]?.faderDb ?? 0),
        pan: Math.round(100 * (tables.strips[id]?.pan ?? 0)),
      })),
      voice_parts: parts,
      wave_parts: [],
    },
    // Readers of the older YAML would take words such as "yes" and "on" for something else.
    { aliasDuplicateObjects: false, compat: 'yaml-1.1' },
  );
}

const lineIn = (value: unknown) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();
/**
 * Takes numeric strings too. `otherwise` stands in for undefined, other text and infinities; null
 * counts as 0, because `Number(null)` is 0.
 */
const numberIn = (value: unknown, otherwise = 0) => (Number.isFinite(Number(value)) ? Number(value) : otherwise);

interface Imported {
  commands: Command[];
  trackIds: string[];
  notes: number;
  remarks: Remark[];
}

/** Each track of a USTX file as a vocal track. */
export function readUstx(content: string, song: Pick<Song, 'bars' | 'tables'>, newId: () => string): Imported {
  let file: unknown;
  try {
    file = parse(content);
  } catch {
    file = undefined;
  }
  if (!isRecord(file) || !Array.isArray(file.voice_parts))
    throw refusal(REFUSALS.fileFormat, '这不是 USTX 工程', 'This is no USTX project');
  const { metadata, timelineMap } = song.tables.project[PROJECT_ROW];
  // A missing, zero or negative resolution falls back to 480. With 960 in the song and 480 in the
  // file the scale is 2.
  const scale = metadata.ppq / (Math.max(0, numberIn(file.resolution)) || RESOLUTION);
  const remarks: Remark[] = [];
  const bpm = numberIn(recordsIn(file.tempos)[0]?.bpm ?? file.bpm, 120);
  const own = tempiOf(timelineMap, song.bars)[0].bpm;
  // Just the opening tempos are compared; the tolerance absorbs the rounding of `own`.
  if (Math.abs(bpm - own) > 0.01)
    remarks.push({
      code: 'ustx.tempo',
      severity: 'warn',
      message: {
        zh: `文件的速度是 ${bpm}，工程是 ${own}：音符按拍子放`,
        en: `The file has ${bpm} beats a minute and the song ${own}: notes keep their beats`,
      },
    });
  const tracks = recordsIn(file.tracks);
  const parts = recordsIn(file.voice_parts);
  // Tracks are found through their parts: several parts with one number become one track, and a
  // track without parts is not brought in.
  const numbers = [...new Set(parts.map((part) => numberIn(part.track_no)))].sort((a, b) => a - b);
  const commands: Command[] = [];
  const trackIds: string[] = [];
  let count = 0;
  let dropped = 0;
  let outside = 0;
  for (const number of numbers) {
    // Positions of notes count from their part. The sum is rounded once: at a scale of 2, a part
    // at 1920 and a note at 240 give tick 4320.
    const all = parts
      .filter((part) => numberIn(part.track_no) === number)
      .flatMap((part) =>
        recordsIn(part.notes).map((note) => ({
          tick: Math.round((numberIn(part.position) + numberIn(note.position)) * scale),
          length: Math.max(1, Math.round(numberIn(note.duration, 1) * scale)),
          midiPitch: Math.round(numberIn(note.tone, 60)),
          text: lineIn(note.lyric),
        })),
      );
    // The last tick of a note is `tick + length - 1`, so one that ends exactly on the final bar
    // line still fits.
    const found = all
      .filter(({ tick, length }) => tick >= 0 && barAt(song.bars, tick + length - 1).bar <= MAX_BARS)
      .filter(({ midiPitch }) => midiPitch >= 0 && midiPitch <= 127)
      .sort((a, b) => a.tick - b.tick);
    outside += all.length - found.length;
    // One voice sings one note at a time.
    const sung = found.filter(({ tick }, index) => tick !== found[index - 1]?.tick);
    // Sorting is stable, so of notes on one tick the first in the file stays: ticks 0, 0 and 480
    // leave two notes and count one as dropped.
    dropped += found.length - sung.length;
    const trackId = newId();
    const name = lineIn(tracks[number]?.track_name ?? parts[0]?.name) || `Vocal ${number + 1}`;
    commands.push({ cmd: 'addTrack', track: { id: trackId, kind: 'vocal', name } });
    trackIds.push(trackId);
    // The track is kept even when none of its notes are; without notes it gets neither a clip nor
    // curves.
    if (sung.length === 0) continue;
    const bars = new Map<number, Bar>();
    for (const [index, { tick, length, midiPitch, text }] of sung.entries()) {
      const { bar, tickInBar } = barAt(song.bars, tick);
      const holder = bars.get(bar) ?? { barNumber: bar, notes: [] };
      bars.set(bar, holder);
      // A note gives way to the next: 960 ticks from tick 0 shrink to 480 if another starts at
      // 480. Starts differ by now, so at least one tick remains.
      const durationTicks = Math.min(length, (sung[index + 1]?.tick ?? Number.POSITIVE_INFINITY) - tick);
      holder.notes.push({ onsetTickInBar: tickInBar, durationTicks, midiPitch, ...(text && { lyric: { text } }) });
    }
    // Since the notes no longer overlap, the last to begin is also the last to end.
    const last = sung.at(-1)!;
    const startBar = Math.min(...bars.keys());
    const endBar = barAt(song.bars, last.tick + last.length - 1).bar;
    commands.push({ cmd: 'writeBarClip', trackId, startBar, endBar, bars: [...bars.values()] });
    const end = last.tick + last.length;
    // Curves follow the clip command, and their points count from the position of their own part.
    // A curve for which `readCurve` gives nothing is skipped.
    for (const part of parts.filter((one) => numberIn(one.track_no) === number))
      for (const curve of recordsIn(part.curves)) {
        const tickOf = (x: number) => (numberIn(part.position) + x) * scale;
        const { param, points = [] } = readCurve(curve, tickOf, end) ?? {};
        if (param) commands.push({ cmd: 'addPoints', target: { kind: 'expression', trackId, param }, points });
      }
    count += sung.length;
  }
  if (dropped > 0)
    remarks.push({
      code: 'ustx.chords',
      severity: 'warn',
      message: {
        zh: `有 ${dropped} 个同时开始的音没有带进来`,
        en: `${dropped} notes that begin together with others were left out`,
      },
    });
  if (outside > 0)
    remarks.push({
      code: 'ustx.outside',
      severity: 'warn',
      message: {
        zh: `有 ${outside} 个音的位置或音高超出了工程能有的范围，没有带进来`,
        en: `${outside} notes were left out: they lie before the start, or beyond what a song can hold`,
      },
    });
  return { commands, trackIds, notes: count, remarks };
}
