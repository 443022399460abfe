import { stat } from 'node:fs/promises';
import {
  type AudioClipRow,
  barStartTick,
  keyAt,
  PROJECT_ROW,
  REFUSALS,
  type Retuning,
  rootClass,
  SCALES,
} from '@lumivane/core/music';
import Type from 'typebox';
import {
  type Call,
  type Context,
  issueOf,
  oneOf,
  type Remark,
  refusal,
  type Song,
  type Tool,
  toolOf,
  unused,
} from '../engine/index.ts';
import { type Key, keyOf } from '../signal/index.ts';
import type { Blob, VoiceFacts } from './jobs/index.ts';
import { soundAt } from './places.ts';
import { clipAt, clipTime } from './sampler-tools.ts';
import { SungVoices } from './sung-voice.ts';
import { voiceReport } from './voice-report.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;
const MOST_REMEMBERED = 20;

const REMARKS = {
  unknown: {
    code: 'surgery.unknown_blobs',
    severity: 'warn',
    message: { zh: '有些块已经不在了，没有改', en: 'Some notes no longer exist and were left alone' },
  },
  vocoder: {
    code: 'surgery.needs_vocoder',
    severity: 'warn',
    message: { zh: '重合成需要声码器，这个引擎没有', en: 'Resynthesis needs a vocoder, which this engine lacks' },
  },
  silent: {
    code: 'surgery.no_sound',
    severity: 'warn',
    message: { zh: '这条轨上没有人声', en: 'There is no voice on this track' },
  },
  hisses: {
    code: 'surgery.sung_hisses',
    severity: 'warn',
    message: { zh: '引擎唱的齿音不能单独调', en: 'The hisses of a voice that the engine sings can’t be changed alone' },
  },
} satisfies Record<string, Remark>;

const PENTATONIC: Record<string, readonly number[]> = {
  major_pentatonic: [0, 2, 4, 7, 9],
  minor_pentatonic: [0, 3, 5, 7, 10],
};
const scaleOf = (name: string): readonly number[] | undefined => SCALES[name] ?? PENTATONIC[name];

/** How the key that is heard goes with the one that is planned. */
function agreementOf(heard: Key, planned: { root: string; scale: string }): 'same' | 'relative' | 'different' {
  const root = rootClass(planned.root);
  if (root === heard.root && planned.scale === heard.mode) return 'same';
  const notesOf = (from: number, steps: readonly number[] = []) =>
    steps
      .map((step) => (from + step) % 12)
      .sort((a, b) => a - b)
      .join();
  return notesOf(root, scaleOf(planned.scale)) === notesOf(heard.root, SCALES[heard.mode]) ? 'relative' : 'different';
}

/** One retuning for each blob that is changed; the blob is known by where it begins. */
const isOf = (blob: Blob) => (one: Retuning) => Math.abs(one.startSeconds - blob.startSeconds) < 0.001;

type Change = Partial<Pick<Retuning, 'cents' | 'steady' | 'gainDb' | 'glideMs'>>;

/** The tuning with some blobs changed; what changes nothing is left out. */
function changed(tuning: readonly Retuning[], changes: Iterable<[Blob, Change]>): Retuning[] {
  let next = [...tuning];
  for (const [blob, change] of changes) {
    const { startSeconds, endSeconds } = blob;
    const known = next.find(isOf(blob));
    next = next.filter((one) => one !== known);
    const { cents = 0, steady = 0, gainDb = 0, glideMs } = { ...known, ...change };
    if (Math.round(cents) === 0 && steady === 0 && gainDb === 0) continue;
    next.push({
      startSeconds,
      endSeconds,
      ...(Math.round(cents) !== 0 && { cents: Math.round(cents) }),
      ...(steady > 0 && { steady }),
      ...(gainDb !== 0 && { gainDb }),
      ...(glideMs !== undefined && { glideMs }),
    });
  }
  return next.sort((a, b) => a.startSeconds - b.startSeconds);
}

