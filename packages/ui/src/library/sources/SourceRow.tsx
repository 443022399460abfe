/*
 * Draws one source of the list as a button with a menu, or as a name field while it is being
 * renamed. The row listens to the app, the sidebar's naming and the drop target through narrow
 * selectors, and sends its commands back to those stores or to the sidebar commands. Its data
 * attributes are a contract with the code around it: dragging finds the row and its folder by
 * them, and the sidebar finds the open source's row to scroll to it.
 */
import { tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import { type KeyboardEvent, type MouseEvent, memo, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import type { MenuItem } from '../../kit/controls/index.ts';
import { sourceActions } from '../reading/index.ts';
import { onSourcePointerDown } from './drag/drag-source.ts';
import { useDropTarget } from './drag/drag-state.ts';
import { InlineNameInput } from './InlineNameInput.tsx';
import { KindIcon } from './kind-icon.tsx';
import { RowMenu } from './RowMenu.tsx';
import { moveToFolder, nameSomething, orSay, renameSource } from './sidebar-commands.ts';
import { askName, askNameNow, useSidebarState } from './sidebar-state.ts';
import { askAboutSource } from './source-dialog.ts';
import { sourceName } from './source-name.ts';

/**
 * The menu's part for moving the source between folders of its set. It is empty when the set has
 * no folders, and the caller then drops the whole group with its separator.
 */
function folderItems(source: SourceEntry): MenuItem[] {
  const folders = useAppStore.getState().vault?.sets.get(source.set)?.folders ?? [];
  if (folders.length === 0) return [];
  // A source at the top level has no folder, which becomes '' here so that it matches the '' entry
  // put before the real folders, and that entry gets the check mark.
  const own = source.folder ?? '';
  return [
    { heading: tx('放进文件夹') },
    ...['', ...folders].map((folder) => ({
      id: `folder ${folder}`,
      label: folder || tx('不放进文件夹'),
      checked: folder === own,
      run: () => {
        if (folder !== own) void orSay(() => moveToFolder(source, folder));
      },
    })),
  ];
}

/**
 * Builds the menu from the state of the moment. `RowMenu` calls it while the menu is open, so
 * closed rows don't pay for it.
 */
function menuItems(source: SourceEntry): MenuItem[] {
  const { platform, vault } = useAppStore.getState();
  const reveal = platform?.reveal;
  const move = {
    id: 'move',
    label: tx('移到别的集合…'),
    run: () => askAboutSource({ kind: 'move-to-set', source }),
  };
  const show = {
    id: 'reveal',
    label: tx('在文件夹里显示'),
    run: () => void orSay(async () => reveal?.(joinPath(source.set, source.path))),
  };
  const groups: MenuItem[][] = [
    [
      { id: 'rename', label: tx('重命名…'), run: () => askName({ source: source.path }) },
      ...((vault?.sets.size ?? 0) > 1 ? [move] : []),
      ...(reveal ? [show] : []),
    ],
    sourceActions(source).map(({ id, label, run }) => ({ id, label: label(), run: () => void run(source) })),
    folderItems(source),
    [{ id: 'remove', label: tx('删除…'), danger: true, run: () => askAboutSource({ kind: 'remove', source }) }],
  ];
  // Empty groups go first, so that no separator stands at an edge or next to another. With groups
  // of 3, 0, 4 and 1 entries, three are left and the menu has 3 + (1 + 4) + (1 + 1) = 10 items.
  return groups
    .filter((items) => items.length > 0)
    .flatMap((items, at) => (at > 0 ? [{ separator: true as const }, ...items] : items));
}

/**
 * With `memo`, a row whose source object and depth are the same as before is not drawn again when
 * the list is; changes in the stores below still reach it.
 */
export const SourceRow = memo(({ source, depth }: { source: SourceEntry; depth: number }) => {
  const { path, folder = '', kind } = source;
  const open = useAppStore((app) => app.source === path);
  const naming = useSidebarState(({ naming: now }) => now !== null && 'source' in now && now.source === path);
  // The selector gives a string and not the target itself, so moving the pointer redraws the rows
  // whose mark changes and leaves the others alone.
  const mark = useDropTarget(({ target }) =>
    target?.over === path ? (target.before ? ' drop-before' : ' drop-after') : '',
  );
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const key = joinPath(source.set, path);
  const indent = { paddingInlineStart: 8 + depth * 14 };
  if (naming)
    return (
      <div className="source-naming" data-key={key} style={indent}>
        <InlineNameInput
          placeholder={tx('名字')}
          initial={sourceName(source)}
          onDone={nameSomething((name) => renameSource(source, name))}
        />
      </div>
    );
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'F2') askNameNow({ source: path });
    else if (event.key === 'Delete' || (event.key === 'Backspace' && event.metaKey))
      askAboutSource({ kind: 'remove', source });
    else return;
    event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside do what the keyboard needs
    <div
      className={`source-row${open ? ' on' : ''}${mark}`}
      data-key={key}
      data-source={path}
      data-drop-folder={folder}
      onPointerDown={(event) => onSourcePointerDown(event, source)}
      onContextMenu={openMenu}
    >
      <button
        type="button"
        className="source-open"
        style={indent}
        title={sourceName(source)}
        aria-current={open || undefined}
        onKeyDown={onKeyDown}
        onClick={() => useAppStore.getState().openSource(path)}
      >
        <KindIcon kind={kind} />
        <span>{sourceName(source)}</span>
      </button>
      <RowMenu at={menu} onMove={setMenu} items={() => menuItems(source)} />
    </div>
  );
});
