/*
 * Draws the roll's button and menu for moving played notes towards a grid, and sends the result as
 * one edit. The menu gathers settings, `playedNotes` collects the notes with their clip's bounds,
 * `quantizePerformance` works out places, and `apply` commits the ones that changed. The map
 * `performed` links one try to the next: it is written only after a commit goes through, and read
 * when the notes are next collected. Whether the menu is open lives in the recording store, while
 * the settings are local to the component.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { barStartTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Hand } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton, MenuLayer } from '../../../kit/controls/index.ts';
import { DialogSelectField } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { canEditProject } from '../../session/index.ts';
import { currentRoll, useRecording } from '../../state/index.ts';
import { mapsOf } from '../recorder.ts';
import { type PerformanceSettings, type Placed, type PlayedNote, quantizePerformance } from './quantize.ts';

/**
 * Steps to a whole note, and whether they are triplets. `GRIDS[3]`, plain sixteenths, is also the
 * fallback when a choice isn't found, so the order matters.
 */
const GRIDS = [
  [4, false],
  [8, false],
  [8, true],
  [16, false],
  [16, true],
  [32, false],
] as const;
const percent = (share: number) => percentText(Math.round(share * 100));
const numbers = (values: readonly number[], text: (value: number) => string) =>
  values.map((value) => [value, text(value)] as const);

/** How notes were played, and where they were put: another try begins with the playing again. */
const performed = new Map<string, { played: Placed; put: Placed }>();

/**
 * Ids are not compared; callers pass two places of the same note.
 */
const samePlace = (a: Placed, b: Placed) => a.tick === b.tick && a.durationTicks === b.durationTicks;

/** The selected notes of the roll, else all of its track, as they were played. */
function playedNotes(project: ProjectClient, trackId: string): PlayedNote[] {
  const map = mapsOf(project)?.bars;
  if (!map) return [];
  // An empty selection means the whole track. A selection that lies wholly on other tracks gives
  // no notes, which disables the apply button.
  const selected = new Set(currentRoll()?.selected() ?? []);
  const { mirror } = project;
  return mirror.clipIdsOfTrack(trackId).flatMap((clipId) => {
    const clip = mirror.getRow('clips', clipId);
    if (!clip) return [];
    const first = barStartTick(map, clip.startBar);
    // `endBar` belongs to the clip, so its end is the start of the bar after it: in 4/4 at 960
    // ticks a quarter, a clip of bars 1 to 2 ends at 7680.
    const last = barStartTick(map, clip.endBar + 1);
    return mirror.noteIdsOfClip(clipId).flatMap((id) => {
      const note = mirror.getRow('notes', id);
      if (!note || (selected.size > 0 && !selected.has(id))) return [];
      const now = { id, tick: barStartTick(map, note.bar) + note.onsetTickInBar, durationTicks: note.durationTicks };
      // The old playing counts only while the note still lies where the last try put it. Played at
      // 580 and put at 530, it starts again from 580; if moved to 600 since then, it starts from
      // 600.
      const before = performed.get(id);
      // `first` and `last` come after the spread, so the clip's present bounds replace those
      // stored with an earlier try.
      return [{ ...(before && samePlace(before.put, now) ? before.played : now), first, last }];
    });
  });
}

async function apply(project: ProjectClient, trackId: string, settings: PerformanceSettings): Promise<void> {
  const map = mapsOf(project)?.bars;
  if (!map) return;
  const played = playedNotes(project, trackId);
  const placed = quantizePerformance(played, map, settings);
  const edits = placed.filter((put) => {
    // The row must be there: `playedNotes` returned only notes with rows, and nothing is awaited
    // in between.
    const note = project.mirror.getRow('notes', put.id)!;
    // Compared with where the note lies now, not with how it was played, since a second try may
    // end at the place it already has.
    const tick = barStartTick(map, note.bar) + note.onsetTickInBar;
    return !samePlace(put, { id: put.id, tick, durationTicks: note.durationTicks });
  });
  if (edits.length === 0) {
    useAppStore.getState().showToast(tx('这些音符已经在位置上了'));
    return;
  }
  const commands = edits.map(({ id: noteId, tick, durationTicks }) => ({ noteId, tick, durationTicks }));
  // A commit that didn't go through leaves `performed` as it was, so the next try doesn't rely on
  // places that were never written.
  if (!(await commitEdit([{ cmd: 'setNotes', edits: commands }], tx('演奏量化')))) return;
  // `placed` has one entry for each played note in the same order, so the index pairs them. Notes
  // that needed no edit are stored too, which keeps their first playing for later tries.
  for (const [index, put] of placed.entries()) performed.set(put.id, { played: played[index], put });
}

