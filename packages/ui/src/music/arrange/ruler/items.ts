/*
 * Reads and edits the ruler's marks in the current project. Lookups go to the mirror at each call,
 * and changes build a new list or a section command, which send passes on with a label and a
 * guard. Tempo points, meters and chords have no stored id: theirs are derived from their
 * contents, so an id has to be looked up again before use. Adding gives the new mark, while
 * changing and deleting give whether the edit went through.
 */
import { tx } from '@lumivane/core/i18n';
import {
  barAt,
  bpmAt,
  type Chord,
  type Command,
  chordSlotAt,
  type MeterChange,
  meterAt,
  PROJECT_ROW,
  type ProjectRow,
  type SectionRow,
  type TempoPoint,
} from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { commitGuardedEdit } from '../../edits/index.ts';
import { canEditProject, currentProject } from '../../session/index.ts';
import { useArrangeTools } from '../../state/index.ts';
import { freeRange } from '../clips/ranges.ts';
import { editing } from '../clips/selection.ts';
import {
  chordId,
  chordsWithin,
  insertChord,
  isFirstMeter,
  isFirstTempo,
  meterId,
  movedChords,
  type RulerItem,
  tempoId,
} from './lists.ts';

/**
 * Not kept between calls, so each caller sees the project and row of that moment.
 */
const projectRow = (): ProjectRow | undefined => currentProject()?.mirror.getRow('project', PROJECT_ROW);
const tempos = () => projectRow()?.timelineMap.tempoAutomation ?? [];
const meters = () => projectRow()?.timelineMap.meterChanges ?? [];
const sectionOf = (id: string) => currentProject()?.mirror.getRow('sections', id);

/** A list goes back whole, so it is only sent while it is the one that it was made from. */
const send = (commands: Command[], label: string, guard: () => unknown): Promise<boolean> =>
  canEditProject() ? commitGuardedEdit({ commands, label, snapshot: true }, guard) : Promise.resolve(false);

const setTempos = (points: TempoPoint[], label: string) => send([{ cmd: 'setTempo', points }], label, tempos);
const setMeters = (changes: MeterChange[], label: string) => send([{ cmd: 'setMeters', changes }], label, meters);

function setChords(section: SectionRow, chords: Chord[], label: string): Promise<boolean> {
  const { id: sectionId, startBar, endBar } = section;
  const command: Command = { cmd: 'setChords', sectionId, bars: { startBar, endBar }, chords };
  // The guard looks at the section's row, since the chords are part of it.
  return send([command], label, () => sectionOf(sectionId));
}

/** The section of a chord, and the chord as it is now. */
export function findChord(id: string): { section: SectionRow; chord: Chord } | null {
  // Cut at the last colon, so a section id may hold colons itself: x:y:z gives section x:y.
  const section = sectionOf(id.slice(0, id.lastIndexOf(':')));
  const chord = section?.chordProgression?.find((each) => chordId(section, each) === id);
  return section && chord ? { section, chord } : null;
}

/**
 * The id comes from the position, so once a point has moved, its former id finds nothing.
 */
export const findTempo = (id: string): TempoPoint | undefined => tempos().find((point) => tempoId(point) === id);
export const findMeter = (id: string): MeterChange | undefined => meters().find((change) => meterId(change) === id);

/** Adds a mark where none is. Gives the new one. */
export async function addRulerItem(kind: RulerItem['kind'], tick: number): Promise<RulerItem | null> {
  const song = editing();
  if (!song || !canEditProject()) return null;
  const { map, mirror, tempo } = song;
  const { bar, tickInBar } = barAt(map, tick);
  if (bar > map.totalBars) return null;
  const sections = mirror.list('sections');
  if (kind === 'tempo') {
    // Takes the tempo in force at that place as a whole number, 97.6 as 98. A result of 0 or NaN
    // falls back to 120.
    const point: TempoPoint = { position: { bar, tickInBar }, bpm: Math.round(bpmAt(tempo, tick)) || 120 };
    const id = tempoId(point);
    // Two points can't share a position, as they would share an id. The new one goes to the end of
    // the list, without sorting here.
    return !findTempo(id) && (await setTempos([...tempos(), point], tx('加变速点'))) ? { kind, id } : null;
  }
  if (kind === 'meter') {
    const id = meterId({ bar });
    if (bar < 2 || findMeter(id)) return null;
    // The meter already in force is copied, so adding the mark leaves the bar lengths as they
    // were.
    const { numerator, denominator } = meterAt(map, bar);
    const added = await setMeters([...meters(), { bar, numerator, denominator }], tx('加拍号'));
    return added ? { kind, id } : null;
  }
  if (kind === 'chord') {
    const section = sections.find(({ startBar, endBar }) => startBar <= bar && bar <= endBar);
    // The toast only explains; the missing section leads to null two lines below, as does a
    // section without a slot for the tick.
    if (!section) useAppStore.getState().showToast(tx('和弦属于段落：先双击下面一行，加一个段落'));
    const slot = section && chordSlotAt(section, map, tick);
    if (!section || !slot) return null;
    const added = await setChords(section, insertChord(section.chordProgression ?? [], slot), tx('加和弦'));
    return added ? { kind, id: chordId(section, slot) } : null;
  }
  const range = freeRange(sections, map.totalBars, bar, 8);
  if (!range) return null;
  // Nearest first: for a new section at bar 9, one ending at bar 8 comes before one ending at bar
  // 4.
  const before = sections.filter(({ endBar }) => endBar < bar).sort((a, b) => b.endBar - a.endBar);
  // The key comes from the nearest earlier section that has one, then from whichever section has
  // one, then C major.
  const keySignature = [...before, ...sections].find((section) => section.keySignature)?.keySignature;
  const section = {
    type: 'verse' as const,
    ...range,
    keySignature: keySignature ?? { root: 'C', scale: 'major' },
    targetEnergy: 0.5,
  };
  await send([{ cmd: 'addSection', section }], tx('加段落'), () => mirror.list('sections'));
  // The command carries no id, so the new row is recognised by its start bar and by an id that
  // wasn't in the list read before. If the edit was refused, no such row turns up and the result
  // is null.
  const added = mirror
    .list('sections')
    .find(({ id, startBar }) => startBar === range.startBar && !sections.some((each) => each.id === id));
  return added ? { kind, id: added.id } : null;
}