export function voiceTools(context: Context): Tool[] {
  const remembered = new Map<string, VoiceFacts>();
  const sung = new SungVoices(context);

  async function voiceIn(song: Song, { source }: AudioClipRow, call: Call): Promise<VoiceFacts> {
    const path = soundAt(context, song, source.path);
    const { size, mtimeMs } = await stat(path);
    const key = JSON.stringify([path, size, mtimeMs]);
    const facts = remembered.get(key) ?? (await work('voice', { path }, call));
    remembered.delete(key);
    remembered.set(key, facts);
    if (remembered.size > MOST_REMEMBERED) remembered.delete(remembered.keys().next().value!);
    return facts;
  }

  /** The clip that is meant, the track's first one if none is named. */
  function clipFor(song: Song, trackId: string, audioClipId: string | undefined) {
    if (!song.tables.tracks[trackId])
      throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
    const [first] = song.rowsOf('audioClips', trackId).sort((a, b) => a.startTick - b.startTick);
    const id = audioClipId ?? first?.id;
    return id === undefined ? undefined : clipAt(song, id);
  }

  function refuseTakes({ comp, id, trackId }: AudioClipRow): void {
    if (comp?.length)
      throw refusal(
        REFUSALS.notAvailable,
        '这个片段由几个 take 拼成：先把它合成一段录音',
        'This clip is put together from takes: turn it into one recording first',
        `track:${trackId}/clip:${id}`,
      );
  }

  const within = (blobs: readonly Blob[], start: number, end: number) =>
    blobs.filter(({ startSeconds, endSeconds }) => endSeconds > start && startSeconds < end);

  const list = toolOf({
    name: 'tessik_list_blobs',
    category: 'read',
    description: {
      zh: '听一段录音，或者引擎唱的一条人声轨，把人声切成块：每个唱出的音、咝声和没有音高的声音，时间从片段开头算，人声轨从歌的开头算（秒），音高用音分（6000 是中央 C）。人声轨还有 quality：长音有没有颤音、准不准，哪些音听不见。every 是音高曲线每几个点取一个。',
      en: 'Listens to a recorded voice, or to a vocal track that the engine sings, and cuts it into blobs: sung notes, hisses and sound without a pitch. Times are seconds from the clip’s start, or from the song’s for a vocal track, pitches in cents (6000 is the middle C). For a vocal track quality tells how its long notes came out, and which notes can’t be heard. every thins out the pitch curve.',
    },
    fields: {
      trackId: Type.String(),
      audioClipId: optional(Type.String()),
      every: optional(Type.Integer({ minimum: 1, maximum: 100 })),
    },
    async run(song, { trackId, audioClipId, every = 1 }, call) {
      const place = clipFor(song, trackId, audioClipId);
      const { version } = song;
      const heard = (value: number) => (Number.isNaN(value) ? null : Math.round(value));
      if (!place) {
        const sings = song.tables.tracks[trackId].kind === 'vocal';
        const voice = sings ? await sung.hear(song, trackId, call) : undefined;
        const { sampleRate } = song.tables.project[PROJECT_ROW].metadata;
        const { seconds = 0, stepSeconds = 0.01, cents = [], blobs = [] } = voice ?? {};
        const view = {
          sampleRate,
          lengthSeconds: seconds,
          curveStepSeconds: stepSeconds * every,
          pitchCents: Array.from(cents, heard).filter((_, step) => step % every === 0),
          blobs: blobs.map((blob) => ({ ...blob, ...(blob.kind === 'sibilant' && { sibilant: true }) })),
        };
        const lang = context.lang();
        if (!voice) return { ok: true, trackId, version, view, issues: [issueOf(REMARKS.silent, lang)] };
        // The song may have gone on since it was heard.
        const report = song.version === version ? { quality: voiceReport(song, trackId, voice, lang) } : {};
        return { ok: true, trackId, version, ...report, view, issues: [] };
      }
      const { clip, start, end } = place;
      refuseTakes(clip);
      const { cents, stepSeconds, blobs } = await voiceIn(song, clip, call);
      const tuning = clip.tuning ?? [];
      const own = within(blobs, start, end);
      const steps: number[] = [];
      for (let step = Math.round(start / stepSeconds); step < Math.min(cents.length, end / stepSeconds); step += every)
        steps.push(step);
      const edited = (step: number) => {
        const second = step * stepSeconds;
        const one = tuning.find(({ startSeconds, endSeconds }) => startSeconds <= second && second < endSeconds);
        const center = one && blobs.find((blob) => isOf(blob)(one))?.centerCents;
        const steady = center === undefined ? 0 : (one?.steady ?? 0) * (cents[step] - center);
        return heard(cents[step] + (one?.cents ?? 0) - steady);
      };
      const shifts = own.flatMap((blob) => {
        const one = tuning.find(isOf(blob));
        if (!one) return [];
        const { cents: shiftCents = 0, steady, gainDb } = one;
        const center = blob.centerCents === undefined ? {} : { centerCents: blob.centerCents + shiftCents };
        return [{ id: blob.id, shiftCents, ...center, ...(steady && { steady }), ...(gainDb && { gainDb }) }];
      });
      return {
        ok: true,
        trackId,
        audioClipId: clip.id,
        version,
        view: {
          sampleRate: clip.source.sampleRate,
          lengthSeconds: end - start,
          curveStepSeconds: stepSeconds * every,
          pitchCents: steps.map((step) => heard(cents[step])),
          ...(tuning.length > 0 && { editedPitchCents: steps.map(edited) }),
          blobs: own.map((blob) => ({
            ...blob,
            startSeconds: Math.max(0, blob.startSeconds - start),
            endSeconds: Math.min(end, blob.endSeconds) - start,
            ...(blob.kind === 'sibilant' && { sibilant: true }),
          })),
          ...(shifts.length > 0 && { surgery: { blobs: shifts } }),
        },
        issues: [],
      };
    },
  });

  const surgery = toolOf({
    name: 'tessik_surgery_vocal',
    category: 'heavy',
    description: {
      zh: '改录音里唱的音，源文件不动。blobEdits 每项给 tessik_list_blobs 的 id，加 centerCents（移到这个音高）、shiftCents（再移多少音分）或 reset。steady 0–1 把音拉平多少；sibilanceDb 调咝声的音量。',
      en: 'Moves sung notes in a recording; its file stays as it is. Each of blobEdits has an id of tessik_list_blobs and centerCents (the pitch to go to), shiftCents (by how much more) or reset. steady, 0 to 1, evens a note out; sibilanceDb changes how loud hisses are.',
    },
    fields: {
      trackId: Type.String(),
      audioClipId: optional(Type.String()),
      blobEdits: optional(
        Type.Array(
          Type.Object({
            id: Type.String(),
            centerCents: optional(Type.Number({ minimum: 0, maximum: 12_700 })),
            shiftCents: optional(Type.Number({ minimum: -2400, maximum: 2400 })),
            steady: optional(Type.Number({ minimum: 0, maximum: 1 })),
            reset: optional(Type.Boolean()),
          }),
          { maxItems: 10_000 },
        ),
      ),
      sibilanceDb: optional(Type.Number({ minimum: -40, maximum: 12 })),
      resynth: optional(unused),
    },
    async run(song, { trackId, audioClipId, blobEdits = [], sibilanceDb, resynth }, call) {
      const place = clipFor(song, trackId, audioClipId);
      if (!place && song.tables.tracks[trackId].kind === 'vocal') {
        const count = await sung.edit(song, trackId, blobEdits, call);
        const remarks = [
          ...(count < blobEdits.length ? [REMARKS.unknown] : []),
          ...(sibilanceDb === undefined ? [] : [REMARKS.hisses]),
        ];
        const issues = remarks.map((remark) => issueOf(remark, context.lang()));
        return { ok: true, trackId, version: song.version, changed: count, issues };
      }
      if (!place) throw refusal(REFUSALS.notFound, '这条轨没有录音', 'This track holds no recording');
      refuseTakes(place.clip);
      const { blobs } = await voiceIn(song, place.clip, call);
      // Somebody may have edited it while we listened.
      const { clip, start, end } = clipAt(song, place.clip.id);
      const tuning = clip.tuning ?? [];
      const remarks: Remark[] = resynth ? [REMARKS.vocoder] : [];
      const changes: [Blob, Change][] = [];
      for (const { id, centerCents, shiftCents, steady, reset } of blobEdits) {
        const blob = blobs.find((one) => one.id === id);
        if (!blob || (blob.centerCents === undefined && !reset)) {
          if (!remarks.includes(REMARKS.unknown)) remarks.push(REMARKS.unknown);
          continue;
        }
        const now = tuning.find(isOf(blob))?.cents ?? 0;
        const cents = centerCents === undefined ? now + (shiftCents ?? 0) : centerCents - blob.centerCents!;
        changes.push([
          blob,
          reset ? { cents: 0, steady: 0, gainDb: 0 } : { cents, ...(steady !== undefined && { steady }) },
        ]);
      }
      if (sibilanceDb !== undefined)
        for (const blob of within(blobs, start, end))
          if (blob.kind === 'sibilant') changes.push([blob, { gainDb: sibilanceDb }]);
      const next = changed(tuning, changes);
      if (changes.length > 0)
        song.transact([{ cmd: 'updateAudioClip', audioClipId: clip.id, tuning: next.length > 0 ? next : null }], {
          actor: call.actor,
          label: call.label,
        });
      const issues = remarks.map((remark) => issueOf(remark, context.lang()));
      return { ok: true, trackId, audioClipId: clip.id, version: song.version, changed: changes.length, issues };
    },
  });

  /** The key of what is sung: long notes count more. */
  function sungKey(notes: readonly Blob[]): (Key & { confident: boolean; doubts: string[] }) | undefined {
    const chroma = new Float32Array(12);
    for (const { centerCents = 0, startSeconds, endSeconds } of notes)
      chroma[Math.round(centerCents / 100) % 12] += endSeconds - startSeconds;
    const key = keyOf(chroma);
    if (!key) return undefined;
    const [first, second] = key.candidates;
    const outside = notes.filter(
      ({ centerCents = 0 }) => !SCALES[key.mode].includes((Math.round(centerCents / 100) - key.root + 120) % 12),
    );
    const doubts = [
      ...(notes.length < 8 ? ['few_notes'] : []),
      ...(chroma.filter((value) => value > 0).length < 5 ? ['few_pitch_classes'] : []),
      ...(outside.length > notes.length * 0.2 ? ['many_outside'] : []),
      ...(second && second.confidence > first.confidence * 0.8 ? ['close_call'] : []),
    ];
    return { ...key, confident: doubts.length === 0, doubts };
  }

  const correct = toolOf({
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
      refuseTakes(first.clip);
      if (typeof scale === 'object' && !scaleOf(scale.scale))
        throw refusal(REFUSALS.badRequest, `没有这个音阶：${scale.scale}`, `There is no such scale: ${scale.scale}`);
      const { blobs } = await voiceIn(song, first.clip, call);
      const place = clipAt(song, first.clip.id);
      const { clip, start, end } = place;
      const time = clipTime(song, place);
      const from = range ? barStartTick(song.bars, range.startBar) : Number.NEGATIVE_INFINITY;
      const to = range ? barStartTick(song.bars, range.endBar + 1) : Number.POSITIVE_INFINITY;
      const middleOf = ({ startSeconds, endSeconds }: Blob) => time.tickOf((startSeconds + endSeconds) / 2);
      const sung = within(blobs, start, end).filter(({ kind }) => kind === 'note');
      const chosen = sung.filter(
        (blob) =>
          (blob.endSeconds - blob.startSeconds) * 1000 >= minNoteMs && middleOf(blob) >= from && middleOf(blob) < to,
      );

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
      const section = bySections
        ? Object.values(song.tables.sections).find(({ keySignature }) => keySignature)
        : undefined;
      const key = sungKey(sung);
      const isGiven = typeof scale === 'object' || scale === 'chromatic';
      const plannedBy = isGiven ? 'given' : section && 'blueprint';
      const degreesAt = (tick: number): { root: number; steps: readonly number[] } | undefined => {
        if (scale === 'chromatic') return undefined;
        if (typeof scale === 'object') return { root: scale.root, steps: scaleOf(scale.scale)! };
        if (section) {
          const bar = song.bars.starts.findLastIndex((one) => one <= tick) + 1;
          const here = keyAt(Object.values(song.tables.sections), Math.max(1, bar));
          return { root: rootClass(here.root), steps: scaleOf(here.scale ?? 'major') ?? SCALES.major };
        }
        return key && { root: key.root, steps: SCALES[key.mode] };
      };
      let isWritten = false;
      const targetOf = (blob: Blob): number => {
        const center = blob.centerCents!;
        const tick = middleOf(blob);
        const written = score.find((note) => note.tick <= tick && tick < note.end);
        // Sung in another octave it is still that note.
        if (written && (scale === 'score' || scale === undefined)) {
          isWritten = true;
          return written.midiPitch * 100 + 1200 * Math.round((center - written.midiPitch * 100) / 1200);
        }
        const degrees = degreesAt(tick);
        const near = Array.from({ length: 7 }, (_, i) => Math.round(center / 100) - 3 + i);
        const allowed = degrees ? near.filter((one) => degrees.steps.includes((one - degrees.root + 120) % 12)) : near;
        return (
          100 *
          allowed.reduce((best, one) => (Math.abs(one * 100 - center) < Math.abs(best * 100 - center) ? one : best))
        );
      };
      const edits = chosen.map((blob) => {
        const toCents = targetOf(blob);
        return { blob, fromCents: blob.centerCents!, toCents, cents: ((toCents - blob.centerCents!) * strength) / 100 };
      });
      const steady = 1 - keepVibrato / 100;
      const moved = edits.filter(({ cents }) => Math.abs(cents) >= 1 || steady > 0);
      if (!args.dryRun && moved.length > 0) {
        const next = changed(
          clip.tuning ?? [],
          moved.map(({ blob, cents }): [Blob, Change] => [blob, { cents, steady, glideMs: transitionMs }]),
        );
        song.transact([{ cmd: 'updateAudioClip', audioClipId: clip.id, tuning: next.length > 0 ? next : null }], {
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

  return [list, surgery, correct];
}
