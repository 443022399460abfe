/*
 * Builds the menu for the items selected at the moment of the call. The selection is narrowed to
 * those that take a colour and to closed shapes, and each group adds its entries only if it has
 * members. Changes of colour, fill and order go through the board's update as functions of the
 * document.
 */
import { tx } from '@lumivane/core/i18n';
import type { BoardItem } from '@lumivane/core/ink';
import { CARD_COLORS } from '../../kit/appearance/index.ts';
import type { MenuItem } from '../../kit/controls/index.ts';
import { deleteSelection, duplicateSelection } from './commands.ts';
import { restacked, withData } from './edits.ts';
import { shapePaths } from './shapes.ts';
import type { Board } from './store.ts';

/** What can be done with the selected items. */
export function selectionMenu(board: Board): MenuItem[] {
  const ids = board.view.getState().selection;
  const chosen = board.doc().items?.filter(({ id }) => ids.includes(id)) ?? [];
  const colored = chosen.filter(({ kind }) => kind === 'sticky' || kind === 'shape');
  const closed = chosen.filter((item) => item.kind === 'shape' && shapePaths(item).closed);
  // Passes ids rather than the items themselves, so the fields are set on the document that update
  // hands over, not on the copies read for the menu.
  const restyle = (items: BoardItem[], fields: BoardItem['data']) => () =>
    board.update(
      (doc) =>
        withData(
          doc,
          items.map(({ id }) => id),
          fields,
        ),
      tx('改白板上的颜色'),
    );
  const restack = (to: 'top' | 'bottom', label: string): MenuItem => ({
    id: to,
    label,
    run: () => board.update((doc) => restacked(doc, ids, to), label),
  });
  // The ink colour is offered only if no sticky note is among them.
  const colors = [
    ...(colored.every(({ kind }) => kind === 'shape')
      ? [{ name: 'text', label: () => tx('墨色'), swatch: 'var(--text)' }]
      : []),
    ...CARD_COLORS,
  ].map(({ name, label, swatch: color }) => ({
    id: name,
    label: label(),
    icon: <i className="board-swatch" style={{ background: color }} />,
    run: restyle(colored, { color: name }),
  }));
  // A mixed selection counts as unfilled: with one of two shapes filled, the first use fills both
  // and the next one, from a new menu, clears both.
  const filled = closed.every(({ data }) => data.fill);
  return [
    restack('top', tx('放到最上面')),
    restack('bottom', tx('放到最下面')),
    { id: 'duplicate', label: tx('复制一份'), run: () => duplicateSelection(board) },
    ...(closed.length > 0
      ? [{ id: 'fill', label: tx('填充'), checked: filled, run: restyle(closed, { fill: !filled }) }]
      : []),
    ...(colored.length > 0 ? [{ separator: true as const }, ...colors] : []),
    { separator: true },
    { id: 'delete', label: tx('删除'), danger: true, run: () => deleteSelection(board) },
  ];
}
