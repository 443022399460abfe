/*
 * Writes the pitch a singer would produce as points in the pitch_abs lane, or removes such points
 * again. When writing, the wanted notes are grouped by phrase, each phrase is sampled once, and
 * every note gets its own slice of that curve as one lane replacement. The commands are gathered
 * first and go to the song in one transaction, so a failed phrase or a refusal leaves the song
 * untouched.
 */
import { type Command, type NewPoint, REFUSALS, thinDrawnPoints } from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, refusal, toolOf } from '../../engine/index.ts';
import { centreOf, sampledPitch } from './curve.ts';
import { pitchFinder } from './found-pitch.ts';
import { expressionPoints, type ScoreNote, vocalScore } from './score.ts';

const STEP_MS = 10;

type Sampled = ReturnType<typeof sampledPitch>;

/** The singer's pitch over one note, as points that hold whatever becomes of the notes around it. */
function bakedNote({ ticks, model }: Sampled, { start, end }: ScoreNote): NewPoint[] {
  // Note ends are exclusive, so the last point sits one tick before the end and stays inside the
  // replaced range.
  const last = end - 1;
  // Takes the first sample at or after the tick, or the last sample when the tick lies behind them
  // all. Semitones become cents here: 60.25 gives 6025.
  const valueAt = (tick: number) => 100 * (model[ticks.findIndex((one) => one >= tick)] ?? model.at(-1)!);
  const inside = ticks.filter((tick) => tick > start && tick < last);
  const points = thinDrawnPoints([start, ...inside, last].map((tick) => ({ tick, value: valueAt(tick) })));
  // The closing gap keeps the line from running on into the next note.
  return points.map((point, index) => ({ ...point, interp: index === points.length - 1 ? 'gap' : 'linear' }));
}

export const bakePitchTool = (context: Pick<Context, 'options' | 'ports' | 'songs'>) =>
  toolOf({
    name: 'tessik_bake_pitch',
    category: 'edit',
    description: {
      zh: '把歌手会唱的音高写成音高点，可以接着改；clear 把这些音的固定音高拿掉，deletePointIds 一起删掉别的点。',
      en: 'Writes the pitch that the singer would sing as points, to go on from there. clear takes the fixed pitch of these notes away, and with it the points of deletePointIds.',
    },
    fields: {
      trackId: Type.String(),
      noteIds: Type.Array(Type.String()),
      clear: Type.Optional(Type.Boolean()),
      deletePointIds: Type.Optional(Type.Array(Type.String())),
    },
    async run(song, { trackId, noteIds, clear = false, deletePointIds = [] }, { actor, label, progress }) {
      const centre = await centreOf(context, song, trackId);
      const fixed = expressionPoints(song, trackId, 'pitch_abs');
      // What was baked before is no part of what the singer would do.
      const score = vocalScore(song, trackId, 'pitch_abs');
      const wanted = new Set(noteIds);
      // A note of one tick has no room for separate first and last points. Ids that match no note
      // drop out here, and the returned count leaves them out too.
      const notes = score.notes.filter(({ note, start, end }) => wanted.has(note.id) && end - start > 1);
      const commands: Command[] = [];
      if (clear) {
        // A point exactly on a note's end belongs to what follows and stays.
        const ofNotes = fixed.filter(({ tick }) => notes.some(({ start, end }) => tick >= start && tick < end));
        const pointIds = new Set([...ofNotes.map(({ id }) => id), ...deletePointIds]);
        const there = [...pointIds].filter((id) => song.tables.controlPoints[id]);
        if (there.length > 0) commands.push({ cmd: 'deletePoints', pointIds: there });
      } else {
        const target = { kind: 'expression', trackId, param: 'pitch_abs' } as const;
        const phrases = [...Map.groupBy(notes, ({ placed }) => placed)];
        // Read with no await since the score was built, so this version is the one the score
        // describes.
        const { version } = song;
        const find = pitchFinder(context, song, trackId);
        for (const [index, [placed, own]] of phrases.entries()) {
          progress(index / phrases.length);
          const sampled = sampledPitch(score, placed, { stepMs: STEP_MS, centre, found: await find(placed) });
          for (const note of own) {
            const range = { startTick: note.start, endTick: note.end };
            commands.push({ cmd: 'replaceLaneRange', target, ...range, points: bakedNote(sampled, note) });
          }
        }
        // Networks take seconds, and the notes may have moved meanwhile.
        if (song.version !== version)
          throw refusal(
            REFUSALS.versionConflict,
            '歌刚刚改过，请再试一次',
            'The song has just been changed: try again',
          );
      }
      if (commands.length > 0) song.transact(commands, { actor, label });
      return { ok: true, notes: notes.length, issues: [] };
    },
  });
