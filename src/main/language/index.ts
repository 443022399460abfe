/*
 * Connects the `i18n:` requests to the files, dialogs and restart that `languageRequests` works
 * with. `registerLanguage` runs early in the start, and `rereadLanguage` follows once the
 * application is ready, to take the stored choice and give the dialogs their words.
 */
import { rm } from 'node:fs/promises';
import { type AppWindow, getFolder } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { useChosenLang } from '../language-choice/index.ts';
import { restart } from '../quitting/index.ts';
import { makeFolder, saveFile, saveFileNow } from '../save/index.ts';
import { translateDialogs } from './dialogs.ts';
import { languageRequests } from './requests.ts';

/** Reads the choice again, now that the data folder is in its place. */
export function rereadLanguage(): void {
  useChosenLang(getFolder('userData'));
  translateDialogs();
}

export function registerLanguage(
  changed: () => void,
  mayRestart: (window: AppWindow | null) => Promise<boolean>,
): void {
  // Built anew for each request, so that the question about restarting goes to the window that the
  // request came from.
  const requestsOf = (window: AppWindow | null) =>
    languageRequests({
      mayRestart: () => mayRestart(window),
      // A function, because the folder is to be looked up at the time of a request and not at
      // registration, when it may not be in its place yet.
      data: () => getFolder('userData'),
      makeFolder,
      saveFile,
      saveFileNow,
      // With `force`, a file that is already gone is no error.
      removeFile: (path) => rm(path, { force: true }),
      // The delay lets the request return its answer before the process goes down.
      restart: () => void setTimeout(restart, 300),
      changed: () => {
        // Comes before the caller's callback, so the dialogs already have their new words when
        // that runs.
        translateDialogs();
        changed();
      },
    });
  handle('i18n:set', ({ window }, lang, restart) => requestsOf(window).set(lang, restart));
  handle('i18n:savePack', ({ window }, lang, json) => requestsOf(window).savePack(lang, json));
  handle('i18n:deletePack', ({ window }, lang) => requestsOf(window).deletePack(lang));
}
