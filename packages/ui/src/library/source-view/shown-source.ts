import type { SetEntry, SourceEntry } from '@lumivane/core/library';
import { useRef } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { EditedSource } from '../source-editing/index.ts';

/** The source that was opened at a path, also once it has moved, or was deleted while somebody types in it. */
export function useShownSource(set: SetEntry | undefined, opened: string | null): SourceEntry | undefined {
  const vault = useAppStore((app) => app.vault);
  const last = useRef<SourceEntry>(undefined);
  if (!set || !vault || !opened) return undefined;
  const path = vault.presentPath(set.id, opened);
  const source = set.sources.find((entry) => entry.path === path);
  if (source) last.current = source;
  const { current } = last;
  const isKept = current?.set === set.id && current.path === path && EditedSource.hasWords(vault, set.id, path);
  return source ?? (isKept ? current : undefined);
}
