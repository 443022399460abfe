/*
 * Lets the user choose which top entries of Notion to import. The list is requested through the
 * bridge when the picker appears and again on a retry; the chosen entries go to `startImport`. Two
 * kinds of error can show: one from listing, kept here, and one from an import that failed, kept
 * in the store.
 */
import type { NotionPick } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Database, FileText, LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cleanErrorText, openSettings } from '../../frame/app/index.ts';
import { closeNotionImport, notionBridge, startImport, useNotionImport } from './store.ts';

function PickIcon({ pick: { icon, kind } }: { pick: NotionPick }) {
  // Only an icon that starts with a pictograph is shown as text. Any other string gives way to the
  // symbol for the kind of entry.
  if (icon && /^\p{Extended_Pictographic}/u.test(icon)) return <span aria-hidden>{icon}</span>;
  return kind === 'database' ? <Database size={15} aria-hidden /> : <FileText size={15} aria-hidden />;
}

/** Lists the top of the user's Notion, to choose from. */
export function NotionPicker() {
  // Neither field set means that the list is still awaited, so setting this back to `{}` is enough
  // to try again.
  const [listed, setListed] = useState<{ picks?: NotionPick[]; error?: string }>({});
  const [chosen, setChosen] = useState<NotionPick[]>([]);
  const refused = useNotionImport((state) => state.error);
  const { picks, error } = listed;
  const waiting = !picks && error === undefined;

  // Runs when `waiting` turns true, at first and after a retry. Once an answer or a failure has
  // arrived it returns early.
  useEffect(() => {
    if (!waiting) return;
    notionBridge()
      ?.list()
      .then(
        (found) => setListed({ picks: found }),
        (failure) => setListed({ error: cleanErrorText(failure) }),
      );
  }, [waiting]);

  const toSettings = () => {
    closeNotionImport();
    openSettings('workspace');
  };
  // Filters the whole list instead of appending, which keeps the choice in the listed order: with
  // A, B and C listed and C chosen, ticking A gives A, C. Entries are compared by identity, so
  // `chosen` must hold the very objects of `picks`.
  const toggle = (pick: NotionPick, on: boolean) =>
    setChosen(picks?.filter((each) => (each === pick ? on : chosen.includes(each))) ?? []);
  // False while there is no list yet, as 0 is not `undefined`.
  const isAll = chosen.length === picks?.length;
  return (
    <div className="notion-import">
      {waiting && (
        <p role="status">
          <LoaderCircle className="spin" size={14} aria-hidden /> {tx('正在读取 Notion…')}
        </p>
      )}
      {picks?.length === 0 && <p>{tx('Notion 里没有找到可以导入的页面。')}</p>}
      {picks && picks.length > 0 && (
        <>
          <p>{tx('每一项连同它下面的页面成为一个新集合。Notion 和现有的集合都不会被改动。')}</p>
          <div className="notion-picks">
            {picks.map((pick) => (
              <label key={pick.id}>
                <input
                  type="checkbox"
                  checked={chosen.includes(pick)}
                  onChange={(event) => toggle(pick, event.currentTarget.checked)}
                />
                <PickIcon pick={pick} />
                <span>{pick.title}</span>
              </label>
            ))}
          </div>
        </>
      )}
      {(error ?? refused) && <p role="alert">{error ?? refused}</p>}
      <div className="modal-actions">
        {picks && picks.length > 1 && (
          <button type="button" className="btn s aside" onClick={() => setChosen(isAll ? [] : picks)}>
            {isAll ? tx('全不选') : tx('全选')}
          </button>
        )}
        <button type="button" className="btn s" onClick={closeNotionImport}>
          {tx('取消')}
        </button>
        {error === undefined ? (
          <button type="button" className="btn p" disabled={chosen.length === 0} onClick={() => startImport(chosen)}>
            {tx('导入')}
          </button>
        ) : (
          <>
            <button type="button" className="btn s" onClick={() => setListed({})}>
              {tx('重试')}
            </button>
            <button type="button" className="btn p" onClick={toSettings}>
              {tx('打开设置')}
            </button>
          </>
        )}
      </div>
    </div>
  );
}
