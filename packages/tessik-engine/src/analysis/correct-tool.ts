/*
 * Moves the notes of a recorded clip towards the pitches they should have. Each note's target
 * comes from a written note at its middle if the score may be used, else from the nearest step of
 * the scale in force: the given one, that of the sections, or the key heard in the clip. Pitches
 * are in cents, a hundred times the MIDI pitch. The changes gather in one `RecordedNotes` and
 * reach the song as the clip's `tuning` in a single transaction, which a dry run leaves out.
 */
import { barStartTick, heardSecond, keyAt, REFUSALS, rootClass, SCALES } from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf, refusal, type Tool, toolOf } from '../engine/index.ts';
import { type Key, keyOf } from '../signal/index.ts';
import type { Blob } from './jobs/index.ts';
import { RecordedNotes } from './recorded-notes.ts';
import { clipFor, heardIn, type RecordedVoices } from './recorded-voices.ts';
import { clipAt, clipTime } from './sampler-tools.ts';

const { Optional: optional } = Type;

/**
 * Semitones above the root, for names that `SCALES` doesn't have.
 */
const PENTATONIC: Record<string, readonly number[]> = {
  major_pentatonic: [0, 2, 4, 7, 9],
  minor_pentatonic: [0, 3, 5, 7, 10],
};
const scaleOf = (name: string): readonly number[] | undefined => SCALES[name] ?? PENTATONIC[name];

/** How the key that is heard goes with the one that is planned. */
function agreementOf(heard: Key, planned: { root: string; scale: string }): 'same' | 'relative' | 'different' {
  const root = rootClass(planned.root);
  if (root === heard.root && planned.scale === heard.mode) return 'same';
  // Sorted pitch classes as text make keys with the same notes equal: C major and A natural minor
  // both give 0,2,4,5,7,9,11. An unknown scale has no steps and so matches nothing.
  const notesOf = (from: number, steps: readonly number[] = []) =>
    steps
      .map((step) => (from + step) % 12)
      .sort((a, b) => a - b)
      .join();
  return notesOf(root, scaleOf(planned.scale)) === notesOf(heard.root, SCALES[heard.mode]) ? 'relative' : 'different';
}

/** The key of what is sung: long notes count more. */
function sungKey(notes: readonly Blob[]): (Key & { confident: boolean; doubts: string[] }) | undefined {
  // Seconds sung on each pitch class: a note at 6912 cents rounds to 69 and adds its length to
  // class 9.
  const chroma = new Float32Array(12);
  for (const { centerCents = 0, startSeconds, endSeconds } of notes)
    chroma[Math.round(centerCents / 100) % 12] += endSeconds - startSeconds;
  const key = keyOf(chroma);
  if (!key) return undefined;
  const [first, second] = key.candidates;
  // Counts notes, not their length. The 120 keeps the remainder from going negative: 3 with root
  // 11 gives 112, which is step 4.
  const outside = notes.filter(
    ({ centerCents = 0 }) => !SCALES[key.mode].includes((Math.round(centerCents / 100) - key.root + 120) % 12),
  );
  // A single doubt is enough to make the key unsure. Of ten notes, two outside the scale are still
  // accepted, three are not.
  const doubts = [
    ...(notes.length < 8 ? ['few_notes'] : []),
    ...(chroma.filter((value) => value > 0).length < 5 ? ['few_pitch_classes'] : []),
    ...(outside.length > notes.length * 0.2 ? ['many_outside'] : []),
    ...(second && second.confidence > first.confidence * 0.8 ? ['close_call'] : []),
  ];
  return { ...key, confident: doubts.length === 0, doubts };
}

