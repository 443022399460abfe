import { followRow, useAppStore } from '../../frame/app/index.ts';
import { moveSourceMemory, useSplitStore } from '../reading/index.ts';

/** Keeps the readers on a source whose path has changed. */
export function followSource(set: string, from: string, to: string): void {
  if (from === to) return;
  followRow(`${set}/${from}`, `${set}/${to}`);
  moveSourceMemory(`${set}/${from}`, `${set}/${to}`);
  useSplitStore.setState(({ panes, set: shown }) => ({
    panes: panes.map((pane) => (shown === set && pane.source === from ? { ...pane, source: to } : pane)),
  }));
  const { set: open, source, patch } = useAppStore.getState();
  if (open === set && source === from) patch({ source: to });
}

/** Runs a change of the set's folders, which may move sources, and keeps the readers on them. */
export async function followSources(set: string, change: () => Promise<unknown>): Promise<void> {
  const { vault } = useAppStore.getState();
  const before = vault?.sets.get(set)?.sources ?? [];
  await change();
  for (const { path } of before) followSource(set, path, vault?.presentPath(set, path) ?? path);
}
