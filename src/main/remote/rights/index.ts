/*
 * Supplies the request filter with what it must look up on this computer: library paths, live
 * conversation settings, stored chats and the project list. The filter and the list of browsed
 * folders are each built once here. The filter's mayList port reads that same list, so noting a
 * folder in it widens what an approving phone may make a project.
 */
import { readFile } from 'node:fs/promises';
import { isRecord } from '@lumivane/core/formats';
import { chatFileOf, readChatHeads } from '../../chat-list/index.ts';
import { configs, noteRestricted, relayRestricted } from '../../guard/index.ts';
import { currentVaultRoot, plainPathIn, resolveBelowVault } from '../../library/index.ts';
import { projectFileAllowedKnown } from '../../project-files/index.ts';
import { createBrowsed } from './browsed.ts';
import { createRestraints } from './restraints.ts';

export { veil } from './veil.ts';

export const browsed = createBrowsed();

async function stored(path: string): Promise<unknown> {
  return JSON.parse(await readFile(resolveBelowVault(path), 'utf8'));
}

/** Cuts down what phones ask of this computer and its library. */
export const restrain = createRestraints({
  plainPath: (path) => plainPathIn(currentVaultRoot() ?? '', resolveBelowVault(path)),
  settingsOf: (sid) => configs.get(sid),
  async storedFields(path) {
    // A phone that runs a turn says something new many times a second.
    const [head] = await readChatHeads([resolveBelowVault(path)]);
    return isRecord(head) ? head : {};
  },
  async projects() {
    // A missing or damaged list counts as no projects, so each folder in a new list must then pass
    // the filter's own checks.
    const list = await stored('.vibe/projects.json').catch(() => null);
    return Array.isArray(list)
      ? list.flatMap((one) => (isRecord(one) && typeof one.path === 'string' ? one.path : []))
      : [];
  },
  isProject: projectFileAllowedKnown,
  chatFileOf,
  noteWords(sid, messages) {
    noteRestricted(sid);
    messages.forEach(relayRestricted);
  },
  mayList: (device, folder) => browsed.has(device, folder) || projectFileAllowedKnown(folder),
});
