/*
 * Turns an operator record into one lane command for each target note and commits them together.
 * Notes are placed in song ticks through the bar map, shaped by shapeNote in the lane's own units,
 * and normalized last.
 */
import { barStartTick, bpmAt, buildBarMap, type Command, PROJECT_ROW, tempoSegments } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { laneIndex, laneSpecOf } from '../../automation/model/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { currentRoll } from '../../state/index.ts';
import { shapeNote } from './curves.ts';
import { type OperatorRecord, operatorTarget } from './records.ts';

/** Writes an operator's curve over the selected notes: one step of undo. */
export async function applyOperator(project: ProjectClient, record: OperatorRecord, label: string): Promise<void> {
  const { mirror } = project;
  const trackId = currentRoll()?.trackId;
  const song = mirror.getRow('project', PROJECT_ROW);
  const notes = operatorTarget(project)?.noteIds.flatMap((id) => mirror.getRow('notes', id) ?? []) ?? [];
  if (trackId === undefined || !song || notes.length === 0) return;
  const map = buildBarMap(song.timelineMap, song.metadata.ppq);
  const tempo = tempoSegments(song.timelineMap, map);
  const param = 'param' in record ? record.param : 'pitch';
  const target = { kind: 'expression' as const, trackId, param };
  const spec = laneSpecOf(target);
  const { byOwner, pts } = laneIndex(mirror);
  // Without a lane there are no former points. All notes are shaped against this same curve, not
  // against each other's results.
  const former = pts.get(byOwner.get(trackId)?.get(`expr.${param}`)?.id ?? '') ?? [];
  const commands = notes.map((note): Command => {
    const tick = barStartTick(map, note.bar) + note.onsetTickInBar;
    // The tempo is the one at the note's start: 120 bpm with 480 ticks per quarter gives 960 ticks
    // per second.
    const ticksPerSecond = (bpmAt(tempo, tick) * map.ppq) / 60;
    const { points, ...stretch } = shapeNote(record, { tick, dur: note.durationTicks }, former, ticksPerSecond);
    const normal = points.map((point) => ({ ...point, value: spec.normalize(point.value) }));
    return { cmd: 'replaceLaneRange', target, ...stretch, points: normal };
  });
  await commitEdit(commands, label);
}
