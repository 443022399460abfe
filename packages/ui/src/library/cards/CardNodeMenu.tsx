/*
 * Builds the menu of one card in a map and runs what is picked from it. Cut and copy take this
 * node alone, while a question to the assistant takes all selected cards if the node is one of
 * them. The paste items follow the shared card clipboard: nothing in it disables pasting, and a
 * cut clip is worded as a move.
 */
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { findNode } from '@lumivane/core/library';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { type MenuAction, PopupMenu } from '../../kit/controls/index.ts';
import { askAssistant, hasAssistant } from '../reading/index.ts';
import { copyCards, pasteCards, useCardClipboard } from './clipboard.ts';

interface CardNodeMenuProps {
  map: string;
  node: string;
  /** The map's root can't be cut. */
  root: boolean;
  x: number;
  y: number;
  onClose: () => void;
}

/** The node's card, or all selected ones when it is among them. */
function cardsAt(key: string, node: string): string[] {
  // Read when the item is picked, so the selection of that moment counts. Nodes that aren't found
  // or have no card are left out, and without a vault the list is empty.
  const { vault, multi } = useAppStore.getState();
  const map = vault?.map(key);
  return (multi.includes(node) ? multi : [node]).flatMap((id) => (map && findNode(map, id)?.node.card) ?? []);
}

/** The menu of a card in a map. */
export function CardNodeMenu({ map, node, root, x, y, onClose }: CardNodeMenuProps) {
  const clip = useCardClipboard((clipboard) => clipboard.clip);
  // The menu stands at a fixed point, so the first turn of the wheel closes it. The listener is
  // passive and doesn't hold up scrolling.
  useEffect(() => {
    window.addEventListener('wheel', onClose, { passive: true, once: true });
    return () => window.removeEventListener('wheel', onClose);
  }, [onClose]);

  const paste = (asCopy: boolean) => void pasteCards(map, asCopy, { parent: node });
  const items: MenuAction[] = [
    { id: 'cut', label: tx('剪切（⌘X）'), disabled: root, run: () => copyCards(map, [node], true) },
    { id: 'copy', label: tx('复制（⌘C）'), run: () => copyCards(map, [node]) },
    {
      id: 'paste',
      label: clip?.cut ? tx('把剪下的卡片挪到这张下面') : tx('粘贴到这张下面'),
      disabled: !clip,
      run: () => paste(false),
    },
  ];
  // Offered for copied cards only, as cut ones are to be moved.
  if (clip && !clip.cut) items.push({ id: 'paste-copy', label: tx('粘贴为副本'), run: () => paste(true) });
  if (hasAssistant())
    items.push({ id: 'ask', label: tx('问 AI'), run: () => void askAssistant({ cards: cardsAt(map, node) }) });
  return (
    <PopupMenu
      x={x}
      y={y}
      className="card-node-menu"
      items={items.map((item) => ({ ...item, label: glyphShortcuts(item.label) }))}
      onClose={onClose}
    />
  );
}
