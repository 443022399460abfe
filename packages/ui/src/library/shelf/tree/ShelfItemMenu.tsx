/*
 * Shows the popup menu for one set or group of the shelf, at the point kept in `useItemMenu`. The
 * entries depend on what the key stands for and on whether the user may write; most changes only
 * open a dialog through `askInShelf`.
 */
import type { SetKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { dissolveGroup } from '../commands.ts';
import { askInShelf } from '../open-dialog.ts';
import { showInShelf } from '../shelf-store.ts';
import { useItemMenu } from './item-menu.ts';
import { hasKids, isGroup } from './questions.ts';
import { useShelf } from './use-shelf.ts';

/** What can be done with a set or group of the shelf, while its menu is open. */
export function ShelfItemMenu() {
  const menu = useItemMenu((state) => state.menu);
  // The key joins item and position, so a menu opened elsewhere is mounted anew instead of reusing
  // the old one.
  return menu && <ItemMenu key={`${menu.key} ${menu.x} ${menu.y}`} at={menu.key} x={menu.x} y={menu.y} />;
}

function ItemMenu({ at: key, x, y }: { at: SetKey; x: number; y: number }) {
  const shelf = useShelf();
  const mayWrite = useMayDo('operate');
  if (!shelf) return null;
  const group = isGroup(shelf.tree, key);
  // Groups and sets without children can be opened; a set with children only if `shelf.own` has
  // its key.
  const opens = group || !hasKids(shelf.tree, key) || shelf.own.has(key);
  const toOpen: MenuItem[] = opens
    ? [
        {
          id: 'open',
          label: tx('打开'),
          // A group has no page of its own here: the shelf moves to its contents.
          run: () => (group ? showInShelf(key) : useAppStore.getState().openSet(key)),
        },
      ]
    : [];
  // Removing a group runs at once, while removing a set goes through a dialog first.
  const changes: MenuItem[] = [
    { id: 'rename', label: tx('重命名…'), run: () => askInShelf({ kind: 'rename', key }) },
    { separator: true },
    ...(shelf.canKids(key)
      ? [{ id: 'new', label: tx('在这里新建集合…'), run: () => askInShelf({ kind: 'new', parent: key }) }]
      : []),
    { id: 'move', label: tx('移到…'), run: () => askInShelf({ kind: 'move', keys: [key] }) },
    ...(group ? [] : [{ id: 'cover', label: tx('换封面…'), run: () => askInShelf({ kind: 'cover', set: key }) }]),
    { separator: true },
    group
      ? { id: 'remove', label: tx('删除集合集'), danger: true, run: () => void dissolveGroup(key) }
      : { id: 'remove', label: tx('删除…'), danger: true, run: () => askInShelf({ kind: 'remove', key }) },
  ];
  const close = () => useItemMenu.setState({ menu: null });
  return (
    <PopupMenu x={x} y={y} items={[...toOpen, ...(mayWrite ? changes : [])]} className="shelf-menu" onClose={close} />
  );
}
