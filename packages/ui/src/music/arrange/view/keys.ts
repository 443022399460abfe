/*
 * Turns key presses in the arrangement into edits and selection steps, and answers whether a key
 * was used. What a key acts on comes from the stores: inHand tells whether clips, a mark or a
 * place was chosen last. The arrows set the selected track first and then move among its clips,
 * and Enter opens a selected clip. These steps need a current controller and do nothing without
 * one.
 */
import { matchShortcut } from '../../../kit/shortcuts/index.ts';
import { isTrackRow, useArrangeTools, useArrangeView, usePianoRoll, useRowLayout } from '../../state/index.ts';
import { deleteClipIds, mergeSelected, repeatSelection, splitSelectedAt } from '../clips/edits.ts';
import { deleteRulerItem } from '../ruler/items.ts';
import { playheadTick } from './controller.ts';
import { arrangeController } from './current.ts';

const plainDelete = (event: KeyboardEvent) => event.key === 'Delete' && !event.shiftKey && !event.altKey;

/** The edit keys of clips and ruler marks. True when the key was one of them. */
export function handleEditKeys(event: KeyboardEvent, inText: boolean): boolean {
  // In a text field a plain Delete belongs to the text, while the shortcut itself counts there
  // too.
  const deletes = matchShortcut(event, 'music.edit.delete') || (!inText && plainDelete(event));
  const { laneSel } = useArrangeTools.getState();
  const { selClips, inHand } = useArrangeView.getState();
  const hasClips = inHand === 'clips';
  if (laneSel && deletes && inHand === 'mark') {
    event.preventDefault();
    void deleteRulerItem(laneSel);
    return true;
  }
  // With a place in hand, selected clips can still be split at the playhead, but not merged,
  // repeated or deleted.
  if (selClips.size === 0 || !(hasClips || inHand === 'place')) return false;
  const run = (action: () => unknown) => {
    event.preventDefault();
    action();
    return true;
  };
  if (matchShortcut(event, 'music.edit.split')) return run(() => splitSelectedAt(playheadTick()));
  if (!hasClips) return false;
  if (matchShortcut(event, 'music.edit.merge')) return run(mergeSelected);
  if (matchShortcut(event, 'music.edit.repeat')) return run(repeatSelection);
  return deletes && run(() => deleteClipIds(selClips));
}

function stepTrack(by: 1 | -1): boolean {
  const lanes = arrangeController();
  const tracks = useRowLayout.getState().order.filter(isTrackRow);
  if (!lanes || tracks.length === 0) return false;
  const at = tracks.indexOf(useArrangeView.getState().selTrack ?? '');
  // With no track selected, down starts at the first and up at the last. Otherwise the ends hold:
  // of 3 tracks, down from index 2 stays at 2.
  const next = at < 0 ? (by > 0 ? 0 : tracks.length - 1) : Math.min(tracks.length - 1, Math.max(0, at + by));
  useArrangeView.setState({ selTrack: tracks[next], selClips: new Set(), inHand: 'clips' });
  lanes.reveal(tracks[next]);
  return true;
}

function stepClip(by: 1 | -1): boolean {
  const lanes = arrangeController();
  const { selTrack, selClips } = useArrangeView.getState();
  if (!lanes || selTrack === null) return false;
  const { clips, audio } = lanes.model.track(selTrack);
  // Audio comes after all other clips, so the arrows go through one list and then the other, not
  // by time across both.
  const all = [...clips, ...audio];
  const at = all.findIndex(({ id }) => selClips.has(id));
  const next = at < 0 ? (by > 0 ? 0 : all.length - 1) : at + by;
  // Past either end the selection stays, yet the key counts as used unless the track is empty.
  if (!all[next]) return all.length > 0;
  useArrangeView.setState({ selClips: new Set([all[next].id]), inHand: 'clips' });
  // An audio clip has no place in the piano roll, so stepping onto one clears its track.
  usePianoRoll.setState({ rollTrack: clips.includes(all[next]) ? selTrack : null });
  lanes.reveal(selTrack, all[next]);
  return true;
}

const STEPS: Record<string, () => boolean> = {
  ArrowUp: () => stepTrack(-1),
  ArrowDown: () => stepTrack(1),
  ArrowLeft: () => stepClip(-1),
  ArrowRight: () => stepClip(1),
  Enter: () => {
    const [clip] = useArrangeView.getState().selClips;
    const lanes = arrangeController();
    if (clip === undefined || !lanes?.model.clip(clip)) return false;
    lanes.openClip(clip);
    return true;
  },
};

/** Tracks and clips by the arrow keys. */
export function handleListKeys(event: KeyboardEvent): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey, key } = event;
  return !(ctrlKey || metaKey || altKey || shiftKey) && (STEPS[key]?.() ?? false);
}
