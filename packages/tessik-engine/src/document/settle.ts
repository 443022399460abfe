/*
 * Brings a song into a consistent state at the end of an edit, or refuses the edit. `settle` runs
 * a fixed row of steps over one `Edit`: some write rows that follow from others, some only look
 * and throw. The steps share the store's pending changes, which tell them what was touched and
 * what stood there before, so rows written by an early step are seen by the later ones. A refusal
 * is thrown without undoing anything; rolling back is left to the caller.
 */
import {
  type AudioClipRow,
  barAt,
  type ClipRow,
  type ControlPointRow,
  expandMotif,
  type LaneRow,
  motifKeyAt,
  type NoteRow,
  type ProjectRow,
  REFUSALS,
  type Rows,
  relaid,
  type StripRow,
  sameValue,
  type TrackRow,
} from '@lumivane/core/music';
import { refusal } from '../engine/index.ts';
import { CLIP_LONGER, type Edit } from './edit.ts';
import { type NewNote, replaceNotes } from './notes.ts';
import { MAX_BARS } from './schemas.ts';
import type { RowChange } from './store.ts';

/**
 * Gives a list made at the time of the call, so rows written while looping over it don't lengthen
 * the loop. A change may be a deletion, so callers look up the present row and must expect none.
 */
const touchedIn = (edit: Edit, table: RowChange['table']): RowChange[] =>
  [...edit.store.pending()].filter((change) => change.table === table);

/**
 * With the project row untouched this gives the present map, the very same object.
 * `keepMovedSound` and `fitLength` compare by identity and depend on that.
 */
const timelineBefore = (edit: Edit) =>
  (touchedIn(edit, 'project')[0]?.before as ProjectRow | undefined)?.timelineMap ?? edit.store.project.timelineMap;

/** Writes the notes of clips that follow a motif, wherever the motif, the key or the place has changed. */
function followMotifs(edit: Edit): void {
  const { clips, sections } = edit.store.tables;
  const motifs = new Set(touchedIn(edit, 'motifs').map((change) => change.id));
  // A change of meter moves the start of bars, and with it the ticks where a clip's notes belong.
  const meters = !sameValue(timelineBefore(edit).meterChanges, edit.store.project.timelineMap.meterChanges);
  const grooves = !sameValue(
    (touchedIn(edit, 'project')[0]?.before as ProjectRow | undefined)?.grooves ?? edit.store.project.grooves,
    edit.store.project.grooves,
  );
  // Meters, grooves and sections feed into every expansion, so a change there means going over all
  // clips. A changed motif concerns just the clips that refer to it; otherwise the touched clips
  // are enough.
  const everywhere = meters || grooves || touchedIn(edit, 'sections').length > 0;
  const derived =
    everywhere || motifs.size > 0
      ? Object.values(clips).filter((clip) => everywhere || motifs.has(clip.motifRef?.motifId ?? ''))
      : touchedIn(edit, 'clips').flatMap((change) => edit.store.get('clips', change.id) ?? []);
  for (const clip of derived) {
    if (!clip.motifRef) continue;
    const motif = edit.need('motifs', clip.motifRef.motifId);
    const key = motifKeyAt(motif, Object.values(sections), clip.startBar);
    const expanded = expandMotif(motif, clip.motifRef.transforms ?? [], key, edit.store.project.grooves);
    // Stops the whole edit, since the clip would otherwise keep notes that no longer match its
    // motif.
    if (!expanded)
      throw refusal(
        REFUSALS.badRequest,
        '这条变换链展开不出来',
        'This chain of transforms cannot be applied',
        `track:${clip.trackId}/clip:${clip.id}`,
      );
    const [start, end] = edit.ticksOfClip(clip);
    // Expanded notes count from the start of the clip, and what lies beyond its end is cut. With a
    // clip from 1920 to 3840, a note at 1800 lasting 240 starts at 3720 and is shortened to 120;
    // one at 1920 would start at 3840 and is dropped. A null pitch leaves `midiPitch` out.
    const notes = expanded.flatMap(({ on, dur, pitch, vel }): NewNote[] => {
      const tick = start + on;
      if (tick >= end) return [];
      const durationTicks = Math.min(dur, end - tick);
      return [
        { ...edit.placeAt(tick), tick, durationTicks, velocity: vel, ...(pitch !== null && { midiPitch: pitch }) },
      ];
    });
    replaceNotes(edit, clip, notes);
  }
}

