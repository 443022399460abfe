/*
 * Carries out the commands on the song as a whole: metadata, tempo, meters, length, sections,
 * chords, motifs, grooves and transitions. A change of tempo runs inside retime, which compares
 * the timeline before and after it and lays the audio clips anew. A change of meters goes through
 * keepBars, which wraps retime and then carries the automation points over to the new bars. Notes
 * are kept by bar and onset, so neither path rewrites them. The remaining commands check their
 * input and write rows or project fields directly.
 */
import {
  barAt,
  barStartTick,
  barTicks,
  buildBarMap,
  type Chord,
  inSameBar,
  overlapping,
  REFUSALS,
  relaid,
  type SectionRow,
  type SongCommand,
  sameValue,
  type Timeline,
  tickOf,
} from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields } from '../edit.ts';
import {
  bar,
  chords,
  each,
  erasable,
  flag,
  groove,
  id,
  ids,
  list,
  meterChange,
  motifFields,
  optional,
  path,
  record,
  sectionFields,
  tempoPoint,
  text,
} from '../schemas.ts';
import { removeAudioClip } from './tracks.ts';

const seconds = Type.Number({ minimum: 0 });
const references = list(
  record({
    id,
    name: text,
    path,
    regions: optional(
      list(
        record({
          id,
          name: text,
          startSec: seconds,
          endSec: seconds,
          mixBars: optional(record({ startBar: bar, endBar: bar })),
        }),
      ),
    ),
  }),
  { maxItems: 100 },
);

/**
 * The merge is shallow: a field given here replaces the old one whole, and the rest of the
 * timeline stays.
 */
const setTimeline = (edit: Edit, fields: Partial<Timeline>) =>
  edit.setProject({ timelineMap: { ...edit.store.project.timelineMap, ...fields } });

/** Recordings lie at the same places after a change of the tempo or the bars; their parts go on with each other as before. */
function retime(edit: Edit, change: () => void, moved = (tick: number) => tick): void {
  // Time and clips have to be read before change() runs, because relaid works from the old
  // timeline to the new one.
  const before = edit.store.time;
  const clips = Object.values(edit.store.tables.audioClips);
  // Clips that overlapped already are remembered, so that the warning below speaks just of
  // overlaps this change brought about.
  const covered = new Set(overlapping(clips, before).map(({ id: clipId }) => clipId));
  change();
  const laid = relaid(clips, moved, before, edit.store.time);
  // Clips that come out equal are not written, which keeps untouched rows out of the edit.
  for (const clip of laid.clips) if (!sameValue(clip, edit.need('audioClips', clip.id))) edit.put('audioClips', clip);
  const over = overlapping(laid.clips, edit.store.time).filter((clip) => !covered.has(clip.id));
  if (over.length > 0)
    edit.remarks.push({
      code: 'ir.sound.overlap',
      severity: 'warn',
      message: {
        zh: `${over.length} 段音频叠到了前一段上，会一起响`,
        en: `Some sounds begin while the one before still plays: ${over.length}`,
      },
      where: `track:${over[0].trackId}/clip:${over[0].id}`,
    });
  if (laid.following.length === 0) return;
  const [{ id: clipId, trackId }] = laid.following;
  edit.remarks.push({
    code: 'ir.sound.moved',
    severity: 'warn',
    message: {
      zh: `${laid.following.length} 段切开的录音跟着前一段移动了，声音还是连着的`,
      en: `Recordings that were cut stay in one piece: ${laid.following.length} of their parts moved with the one before`,
    },
    where: `track:${trackId}/clip:${clipId}`,
  });
}