export function changeTempo(id: string, changes: Partial<TempoPoint>, label = tx('改速度')): Promise<boolean> {
  // The mark may have gone since the popup or drag took its id; then nothing is sent.
  if (!findTempo(id)) return Promise.resolve(false);
  return setTempos(
    tempos().map((point) => (tempoId(point) === id ? { ...point, ...changes } : point)),
    label,
  );
}

export function changeMeter(id: string, changes: Partial<MeterChange>, label = tx('改拍号')): Promise<boolean> {
  if (!findMeter(id)) return Promise.resolve(false);
  return setMeters(
    meters().map((change) => (meterId(change) === id ? { ...change, ...changes } : change)),
    label,
  );
}

export function changeChord(id: string, changes: Partial<Chord>, label = tx('改和弦')): Promise<boolean> {
  const found = findChord(id);
  if (!found) return Promise.resolve(false);
  const { section, chord } = found;
  // The old chord is taken out before the changed one goes in, or both would be in the list. It is
  // compared by identity, which works because findChord takes it from this same row.
  const others = (section.chordProgression ?? []).filter((each) => each !== chord);
  return setChords(section, insertChord(others, { ...chord, ...changes }), label);
}

export function changeSection(sectionId: string, changes: Partial<Omit<SectionRow, 'id'>>): Promise<boolean> {
  if (!sectionOf(sectionId)) return Promise.resolve(false);
  // Only the given fields are part of the command.
  return send([{ cmd: 'updateSection', sectionId, ...changes }], tx('改段落'), () => sectionOf(sectionId));
}

/** What moves or resizes a section, its chords with it. */
function sectionCommands(section: SectionRow, startBar: number, endBar: number, move: boolean): Command[] {
  const { id: sectionId, chordProgression: chords = [] } = section;
  // Until the update has run, the section still has these bars, so a chord command placed before
  // it must use them.
  const former = { startBar: section.startBar, endBar: section.endBar };
  const update: Command = { cmd: 'updateSection', sectionId, startBar, endBar };
  // The order matters: the chords are cleared under the old bars, the section moves, then they are
  // set under the new bars. They count bars from the start of the song and have to shift as well:
  // from 5 to 8 onto 9 to 12, the shift is 4.
  if (move && chords.length > 0)
    return [
      { cmd: 'setChords', sectionId, bars: former, chords: [] },
      update,
      {
        cmd: 'setChords',
        sectionId,
        bars: { startBar, endBar },
        chords: movedChords(chords, startBar - section.startBar),
      },
    ];
  // When resizing, chords stay where they are, and those outside the new bars are dropped before
  // the bars change. If none is lost, the update alone is enough; this also covers moving a
  // section without chords.
  const kept = chordsWithin(chords, startBar, endBar);
  if (kept.length === chords.length) return [update];
  return [{ cmd: 'setChords', sectionId, bars: former, chords: kept }, update];
}

export function moveSection(section: SectionRow, startBar: number, endBar: number, move: boolean): Promise<boolean> {
  const commands = sectionCommands(section, startBar, endBar, move);
  // All commands go in one edit under one label, so the steps between aren't separate edits.
  return send(commands, move ? tx('移动段落') : tx('调整段落'), () => sectionOf(section.id));
}

/** Tells whether something was sent. */
export async function deleteRulerItem({ kind, id }: RulerItem): Promise<boolean> {
  if (!projectRow() || !canEditProject()) return false;
  const { laneSel } = useArrangeTools.getState();
  // Clears the selection only if it is this very mark. It runs before the edit is sent, so the
  // selection doesn't point to a mark that is gone.
  const deselect = () => {
    if (laneSel?.kind === kind && laneSel.id === id) useArrangeTools.setState({ laneSel: null });
  };
  if (kind === 'tempo') {
    const point = findTempo(id);
    // The first tempo point can't be deleted, and below the same holds for the first meter. Both
    // leave the selection alone.
    if (!point || isFirstTempo(point)) return false;
    deselect();
    return setTempos(
      tempos().filter((each) => each !== point),
      tx('删除变速点'),
    );
  }
  if (kind === 'meter') {
    const change = findMeter(id);
    if (!change || isFirstMeter(change)) return false;
    deselect();
    return setMeters(
      meters().filter((each) => each !== change),
      tx('删除拍号'),
    );
  }
  if (kind === 'chord') {
    const found = findChord(id);
    if (!found) return false;
    deselect();
    const { section, chord } = found;
    const others = (section.chordProgression ?? []).filter((each) => each !== chord);
    return setChords(section, others, tx('删除和弦'));
  }
  if (!sectionOf(id)) return false;
  deselect();
  return send([{ cmd: 'deleteSection', sectionId: id }], tx('删除段落'), () => sectionOf(id));
}
