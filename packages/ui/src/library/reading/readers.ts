import type { SourceEntry, SourceKind } from '@lumivane/core/library';
import type { ComponentType } from 'react';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';

export interface ReaderProps {
  /** Id of the set. */
  set: string;
  source: SourceEntry;
  /** The pane of split reading that shows it; none when it is shown alone. */
  pane?: string;
}

interface ReaderEntry {
  /** Names the reader in the message when it fails. */
  label: () => string;
  reader: ComponentType<ReaderProps>;
  /** Whether this reader takes the source; always when left out. */
  when?: (source: SourceEntry) => boolean;
  /** Called as soon as the source is chosen, before any of it shows. */
  begin?: (source: SourceEntry) => void;
}

const readers = new Map<SourceKind, ReaderEntry[]>();

/** Offers a reader for kinds of sources; its code is loaded when the first such source is opened. */
export function registerReader(
  kinds: SourceKind[],
  label: () => string,
  load: () => Promise<{ default: ComponentType<ReaderProps> }>,
  when?: (source: SourceEntry) => boolean,
  begin?: (source: SourceEntry) => void,
): void {
  const entry: ReaderEntry = { label, reader: lazy(load, PaneWaiting), when, begin };
  for (const kind of kinds) readers.set(kind, [...(readers.get(kind) ?? []), entry]);
}

export const readerFor = (source: SourceEntry): ReaderEntry | undefined =>
  readers.get(source.kind)?.find(({ when }) => when?.(source) ?? true);

/** Whether sources of this kind can be read here; what can't is not offered for import. */
export const canRead = (kind: SourceKind): boolean => readers.has(kind);