/** Sound and automation are kept by tick: they stay in their bar when bars get another length. */
function keepBars(edit: Edit, change: () => void): void {
  const before = edit.bars;
  // edit.bars is read when this is called, not when it is defined. It gives the new bars only
  // after change() has run, which is why retime calls change() before it passes this on to relaid.
  const moved = (tick: number) => inSameBar(before, edit.bars, tick);
  retime(edit, change, moved);
  let squeezed = 0;
  for (const point of Object.values(edit.store.tables.controlPoints)) {
    // The bar keeps its number, so its new end is where the next number starts in the new map. At
    // 960 ticks a quarter, a point at 3360 in bar 1 of 4/4 meets an end of 2880 in 3/4, and can
    // lie at 2879 at the latest.
    const end = barStartTick(edit.bars, barAt(before, point.tick).bar + 1);
    // A bar that got shorter would else put its last points behind the first ones of the next.
    const tick = Math.min(moved(point.tick), end - 1);
    // Points that merely shift along with their bar are not counted, only those held back by its
    // end.
    if (tick !== moved(point.tick)) squeezed++;
    if (tick !== point.tick) edit.put('controlPoints', { ...point, tick });
  }
  if (squeezed > 0)
    edit.remarks.push({
      code: 'ir.points.squeezed',
      severity: 'warn',
      message: {
        zh: `有小节变短了，里面的 ${squeezed} 个自动化点挪到了小节末尾`,
        en: `Bars got shorter: ${squeezed} automation points moved to the end of theirs`,
      },
    });
}

const byTime = (a: Chord, b: Chord) => a.bar - b.bar || a.onsetTickInBar - b.onsetTickInBar;

/**
 * Both ends belong to the section, so one that starts and ends in the same bar passes.
 */
function checkSection({ id: sectionId, startBar, endBar }: SectionRow): void {
  if (endBar < startBar)
    throw refusal(
      REFUSALS.badRequest,
      '段落的止在起之前',
      `The section ends before it starts: ${sectionId}`,
      `bar:${startBar}`,
    );
}

