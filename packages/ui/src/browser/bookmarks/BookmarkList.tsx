/*
 * Lists the bookmarks with a search field, a choice of order, and ways to edit and import.
 * useBookmarks delivers them already sorted, useSiteSearch narrows them and supplies the field and
 * the foot, and a click on a row goes to onOpen. Changes made in the editor or the import dialog
 * come back through the same hook, so nothing is passed back by hand.
 */
import { tx } from '@lumivane/core/i18n';
import { Import, Pencil } from 'lucide-react';
import { useState } from 'react';
import { IconButton, Picker } from '../../kit/controls/index.ts';
import { type OpenSite, SiteRow, useSiteSearch } from '../controls/index.ts';
import { setBookmarkSort, useBookmarkSort, useBookmarks } from './bookmarks.ts';
import { BookmarkEditor, type EditedSite } from './editors.tsx';
import { ImportDialog } from './ImportDialog.tsx';

export function BookmarkList({ onOpen }: { onOpen: OpenSite }) {
  // Kept apart from shown: the note that there are no bookmarks tests this full list, so a search
  // without hits doesn't trigger it.
  const all = useBookmarks();
  const { shown, field, foot } = useSiteSearch(all, tx('搜索书签'));
  // Holds the address of the bookmark being edited; undefined means that the editor is closed.
  const [edited, setEdited] = useState<EditedSite>();
  const [isImporting, setImporting] = useState(false);
  return (
    <>
      <div className="web-tools">
        {field}
        <Picker
          title={tx('排序')}
          value={useBookmarkSort()}
          options={[
            { value: 'added', label: tx('最新在前') },
            { value: 'name', label: tx('按名字') },
            { value: 'custom', label: tx('自己排的') },
          ]}
          onChange={setBookmarkSort}
        />
        <IconButton label={tx('导入书签')} onClick={() => setImporting(true)}>
          <Import size={16} aria-hidden />
        </IconButton>
      </div>
      <div className="web-list">
        {shown.map(({ url, title }) => (
          <SiteRow key={url} url={url} title={title} onOpen={onOpen}>
            <IconButton label={tx('编辑书签')} className="web-rare" onClick={() => setEdited({ bookmark: url })}>
              <Pencil size={14} aria-hidden />
            </IconButton>
          </SiteRow>
        ))}
        {all.length === 0 && <p className="web-note">{tx('还没有书签。点地址栏里的星星，或者从别的浏览器导入。')}</p>}
        {foot}
      </div>
      {edited && <BookmarkEditor edited={edited} onClose={() => setEdited(undefined)} />}
      {isImporting && <ImportDialog onClose={() => setImporting(false)} />}
    </>
  );
}
