/*
 * Routes copy, cut and paste events to the notes of the piano roll. Copying puts a mere marker on
 * the system's clipboard, while the notes stay in this page's memory; pasting reads the text back
 * and chooses between placing those notes and filling in lyrics. `onClipboard` does not look at
 * the focus, so `clipActive` has to be asked first.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { useArrangeView, usePianoRoll } from '../state/index.ts';
import { copyRollNotes, hasCopiedNotes, isAnyMarker, isOwnMarker, pasteIntent } from './clipboard.ts';
import type { PianoRollController } from './controller.ts';
import { isLyricToken } from './lyrics.ts';

/** Whether copying and pasting is meant for the notes. */
export function clipActive({ target }: Event, root: HTMLElement): boolean {
  // Text fields keep their own clipboard.
  if (target instanceof Element && target.closest('input, textarea, [contenteditable=true]')) return false;
  const selection = document.getSelection();
  const isElsewhere = selection?.anchorNode && !root.contains(selection.anchorNode);
  if (isElsewhere && selection.toString() !== '') return false;
  return useArrangeView.getState().focus === 'roll' && usePianoRoll.getState().width > 0;
}

function paste(roll: PianoRollController, text: string): void {
  if (!roll.canEdit()) return;
  const toast = useAppStore.getState().showToast;
  // Blank text also stands for the notes, as long as some are kept here.
  if (isOwnMarker(text) || (text.trim() === '' && hasCopiedNotes())) {
    const tick = roll.playheadOnGrid();
    const intent = pasteIntent(roll.trackId, tick, roll.isVocal);
    if (!roll.hasRoomAt(tick)) toast(tx('先在轨道上画一个片段'));
    else if (intent) void roll.edits.commit(intent);
    return;
  }
  // Other text is taken as lyrics, from the first selected note on. Another window's marker is no
  // lyric.
  const [first] = roll.selected();
  if (!roll.isVocal || first === undefined || text.trim() === '' || isAnyMarker(text)) return;
  if (!usePianoRoll.getState().caps.split && !isLyricToken(text)) toast(tx('整句歌词现在只能逐个音符填'));
  else void roll.lyrics.lyricCommit(first, text, 'end');
}

export function onClipboard(roll: PianoRollController, event: ClipboardEvent, kind: 'copy' | 'cut' | 'paste'): void {
  if (kind === 'paste') {
    event.preventDefault();
    paste(roll, event.clipboardData?.getData('text/plain') ?? '');
    return;
  }
  const places = roll.sel.indices(roll.cols);
  if (places.length === 0) return;
  event.preventDefault();
  // Has to come before the cut, which deletes the notes it reads.
  event.clipboardData?.setData('text/plain', copyRollNotes(roll.cols, places));
  if (kind === 'cut') roll.edits.deleteSel({ cut: true });
}
