/*
 * Gathers what the stage checks ask of a song: sections by start bar, tracks in project order, the
 * notes of a track, and who sounds where. `factsOf` builds the answers, and the functions after it
 * work on them alone.
 */
import { barAt, barStartTick, type NoteRow, PROJECT_ROW, type SectionRow, type TrackRow } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

/** What the checks of the stages ask of a song. */
export interface Facts {
  song: Song;
  sections: SectionRow[];
  tracks: TrackRow[];
  vocals: TrackRow[];
  notesOf(track: TrackRow): NoteRow[];
  /** The tracks that can be heard in a section. */
  soundingIn(section: SectionRow): TrackRow[];
}

/**
 * Both end bars belong to the section.
 */
const inSection =
  ({ startBar, endBar }: SectionRow) =>
  (note: NoteRow) =>
    note.bar >= startBar && note.bar <= endBar;

export function factsOf(song: Song): Facts {
  const { tables, bars } = song;
  const sections = Object.values(tables.sections).sort((a, b) => a.startBar - b.startBar);
  // An id in the order without a track row is dropped.
  const tracks = tables.project[PROJECT_ROW].trackOrder.flatMap((id) => tables.tracks[id] ?? []);
  // Notes are collected once for each track and kept as long as these facts, so take new facts
  // after an edit. Callers share the lists and must not change them.
  const known = new Map<string, NoteRow[]>();
  function notesOf({ id }: TrackRow): NoteRow[] {
    const notes = known.get(id) ?? song.rowsOf('clips', id).flatMap((clip) => song.rowsOf('notes', clip.id));
    known.set(id, notes);
    return notes;
  }
  function hasSound({ id }: TrackRow, { startBar, endBar }: SectionRow): boolean {
    // The first tick after the section, or no limit when it reaches the song's end. A sound counts
    // by where it starts.
    const last = endBar < bars.totalBars ? barStartTick(bars, endBar + 1) : Number.POSITIVE_INFINITY;
    return song
      .rowsOf('audioClips', id)
      .some(({ startTick }) => startTick < last && barAt(bars, startTick).bar >= startBar);
  }
  return {
    song,
    sections,
    tracks,
    vocals: tracks.filter(({ kind }) => kind === 'vocal'),
    notesOf,
    soundingIn: (section) =>
      tracks.filter(
        (track) =>
          !tables.strips[track.id]?.mute && (notesOf(track).some(inSection(section)) || hasSound(track, section)),
      ),
  };
}

/** Sections without a single note that has a pitch. */
export const silentSections = ({ sections, tracks, notesOf }: Facts): SectionRow[] => {
  const pitched = tracks.flatMap(notesOf).filter(({ midiPitch }) => midiPitch !== undefined);
  return sections.filter((section) => !pitched.some(inSection(section)));
};

/** Where most is to happen: the highest wanted energy, else the first chorus, else where most tracks play. */
export function loudestSection({ sections, soundingIn }: Facts): SectionRow | undefined {
  // On a tie the earlier section stays; without sections the result is undefined.
  const most = (measure: (section: SectionRow) => number) =>
    sections.reduce<SectionRow | undefined>(
      (best, one) => (best && measure(best) >= measure(one) ? best : one),
      undefined,
    );
  // One wanted energy is enough to decide by energy; sections without one count as 0.
  if (sections.some(({ targetEnergy }) => targetEnergy !== undefined)) return most((one) => one.targetEnergy ?? 0);
  return sections.find(({ type }) => type === 'chorus') ?? most((one) => soundingIn(one).length);
}
