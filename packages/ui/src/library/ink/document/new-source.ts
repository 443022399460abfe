/*
 * Builds the text of an empty notebook or canvas, imports it under a free name and opens it in the
 * app. It rejects when no library is open.
 */
import { tx } from '@lumivane/core/i18n';
import { inkText, newNotebook, type PaperSize } from '@lumivane/core/ink';
import { type SourceEntry, VaultError } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';

export type InkKind = 'inkbook' | 'inkcanvas';

export const defaultName = (kind: InkKind): string => (kind === 'inkbook' ? tx('手写笔记') : tx('画布'));

/** Adds an empty notebook or canvas to the set's sources, and opens it. */
export async function newInkSource(
  set: string,
  name: string,
  kind: InkKind,
  { bg, size }: { bg?: string; size?: PaperSize } = {},
): Promise<SourceEntry> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new VaultError(tx('书库还没有打开'));
  // Characters that file systems refuse become dashes, so "a/b: c" gives "a-b- c". A name of
  // blanks alone falls back to the default.
  const stem = name.replace(/[\\/:*?"<>|]/g, '-').trim() || defaultName(kind);
  const text = inkText(kind === 'inkbook' ? newNotebook(bg, size) : { ink: [], bg });
  const free = vault.freeSourceName(set, `${stem}.${kind}`);
  const entry = await vault.importSource(set, free, new TextEncoder().encode(text));
  // Read afresh, since the view may have changed during the import.
  const app = useAppStore.getState();
  if (app.view === 'map' || app.view === 'note') app.patch({ view: 'read' });
  app.openSource(entry.path);
  return entry;
}
