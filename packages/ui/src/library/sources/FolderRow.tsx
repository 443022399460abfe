/*
 * Draws one folder of the sources list, either as a name field or as a button with a menu. Whether
 * it is closed, being renamed or under a dragged source is read from shared stores, so the row
 * itself keeps nothing but the place of its open menu. Keys, clicks and menu entries go out to the
 * sidebar's state and commands. What the parent passes as children comes after the row and outside
 * its box, so the row's context menu and drop mark don't cover it.
 */
import { tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import { ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import type { MenuItem } from '../../kit/controls/index.ts';
import { useDropTarget } from './drag/drag-state.ts';
import { InlineNameInput } from './InlineNameInput.tsx';
import { pickAndImport } from './import-readable.ts';
import { RowMenu } from './RowMenu.tsx';
import { dissolveFolder, nameSomething, orSay, renameFolder } from './sidebar-commands.ts';
import { askName, askNameNow, toggleFolder, useSidebarState } from './sidebar-state.ts';

interface FolderRowProps {
  set: string;
  folder: string;
  name: string;
  depth: number;
  /** Number of sources in it. */
  count: number;
  /** What follows right below it. */
  children?: ReactNode;
}

export function FolderRow({ set, folder, name, depth, count, children }: FolderRowProps) {
  // The key joins set and folder, so folders with the same path in two sets open and close
  // separately.
  const closed = useSidebarState((state) => state.closed.has(`${set}/${folder}`));
  // What is being named takes several shapes, and `in` tells them apart: `{ folder }` renames this
  // one, while `{ newIn }` asks for a new folder inside it and leaves the row as it is.
  const naming = useSidebarState(({ naming: now }) => now !== null && 'folder' in now && now.folder === folder);
  const over = useDropTarget(({ target }) => target !== null && target.over === null && target.into === folder);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const key = joinPath(set, 'sources', folder);
  const indent = { paddingInlineStart: 8 + depth * 14 };
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (naming)
    return (
      <div className="source-naming" data-key={key} style={indent}>
        <InlineNameInput
          placeholder={tx('文件夹的名字')}
          initial={name}
          onDone={nameSomething((typed) => renameFolder(set, folder, typed))}
        />
      </div>
    );
  const items: MenuItem[] = [
    { id: 'rename', label: tx('重命名…'), run: () => askName({ folder }) },
    { id: 'import', label: tx('导入到这里…'), run: () => void pickAndImport(set, folder) },
    { id: 'folder', label: tx('在里面新建文件夹'), run: () => askName({ newIn: folder }) },
    { separator: true },
    { id: 'dissolve', label: tx('拆掉文件夹，留下原文'), run: () => void orSay(() => dissolveFolder(set, folder)) },
  ];
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'F2') askNameNow({ folder });
    else if (event.key === 'ArrowRight') toggleFolder(set, folder, false);
    else if (event.key === 'ArrowLeft') toggleFolder(set, folder, true);
    else return;
    // Reached just for the keys handled above. The others return early and keep their default, and
    // the list around the row can still move the focus with them.
    event.preventDefault();
  };
  const Icon = closed ? Folder : FolderOpen;
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button in it opens the same menu */}
      <div
        className={over ? 'source-row folder over' : 'source-row folder'}
        data-key={key}
        data-drop-folder={folder}
        onContextMenu={(event) => {
          event.preventDefault();
          setMenu({ x: event.clientX, y: event.clientY });
        }}
      >
        <button
          type="button"
          className="source-open"
          style={indent}
          title={name}
          aria-expanded={!closed}
          onKeyDown={onKeyDown}
          onClick={() => toggleFolder(set, folder)}
        >
          <Icon size={15} aria-hidden />
          <span>{name}</span>
          <small>{count}</small>
          <ChevronRight className="source-chevron" size={13} aria-hidden />
        </button>
        <RowMenu at={menu} onMove={setMenu} items={() => items} />
      </div>
      {children}
    </>
  );
}
