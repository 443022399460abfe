import { patchSession, sessionOf } from '../state/store.ts';
import { changedFileHooks, runHooks } from './hooks.ts';

const KEPT_PATHS = 300;

/** Records project files that an agent changed, or that a rewind `restored`. The paths come oldest first. */
export function noteChangedFiles(key: string, paths: string[], restored = false): void {
  const { loaded, changed = [] } = sessionOf(key);
  if (!loaded || paths.length === 0) return;
  patchSession(key, { changed: [...new Set([...paths.toReversed(), ...changed])].slice(0, KEPT_PATHS) });
  void runHooks(changedFileHooks, key, paths, restored);
}
