import { tx } from '@lumivane/core/i18n';
import type { EditOverlay, Passage } from '@lumivane/core/library';
import { useAppStore } from '../app-store.ts';
import { mayDo } from '../device-right.ts';
import { cleanErrorText } from '../error-text.ts';
import { keepSaving } from './unsaved.ts';

let edits = 0;

/**
 * A change of the library that shows at once, for what people do without waiting, such as typing card after card. It
 * is saved now or as soon as the disk takes it; `words` are those that the user wrote with it. `change` does the same
 * whenever it is called. Those of one `passage` are one step to undo.
 */
export function editOptimistically(
  label: string,
  change: (overlay: EditOverlay) => void,
  words = '',
  passage?: Passage,
): void {
  const { vault, showToast } = useAppStore.getState();
  if (!vault) return;
  if (!words && !mayDo('operate')) {
    // Words stay, for the right may only just have gone.
    showToast(tx('这台设备只能看，不能改'));
    return;
  }
  vault.edit(label, change, 'user', passage, true).catch((error) => showToast(cleanErrorText(error)));
  void keepSaving(`edit ${++edits}`, { save: () => vault.settled(), text: () => words, undoable: true });
}
