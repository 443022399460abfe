import { basename } from 'node:path';
import type { QuickFile } from '@lumivane/core/channels';
import { extOf, sourceKindOf } from '@lumivane/core/library';

const ink = ['inkbook', 'inkcanvas'];
const texts = ['md', 'markdown', 'mdown', 'txt', 'text', 'log', 'srt', 'vtt', 'csv', 'tex', 'ltx'];
const code = ['py', 'c', 'h', 'cpp', 'cc', 'cxx', 'hpp', 'hh', 'hxx'];
const editable = new Set([...texts, ...code, ...ink]);

const extensionOf = (path: string): string => extOf(basename(path));

/** What a file is shown as; null when it can't be opened on its own. */
export function quickKindOf(path: string): QuickFile['kind'] | null {
  const kind = sourceKindOf(basename(path));
  return kind === undefined || kind === 'web' ? null : kind;
}

export const isQuickPath = (path: string): boolean => quickKindOf(path) !== null;

export const isQuickEditable = (path: string): boolean => isQuickPath(path) && editable.has(extensionOf(path));

/** Whether the file is edited as text; handwriting is saved as bytes. */
export const isQuickText = (path: string): boolean => isQuickEditable(path) && !ink.includes(extensionOf(path));
