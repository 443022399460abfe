/*
 * Makes the tools that listen to voices and change them, for recordings as well as for tracks that
 * the engine sings. clipFor decides between the two: with a clip the work goes through
 * RecordedVoices and RecordedNotes, without one a vocal track goes through SungVoices. The list
 * tool hands out the blob ids that the surgery tool takes back. Callers count seconds from the
 * clip's start, while the facts of a recording count them in its source, so sourceSecond and
 * heardSecond convert at the border.
 */
import { heardSecond, PROJECT_ROW, REFUSALS, sameValue, sourceSecond } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, issueOf, type Remark, refusal, type Tool, toolOf } from '../engine/index.ts';
import { alignTool } from './align-tool.ts';
import { correctTool } from './correct-tool.ts';
import { RecordedNotes } from './recorded-notes.ts';
import { clipFor, heardIn, RecordedVoices } from './recorded-voices.ts';
import { clipAt } from './sampler-tools.ts';
import { SungVoices } from './sung-voice.ts';
import { takesTool } from './takes-tool.ts';
import { voiceReport } from './voice-report.ts';

const { Optional: optional } = Type;

/**
 * RecordedNotes refuses a cut or a join with one of these keys, which surgery looks up directly,
 * so a key can't be renamed here alone. Using satisfies instead of a type annotation keeps the
 * exact keys for that lookup.
 */
