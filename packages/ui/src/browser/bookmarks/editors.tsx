import { tx } from '@lumivane/core/i18n';
import { type FormEvent, type ReactNode, useState } from 'react';
import { FormActions, Modal } from '../../kit/controls/index.ts';
import { webAddress } from '../addresses/index.ts';
import { say } from '../controls/index.ts';
import { moveBookmark, removeBookmark, renameBookmark, useBookmarks } from './bookmarks.ts';
import { type QuickSite, quickSitesState, setQuickSites } from './quick-sites.ts';

interface SiteEditDialogProps {
  title: string;
  site: QuickSite;
  editsAddress?: boolean;
  children?: ReactNode;
  onDone(site: QuickSite): void;
  onDelete?(): void;
  onClose(): void;
}

function SiteEditDialog({ title, site, editsAddress, children, onDone, onDelete, onClose }: SiteEditDialogProps) {
  const [name, setName] = useState(site.name);
  const [typed, setTyped] = useState(site.url);
  const [isRefused, setRefused] = useState(false);
  const isFilled = name.trim() !== '' && typed.trim() !== '';
  function submit(event: FormEvent): void {
    event.preventDefault();
    const url = editsAddress ? webAddress(typed) : site.url;
    setRefused(url === null);
    if (!isFilled || url === null) return;
    onDone({ name: name.trim(), url });
    onClose();
  }
  function remove(): void {
    onDelete?.();
    onClose();
  }
  return (
    <Modal title={title} width={420} onClose={onClose}>
      <form className="web-form" onSubmit={submit}>
        <label className="field-label">
          {tx('名字')}
          <input
            className="text-input"
            value={name}
            onFocus={(event) => event.currentTarget.select()}
            onChange={(event) => setName(event.currentTarget.value)}
          />
        </label>
        {editsAddress ? (
          <label className="field-label">
            {tx('网址')}
            <input
              className="text-input"
              value={typed}
              placeholder="https://…"
              inputMode="url"
              spellCheck={false}
              autoCapitalize="off"
              aria-invalid={isRefused}
              onChange={(event) => setTyped(event.currentTarget.value)}
            />
          </label>
        ) : (
          <div className="field-label">
            {tx('网址')}
            <span className="web-plain">{site.url}</span>
          </div>
        )}
        {isRefused && (
          <p className="web-note bad" role="alert">
            {tx('只能打开 http 和 https 的网址')}
          </p>
        )}
        {children}
        <FormActions ok={tx('完成')} disabled={!isFilled} onCancel={onClose}>
          {onDelete && (
            <button type="button" className="btn s red" onClick={remove}>
              {tx('删除')}
            </button>
          )}
        </FormActions>
      </form>
    </Modal>
  );
}

/** A bookmark by its address, or a favourite site: null for a new one. */
export type EditedSite = { bookmark: string; isNew?: boolean } | { quick: QuickSite | null };

function BookmarkDialog({ url, isNew, onClose }: { url: string; isNew?: boolean; onClose(): void }) {
  const list = useBookmarks();
  const at = list.findIndex((bookmark) => bookmark.url === url);
  const name = list[at]?.title ?? url;
  return (
    <SiteEditDialog
      title={isNew ? tx('已加入书签') : tx('编辑书签')}
      site={{ name, url }}
      onDone={(site) => renameBookmark(url, site.name)}
      onDelete={() => removeBookmark(url) && say(tx('已删除书签「{name}」', { name }))}
      onClose={onClose}
    >
      {at >= 0 && list.length > 1 && (
        <div className="web-tools">
          <span className="field-label">{tx('位置')}</span>
          <button type="button" className="btn s" disabled={at === 0} onClick={() => moveBookmark(url, -1)}>
            {tx('前移')}
          </button>
          <output>
            {at + 1} / {list.length}
          </output>
          <button type="button" className="btn s" disabled={!list[at + 1]} onClick={() => moveBookmark(url, 1)}>
            {tx('后移')}
          </button>
        </div>
      )}
    </SiteEditDialog>
  );
}

export function BookmarkEditor({ edited, onClose }: { edited: EditedSite; onClose(): void }) {
  if ('bookmark' in edited) return <BookmarkDialog url={edited.bookmark} isNew={edited.isNew} onClose={onClose} />;
  const { quick } = edited;
  /** The list may have changed on another device while the dialog was open. */
  function replace(...sites: QuickSite[]): void {
    const list = quickSitesState().v;
    const at = list.findIndex(({ name, url }) => name === quick?.name && url === quick.url);
    setQuickSites(at < 0 ? [...list, ...sites] : list.toSpliced(at, 1, ...sites));
  }
  return (
    <SiteEditDialog
      title={quick ? tx('编辑常用网站') : tx('添加常用网站')}
      site={quick ?? { name: '', url: '' }}
      editsAddress
      onDone={replace}
      onDelete={quick ? () => replace() : undefined}
      onClose={onClose}
    />
  );
}
