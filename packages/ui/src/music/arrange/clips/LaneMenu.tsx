/*
 * Builds the menu for a place on the lanes of a song. The place decides the entries: a clip offers
 * splitting, repeating, deleting and perhaps merging, while an empty spot may offer a new clip.
 * These come first, followed by the entries registered for clips or tracks. Without an editable
 * song only the registered ones remain.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Copy, Merge, Plus, Scissors, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { PopupMenu } from '../../../kit/controls/index.ts';
import { clipMenu, trackMenu } from '../../places/index.ts';
import { canEditProject } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { cutTick, deleteClipIds, mergeable, mergeSelected, newClip, repeatSelection, splitClipAt } from './edits.ts';
import { freeRange } from './ranges.ts';
import { editing } from './selection.ts';

/**
 * A null `clipId` means a spot with no clip. `bar` is where room for a new clip is looked for,
 * `tick` where a clip is split.
 */
export interface LanePlace {
  x: number;
  y: number;
  trackId: string;
  clipId: string | null;
  bar: number;
  tick: number;
}

interface EntryProps {
  id: string;
  icon: ReactNode;
  label: string;
  disabled?: boolean;
  run: () => void;
}

const ICON = 15;

function entriesFor({ trackId, clipId, bar, tick }: LanePlace): EntryProps[] {
  const song = editing();
  const track = song?.mirror.getRow('tracks', trackId);
  // An empty list also tells `LaneMenu` to leave out its own group.
  if (!song || !track || !canEditProject()) return [];
  // Ids whose row is missing drop out, as `flatMap` flattens the empty list.
  const taken = song.mirror.clipIdsOfTrack(trackId).flatMap((id) => song.mirror.getRow('clips', id) ?? []);
  // Stays null on a clip, on an audio track, or when `freeRange` finds no room; in the last two
  // cases an empty spot gets no entry at all.
  const range = clipId === null && track.kind !== 'audio' ? freeRange(taken, song.map.totalBars, bar) : null;
  // Splitting works on the clip of the place, but merging and deleting work on this selection,
  // which is read when the entries are built.
  const { selClips } = useArrangeView.getState();
  const entries: EntryProps[] = [];
  if (clipId !== null) {
    entries.push({
      id: 'edit-split',
      icon: <Scissors size={ICON} aria-hidden />,
      label: tx('在这里分割'),
      disabled: cutTick(clipId, tick) === null,
      run: () => splitClipAt(clipId, tick),
    });
    if (mergeable(selClips))
      entries.push({
        id: 'edit-merge',
        icon: <Merge size={ICON} aria-hidden />,
        label: tx('合并片段'),
        run: () => mergeSelected(),
      });
    entries.push(
      {
        id: 'edit-repeat',
        icon: <Copy size={ICON} aria-hidden />,
        label: tx('复制到后面'),
        run: () => repeatSelection(),
      },
      {
        id: 'edit-delete',
        icon: <Trash2 size={ICON} aria-hidden />,
        label: tx('删除片段'),
        run: () => deleteClipIds(selClips),
      },
    );
  } else if (range)
    entries.push({
      id: 'edit-new',
      icon: <Plus size={ICON} aria-hidden />,
      label: tx('新建片段'),
      run: () => void newClip(trackId, range),
    });
  return entries;
}

/** The menu's own entries for a place on the lanes. */
export function LaneEditItems({ place, close }: { place: LanePlace; close: () => void }) {
  const entry = ({ id, icon, label, disabled, run }: EntryProps) => (
    <button
      key={id}
      type="button"
      role="menuitem"
      className="menu-item"
      data-item={id}
      disabled={disabled}
      onClick={() => {
        // The menu closes before the action starts, so it doesn't stay open over a slow one.
        close();
        run();
      }}
    >
      <span className="menu-icon">{icon}</span>
      <span className="mu-mi-label">{label}</span>
    </button>
  );
  return (
    <>
      {entriesFor(place).map(entry)}
      {/* biome-ignore lint/a11y: a plain line between entries */}
      <div className="menu-sep" role="separator" />
    </>
  );
}

/**
 * Shows nothing when the track no longer exists or when neither source has entries. The track and
 * the registered entries come from `project`, whereas the editing entries look up their song
 * through `editing()`.
 */
export function LaneMenu({
  project,
  place,
  onClose,
}: {
  project: ProjectClient;
  place: LanePlace;
  onClose: () => void;
}) {
  const { x, y, trackId, clipId } = place;
  const track = project.mirror.getRow('tracks', trackId);
  if (!track) return null;
  const clip = clipId === null ? null : { id: clipId, trackId, audio: project.mirror.has('audioClips', clipId) };
  // Each registration gives a list for this clip or track, and `flatMap` joins them in the
  // registry's order.
  const others = clip
    ? clipMenu.all().flatMap(({ items }) => items(project, clip))
    : trackMenu.all().flatMap(({ items }) => items(project, track));
  const own = { render: (close: () => void) => <LaneEditItems place={place} close={close} /> };
  // The entries are built once here just to see whether there are any; otherwise the group would
  // show its separator alone. `LaneEditItems` builds them again when it renders.
  const items = entriesFor(place).length > 0 ? [own, ...others] : others;
  return items.length > 0 ? <PopupMenu x={x} y={y} label={track.name} items={items} onClose={onClose} /> : null;
}