const REMARKS = {
  unknown: {
    code: 'surgery.unknown_blobs',
    severity: 'warn',
    message: { zh: '有些块已经不在了，没有改', en: 'Some notes no longer exist and were left alone' },
  },
  vocoder: {
    code: 'surgery.needs_vocoder',
    severity: 'warn',
    message: {
      zh: '只有录下来的人声能重合成，引擎唱的不能',
      en: 'Only recorded voices can be resynthesised, not those that the engine sings',
    },
  },
  too_short: {
    code: 'surgery.too_short',
    severity: 'warn',
    message: { zh: '离音的边上太近，没有切', en: 'Too near to the end of the note to cut it there' },
  },
  too_far: {
    code: 'surgery.too_far',
    severity: 'warn',
    message: { zh: '中间隔得太远的音没有合并', en: 'Notes that lie too far apart were not joined' },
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

/**
 * The tools share one store for recorded and one for sung voices, made anew with each call of this
 * function.
 */
export function voiceTools(context: Context): Tool[] {
  const voices = new RecordedVoices(context);
  const sung = new SungVoices(context);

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
      // Taken before the first await, so the answer names the state that was asked about even if
      // the song is edited during the listening.
      const { version } = song;
      // A step that is NaN goes out as null; the others are rounded to whole cents.
      const heard = (value: number) => (Number.isNaN(value) ? null : Math.round(value));
      if (!place) {
        // Without a clip only a vocal track can be heard. Another kind of track leaves voice
        // undefined and gets an empty view with a remark, not a refusal.
        const sings = song.tables.tracks[trackId].kind === 'vocal';
        const voice = sings ? await sung.hear(song, trackId, call) : undefined;
        const { sampleRate } = song.tables.project[PROJECT_ROW].metadata;
        const { seconds = 0, stepSeconds = 0.01, cents = [], blobs = [] } = voice ?? {};
        // Array.from gives a plain array, which can hold null. With every = 3 the steps 0, 3, 6
        // and so on stay, and curveStepSeconds triples so that the times still fit.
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
      const facts = await voices.hear(song, clip, call);
      const notes = new RecordedNotes(facts, clip);
      const own = heardIn(place, notes.blobs);
      const { cents, stepSeconds } = facts;
      const steps: number[] = [];
      // Walks the time that is heard, not the source, and looks up the curve step under each
      // moment: with stepSeconds 0.01, a moment that lies at 1.5 s in the source reads step 150.
      // Moments past the end of the curve are dropped, so the curve may end before lengthSeconds.
      for (let second = start; second < end; second += every * stepSeconds) {
        const step = Math.round(sourceSecond(clip, second) / stepSeconds);
        if (step < cents.length) steps.push(step);
      }
      // Lists only the blobs that were changed or are to be resynthesised. The centre is given as
      // moved: 6900 with a shift of -100 becomes 6800, and a blob without a pitch gets none.
      // glideMs is compared with undefined because 0 is a setting of its own, while a steady or
      // gainDb of 0 is left out.
      const shifts = own.flatMap((blob) => {
        const one = notes.changeOf(blob);
        const resynth = notes.isAnew(blob);
        if (!one && !resynth) return [];
        const { cents: shiftCents = 0, steady, gainDb, glideMs } = one ?? {};
        const center = blob.centerCents === undefined ? {} : { centerCents: blob.centerCents + shiftCents };
        const kept = {
          ...(steady && { steady }),
          ...(gainDb && { gainDb }),
          ...(glideMs !== undefined && { glideMs }),
        };
        return [{ id: blob.id, shiftCents, ...center, ...kept, ...(resynth && { resynth }) }];
      });
      // Blobs that reach over the clip's borders are cut to them: one that begins 0.2 s before the
      // start is shown at 0. The edited curve uses the same steps as the plain one, so the two can
      // be compared point by point, and a step that is null there is null here.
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
          ...(clip.tuning && {
            editedPitchCents: steps.map((step) => heard(cents[step] + notes.shiftAt(step * stepSeconds, cents[step]))),
          }),
          blobs: own.map((blob) => ({
            ...blob,
            startSeconds: Math.max(0, heardSecond(clip, blob.startSeconds) - start),
            endSeconds: Math.min(end, heardSecond(clip, blob.endSeconds)) - start,
            ...(blob.kind === 'sibilant' && { sibilant: true }),
          })),
          ...(shifts.length > 0 && { surgery: { blobs: shifts } }),
        },
        issues: [],
      };
    },
  });

  // For a recording all edits are gathered in RecordedNotes first and written to the song with a
  // single command at the end, so one call is one transaction.
  const surgery = toolOf({
    name: 'tessik_surgery_vocal',
    category: 'heavy',
    description: {
      zh: '改录音里唱的音，源文件不动。blobEdits 每项给 tessik_list_blobs 的 id，加 centerCents（移到这个音高）、shiftCents（再移多少音分）或 reset。steady 0–1 把音拉平多少，glideMs 是滑到新音高用的毫秒。cutSeconds 在这一秒（从片段开头算）把音切成两个，join 把它和前一个音合并。sibilanceDb 调咝声的音量；resynth 让 blobEdits 里的音（没有就全部）移动时保留音色。',
      en: 'Moves sung notes in a recording; its file stays as it is. Each of blobEdits has an id of tessik_list_blobs and centerCents (the pitch to go to), shiftCents (by how much more) or reset. steady, 0 to 1, evens a note out; glideMs is how long it takes to reach its new pitch. cutSeconds cuts a note in two there (from the clip’s start), join makes one of it and the note before. sibilanceDb changes how loud hisses are; with resynth the notes in blobEdits, or all without any, keep their colour when they are moved.',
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
            glideMs: optional(Type.Number({ minimum: 0, maximum: 1000 })),
            cutSeconds: optional(Type.Number({ minimum: 0 })),
            join: optional(Type.Boolean()),
            reset: optional(Type.Boolean()),
          }),
          { maxItems: 10_000 },
        ),
      ),
      sibilanceDb: optional(Type.Number({ minimum: -40, maximum: 12 })),
      resynth: optional(Type.Boolean()),
    },
    async run(song, { trackId, audioClipId, blobEdits = [], sibilanceDb, resynth }, call) {
      const place = clipFor(song, trackId, audioClipId);
      if (!place && song.tables.tracks[trackId].kind === 'vocal') {
        // The edits of a sung track take neither a hiss level nor resynthesis, so asking for these
        // brings a remark and the rest is still done. A count below the number of edits means that
        // some ids were not found.
        const count = await sung.edit(song, trackId, blobEdits, call);
        const remarks = [
          ...(count < blobEdits.length ? [REMARKS.unknown] : []),
          ...(sibilanceDb === undefined ? [] : [REMARKS.hisses]),
          ...(resynth ? [REMARKS.vocoder] : []),
        ];
        const issues = remarks.map((remark) => issueOf(remark, context.lang()));
        return { ok: true, trackId, version: song.version, changed: count, issues };
      }
      // Must come after the vocal branch, since a vocal track without a clip is no error.
      if (!place) throw refusal(REFUSALS.notFound, '这条轨没有录音', 'This track holds no recording');
      const facts = await voices.hear(song, place.clip, call);
      // Somebody may have edited it while we listened.
      const now = clipAt(song, place.clip.id);
      // From here on the clip as it is now counts, not the one in place. Changes worked out from
      // the earlier clip could overwrite what was edited during the listening.
      const { clip, start } = now;
      const notes = new RecordedNotes(facts, clip);
      // A set, so ten unknown ids still give one remark.
      const remarks = new Set<Remark>();
      let count = 0;
      // Edits run in the given order. Within one, reset goes before join, join before a cut and a
      // cut before a move. What is left in change is steady and glideMs, which only a move uses.
      for (const { id, centerCents, shiftCents, cutSeconds, join, reset, ...change } of blobEdits) {
        const blob = notes.find(id);
        // A sound without a pitch can be reset but not moved, cut or joined. This check is also
        // what makes the centerCents! below hold.
        if (!blob || (blob.centerCents === undefined && !reset)) {
          remarks.add(REMARKS.unknown);
          continue;
        }
        count++;
        if (reset) notes.reset(blob);
        else if (join || cutSeconds !== undefined) {
          // cutSeconds counts from the clip's start, so start is added before the way into the
          // source. Without join it can't be undefined in this branch.
          const refused = join ? notes.join(blob) : notes.cut(blob, sourceSecond(clip, start + cutSeconds!));
          if (refused) remarks.add(REMARKS[refused]);
        } else {
          // shiftCents adds to the shift that the note already has: 35 and then -100 make -65.
          // centerCents replaces it, measured from the pitch that was sung: 6400 for a note at
          // 6435 makes -35 whatever was set before, and shiftCents then has no say.
          const before = notes.changeOf(blob)?.cents ?? 0;
          const cents = centerCents === undefined ? before + (shiftCents ?? 0) : centerCents - blob.centerCents!;
          notes.change(blob, { ...change, cents });
          // false is passed on too, and takes the resynthesis back; only a missing value leaves it
          // as it is.
          if (resynth !== undefined) notes.buildAnew(blob, resynth);
        }
      }
      // Read after the loop, so that cuts and joins made in this call are taken into account.
      const others = heardIn(now, notes.blobs);
      // Without edits resynth goes for all the notes of the clip; with edits it was already set on
      // the moved ones above.
      if (resynth !== undefined && blobEdits.length === 0)
        for (const blob of others) if (blob.kind === 'note') notes.buildAnew(blob, resynth);
      // Goes for all the hisses of the clip, whichever notes were edited.
      if (sibilanceDb !== undefined)
        for (const blob of others) if (blob.kind === 'sibilant') notes.change(blob, { gainDb: sibilanceDb });
      // null stands for nothing set, on both sides of the comparison and in the command. Where
      // nothing differs no command is sent, so a call without effect leaves no step to undo.
      const { tuning = null, noteMarks = null } = notes.changes;
      if (!sameValue({ tuning, noteMarks }, { tuning: clip.tuning ?? null, noteMarks: clip.noteMarks ?? null }))
        song.transact([{ cmd: 'updateAudioClip', audioClipId: clip.id, tuning, noteMarks }], {
          actor: call.actor,
          label: call.label,
        });
      const issues = [...remarks].map((remark) => issueOf(remark, context.lang()));
      return { ok: true, trackId, audioClipId: clip.id, version: song.version, changed: count, issues };
    },
  });

  return [list, surgery, correctTool(voices), alignTool(context, voices, sung), takesTool(context)];
}
