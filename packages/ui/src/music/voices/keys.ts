import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { useVocalEditor } from '../state/index.ts';
import type { AudioPitchView } from './view.ts';

let current: AudioPitchView | null = null;

/** The view that the keys are for. Gives the function that takes it back. */
export function bindBlobKeys(view: AudioPitchView): () => void {
  current = view;
  return () => {
    if (current === view) current = null;
  };
}

const SHIFTS = [
  ['music.blob.up', 100],
  ['music.blob.down', -100],
  ['music.blob.fineUp', 10],
  ['music.blob.fineDown', -10],
] as const;

/** True when the key was meant for the notes of the recording. */
export function takeBlobKey(event: KeyboardEvent): boolean {
  if (!current) return false;
  const { blobSel } = useVocalEditor.getState();
  const { key, metaKey, ctrlKey, altKey } = event;
  const isPlain = !metaKey && !ctrlKey && !altKey;
  if (key === 'Escape') {
    const { cutting } = useVocalEditor.getState();
    useVocalEditor.setState(cutting ? { cutting: false } : { blobSel: new Set() });
    return true;
  }
  // As with the clips of the arrangement.
  if (matchShortcut(event, 'music.edit.split')) {
    void current.cutAtPlayhead();
    return true;
  }
  if (matchShortcut(event, 'music.blob.selectAll')) {
    current.selectAll();
    return true;
  }
  if (isPlain && (key === 'ArrowLeft' || key === 'ArrowRight')) {
    current.selectStep(key === 'ArrowRight' ? 1 : -1);
    return true;
  }
  if (blobSel.size === 0) return false;
  const shift = SHIFTS.find(([id]) => matchShortcut(event, id));
  if (shift) void current.shift(shift[1]);
  else if (matchShortcut(event, 'music.edit.merge')) void current.join();
  else if (matchShortcut(event, 'music.blob.reset') || (key === 'Delete' && isPlain)) void current.reset();
  else return false;
  return true;
}
