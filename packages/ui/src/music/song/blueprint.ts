/*
 * Turns the mirrored song into a flat form and turns an edited form back into the smallest set of
 * changes. `blueprintChanges` compares the form with the loaded one, leaves out what is equal and
 * gives up as a whole on the first value it refuses. Chords are shown as text but keep their
 * loaded placement beside it, so that it is lost only when the text is edited.
 */
import {
  barStartTick,
  buildBarMap,
  type Chord,
  PROJECT_ROW,
  type SectionRow,
  type SectionType,
  type TrackKind,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { romanOf } from '../arrange/ruler/lists.ts';

export interface BlueprintSection {
  /** Absent for a new one. */
  id?: string;
  type: SectionType;
  startBar: number;
  endBar: number;
  root: string;
  scale: string;
  energy: number;
  /** Symbols with blanks between them. */
  chords: string;
  /**
   * The chords as loaded, with their bars and ticks. Editing the text leaves this untouched; it is
   * absent when the section had none.
   */
  prog?: Chord[];
}

export interface BlueprintForm {
  title: string;
  language: string;
  totalBars: number;
  bpm: number;
  num: number;
  den: number;
  sections: BlueprintSection[];
  tracks: { name: string; role: string; kind: TrackKind }[];
}

const sectionForm = ({
  id,
  type,
  startBar,
  endBar,
  keySignature,
  targetEnergy,
  chordProgression = [],
}: SectionRow) => ({
  id,
  type,
  startBar,
  endBar,
  root: keySignature?.root ?? 'C',
  scale: keySignature?.scale ?? 'major',
  energy: targetEnergy ?? 0.5,
  chords: chordProgression.map(({ symbol, roman }) => symbol || roman).join(' '),
  ...(chordProgression.length > 0 && { prog: chordProgression }),
});

/** The outline of a song, to be edited. */
export function blueprintForm({ mirror }: Pick<ProjectClient, 'mirror'>): BlueprintForm {
  const row = mirror.getRow('project', PROJECT_ROW);
  const { metadata, timelineMap } = row ?? {};
  // Only the first meter change is shown, and `blueprintChanges` likewise writes a single one at
  // bar 1.
  const [meter] = timelineMap?.meterChanges ?? [];
  return {
    title: metadata?.title ?? '',
    language: metadata?.primaryLanguage ?? 'zh',
    totalBars: timelineMap?.totalBars ?? 8,
    bpm: timelineMap?.tempoAutomation?.[0]?.bpm ?? 120,
    num: meter?.numerator ?? 4,
    den: meter?.denominator ?? 4,
    sections: [...mirror.list('sections')].sort((a, b) => a.startBar - b.startBar).map(sectionForm),
    tracks: [],
  };
}

/** The typed chords, spread evenly over the bars of their section. Null when one is no chord. */
function readChords(
  { chords, startBar, endBar, root, scale }: BlueprintSection,
  { num, den }: BlueprintForm,
): Chord[] | null {
  // Blanks, bar lines and both kinds of comma separate chords. Empty text gives an empty list,
  // which clears the chords of a section that had some.
  const symbols = chords.split(/[\s|,，]+/).filter(Boolean);
  const bars = endBar - startBar + 1;
  const meterChanges = [{ bar: 1, numerator: num, denominator: den }];
  const map = buildBarMap({ totalBars: bars, meterChanges }, 960);
  // With a single meter, the start of bar 2 serves as the length of every bar: 3840 ticks in 4/4.
  const barLength = barStartTick(map, 2);
  // Chords per bar, rounded up. Three chords over two bars make two per bar, so they fall in the
  // first, first and second bar; two chords over four bars fill only the first two. The minimum of
  // 1 avoids dividing by zero when there are no chords.
  const each = Math.max(1, Math.ceil(symbols.length / bars));
  const durationTicks = Math.floor(barLength / each);
  const read = symbols.map((symbol, index) => {
    const roman = romanOf(symbol, { root, scale });
    return (
      roman && {
        bar: startBar + Math.floor(index / each),
        onsetTickInBar: (index % each) * durationTicks,
        durationTicks,
        roman,
        symbol,
      }
    );
  });
  // One unreadable symbol rejects the whole list, so that no chord is silently dropped.
  return read.every((chord) => chord !== null) ? (read as Chord[]) : null;
}

const isSame = (a: BlueprintSection, b: BlueprintSection) => JSON.stringify(a) === JSON.stringify(b);

type Changes = Record<string, unknown>;

/** What was changed, as the engine takes it. Null when nothing was, or when a value can't be. */
export function blueprintChanges(form: BlueprintForm, loaded: BlueprintForm): Changes | null {
  const changes: Changes = {};
  if (form.title !== loaded.title) changes.title = form.title;
  if (form.language !== loaded.language) changes.primaryLanguage = form.language;
  // Limits are checked only on values that differ, so a loaded value outside them doesn't block
  // other edits.
  if (form.totalBars !== loaded.totalBars) {
    if (form.totalBars < 1) return null;
    changes.totalBars = form.totalBars;
  }
  if (form.bpm !== loaded.bpm) {
    if (form.bpm < 20 || form.bpm > 400) return null;
    changes.bpm = form.bpm;
  }
  if (form.num !== loaded.num || form.den !== loaded.den)
    changes.meter = [{ bar: 1, numerator: form.num, denominator: form.den }];

  const sections: Changes[] = [];
  for (const section of form.sections) {
    // New sections have no id and must not match each other, hence the check for undefined.
    const twin = loaded.sections.find(({ id }) => id !== undefined && id === section.id);
    if (twin && isSame(twin, section)) continue;
    const { id, type, startBar, endBar, root, scale, energy, chords } = section;
    if (startBar < 1 || endBar < startBar) return null;
    // Chords that were not touched keep their places; with their section they move.
    const kept = twin && twin.chords === chords;
    // Zero for a new section. Moving one from bar 1 to bar 5 gives 4, which is added to each kept
    // chord's bar.
    const shift = startBar - (twin?.startBar ?? startBar);
    // Kept chords that now lie past the end of a shortened section are dropped.
    const chordProgression = kept
      ? twin.prog?.map((chord) => ({ ...chord, bar: chord.bar + shift })).filter(({ bar }) => bar <= endBar)
      : readChords(section, form);
    // Undefined is fine here: the section had no chords and got none, so the key is left out
    // below. Null means a chord that can't be read.
    if (chordProgression === null) return null;
    sections.push({
      ...(id !== undefined && { id }),
      type,
      startBar,
      endBar,
      keySignature: { root, scale },
      targetEnergy: Math.min(1, Math.max(0, energy)),
      ...(chordProgression && { chordProgression }),
    });
  }
  if (sections.length > 0) changes.sections = sections;

  // Rows without a name count as not filled in yet and are skipped, without refusing the other
  // changes.
  const tracks = form.tracks.flatMap(({ name, role, kind }) => (name.trim() ? { name: name.trim(), role, kind } : []));
  if (tracks.length > 0) changes.tracks = tracks;
  return Object.keys(changes).length > 0 ? changes : null;
}
