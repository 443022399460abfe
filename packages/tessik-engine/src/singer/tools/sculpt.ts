import type { VocalMode } from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf, refusal, type Song, toolOf } from '../../engine/index.ts';
import { gesture, PitchLane } from './gestures.ts';
import { expressionPoints, vocalScore } from './score.ts';
import { chooseNotes, namesOf, noteSelection } from './select.ts';

type Edited = { commands: Parameters<Song['transact']>[0]; reply: object };

/** Words that are spoken have no pitch: it comes back from whoever kept it, or is given. */
function inMode(
  song: Song,
  noteIds: readonly string[],
  mode: VocalMode,
  midiPitch: number | undefined,
  kept: Readonly<Record<string, number>>,
): Edited {
  const notes = noteIds.flatMap((id) => song.tables.notes[id] ?? []);
  if (mode === 'rap') {
    const pitched = notes.flatMap(({ id, midiPitch: own }) => (own === undefined ? [] : [[id, own] as const]));
    return {
      commands: [{ cmd: 'setNoteProps', noteIds: [...noteIds], vocalMode: mode, midiPitch: null }],
      reply: { rap: { droppedPitch: Object.fromEntries(pitched) } },
    };
  }
  const edits = noteIds.map((noteId) => {
    const pitch = song.tables.notes[noteId]?.midiPitch ?? kept[noteId] ?? midiPitch;
    return { noteId, vocalMode: mode === 'normal' ? null : mode, midiPitch: pitch };
  });
  const lost = edits.find((edit) => edit.midiPitch === undefined);
  if (lost)
    throw refusal(
      'rap.need_pitch',
      '说唱的音没有音高：先给一个 pitch.midiPitch',
      'Rapped notes have no pitch: give one as pitch.midiPitch',
    );
  return { commands: [{ cmd: 'setNotes', edits }], reply: {} };
}

export const sculptVocalTool = toolOf({
  name: 'tessik_sculpt_vocal',
  category: 'edit',
  description: {
    zh: '改一条人声轨怎么唱。mode 换唱法：rap 会去掉音高，回复里的 rap.droppedPitch 换回别的唱法时一起给。ops 在选中的音上画颤音、滑入（scoop）和滑出（fall）：给 noteIds，或者用 select 按小节、段落、乐句首尾来选；layered 为 false 时换掉原来画的。',
    en: 'Changes how a vocal track is sung. mode sets the way of singing: rap drops the pitch; give its reply’s rap.droppedPitch along when you change back. ops draws vibrato, scoops and falls on notes: by noteIds, or by select with bars, sections and the heads or tails of phrases. layered false takes the place of what was drawn.',
  },
  fields: {
    trackId: Type.String(),
    noteIds: Type.Optional(Type.Array(Type.String())),
    select: Type.Optional(noteSelection),
    ops: Type.Optional(Type.Array(gesture, { maxItems: 20 })),
    mode: Type.Optional(oneOf('normal', 'rap', 'growl', 'whisper')),
    pitch: Type.Optional(Type.Object({ midiPitch: Type.Integer({ minimum: 0, maximum: 127 }) })),
    droppedPitch: Type.Optional(Type.Record(Type.String(), Type.Integer({ minimum: 0, maximum: 127 }))),
  },
  run(song, { trackId, noteIds, select, ops = [], mode, pitch, droppedPitch = {} }, { actor, label }) {
    const score = vocalScore(song, trackId);
    const chosen = chooseNotes(song, score, noteIds, select);
    const lane = new PitchLane(trackId, expressionPoints(song, trackId, 'pitch'), score);
    const bent = chosen.filter((note) => ops.filter((one) => lane.draw(note, one)).length > 0);
    const ids = noteIds ?? chosen.map(({ note }) => note.id);
    const sung = mode && ids.length > 0 ? inMode(song, ids, mode, pitch?.midiPitch, droppedPitch) : undefined;
    const commands = [...lane.commands, ...(sung?.commands ?? [])];
    if (commands.length > 0) song.transact(commands, { actor, label });
    const changed = mode ? chosen : bent;
    return { ok: true, notes: changed.length, selected: namesOf(changed), unsupported: [], issues: [], ...sung?.reply };
  },
});
