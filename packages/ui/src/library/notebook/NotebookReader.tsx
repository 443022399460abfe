/*
 * Switches one pane between reading a notebook as a document and editing its cells. `useEditing`
 * holds the choice for the set and path, and the edit button appears only where the vault can be
 * written.
 */
import { tx } from '@lumivane/core/i18n';
import { SquarePlay } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { DocReader } from '../documents/index.ts';
import type { ReaderProps } from '../reading/index.ts';
import { useEditing } from '../source-editing/index.ts';

/**
 * Loaded on the first edit, so reading a notebook does not fetch the editor and its runner.
 */
const NotebookEditor = lazy(() => import('./NotebookEditor.tsx'), PaneWaiting);

/** A notebook as a document to read and excerpt, or with its cells to edit and run. */
export default function NotebookReader(reader: ReaderProps) {
  const { set, source } = reader;
  const vault = useAppStore((app) => app.vault);
  const [isEditing, setEditing] = useEditing(set, source.path);
  if (!vault) return null;
  if (isEditing) return <NotebookEditor vault={vault} source={source} onDone={() => setEditing(false)} />;
  const edit = (
    <IconButton label={tx('编辑和运行')} onClick={() => setEditing(true)}>
      <SquarePlay size={17} aria-hidden />
    </IconButton>
  );
  // The key makes another notebook start with a fresh reader instead of inheriting the state of
  // the last one.
  return <DocReader key={source.path} {...reader} controls={!vault.fs.isReadOnly && edit} />;
}
