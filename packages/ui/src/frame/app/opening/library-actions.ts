/*
 * Makes the store's actions that open a library and pass edits on to the open one. The start and
 * the user's choice share one helper, which turns a failed opening into `loadError` instead of a
 * rejection.
 */
import { tx } from '@lumivane/core/i18n';
import type { AppActions, AppState } from '../app-state.ts';
import { cleanErrorText } from '../error-text.ts';
import { awaitChange, guardsLetGo, requireSaved } from '../saving/unsaved.ts';
import { answerConflict } from '../undo/conflict.ts';
import { openLibrary } from './open-library.ts';

type Library = Pick<AppActions, 'init' | 'edit' | 'chooseVault' | 'resolveUndoConflict'>;

export function libraryActions(set: (fields: Partial<AppState>) => void, get: () => AppState): Library {
  const open = async (path: Promise<string | null> | undefined): Promise<void> => {
    try {
      const folder = await path;
      // No folder, as when the platform is missing or gives null, leaves the open library alone.
      if (typeof folder === 'string') await openLibrary(folder);
    } catch (error) {
      set({ loadError: cleanErrorText(error) });
    }
  };

  return {
    init: (platform) => {
      set({ platform });
      return open(platform.currentVault());
    },
    chooseVault: () =>
      requireSaved().then(
        async () => {
          // The folder is asked for only after saving has succeeded and the guards agree, because
          // opening replaces the vault.
          if (await guardsLetGo()) await open(get().platform?.chooseVault());
        },
        (error) => get().showToast(cleanErrorText(error)),
      ),
    edit: async (label, mutator, mergeWith) => {
      const { vault } = get();
      if (!vault) throw new Error(tx('书库还没有打开'));
      return awaitChange(vault.edit(label, mutator, 'user', mergeWith));
    },
    resolveUndoConflict: (answer) => {
      set({ undoConflict: null });
      answerConflict(answer);
    },
  };
}
