import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { usePanels, useVocalEditor } from '../state/index.ts';
import type { AudioPitchView } from './view.ts';

let current: AudioPitchView | null = null;

/** The view that has the keys while it is in focus. Gives the function that takes it back. */
export function bindBlobKeys(view: AudioPitchView): () => void {
  current = view;
  const onDown = ({ target }: PointerEvent) => {
    const focus = target instanceof Element && target.closest('.mu-blob') !== null;
    if (useVocalEditor.getState().focus !== focus) useVocalEditor.setState({ focus });
  };
  document.addEventListener('pointerdown', onDown, true);
  return () => {
    document.removeEventListener('pointerdown', onDown, true);
    if (current === view) current = null;
    useVocalEditor.setState({ focus: false });
  };
}

export const blobView = (): AudioPitchView | null => current;

const SHIFTS = [
  ['music.blob.up', 100],
  ['music.blob.down', -100],
  ['music.blob.fineUp', 10],
  ['music.blob.fineDown', -10],
] as const;

/** True when the key was meant for the notes of the recording. */
export function takeBlobKey(event: KeyboardEvent): boolean {
  const { focus, blobSel } = useVocalEditor.getState();
  const { panels, editorTab } = usePanels.getState();
  if (!current || !focus || !panels.editors || editorTab !== 'audio') return false;
  const { key, metaKey, ctrlKey, altKey } = event;
  const isPlain = !metaKey && !ctrlKey && !altKey;
  if (key === 'Escape') {
    if (!current.cancel()) useVocalEditor.setState({ blobSel: new Set() });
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
  else if (matchShortcut(event, 'music.blob.reset') || (key === 'Delete' && isPlain)) void current.reset();
  else return false;
  return true;
}