function refuseOverlappingClips(edit: Edit): void {
  // Only tracks with a touched clip can have gained an overlap. A deleted clip has no row and
  // gives undefined, which the loop skips.
  const tracks = new Set(touchedIn(edit, 'clips').map(({ id }) => edit.store.get('clips', id)?.trackId));
  for (const trackId of tracks) {
    if (trackId === undefined) continue;
    const clips = edit.store.rowsOf('clips', trackId).sort((a, b) => a.startBar - b.startBar);
    // In order of start, comparing neighbours is enough. `endBar` is inclusive: bars 1 to 4 and 4
    // to 8 collide, 1 to 4 and 5 to 8 don't.
    const under = clips.find((clip, index) => index > 0 && clip.startBar <= clips[index - 1].endBar);
    if (!under) continue;
    const where = `track:${trackId}/clip:${under.id}`;
    // The overlap may come from a clip that had to take more bars, which nobody asked for, so the
    // message explains it.
    if (edit.remarks.some(({ code }) => code === CLIP_LONGER))
      throw refusal(
        REFUSALS.clipOverlap,
        `那里的小节更短，片段要多占几小节，会压到第 ${under.startBar} 小节的片段`,
        `Bars are shorter there: the clip needs more of them and would reach over the clip in bar ${under.startBar}`,
        where,
      );
    throw refusal(
      REFUSALS.clipOverlap,
      `第 ${under.startBar} 小节已经有片段`,
      `There is already a clip in bar ${under.startBar}`,
      where,
    );
  }
}

/** A track of one voice sounds one note at a time. Overlaps that were there before the edit are let be. */
function refuseChords(edit: Edit): void {
  const { store } = edit;
  const isMono = (trackId: string) => store.get('tracks', trackId)?.voicing === 'mono';
  // Clip id to the ids of the notes that this edit answers for; overlaps between two others are
  // passed over.
  const changed = new Map<string, Set<string>>();
  const note = (clip: ClipRow | undefined, ids: Iterable<string>) => {
    if (!clip || !isMono(clip.trackId)) return;
    const known = changed.get(clip.id) ?? new Set();
    for (const id of ids) known.add(id);
    changed.set(clip.id, known);
  };
  const allOf = (clip: ClipRow) =>
    note(
      clip,
      store.rowsOf('notes', clip.id).map((one) => one.id),
    );
  for (const { id } of touchedIn(edit, 'notes')) note(store.get('clips', store.get('notes', id)?.clipId ?? ''), [id]);
  // A clip that changed track brings notes that were never held to the rule of the new track,
  // though the notes themselves weren't touched.
  for (const { id, before } of touchedIn(edit, 'clips')) {
    const clip = store.get('clips', id);
    if (clip && before && clip.trackId !== (before as ClipRow).trackId) allOf(clip);
  }
  // Likewise for a track that has just become mono: all of its notes count as changed.
  for (const { id, before } of touchedIn(edit, 'tracks'))
    if ((before as TrackRow | undefined)?.voicing !== 'mono' && isMono(id))
      for (const clip of store.rowsOf('clips', id)) allOf(clip);

  for (const [clipId, ids] of changed) {
    const notes = store.rowsOf('notes', clipId).map((row) => ({ row, start: edit.tickOfNote(row) }));
    notes.sort((a, b) => a.start - b.start);
    // The note that reaches furthest so far, which needn't be the previous one. With A from 0 to
    // 960, B from 240 to 480 and C at 600, B doesn't replace A, so C is still measured against A.
    // A note that starts exactly where the last one ends is fine.
    let last: { row: NoteRow; start: number } | undefined;
    for (const next of notes) {
      const end = last ? last.start + last.row.durationTicks : 0;
      if (last && next.start < end && (ids.has(last.row.id) || ids.has(next.row.id)))
        throw refusal(
          REFUSALS.barOverlap,
          '这条轨一次只能发一个音',
          'This track sounds one note at a time',
          `track:${store.get('clips', clipId)?.trackId}/note:${next.row.id}`,
        );
      if (next.start + next.row.durationTicks > end) last = next;
    }
  }
}

