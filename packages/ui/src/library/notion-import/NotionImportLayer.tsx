/*
 * Renders the lazily loaded import dialog only while the store has it open.
 */
import { lazy } from '../../kit/controls/index.ts';
import { useNotionImport } from './store.ts';

const Dialog = lazy(() => import('./NotionImportDialog.tsx'));

export function NotionImportLayer() {
  return useNotionImport((state) => state.open) && <Dialog />;
}
