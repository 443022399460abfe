/*
 * Imports bookmarks from the browsers that the platform's bridge finds, or from an exported HTML
 * file. Both ways go through take, which runs the read, hands the entries to addBookmarks and
 * reports the result. Success closes the dialog, while an empty or failed read leaves it open with
 * a message. While a read runs, busy holds the source's name and disables the buttons.
 */
import type { BookmarkSource } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { AppWindow, FileUp } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
import { orSay, Spinner, say } from '../controls/index.ts';
import {
  type ImportedEntry,
  parseBookmarkHtml,
  parseChromiumBookmarks,
  parseSafariBookmarks,
} from './bookmark-import.ts';
import { addBookmarks } from './bookmarks.ts';

export function ImportDialog({ onClose }: { onClose(): void }) {
  // Can be missing. Then sources stays undefined, so neither a list nor the note about finding
  // nothing appears, and the file import still works.
  const bridge = useAppStore((app) => app.platform?.bookmarks);
  const [sources, setSources] = useState<BookmarkSource[]>();
  const [busy, setBusy] = useState('');
  const [problem, setProblem] = useState('');
  const picker = useRef<HTMLInputElement>(null);
  useEffect(() => {
    bridge?.sources().then(setSources, (error) => setProblem(cleanErrorText(error)));
  }, [bridge]);

  // Takes the read as a function, so that it starts after busy is set and its errors reach the
  // catch below.
  async function take(from: string, read: () => Promise<ImportedEntry[]>): Promise<void> {
    setBusy(from);
    setProblem('');
    try {
      const { added, skipped } = addBookmarks(await read());
      // The sum is the number of entries read, so 0 means that the source held none. With 3 new
      // and 2 known ones the sum is 5, and the message names both.
      if (added + skipped === 0) return setProblem(tx('{from} 里没有书签', { from }));
      const v2 = skipped > 0 ? tx('，另外 {skipped} 个已经有了', { skipped }) : '';
      say(
        added > 0
          ? tx('从 {from} 导入了 {added} 个书签{v2}', { from, added, v2 })
          : tx('{from} 的书签都已经有了', { from }),
      );
      onClose();
    } catch (error) {
      // JSON.parse throws a SyntaxError on a damaged file. Other errors keep their cleaned text,
      // which the markup below compares with NO_ACCESS.
      setProblem(
        error instanceof SyntaxError ? tx('{from} 的书签文件坏了，读不出来', { from }) : cleanErrorText(error),
      );
    } finally {
      // Runs after the early return as well, so the buttons come back in each case.
      setBusy('');
    }
  }
  async function readSource(id: string): Promise<ImportedEntry[]> {
    // The rows that lead here appear only after the bridge has listed its sources, so it is
    // present.
    const { kind, texts } = await bridge!.read(id);
    // A source can give several texts; their entries form one list, in which addBookmarks skips
    // repeats.
    return texts.flatMap(kind === 'safari' ? parseSafariBookmarks : parseChromiumBookmarks);
  }

  return (
    <Modal title={tx('导入书签')} closeButton onClose={onClose}>
      {sources?.map(({ id, label }) => (
        <div key={id} className="web-row">
          <button
            type="button"
            className="web-row-main"
            disabled={busy !== ''}
            onClick={() => take(label, () => readSource(id))}
          >
            {busy === label ? <Spinner /> : <AppWindow className="web-icon" size={16} aria-hidden />}
            {label}
          </button>
        </div>
      ))}
      {sources?.length === 0 && <p className="web-note">{tx('这台电脑上没找到别的浏览器的书签。')}</p>}
      <div className="web-row">
        <button type="button" className="web-row-main" disabled={busy !== ''} onClick={() => picker.current?.click()}>
          <FileUp className="web-icon" size={16} aria-hidden />
          <span className="web-row-text">
            <span>{tx('从文件…')}</span>
            <small className="whole">{tx('浏览器「导出书签」得到的 .html 文件')}</small>
          </span>
        </button>
      </div>
      <input
        ref={picker}
        type="file"
        accept=".html,.htm"
        hidden
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0];
          // Clearing lets the same file be chosen again, since the browser fires no change event
          // for an unchanged value. The file is taken out first because clearing empties the list.
          currentTarget.value = '';
          if (file) void take(file.name, async () => parseBookmarkHtml(await file.text()));
        }}
      />
      {problem === 'NO_ACCESS' ? (
        <div role="alert">
          <p className="web-note bad">{tx('Safari 的书签要先给 lumivane「完全磁盘访问权限」')}</p>
          <button type="button" className="btn s" onClick={() => orSay(bridge?.privacy())}>
            {tx('打开系统设置')}
          </button>
          <p className="web-note">
            {tx('打开后重新启动 lumivane 再导入；也可以在 Safari 的「文件 → 导出书签」后用「从文件…」')}
          </p>
        </div>
      ) : (
        problem && (
          <p className="web-note bad" role="alert">
            {problem}
          </p>
        )
      )}
    </Modal>
  );
}
