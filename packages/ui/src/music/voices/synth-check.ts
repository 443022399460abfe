import {
  barStartTick,
  buildBarMap,
  buildTimeMap,
  DEFAULT_SAMPLE_RATE,
  PROJECT_ROW,
  sampleOfTick,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { readBlobView } from './blobs.ts';
import { readIssues } from './issues.ts';
import { fieldsOf, listOf, numberOf, textOf, textsOf } from './reading.ts';

const LONG_NOTE_SECONDS = 0.5;
const ATTACK_SECONDS = 0.15;
const RELEASE_SECONDS = 0.08;
/** Less vibrato than this sounds like none. */
const FLAT_CENTS = 15;
const OFF_CENTS = 35;

const readMetrics = (metrics: unknown) => {
  const fields = fieldsOf(metrics);
  return {
    longNotes: numberOf(fields.longNotes) ?? 0,
    flatRatio: numberOf(fields.flatRatio) ?? 0,
    vibratoRateMedian: numberOf(fields.vibratoRateMedian),
    vibratoDepthMedian: numberOf(fields.vibratoDepthMedian) ?? 0,
    offsetRatio: numberOf(fields.offsetRatio) ?? 0,
    flatNotes: textsOf(fields.flatNotes),
    offsetNotes: textsOf(fields.offsetNotes),
  };
};

export type VoiceMetrics = ReturnType<typeof readMetrics>;

/** What the engine's stages say of synthesised voices; null while they say nothing. */
export function readVocalSynth(status: unknown) {
  const { vocalSynth, voiceQuality: quality, exitCheck } = fieldsOf(status);
  if (typeof vocalSynth !== 'object' || vocalSynth === null) return null;
  const { diagnoses, conclusion, renderWarnings, edits } = fieldsOf(vocalSynth);
  const { verdict, note, by, version } = fieldsOf(conclusion);
  const hasConclusion = typeof conclusion === 'object' && conclusion !== null;
  return {
    diagnoses: numberOf(diagnoses) ?? 0,
    conclusion: hasConclusion
      ? { verdict: textOf(verdict), note: textOf(note), by: textOf(by), version: numberOf(version) }
      : null,
    renderWarnings: readIssues(renderWarnings),
    edits: numberOf(edits) ?? 0,
    quality: listOf(quality).map((one) => ({
      trackId: textOf(one.trackId),
      version: numberOf(one.version),
      metrics: readMetrics(one.metrics),
      warnings: readIssues(one.warnings),
    })),
    items: listOf(fieldsOf(exitCheck).items).flatMap(({ code, ok, warn, message, fixHint }) =>
      textOf(code).startsWith('vocal_synth.')
        ? [
            {
              code: textOf(code),
              ok: ok === true,
              warn: warn === true,
              message: textOf(message),
              ...(textOf(fixHint) && { fixHint: textOf(fixHint) }),
            },
          ]
        : [],
    ),
  };
}

export interface NoteSpan {
  id: string;
  startSec: number;
  endSec: number;
  midi: number | null;
}

/** Breaths and rests are notes too, but nobody sings them. */
const UNSUNG = new Set(['AP', 'SP']);

export function longNoteSpans({ mirror }: Pick<ProjectClient, 'mirror'>, trackId: string): NoteSpan[] {
  const row = mirror.getRow('project', PROJECT_ROW);
  if (!row) return [];
  const { ppq, sampleRate: given } = row.metadata;
  const sampleRate = given || DEFAULT_SAMPLE_RATE;
  const map = buildBarMap(row.timelineMap, ppq);
  const time = buildTimeMap(row.timelineMap, map, sampleRate);
  const secondsOf = (tick: number) => sampleOfTick(time, tick) / sampleRate;
  return mirror.clipIdsOfTrack(trackId).flatMap((clipId) =>
    mirror.noteIdsOfClip(clipId).flatMap((id) => {
      const note = mirror.getRow('notes', id);
      if (!note || UNSUNG.has(note.lyric?.text ?? '')) return [];
      const start = barStartTick(map, note.bar) + note.onsetTickInBar;
      return {
        id,
        startSec: secondsOf(start),
        endSec: secondsOf(start + note.durationTicks),
        midi: note.midiPitch ?? null,
      };
    }),
  );
}

/** Solves `matrix` · x = `right` (Gauss–Jordan with partial pivoting). */
function solve(matrix: number[][], right: number[]): number[] | null {
  const rows = matrix.map((row, index) => [...row, right[index]]);
  for (let column = 0; column < rows.length; column++) {
    let pivot = column;
    for (let row = column + 1; row < rows.length; row++)
      if (Math.abs(rows[row][column]) > Math.abs(rows[pivot][column])) pivot = row;
    const chosen = rows[pivot];
    if (Math.abs(chosen[column]) < 1e-12) return null;
    rows[pivot] = rows[column];
    rows[column] = chosen.map((value) => value / chosen[column]);
    for (const [index, row] of rows.entries()) {
      if (index === column) continue;
      const factor = row[column];
      rows[index] = row.map((value, at) => value - factor * rows[column][at]);
    }
  }
  return rows.map((row) => row[rows.length]);
}

/** What is left of the pitches without their quadratic trend. */
function withoutTrend(samples: readonly number[]): number[] | null {
  const last = samples.length - 1;
  const moments = [0, 0, 0, 0, 0];
  const right = [0, 0, 0];
  for (const [index, value] of samples.entries()) {
    const t = index / last;
    for (let power = 0; power < 5; power++) moments[power] += t ** power;
    for (let power = 0; power < 3; power++) right[power] += value * t ** power;
  }
  const trend = solve(
    [0, 1, 2].map((row) => moments.slice(row, row + 3)),
    right,
  );
  return (
    trend && samples.map((value, index) => value - trend[0] - (trend[1] + trend[2] * (index / last)) * (index / last))
  );
}

/** Depth in cents and rate in Hz of the vibrato in a stretch of sung pitches. */
export function fitVibrato(samples: readonly number[], stepSeconds: number): { depth: number; rate: number } | null {
  if (samples.length < 20 || !(stepSeconds > 0)) return null;
  const waves = withoutTrend(samples);
  if (!waves) return null;
  const last = waves.length - 1;
  const sorted = [...waves].sort((a, b) => a - b);
  const percentile = (share: number) => sorted[Math.min(Math.round(share * last), last)];
  let rate = 0;
  let strongest = -1;
  for (let step = 0; step <= 100; step++) {
    const hz = 3.5 + step * 0.05;
    let real = 0;
    let imaginary = 0;
    for (const [index, value] of waves.entries()) {
      const weighted = value * (0.5 - 0.5 * Math.cos((2 * Math.PI * index) / last));
      const angle = 2 * Math.PI * hz * index * stepSeconds;
      real += weighted * Math.cos(angle);
      imaginary += weighted * Math.sin(angle);
    }
    const power = real * real + imaginary * imaginary;
    if (power <= strongest) continue;
    strongest = power;
    rate = hz;
  }
  return { depth: (percentile(0.95) - percentile(0.05)) / 2, rate };
}

function median(values: readonly number[]): number | undefined {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 0 && sorted.length > 0 ? (sorted[middle - 1] + sorted[middle]) / 2 : sorted[middle];
}

/** How long notes are sung, out of what the engine hears in the rendered voice. */
export function voiceQuality(trackId: string, reply: unknown, spans: readonly NoteSpan[], revision = 0) {
  if (!reply) return null;
  const { pitch, blobs } = readBlobView(reply);
  const step = numberOf(fieldsOf(fieldsOf(reply).view).curveStepSeconds) ?? 0;
  const measured = spans.flatMap(({ id, startSec, endSec, midi }) => {
    if (endSec - startSec < LONG_NOTE_SECONDS) return [];
    const from = startSec + ATTACK_SECONDS;
    const to = endSec - RELEASE_SECONDS;
    const heard = step > 0 ? pitch.slice(Math.ceil(from / step), Math.floor(to / step)).filter(Number.isFinite) : [];
    const isEnough = step > 0 && heard.length >= Math.floor((to - from) / step) * 0.6;
    const fit = isEnough ? fitVibrato(heard, step) : null;
    const isOff = (center: number | undefined) =>
      center !== undefined && midi !== null && Math.abs(center - midi * 100) > OFF_CENTS;
    if (fit) return [{ id, depth: fit.depth, rate: fit.rate as number | undefined, off: isOff(median(heard)) }];
    const overlap = ({ t0, t1 }: { t0: number; t1: number }) => Math.min(t1, to) - Math.max(t0, from);
    const [blob] = blobs
      .filter((one) => one.center !== undefined && overlap(one) > 0)
      .sort((a, b) => overlap(b) - overlap(a));
    if (!blob) return [];
    const depth = Math.abs(numberOf(blob.vibrato?.depthCents) ?? 0);
    return [{ id, depth, rate: numberOf(blob.vibrato?.rateHz), off: isOff(blob.center) }];
  });
  const flatNotes = measured.filter(({ depth }) => depth < FLAT_CENTS).map(({ id }) => id);
  const offsetNotes = measured.filter(({ off }) => off).map(({ id }) => id);
  const share = (notes: readonly string[]) => (measured.length > 0 ? notes.length / measured.length : 0);
  return {
    trackId,
    rev: revision,
    longNotes: measured.length,
    flatRatio: share(flatNotes),
    vibratoRateMedian: median(measured.flatMap(({ rate }) => rate ?? [])),
    vibratoDepthMedian: median(measured.map(({ depth }) => depth)) ?? 0,
    offsetRatio: share(offsetNotes),
    flatNotes,
    offsetNotes,
    issues: readIssues(fieldsOf(reply).issues),
  };
}