/** Puts a recorded voice right, as a whole. */
export const correctTool = (voices: RecordedVoices): Tool =>
  toolOf({
    name: 'tessik_correct_pitch',
    category: 'heavy',
    description: {
      zh: '把录音里唱的音修到最近的音上。scale：detect 按听出的调，score 按 scoreTrackId 的谱面，chromatic 半音阶，或 {root 0–11, scale}；不给就按段落的调，没有再听。strength、keepVibrato 是百分比。dryRun 只说会改什么。',
      en: 'Moves the notes of a recorded voice to where they belong. scale: detect (the key that is heard), score (the notes of scoreTrackId), chromatic, or {root 0 to 11, scale}; without it the key of the sections, else the one heard. strength and keepVibrato are percentages. dryRun only tells what would change.',
    },
    fields: {
      trackId: Type.String(),
      audioClipId: optional(Type.String()),
      scale: optional(
        Type.Union([
          oneOf('detect', 'score', 'chromatic'),
          Type.Object({ root: Type.Integer({ minimum: 0, maximum: 11 }), scale: Type.String() }),
        ]),
      ),
      strength: optional(Type.Number({ minimum: 0, maximum: 100 })),
      transitionMs: optional(Type.Number({ minimum: 0, maximum: 50 })),
      keepVibrato: optional(Type.Number({ minimum: 0, maximum: 100 })),
      minNoteMs: optional(Type.Number({ minimum: 0, maximum: 300 })),
      scoreTrackId: optional(Type.String()),
      range: optional(Type.Object({ startBar: Type.Integer({ minimum: 1 }), endBar: Type.Integer({ minimum: 1 }) })),
      dryRun: optional(Type.Boolean()),
      ignoreBlueprint: optional(Type.Boolean()),
    },
    async run(song, args, call) {
      const { strength = 100, transitionMs = 20, keepVibrato = 100, minNoteMs = 80, scale, scoreTrackId, range } = args;
      const first = clipFor(song, args.trackId, args.audioClipId);
      if (!first) throw refusal(REFUSALS.notFound, '这条轨没有录音', 'This track holds no recording');
      // Refused before the costly hearing, and `degreesAt` later relies on the name being known.
      if (typeof scale === 'object' && !scaleOf(scale.scale))
        throw refusal(REFUSALS.badRequest, `没有这个音阶：${scale.scale}`, `There is no such scale: ${scale.scale}`);
      const facts = await voices.hear(song, first.clip, call);
      const place = clipAt(song, first.clip.id);
      const { clip } = place;
      const notes = new RecordedNotes(facts, clip);
      const time = clipTime(song, place);
      const from = range ? barStartTick(song.bars, range.startBar) : Number.NEGATIVE_INFINITY;
      // The start of the bar after `endBar`, so that `endBar` itself still belongs to the range.
      const to = range ? barStartTick(song.bars, range.endBar + 1) : Number.POSITIVE_INFINITY;
      // A note counts where its middle is heard, with the clip's timing applied, so one that
      // crosses a bar line falls on one side only.
      const middleOf = ({ startSeconds, endSeconds }: Blob) =>
        time.tickOf(heardSecond(clip, (startSeconds + endSeconds) / 2));
      // The key is judged from all notes in the clip, while only `chosen` ones are edited; a short
      // range thus doesn't narrow what the key rests on.
      const sung = heardIn(place, notes.blobs).filter(({ kind }) => kind === 'note');
      const chosen = sung.filter(
        (blob) =>
          (blob.endSeconds - blob.startSeconds) * 1000 >= minNoteMs && middleOf(blob) >= from && middleOf(blob) < to,
      );

      // Written notes in ticks of the song, like `middleOf`, so that the two can be compared.
      // Notes without a pitch are left out.
      const score = scoreTrackId
        ? song
            .rowsOf('clips', scoreTrackId)
            .flatMap(({ id }) => song.rowsOf('notes', id))
            .flatMap(({ bar, onsetTickInBar, durationTicks, midiPitch }) => {
              const tick = barStartTick(song.bars, bar) + onsetTickInBar;
              return midiPitch === undefined ? [] : [{ tick, end: tick + durationTicks, midiPitch }];
            })
        : [];
      const bySections = scale === undefined && !args.ignoreBlueprint;
      // Any section with a key switches the lookup by sections on. The key for each note is then
      // found in `degreesAt`; this first one is what the result reports.
      const section = bySections
        ? Object.values(song.tables.sections).find(({ keySignature }) => keySignature)
        : undefined;
      const key = sungKey(sung);
      const isGiven = typeof scale === 'object' || scale === 'chromatic';
      const plannedBy = isGiven ? 'given' : section && 'blueprint';
      // Undefined means that every semitone is allowed, as for `chromatic` or when no key could be
      // heard.
      const degreesAt = (tick: number): { root: number; steps: readonly number[] } | undefined => {
        if (scale === 'chromatic') return undefined;
        if (typeof scale === 'object') return { root: scale.root, steps: scaleOf(scale.scale)! };
        if (section) {
          // Bars count from 1. A tick before the first start gives 0, which is raised to 1 below.
          const bar = song.bars.starts.findLastIndex((one) => one <= tick) + 1;
          const here = keyAt(Object.values(song.tables.sections), Math.max(1, bar));
          return { root: rootClass(here.root), steps: scaleOf(here.scale ?? 'major') ?? SCALES.major };
        }
        return key && { root: key.root, steps: SCALES[key.mode] };
      };
      // Set by `targetOf` as soon as one note follows the score, and read only for `by` in the
      // result.
      let isWritten = false;
      const targetOf = (center: number, tick: number): number => {
        const written = score.find((note) => note.tick <= tick && tick < note.end);
        // Sung in another octave it is still that note.
        if (written && (scale === 'score' || scale === undefined)) {
          isWritten = true;
          // For a written 60 and a voice at 7180 the distance is 1180, which rounds to one octave:
          // the target is 7200.
          return written.midiPitch * 100 + 1200 * Math.round((center - written.midiPitch * 100) / 1200);
        }
        const degrees = degreesAt(tick);
        // Three semitones to either side. In C major a note at 6130 can choose among 59, 60, 62
        // and 64, and goes to 6200. The `reduce` below has no starting value, so a scale must have
        // a step within these seven semitones. At equal distance the lower one wins.
        const near = Array.from({ length: 7 }, (_, i) => Math.round(center / 100) - 3 + i);
        const allowed = degrees ? near.filter((one) => degrees.steps.includes((one - degrees.root + 120) % 12)) : near;
        return (
          100 *
          allowed.reduce((best, one) => (Math.abs(one * 100 - center) < Math.abs(best * 100 - center) ? one : best))
        );
      };
      const edits = chosen.map((blob) => {
        const center = blob.centerCents!;
        const tick = middleOf(blob);
        // What an earlier change already moves this note by; the target is sought from where it
        // sounds now.
        const before = notes.changeOf(blob)?.cents ?? 0;
        const toCents = targetOf(center + before, tick);
        // Who has made another note of it wants that one in tune.
        const own = toCents === targetOf(center, tick) ? 0 : before;
        // With the same target as the bare note, the shift is counted afresh, so repeating doesn't
        // add up: 6040 at 50 percent gets -20, and -20 again the next time. A note at 6040 already
        // moved by 400 aims at 6400 on the chromatic scale, keeps its 400 and gets 380.
        const cents = own + ((toCents - center - own) * strength) / 100;
        return { blob, before, fromCents: center + own, toCents, cents };
      });
      const steady = 1 - keepVibrato / 100;
      // Shifts under one cent are dropped, unless vibrato is to be reduced or an earlier change
      // has to be replaced.
      const moved = edits.filter(({ cents, before }) => Math.abs(cents) >= 1 || steady > 0 || before !== 0);
      if (!args.dryRun && moved.length > 0) {
        // All changes must be in `notes` before `changes` is read, since the command carries the
        // clip's whole tuning.
        for (const { blob, cents } of moved) notes.change(blob, { cents, steady, glideMs: transitionMs });
        const { tuning = null } = notes.changes;
        song.transact([{ cmd: 'updateAudioClip', audioClipId: clip.id, tuning }], {
          actor: call.actor,
          label: call.label,
        });
      }
      return {
        ok: true,
        changed: moved.length,
        edits: moved.map(({ blob, fromCents, toCents }) => ({ id: blob.id, fromCents, toCents })),
        ...(key && { key }),
        ...(section?.keySignature && {
          blueprint: {
            key: { keySignature: section.keySignature },
            ...(key && { agreement: agreementOf(key, section.keySignature) }),
          },
        }),
        by: isWritten ? 'score' : (plannedBy ?? 'detect'),
        version: song.version,
        issues: [],
      };
    },
  });
