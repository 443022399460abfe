/*
 * Reads what the engine reports of synthesised voices, and measures how a rendered voice sings the
 * score. readVocalSynth brings a status of uncertain shape into a fixed one. A measurement takes
 * two steps: longNoteSpans turns the notes of a track into spans in seconds, and voiceQuality sets
 * these against the pitch and blobs in the engine's reply.
 */
import {
  barStartTick,
  buildBarMap,
  buildTimeMap,
  DEFAULT_SAMPLE_RATE,
  measureVoice,
  type NoteSpan,
  PROJECT_ROW,
  sampleOfTick,
  type VoiceMetrics,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { readBlobView } from './blobs.ts';
import { readIssues } from './issues.ts';
import { fieldsOf, listOf, numberOf, textOf, textsOf } from './reading.ts';

/**
 * Counts, ratios and depth fall back to 0, but the rate stays undefined, so that an unknown rate
 * can't be read as 0 Hz.
 */
const readMetrics = (metrics: unknown): VoiceMetrics => {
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

/** What the engine's stages say of synthesised voices; null while they say nothing. */
export function readVocalSynth(status: unknown) {
  const { vocalSynth, voiceQuality: quality, exitCheck } = fieldsOf(status);
  if (typeof vocalSynth !== 'object' || vocalSynth === null) return null;
  const { diagnoses, conclusion, renderWarnings, edits } = fieldsOf(vocalSynth);
  const { verdict, note, by, version } = fieldsOf(conclusion);
  // Tested on the raw value, so that a missing conclusion becomes null and not an object of empty
  // texts.
  const hasConclusion = typeof conclusion === 'object' && conclusion !== null;
  // Of the exit check, only items whose code starts with 'vocal_synth.' are kept. `ok` and `warn`
  // count only when they are exactly true, and an empty fix hint is left out.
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

/** Breaths and rests are notes too, but nobody sings them. */
const UNSUNG = new Set(['AP', 'SP']);

/**
 * Gives all sung notes of the track, whatever their length, clip by clip; none while the project
 * row is absent.
 */
export function longNoteSpans({ mirror }: Pick<ProjectClient, 'mirror'>, trackId: string): NoteSpan[] {
  const row = mirror.getRow('project', PROJECT_ROW);
  if (!row) return [];
  const { ppq, sampleRate: given } = row.metadata;
  // A rate of 0 takes the default too, since seconds are found by dividing by it.
  const sampleRate = given || DEFAULT_SAMPLE_RATE;
  const map = buildBarMap(row.timelineMap, ppq);
  const time = buildTimeMap(row.timelineMap, map, sampleRate);
  const secondsOf = (tick: number) => sampleOfTick(time, tick) / sampleRate;
  return mirror.clipIdsOfTrack(trackId).flatMap((clipId) =>
    mirror.noteIdsOfClip(clipId).flatMap((id) => {
      const note = mirror.getRow('notes', id);
      if (!note || UNSUNG.has(note.lyric?.text ?? '')) return [];
      // Notes are stored relative to their bar: an onset of 480 in a bar that starts at tick 7680
      // means tick 8160.
      const start = barStartTick(map, note.bar) + note.onsetTickInBar;
      // The end is converted from its own tick instead of adding a duration in seconds, so a tempo
      // change within the note is counted.
      return {
        id,
        startSec: secondsOf(start),
        endSec: secondsOf(start + note.durationTicks),
        midi: note.midiPitch ?? null,
      };
    }),
  );
}

/** How long notes are sung, out of what the engine hears in the rendered voice. */
export function voiceQuality(trackId: string, reply: unknown, spans: readonly NoteSpan[], revision = 0) {
  if (!reply) return null;
  const { pitch, blobs } = readBlobView(reply);
  const step = numberOf(fieldsOf(fieldsOf(reply).view).curveStepSeconds) ?? 0;
  // Vibrato values that aren't finite numbers become undefined; a blob without vibrato goes on
  // without the field.
  const heard = blobs.map(({ vibrato, ...blob }) => ({
    ...blob,
    ...(vibrato && { vibrato: { depthCents: numberOf(vibrato.depthCents), rateHz: numberOf(vibrato.rateHz) } }),
  }));
  const metrics = measureVoice({ pitch, step, blobs: heard }, spans);
  return { trackId, rev: revision, ...metrics, issues: readIssues(fieldsOf(reply).issues) };
}
