import type { Vault } from '@lumivane/core/library';
import { namedInText } from '@lumivane/core/sync';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { nameOfFile, nameOfSet } from '../versions/index.ts';

/** What says nothing beside the name of its collection. */
const WHOLE = /^[^/]+(?:\/(?:\.set\.json|cards|maps|sources))?$/;

/** A path by the names that people know; one outside the collections stays as it is. */
export function nameOfPath(vault: Vault | null, path: string): string {
  const [set = ''] = path.split('/');
  if (!vault?.sets.has(set)) return path;
  const names = WHOLE.test(path) ? [] : [nameOfFile(vault, path)];
  return [...names, nameOfSet(vault, set)].join(' · ');
}

/** What went wrong with a sync, as people should read it. */
export const syncErrorText = (error: unknown): string =>
  namedInText(cleanErrorText(error), (path) => nameOfPath(useAppStore.getState().vault, path));