/** Where sound flows to from a strip; a side chain listens to another strip, so that one comes first too. */
function flowOf(strips: Iterable<StripRow>): Map<string, string[]> {
  const flow = new Map<string, string[]>();
  const add = (from: string, to: string) => flow.set(from, [...(flow.get(from) ?? []), to]);
  for (const { id, output, sends = [], inserts = [] } of strips) {
    // `master` is a string and adds nothing: no sound comes back from there.
    if (typeof output === 'object') add(id, output.bus);
    for (const { bus } of sends) add(id, bus);
    for (const { sidechain } of inserts) if (sidechain) add(sidechain.strip, id);
  }
  return flow;
}

function refuseRoutingLoops(edit: Edit): void {
  if (touchedIn(edit, 'strips').length === 0) return;
  const flow = flowOf(Object.values(edit.store.tables.strips));
  // `open` marks strips on the path being followed, `done` those whose whole way onward has been
  // walked. Meeting an open one closes a circle: A sends to B, B puts out to A. Meeting a done one
  // is just two ways joining, as when B and C both feed D.
  const state = new Map<string, 'open' | 'done'>();
  const visit = (id: string): void => {
    if (state.get(id) === 'open')
      throw refusal(REFUSALS.sendLoop, '这样声音会绕回自己', 'The sound would run in a circle', `track:${id}`);
    if (state.has(id)) return;
    state.set(id, 'open');
    for (const next of flow.get(id) ?? []) visit(next);
    state.set(id, 'done');
  };
  // A strip that feeds nothing can't be part of a circle, so starting from the keys is enough.
  for (const id of flow.keys()) visit(id);
}

const soundOf = ({ instrument, vocal, vocalBackend, voiceConversion }: TrackRow) => ({
  instrument,
  vocal,
  vocalBackend,
  voiceConversion,
});

/** The track whose sound a change would alter; a frozen one plays a file that no longer fits. */
function trackTouchedBy(edit: Edit, { table, id, before }: RowChange): string | undefined {
  const after = edit.store.get(table, id);
  const row = after ?? before;
  // Made and deleted by the same edit.
  if (!row) return undefined;
  switch (table) {
    case 'clips':
    case 'audioClips':
      return (row as ClipRow | AudioClipRow).trackId;
    case 'notes':
      // If the clip went in the same edit this finds nothing, but the clip's own change still
      // names the track.
      return edit.store.get('clips', (row as NoteRow).clipId)?.trackId;
    case 'tracks':
      // Needs both rows: making or deleting a track doesn't count, nor does a new name, which
      // `soundOf` leaves out.
      return before && after && !sameValue(soundOf(before as TrackRow), soundOf(after as TrackRow)) ? id : undefined;
    case 'strips':
      // Only inserts count; a moved fader or a changed send leaves the frozen file fitting.
      return before && after && !sameValue((before as StripRow).inserts, (after as StripRow).inserts) ? id : undefined;
    case 'lanes':
    case 'controlPoints': {
      const lane = table === 'lanes' ? (row as LaneRow) : edit.store.get('lanes', (row as ControlPointRow).laneId);
      if (!lane) return undefined;
      if ('trackId' in lane.target) return lane.target.trackId;
      // Lanes for sends and for a strip's fader, pan or mute end here as undefined, in line with
      // the rule for strips.
      return lane.target.kind === 'insert' ? lane.target.stripId : undefined;
    }
    default:
      return undefined;
  }
}

function refuseFrozen(edit: Edit): void {
  const frozen = Object.entries(edit.store.project.mixer?.strips ?? {}).filter(([, extras]) => extras.frozen);
  if (frozen.length === 0) return;
  const ids = new Set(frozen.map(([id]) => id));
  const { tempoAutomation, meterChanges } = edit.store.project.timelineMap;
  const before = timelineBefore(edit);
  // New tempo or meters shift every track at once, so there is no need to look for a touched one:
  // the first frozen strip is named.
  const retimed = !sameValue([before.tempoAutomation, before.meterChanges], [tempoAutomation, meterChanges]);
  const touched = retimed
    ? frozen[0][0]
    : [...edit.store.pending()]
        .map((change) => trackTouchedBy(edit, change))
        .find((id) => id !== undefined && ids.has(id));
  if (touched === undefined) return;
  // A frozen strip without a track row is called by its id.
  const { name } = edit.store.get('tracks', touched) ?? { name: touched };
  throw refusal(
    REFUSALS.frozen,
    `「${name}」冻结着：先解冻这条轨`,
    `“${name}” is frozen: unfreeze this track first`,
    `track:${touched}`,
  );
}