export const songCommands: Commands<SongCommand['cmd']> = {
  setMetadata: {
    fields: { title: optional(text), primaryLanguage: optional(text), references: optional(references) },
    run(edit, { cmd: _, ...fields }) {
      edit.setProject({ metadata: withFields(edit.store.project.metadata, fields) });
    },
  },

  setTempo: {
    fields: { points: list(tempoPoint, { minItems: 1, maxItems: 10_000 }) },
    run(edit, { points }) {
      // Keyed by tick, so of two points at the same place the later one in the list wins. The
      // result replaces the whole tempo automation, in order of time whatever order was given.
      const at = new Map(points.map((point) => [tickOf(edit.bars, point.position), point]));
      const sorted = [...at].sort(([a], [b]) => a - b).map(([, point]) => point);
      retime(edit, () => setTimeline(edit, { tempoAutomation: sorted }));
    },
  },

  setMeters: {
    fields: { changes: list(meterChange, { minItems: 1, maxItems: 10_000 }) },
    run(edit, { changes }) {
      const { totalBars } = edit.store.project.timelineMap;
      // The meters of the built map are stored, not the changes as they were given.
      const { meters } = buildBarMap({ totalBars, meterChanges: changes });
      keepBars(edit, () => setTimeline(edit, { meterChanges: meters }));
      // This has to follow keepBars, since it measures against the new bars: an onset of 3360 is
      // late in a bar of 2880 ticks. One such note is enough for the remark.
      const late = Object.values(edit.store.tables.notes).find(
        (note) => note.onsetTickInBar >= barTicks(edit.bars, note.bar),
      );
      // They stay where they are, so that another meter brings them back in time.
      if (late)
        edit.remarks.push({
          code: 'ir.bar.short',
          severity: 'warn',
          message: {
            zh: `第 ${late.bar} 小节变短了，里面有音符落到了下一小节`,
            en: `Bar ${late.bar} got shorter: notes of it now sound in the next one`,
          },
          where: `bar:${late.bar}`,
        });
    },
  },

  setTotalBars: {
    fields: { totalBars: bar },
    run(edit, { totalBars }) {
      edit.lengthGiven = true;
      // Tempo and meters stay the same here, so this goes without retime.
      setTimeline(edit, { totalBars });
    },
  },

  addSection: {
    fields: {
      section: record({
        id: optional(id),
        ...each(sectionFields, optional),
        type: sectionFields.type,
        startBar: bar,
        endBar: bar,
      }),
    },
    run(edit, { section }) {
      const row = { ...section, id: edit.freeId('sections', section.id) };
      checkSection(row);
      edit.put('sections', row);
    },
  },

  updateSection: {
    fields: {
      sectionId: id,
      ...each(sectionFields, erasable),
      ...each({ type: sectionFields.type, startBar: bar, endBar: bar }, optional),
    },
    run(edit, { cmd: _, sectionId, ...fields }) {
      // The merged row is checked, not the fields alone: for a section over bars 5 to 8, an endBar
      // of 4 is refused even if no startBar is given.
      const row = withFields(edit.need('sections', sectionId), fields);
      checkSection(row);
      edit.put('sections', row);
    },
  },

  deleteSection: {
    fields: { sectionId: id },
    run(edit, { sectionId }) {
      edit.need('sections', sectionId);
      edit.store.remove('sections', sectionId);
    },
  },

  setChords: {
    fields: { sectionId: id, bars: record({ startBar: bar, endBar: bar }), chords },
    run(edit, { sectionId, bars: { startBar, endBar }, chords: given }) {
      const section = edit.need('sections', sectionId);
      const inside = (chord: Chord) => startBar <= chord.bar && chord.bar <= endBar;
      const stray = given.find((chord) => !inside(chord));
      if (stray)
        throw refusal(
          REFUSALS.outOfRange,
          '和弦不在给的小节里',
          'A chord lies outside of the bars to set',
          `bar:${stray.bar}`,
        );
      // The given chords replace what lies in the range, and an empty list clears it. With chords
      // in bars 1, 3, 4 and 5, setting bars 3 to 4 to one chord in bar 4 leaves bars 1, 4 and 5.
      const kept = (section.chordProgression ?? []).filter((chord) => !inside(chord));
      const chordProgression = [...kept, ...given].sort(byTime);
      // Null makes update take the field away, so no empty progression is stored.
      edit.update('sections', sectionId, { chordProgression: chordProgression.length > 0 ? chordProgression : null });
    },
  },

  setMotif: {
    fields: { motif: record({ id: optional(id), ...motifFields }), replace: optional(flag) },
    run(edit, { motif, replace }) {
      // With replace, a motif that exists is overwritten under its own id. Otherwise freeId
      // decides: it refuses an id that is taken, keeps one that is free and makes one up if none
      // is given.
      const known = motif.id !== undefined && replace && edit.store.get('motifs', motif.id);
      edit.put('motifs', { ...motif, id: known ? known.id : edit.freeId('motifs', motif.id) });
    },
  },

  deleteMotif: {
    fields: { motifId: id },
    run(edit, { motifId }) {
      edit.need('motifs', motifId);
      // The clips stay and merely lose their reference, so none is left pointing at a motif that
      // is gone.
      for (const clip of Object.values(edit.store.tables.clips))
        if (clip.motifRef?.motifId === motifId) edit.update('clips', clip.id, { motifRef: null });
      edit.store.remove('motifs', motifId);
    },
  },

  setGroove: {
    fields: { grooveId: text, groove, replace: optional(flag) },
    run(edit, { grooveId, groove: given, replace }) {
      const { grooves = {} } = edit.store.project;
      // Own keys alone count: a groove called “toString” must not seem to exist because objects
      // inherit that name.
      if (Object.hasOwn(grooves, grooveId) && !replace)
        throw refusal(
          REFUSALS.badRequest,
          `已经有叫「${grooveId}」的律动模板`,
          `There is already a groove called “${grooveId}”`,
        );
      edit.setProject({ grooves: { ...grooves, [grooveId]: given } });
    },
  },

  deleteGroove: {
    fields: { grooveId: text },
    run(edit, { grooveId }) {
      const { [grooveId]: _, ...others } = edit.store.project.grooves ?? {};
      // An unknown id changes nothing here and is not refused. When the last groove goes, the
      // field goes with it.
      edit.setProject({ grooves: Object.keys(others).length > 0 ? others : null });
    },
  },

  addTransition: {
    fields: {
      transition: record({
        id: optional(id),
        atBar: bar,
        type: text,
        style: optional(text),
        audioClipId: optional(id),
      }),
    },
    run(edit, { transition }) {
      if (transition.audioClipId !== undefined) edit.need('audioClips', transition.audioClipId);
      edit.put('fxTransitions', { ...transition, id: edit.freeId('fxTransitions', transition.id) });
    },
  },

  removeTransitions: {
    fields: { ids },
    run(edit, { ids: transitionIds }) {
      for (const transitionId of new Set(transitionIds)) {
        // The sound's id must be read while the row is still there. The Set keeps a repeated id
        // from being looked up again after its removal, which would be refused.
        const { audioClipId } = edit.need('fxTransitions', transitionId);
        edit.store.remove('fxTransitions', transitionId);
        if (audioClipId !== undefined) removeAudioClip(edit, audioClipId);
      }
    },
  },
};