/** Brings a performance nearer to the beat, without taking its feel away. */
export function PerformanceQuantize({ project, trackId }: { project: ProjectClient; trackId: string }) {
  const open = useRecording((recording) => recording.quantOpen);
  const [at, setAt] = useState({ x: 8, y: 80 });
  const [settings, setSettings] = useState<PerformanceSettings>({
    div: 16,
    triplet: false,
    strength: 0.75,
    swing: 50,
    leave: 0.1,
    ends: false,
  });
  const set = (changes: Partial<PerformanceSettings>) => setSettings((before) => ({ ...before, ...changes }));
  const close = () => useRecording.setState({ quantOpen: false });
  const { div, triplet, strength, swing, leave, ends } = settings;
  const count = open ? playedNotes(project, trackId).length : 0;
  return (
    <>
      <IconButton
        label={tx('演奏量化')}
        className="mu-roll-perf"
        pressed={open}
        disabled={!canEditProject()}
        onClick={({ currentTarget }) => {
          const { left, bottom } = currentTarget.getBoundingClientRect();
          setAt({ x: left, y: bottom + 4 });
          useRecording.setState({ quantOpen: !open });
        }}
      >
        <Hand size={15} aria-hidden />
      </IconButton>
      {open && (
        <MenuLayer {...at} role="dialog" className="mu-rec-pop" label={tx('演奏量化')} onClose={close}>
          <DialogSelectField
            label={tx('对齐到')}
            value={`${div}${triplet ? 't' : ''}`}
            options={GRIDS.map(
              ([steps, three]) =>
                [`${steps}${three ? 't' : ''}`, three ? tx('1/{div} 三连音', { div: steps }) : `1/${steps}`] as const,
            )}
            onChange={(next) => {
              // Turns the option's key back into its pair: "8t" gives 8 and true, "16" gives 16
              // and false.
              const [steps, three] = GRIDS.find(([one, other]) => `${one}${other ? 't' : ''}` === next) ?? GRIDS[3];
              set({ div: steps, triplet: three });
            }}
          />
          <DialogSelectField
            label={tx('强度')}
            value={strength}
            options={numbers([0.25, 0.5, 0.75, 0.9, 1], percent)}
            onChange={(next) => set({ strength: next })}
          />
          <DialogSelectField
            label={tx('摇摆⟨音乐⟩')}
            value={swing}
            options={numbers([50, 54, 58, 62, 67, 75], (value) => (value === 50 ? tx('没有') : percentText(value)))}
            disabled={triplet}
            onChange={(next) => set({ swing: next })}
          />
          <DialogSelectField
            label={tx('差得不多的不动')}
            value={leave}
            options={numbers([0, 0.1, 0.2, 0.3], (value) => (value === 0 ? tx('全都对齐') : `±${percent(value)}`))}
            onChange={(next) => set({ leave: next })}
          />
          <label className="mu-rec-check">
            <input type="checkbox" checked={ends} onChange={(event) => set({ ends: event.target.checked })} />
            {tx('音符结尾也对齐')}
          </label>
          <p className="mu-rec-note">{tx('{n} 个音符。再试别的设置，仍从弹奏时的位置算起。', { n: count })}</p>
          <button
            type="button"
            className="btn s p"
            disabled={count === 0}
            onClick={() => void apply(project, trackId, settings)}
          >
            {tx('应用')}
          </button>
        </MenuLayer>
      )}
    </>
  );
}