/** Of the takes that a clip has, and which of them sounds after which. */
const choiceOf = ({ takes, comp }: AudioClipRow) => [takes?.map(({ id }) => id), comp?.map(({ takeId }) => takeId)];

/** Parts of a recording that were moved together go on without a break also where the tempo is another. */
function keepMovedSound(edit: Edit): void {
  // Only for edits that left the timeline map alone; a replaced one is not handled here.
  if (timelineBefore(edit) !== edit.store.project.timelineMap) return;
  const moved = touchedIn(edit, 'audioClips').flatMap(({ id, before }) => {
    const from = before as AudioClipRow | undefined;
    const to = edit.store.get('audioClips', id);
    // A move shifts the start and leaves the offset into the recording. Trimming the front changes
    // both, so it isn't taken for a move.
    const isMove = from && to && to.startTick !== from.startTick && to.offsetSamples === from.offsetSamples;
    return isMove && sameValue(choiceOf(from), choiceOf(to)) ? [{ from, by: to.startTick - from.startTick }] : [];
  });
  // Clips shifted by the same distance belong together. `relaid` gets their old rows and the
  // shift, and what it gives back overwrites the start, takes and comp that the edit had set.
  for (const [by, group] of Map.groupBy(moved, (one) => one.by)) {
    const clips = group.map(({ from }) => from);
    for (const { id, startTick, takes, comp } of relaid(clips, (tick) => tick + by, edit.store.time).following)
      edit.update('audioClips', id, { startTick, takes, comp });
  }
}

/**
 * The end is exclusive, hence the 1: sound that stops right where bar 5 begins has bar 4 as its
 * last.
 */
const lastBarOf = (edit: Edit, clip: AudioClipRow) => barAt(edit.bars, edit.endOfSound(clip) - 1).bar;

/** The song grows with what reaches past its end. A length that somebody asked for must hold everything. */
function fitLength(edit: Edit): void {
  const { store } = edit;
  const { timelineMap } = store.project;
  // How many bars a recording covers depends on the timeline, so a new one means measuring all of
  // them. Clips and sections store their end in bars and need no such look.
  const retimed = timelineBefore(edit) !== timelineMap;
  const rowsIn = <T extends 'clips' | 'audioClips' | 'sections'>(table: T, all: boolean): Rows[T][] =>
    all
      ? (Object.values(store.tables[table]) as Rows[T][])
      : touchedIn(edit, table).flatMap(({ id }) => store.get(table, id) ?? []);
  // When the length was given, untouched clips and sections count too, since a shorter song could
  // cut them off.
  const ends = [
    ...rowsIn('clips', edit.lengthGiven).map((clip) => clip.endBar),
    ...rowsIn('sections', edit.lengthGiven).map((section) => section.endBar),
    ...rowsIn('audioClips', retimed).map((clip) => lastBarOf(edit, clip)),
  ];
  const end = ends.reduce((last, bar) => Math.max(last, bar), 0);
  if (end <= timelineMap.totalBars) return;
  // A length that was asked for is refused, not quietly raised.
  if (edit.lengthGiven)
    throw refusal(
      REFUSALS.tooShort,
      `歌里的内容到第 ${end} 小节`,
      `The song has content up to bar ${end}`,
      `bar:${end}`,
    );
  if (end > MAX_BARS)
    throw refusal(REFUSALS.outOfRange, '超出了歌能有的长度', 'This lies beyond the longest song', `bar:${end}`);
  edit.setProject({ timelineMap: { ...timelineMap, totalBars: end } });
}

/** What must hold after every transaction, whatever its commands were. */
export function settle(edit: Edit): void {
  // First, so that the checks for chords and frozen tracks see the notes written here.
  followMotifs(edit);
  refuseOverlappingClips(edit);
  refuseChords(edit);
  refuseRoutingLoops(edit);
  refuseFrozen(edit);
  // Before `fitLength`, which measures where the recordings end once they are in their final
  // place.
  keepMovedSound(edit);
  fitLength(edit);
}
