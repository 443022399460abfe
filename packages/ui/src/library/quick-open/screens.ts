import type { QuickFile } from '@lumivane/core/channels';
import type { SourceKind } from '@lumivane/core/library';
import type { ComponentType } from 'react';
import { lazy } from '../../kit/controls/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { canRead } from '../reading/index.ts';

export interface QuickScreenProps {
  platform: Platform;
  quickMd: NonNullable<Platform['quickMd']>;
  id: string;
  file: QuickFile;
  onError: (text: string) => void;
}

const TextScreen: ComponentType<QuickScreenProps> = lazy(() => import('./text/TextScreen.tsx'));
const ReaderScreen: ComponentType<QuickScreenProps> = lazy(() => import('./reader/ReaderScreen.tsx'));

/** Kinds whose reader serves better than their bare text. */
const better: SourceKind[] = ['tex', 'sheet'];
const bytes: SourceKind[] = ['inkbook', 'inkcanvas'];

/** What shows a file: the editor for texts that can be edited, the library's readers for everything else. */
export function screenFor({ kind, editable }: QuickFile): ComponentType<QuickScreenProps> {
  const isText = editable && !bytes.includes(kind) && !(better.includes(kind) && canRead(kind));
  return isText ? TextScreen : ReaderScreen;
}
