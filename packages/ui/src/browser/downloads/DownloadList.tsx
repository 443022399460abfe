/*
 * Renders the downloads in the store as rows and offers what can be done with them: open, show in
 * the folder, cancel, remove, trash, or add to a set of the vault. Mounting reads the list once
 * through `hearDownloads`; after that the rows follow the `useDownloads` store. No action edits
 * the list here: a click goes to the platform's bridge, and a row changes when the store receives
 * a new list. A row keeps for itself just the place of its menu and whether its dialog is open.
 */
import type { Api } from '@lumivane/core/capabilities';
import type { DownloadItem } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { CircleAlert, Ellipsis, File, FolderOpen, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';
import { copyText, IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { isReadable } from '../../library/sources/index.ts';
import { AddToSetDialog } from '../add-to-set/index.ts';
import { hostOf } from '../addresses/index.ts';
import { orSay, Spinner, useLongPress } from '../controls/index.ts';
import { hearDownloads, reasonOf, useDownloads } from './store.ts';

/**
 * A cancelled or interrupted item returns early, so sizes matter to the other states alone. With
 * 5000 of 20000 received and a note, the line holds both sizes and the note; with a total of 0 it
 * holds the first size and the note; with neither size nor note it falls back to the last text.
 */
function statusOf(item: DownloadItem): string {
  const { state, received, total, note, url } = item;
  if (state === 'cancelled') return tx('已取消');
  if (state === 'interrupted') return reasonOf(item);
  // Zero gives `false`, which the filters drop; 300 is raised to 1000 before it is formatted.
  const size = received > 0 && sizeText(Math.max(1000, received));
  if (state === 'completed') return [size, hostOf(url)].filter(Boolean).join(' · ');
  return (
    [size && total > 0 ? `${size} / ${sizeText(total)}` : size, note].filter(Boolean).join(' · ') || tx('正在下载…')
  );
}

function DownloadRow({ item, bridge }: { item: DownloadItem; bridge: Api['downloads'] }) {
  const { id, state, filename, received, total, url } = item;
  const [menu, setMenu] = useState<{ x: number; y: number }>();
  const [isAdding, setAdding] = useState(false);
  const [isRunning, isDone] = [state === 'progressing', state === 'completed'];
  // Makes a click handler bound to this row's id; nothing is sent until the handler runs.
  const act = (action: 'open' | 'reveal' | 'cancel' | 'remove' | 'trash') => () => void orSay(bridge[action](id));
  const items: MenuItem[] = [
    { id: 'open', label: tx('打开'), disabled: !isDone, run: act('open') },
    { id: 'add', label: tx('加入集合'), disabled: !isDone || !isReadable(filename), run: () => setAdding(true) },
    { id: 'copy', label: tx('复制链接'), run: () => void copyText(url) },
    { separator: true },
    { id: 'remove', label: tx('删除这条记录'), disabled: isRunning, run: act('remove') },
    { id: 'trash', label: tx('把文件移到废纸篓'), danger: true, disabled: !isDone, run: act('trash') },
  ];
  // `addSource` calls back with the path, and the callback fills `folder` and `extras` for use
  // after the await. For the path `set/a.pdf` and an extra name `b`, `set/b` is reloaded. If the
  // callback does not run, both stay empty and nothing is reloaded.
  async function add(set: string): Promise<void> {
    const { vault } = useAppStore.getState();
    let [folder, extras] = ['', [] as string[]];
    await vault?.addSource(set, filename, async (path) => {
      folder = path.slice(0, path.lastIndexOf('/'));
      extras = await bridge.copyInto(id, path);
    });
    if (extras.length > 0) await vault?.reloadPaths(extras.map((name) => `${folder}/${name}`));
  }
  const Icon = isDone ? File : CircleAlert;
  return (
    <>
      <div className={state === 'cancelled' ? 'web-row off' : 'web-row'} {...useLongPress(setMenu)}>
        <button type="button" className="web-row-main" title={filename} disabled={!isDone} onClick={act('open')}>
          {isRunning ? <Spinner /> : <Icon className="web-icon" size={16} aria-hidden />}
          <span className="web-row-text">
            <span>{filename}</span>
            {isRunning && total > 0 && <progress className="web-progress" value={received} max={total} />}
            <small className={state === 'interrupted' ? 'bad' : undefined}>{statusOf(item)}</small>
          </span>
        </button>
        {isDone && (
          <IconButton label={tx('在文件夹里显示')} onClick={act('reveal')}>
            <FolderOpen size={14} aria-hidden />
          </IconButton>
        )}
        {isRunning && (
          <IconButton label={tx('取消下载')} onClick={act('cancel')}>
            <X size={14} aria-hidden />
          </IconButton>
        )}
        <IconButton
          label={tx('更多')}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            // The menu opens 4 pixels below the button's left corner, in window coordinates; a
            // long press fills the same state.
            setMenu({ x: left, y: bottom + 4 });
          }}
        >
          <Ellipsis size={14} aria-hidden />
        </IconButton>
      </div>
      {menu && <PopupMenu {...menu} items={items} onClose={() => setMenu(undefined)} />}
      {isAdding && (
        <AddToSetDialog add={add} onClose={() => setAdding(false)}>
          <span className="web-plain">{filename}</span>
        </AddToSetDialog>
      )}
    </>
  );
}

export function DownloadList() {
  const bridge = useAppStore((app) => app.platform!.downloads!);
  const { items, unrecorded } = useDownloads();
  useEffect(() => void orSay(hearDownloads()), []);
  // Unrecorded items come first. The button for clearing looks at `items` alone, and `every` on an
  // empty list is true, so it is disabled then too.
  const all = [...unrecorded, ...items];
  return (
    <>
      <div className="web-tools">
        <span />
        <button
          type="button"
          className="btn s"
          title={tx('只清记录，文件还在')}
          disabled={items.every(({ state }) => state === 'progressing')}
          onClick={() => orSay(bridge.clear())}
        >
          {tx('清除已结束的')}
        </button>
      </div>
      <div className="web-list">
        {all.map((item) => (
          <DownloadRow key={item.id} item={item} bridge={bridge} />
        ))}
        {all.length === 0 && <p className="web-note">{tx('下载的文件存在系统的「下载」文件夹里，也会列在这里。')}</p>}
      </div>
    </>
  );
}
