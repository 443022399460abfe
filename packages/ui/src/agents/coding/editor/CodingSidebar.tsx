/*
 * Lists the recent folders beside the editor and lets the user open, pick or remove one. It keeps
 * no state: a chosen folder goes out through `open`, and the list comes back in through `recent`
 * after the parent has refreshed its status.
 */
import type { CodingStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Folder, FolderOpen, X } from 'lucide-react';
import { IconButton } from '../../../kit/controls/index.ts';
import { attempt } from '../../composer/index.ts';
import type { Coding } from './use-editor.ts';

interface CodingSidebarProps {
  coding: Coding;
  recent: CodingStatus['recent'];
  /**
   * False until VS Code is found and its terms are accepted. Folders can't be opened until then,
   * but they can still be removed from the list.
   */
  usable: boolean;
  /** The folder that the editor shows. */
  shown?: string;
  open(folder: string): void;
  /**
   * Runs once a folder has been forgotten; without it the removed row would stay in view.
   */
  refresh(): unknown;
}

export function CodingSidebar({ coding, recent, usable, shown, open, refresh }: CodingSidebarProps) {
  const choose = async () => {
    const folder = await coding.chooseFolder();
    // A dialog closed without a choice gives no folder, and the editor keeps the one it has.
    if (folder) open(folder);
  };
  return (
    <nav className="coding-sidebar" aria-label={tx('文件夹')}>
      <h3>{tx('文件夹')}</h3>
      <button type="button" className="btn s" disabled={!usable} onClick={() => void attempt(choose)}>
        <FolderOpen size={14} aria-hidden />
        {tx('打开文件夹…')}
      </button>
      {recent.length > 0 && <h3>{tx('最近')}</h3>}
      {recent.map(({ path, name }) => (
        <div key={path} className="coding-recent" aria-current={path === shown}>
          <button type="button" title={path} disabled={!usable} onClick={() => open(path)}>
            <Folder size={14} aria-hidden />
            <span>{name}</span>
          </button>
          <IconButton label={tx('从列表移除')} onClick={() => void attempt(() => coding.forget(path).then(refresh))}>
            <X size={13} aria-hidden />
          </IconButton>
        </div>
      ))}
    </nav>
  );
}
