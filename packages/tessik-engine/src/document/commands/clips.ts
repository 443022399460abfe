/*
 * Writes, moves, copies, splits, merges and removes note clips, which lie on whole bars with both
 * the first and the last bar included. Notes are rows of their own that point to their clip, so a
 * command that changes a clip's place, id or life has to see to its notes too. Moving and copying
 * share shiftedWithNotes, which works out the new rows without storing them, and hand the old
 * place to carryAutomation first. Refusals come from the small checks at the top or from the
 * commands themselves.
 */
import { barStartTick, barTicks, type ClipCommand, type ClipRow, type NoteRow, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { CLIP_LONGER, type Commands, type Edit, withFields } from '../edit.ts';
import { notesOfBars, replaceNotes } from '../notes.ts';
import { bar, barClip, id, ids, MAX_BARS, optional } from '../schemas.ts';
import { carryAutomation } from './automation.ts';

const deltaBars = Type.Integer({ minimum: -MAX_BARS, maximum: MAX_BARS });

function trackForClips(edit: Edit, trackId: string): void {
  if (edit.need('tracks', trackId).kind !== 'audio') return;
  const where = `track:${trackId}`;
  throw refusal(REFUSALS.badRequest, '音频轨上放不了音符片段', 'An audio track holds no note clips', where);
}

/**
 * Both ends go by the same number of bars; leaving out `trackId` keeps the clip on its track.
 */
function shifted(clip: ClipRow, by: number, trackId = clip.trackId): ClipRow {
  const next = { ...clip, trackId, startBar: clip.startBar + by, endBar: clip.endBar + by };
  // Bars count from 1 to MAX_BARS, both allowed. A clip on bars 3 to 4 can go back by 2, but not
  // by 3.
  if (next.startBar >= 1 && next.endBar <= MAX_BARS) return next;
  const where = `track:${clip.trackId}/clip:${clip.id}`;
  throw refusal(REFUSALS.outOfRange, '片段不能移到歌的开头之前', 'A clip cannot begin before the song', where);
}

/**
 * A clip and its notes at another bar. In another meter, too, the notes keep their distances; where its bars are too short
 * for them, the clip gets more.
 */
function shiftedWithNotes(
  edit: Edit,
  from: ClipRow,
  by: number,
  trackId?: string,
): { clip: ClipRow; notes: NoteRow[] } {
  const clip = shifted(from, by, trackId);
  // The distance in ticks between the two starts, which can't be told from `by` alone when meters
  // change in between.
  const further = barStartTick(edit.bars, clip.startBar) - barStartTick(edit.bars, from.startBar);
  const notes = edit.store.rowsOf('notes', from.id).map((note) => {
    const tick = edit.tickOfNote(note) + further;
    const bar = note.bar + by;
    // Equal bar lengths aren't enough, as an earlier bar may differ. Say a clip's bars have 1920
    // ticks, and its first lands on one of 1440: a note at the start of its second bar must stay
    // 1920 after the clip's start, so it lands 480 into the new second bar.
    const isAlike =
      barTicks(edit.bars, bar) === barTicks(edit.bars, note.bar) && edit.tickOfNote({ ...note, bar }) === tick;
    return { ...note, ...(isAlike ? { bar } : edit.placeAt(tick)) };
  });
  // Starts from the shifted end, so the clip can grow but not shrink. A note 1500 ticks into a
  // one-bar clip needs a second bar where bars have 1440.
  const endBar = notes.reduce((last, { bar: own }) => Math.max(last, own), clip.endBar);
  if (endBar === clip.endBar) return { clip, notes };
  // The move still goes through; the remark tells that the clip now covers more bars than before.
  edit.remarks.push({
    code: CLIP_LONGER,
    severity: 'warn',
    message: {
      zh: `第 ${clip.startBar} 小节起的拍号更短，片段要占 ${endBar - clip.startBar + 1} 小节`,
      en: `Bars are shorter from bar ${clip.startBar} on: the clip takes ${endBar - clip.startBar + 1} of them`,
    },
    where: `bar:${clip.startBar}`,
  });
  return { clip: { ...clip, endBar }, notes };
}

/**
 * Dropping repeated ids matters most to mergeClips: a clip named twice would count among the
 * others and be removed after the merge.
 */
const clipsOf = (edit: Edit, clipIds: readonly string[]) => [...new Set(clipIds)].map((one) => edit.need('clips', one));

/**
 * Removes the notes as well, since they belong to the clip by its id.
 */
function removeClip(edit: Edit, clip: ClipRow): void {
  for (const note of edit.store.rowsOf('notes', clip.id)) edit.store.remove('notes', note.id);
  edit.store.remove('clips', clip.id);
}

export const clipCommands: Commands<ClipCommand['cmd']> = {
  writeBarClip: {
    fields: barClip,
    run(edit, { trackId, startBar, endBar, bars: written, motifRef: motif, clipId }) {
      trackForClips(edit, trackId);
      if (endBar < startBar)
        throw refusal(REFUSALS.badRequest, '片段的止在起之前', 'The clip ends before it starts', `bar:${startBar}`);
      if (motif) edit.need('motifs', motif.motifId);
      // Just a clip with exactly these bars is taken up again; one that merely overlaps isn't.
      const same = edit.store
        .rowsOf('clips', trackId)
        .find((clip) => clip.startBar === startBar && clip.endBar === endBar);
      // Whoever only wants a clip here has one.
      if (same && !written && !motif) return;
      // A clip found here keeps its id and `clipId` goes unused. Without a motif in the command,
      // an earlier motifRef is passed as null.
      const clip = withFields(same ?? { id: edit.freeId('clips', clipId), trackId, startBar, endBar }, {
        motifRef: motif ?? null,
      });
      edit.put('clips', clip);
      // Written bars count only without a motif; with one, the notes are left alone.
      if (written && !motif) replaceNotes(edit, clip, notesOfBars(edit, written, startBar, endBar));
    },
  },

  moveClips: {
    fields: { clipIds: ids, deltaBars, toTrackId: optional(id) },
    run(edit, { clipIds, deltaBars: by, toTrackId }) {
      if (toTrackId !== undefined) trackForClips(edit, toTrackId);
      const moving = clipsOf(edit, clipIds);
      // Goes by the clips' old places, so it is given the rows as they were read. Naming a target
      // track leaves the automation behind.
      if (toTrackId === undefined) carryAutomation(edit, moving, by, false);
      for (const from of moving) {
        const { clip, notes } = shiftedWithNotes(edit, from, by, toTrackId);
        edit.put('clips', clip);
        // Notes hang on the clip's id, so a clip that just changes track takes them along without
        // a rewrite.
        if (by !== 0) for (const note of notes) edit.put('notes', note);
      }
    },
  },

  duplicateClips: {
    fields: { clipIds: ids, deltaBars, toTrackId: optional(id) },
    run(edit, { clipIds, deltaBars: by, toTrackId }) {
      if (toTrackId !== undefined) trackForClips(edit, toTrackId);
      const copied = clipsOf(edit, clipIds);
      if (toTrackId === undefined) carryAutomation(edit, copied, by, true);
      for (const from of copied) {
        const { clip, notes } = shiftedWithNotes(edit, from, by, toTrackId);
        const copy = { ...clip, id: edit.freeId('clips') };
        edit.put('clips', copy);
        // Fresh ids keep the original's notes in place, and clipId ties the new ones to the copy.
        for (const note of notes) edit.put('notes', { ...note, id: edit.freeId('notes'), clipId: copy.id });
      }
    },
  },

  splitClip: {
    fields: { clipId: id, atBar: bar },
    run(edit, { clipId, atBar }) {
      const clip = edit.need('clips', clipId);
      // The bar named becomes the first of the right half, so it can't be the clip's first. Bars 1
      // to 4 split at 3 give 1 to 2 and 3 to 4; splitting at 4 is still allowed.
      if (atBar <= clip.startBar || atBar > clip.endBar)
        throw refusal(
          REFUSALS.outOfRange,
          '分割处不在片段里面',
          'The bar to split at lies outside of the clip',
          `track:${clip.trackId}/clip:${clipId}`,
        );
      const right = withFields({ ...clip, id: edit.freeId('clips'), startBar: atBar }, { motifRef: null });
      // The left half keeps the id, and with it the notes before the split. Both halves give up
      // their motifRef.
      edit.put('clips', withFields({ ...clip, endBar: atBar - 1 }, { motifRef: null }));
      edit.put('clips', right);
      // A note goes by its own bar and keeps its id; just its owner changes.
      for (const note of edit.store.rowsOf('notes', clipId))
        if (note.bar >= atBar) edit.put('notes', { ...note, clipId: right.id });
    },
  },

  mergeClips: {
    fields: { clipIds: ids },
    run(edit, { clipIds }) {
      // Sorted by start, so the earliest clip is the one that lives on, whatever the order of the
      // ids.
      const [first, ...others] = clipsOf(edit, clipIds).sort((a, b) => a.startBar - b.startBar);
      const stray = others.find((clip) => clip.trackId !== first.trackId);
      if (stray)
        throw refusal(
          REFUSALS.badRequest,
          '只能合并同一条轨上的片段',
          'Only clips of one track can be merged',
          `track:${stray.trackId}/clip:${stray.id}`,
        );
      // With a single clip there is nothing to merge, and its motifRef stays.
      if (others.length === 0) return;
      const endBar = Math.max(...others.map((clip) => clip.endBar));
      edit.put('clips', withFields({ ...first, endBar }, { motifRef: null }));
      for (const clip of others) {
        // Notes are handed over before their clip goes. removeClip would delete them, so just the
        // clip's row is removed here.
        for (const note of edit.store.rowsOf('notes', clip.id)) edit.put('notes', { ...note, clipId: first.id });
        edit.store.remove('clips', clip.id);
      }
    },
  },

  deleteClips: {
    fields: { clipIds: ids },
    run(edit, { clipIds }) {
      for (const clip of clipsOf(edit, clipIds)) removeClip(edit, clip);
    },
  },

  realizeClips: {
    fields: { clipIds: ids },
    run(edit, { clipIds }) {
      for (const clip of clipsOf(edit, clipIds)) edit.update('clips', clip.id, { motifRef: null });
    },
  },
};
