/*
 * Sums up a finished or stopped import: its counts, its failures and warnings, and a button that
 * leads to an imported set. The result comes in as a prop, while the app store tells which of the
 * sets can be opened by now.
 */
import type { NotionImportResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, switchMode, useAppStore } from '../../frame/app/index.ts';

/** What an import from Notion brought. */
export function NotionImportSummary({ r, onClose }: { r: NotionImportResult; onClose: () => void }) {
  // The value is not used. Reading it renders the summary again when `rev` changes, so that
  // `first` is looked up anew.
  useAppStore((app) => app.rev);
  const vault = useAppStore((app) => app.vault);
  // The first imported set that the vault knows. Until there is one, the button to open it is left
  // out.
  const first = r.sets.find(({ id }) => vault?.sets.has(id));
  // Needs a failure: when everything was skipped as imported before, the import still counts as
  // complete.
  const isEmpty = r.pages + r.databases === 0 && r.failed.length > 0;
  const title = r.cancelled ? tx('导入已停止') : isEmpty ? tx('什么都没能导入') : tx('导入完成');
  // The state is fetched anew for each step, so that it includes what the step before has changed.
  const open = (set: string) => {
    onClose();
    useAppStore.getState().patch({ settingsOpen: false });
    if (useAppStore.getState().mode !== 'reading') switchMode('reading');
    useAppStore.getState().openSet(set);
  };
  return (
    <div className="import-summary">
      <strong>{title}</strong>
      <p>
        {tx('{sets} 个集合：{pages} 个页面、{dbs} 个数据库、{files} 个图片和附件', {
          sets: r.sets.length,
          pages: r.pages,
          dbs: r.databases,
          files: r.files,
        })}
      </p>
      {r.skipped > 0 && <p>{tx('{n} 个以前导入过，跳过了', { n: r.skipped })}</p>}
      {r.failed.length > 0 && <p className="failure">{tx('{n} 个失败', { n: r.failed.length })}</p>}
      {r.failed.length + r.warnings.length > 0 && (
        <ul>
          {r.failed.map(({ title, url, reason }) => (
            <li key={url + title}>
              <b>{title || url}</b> {cleanErrorText(reason)}
            </li>
          ))}
          {[...new Set(r.warnings.map(cleanErrorText))].map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      )}
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={onClose}>
          {tx('完成')}
        </button>
        {first && (
          <button type="button" className="btn p" onClick={() => open(first.id)}>
            {r.sets.length > 1 ? tx('打开「{name}」', { name: first.name }) : tx('打开集合')}
          </button>
        )}
      </div>
    </div>
  );
}
