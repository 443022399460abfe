import { create } from 'zustand';
import { onAgentFiles, onTurnEnd } from '../../chat/index.ts';
import { normalizePath } from '../../thread/index.ts';

const MOST_PATHS = 500;

/** `count` rises whenever project files may have changed; `latest` holds its value at each path's last known change. */
export const useProjectChanges = create<{ count: number; latest: [path: string, count: number][] }>(() => ({
  count: 0,
  latest: [],
}));

function noteProjectChanges(paths: string[] = []): void {
  useProjectChanges.setState(({ count, latest }) => ({
    count: count + 1,
    latest: [...latest, ...paths.map((path): [string, number] => [normalizePath(path), count + 1])].slice(-MOST_PATHS),
  }));
}

/** Rises when an agent changes anything in the file's folder, where a web page has its styles and scripts. */
export function useFolderRevision(file: string): number {
  const folder = file.slice(0, file.lastIndexOf('/') + 1);
  return useProjectChanges(({ latest }) => latest.findLast(([path]) => path.startsWith(folder))?.[1] ?? 0);
}

export function watchProjectChanges(): void {
  onAgentFiles((_key, paths) => noteProjectChanges(paths));
  onTurnEnd(() => noteProjectChanges());
  // The user may come back from an editor.
  window.addEventListener('focus', () => noteProjectChanges());
}
