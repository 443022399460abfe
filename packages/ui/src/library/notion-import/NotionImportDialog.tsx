/*
 * Shows one import from Notion in a modal, from choosing pages to the summary. What it shows
 * follows from the import store: progress while `running` is set, the summary once there is a
 * `result`, and the picker when there is neither. An import that failed therefore leads back to
 * the picker.
 */
import type { NotionProgress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Modal } from '../../kit/controls/index.ts';
import { NotionImportSummary } from './NotionImportSummary.tsx';
import { NotionPicker } from './NotionPicker.tsx';
import { closeNotionImport, stopImport, useNotionImport } from './store.ts';
import './notion-import.css';

function Running({ progress, stopping }: { progress?: NotionProgress; stopping?: boolean }) {
  // Before the first progress message all counts are 0. The bar then gets no value and shows as
  // indeterminate, and its `max` falls back to 1 because it must be above zero.
  const { done = 0, total = 0, files = 0 } = progress ?? {};
  return (
    <div className="notion-import">
      <p role="status">{progress ? tx('正在导入「{title}」', { title: progress.title }) : tx('正在读取 Notion…')}</p>
      <progress value={progress && done} max={total || 1} aria-label={tx('从 Notion 导入')} />
      <p>{tx('{done} / {total} 个页面，{files} 个图片和附件', { done, total, files })}</p>
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={closeNotionImport}>
          {tx('在后台继续')}
        </button>
        <button type="button" className="btn s" disabled={stopping} onClick={stopImport}>
          {tx('停止')}
        </button>
      </div>
    </div>
  );
}

export default function NotionImportDialog() {
  const { running, result } = useNotionImport();
  return (
    <Modal title={tx('从 Notion 导入')} width={480} onClose={closeNotionImport}>
      {running && <Running {...running} />}
      {result && <NotionImportSummary r={result} onClose={closeNotionImport} />}
      {!running && !result && <NotionPicker />}
    </Modal>
  );
}
