// The main process's one view of the shells: where each is, whether it can be used, and what its children get.
import { isPackaged } from '@lumivane/runtime';
import { version } from '../../release/index.ts';
import { onWindowFocus } from '../../window-list/index.ts';
import { catalogOf, createRegistry } from '../adapter/index.ts';
import { recordDetection } from '../diag/index.ts';
import { hubPath } from '../folder/index.ts';
import { putBackAfterCrash } from '../moved-aside/index.ts';
import { createDefaultAdapters } from './adapters.ts';
import { createShells } from './view.ts';

export { choiceShape, type RemoteKvrCapabilities, validateKvrChoice } from './choice.ts';
export { runPath } from './view.ts';

putBackAfterCrash();

export const registry = createRegistry(createDefaultAdapters(hubPath()));

export const catalog = () => catalogOf(registry);

const shells = createShells({
  registry,
  folder: hubPath(),
  version,
  isPackaged: isPackaged(),
  onDetected: recordDetection,
});

export const { settings, saveSettings, envFor, shell, detectMissing, detectNow, listShells } = shells;
export const { shellModels, clearModelCaches, logins, shellCommands, remoteKvrChoices } = shells;

/**
 * From now on a window's focus detects the shells again, every ten minutes at most. Call it when the hub first does
 * work, so that nobody else has a login shell started.
 */
export const keepShellsFresh = (): void => onWindowFocus(shells.recheckOnFocus);
