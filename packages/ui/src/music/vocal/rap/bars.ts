/*
 * Works out where bars, slots and notes lie, reading the mirror at each call and storing nothing.
 * The bar map built from the project row is what slotsOf measures with and what chosenBars uses to
 * turn loop ticks into bars.
 */
import { type BarMap, barAt, barTicks, buildBarMap, type NoteRow, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { currentRoll, useArrangeView } from '../../state/index.ts';

export function barMapOf({ mirror }: Pick<ProjectClient, 'mirror'>): BarMap {
  const song = mirror.getRow('project', PROJECT_ROW);
  // Until the project row is there, a single bar without meter changes takes its place, so callers
  // need no null case.
  return buildBarMap(song?.timelineMap ?? { totalBars: 1, meterChanges: [], tempoAutomation: [] }, song?.metadata.ppq);
}

/** Sixteenths of a bar. */
export function slotsOf(map: BarMap, bar: number): { slotsPerBar: number; ticksPerSlot: number } {
  // With a ppq of 480 a slot has 120 ticks, so a bar of 1920 ticks has 16 slots and one of 1440
  // has 12.
  const ticksPerSlot = map.ppq / 4;
  return { slotsPerBar: Math.max(1, Math.round(barTicks(map, bar) / ticksPerSlot)), ticksPerSlot };
}

export const notesOfBar = ({ mirror }: Pick<ProjectClient, 'mirror'>, trackId: string, bar: number): NoteRow[] =>
  [...mirror.clipIdsOfTrack(trackId)]
    .flatMap((clip) => [...mirror.noteIdsOfClip(clip)])
    .flatMap((id) => mirror.getRow('notes', id) ?? [])
    .filter((note) => note.bar === bar)
    .sort((a, b) => a.onsetTickInBar - b.onsetTickInBar);

/** The bars that somebody means now: of the selected notes, of the loop, or of the track's first clip. */
export function chosenBars(project: Pick<ProjectClient, 'mirror'>, trackId: string): [number, number] {
  const { mirror } = project;
  const bars = (currentRoll()?.selected() ?? []).flatMap((id) => mirror.getRow('notes', id)?.bar ?? []);
  if (bars.length > 0) return [Math.min(...bars), Math.max(...bars)];
  const { loop, loopOn } = useArrangeView.getState();
  if (loop && loopOn) {
    const map = barMapOf(project);
    // The loop's end is exclusive: with bars of 1920 ticks, a loop from 0 to 1920 looks up tick
    // 1919 and stays in the first bar. The max keeps an empty loop from ending before it starts.
    return [barAt(map, loop[0]).bar, barAt(map, Math.max(loop[0], loop[1] - 1)).bar];
  }
  const clips = [...mirror.clipIdsOfTrack(trackId)].flatMap((id) => mirror.getRow('clips', id) ?? []);
  const [first] = clips.sort((a, b) => a.startBar - b.startBar);
  return first ? [first.startBar, first.endBar] : [1, 1];
}
