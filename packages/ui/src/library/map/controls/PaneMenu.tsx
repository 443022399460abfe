/*
 * Builds the menu for a spot of the empty canvas and keeps it inside the window's sides. Its
 * entries follow the card clipboard: without a clip, pasting goes through pasteFromClipboard, and
 * a copied clip adds an entry for pasting duplicates. The spot comes in two forms, screen
 * coordinates for the menu itself and canvas coordinates for the cards.
 */
import { tx } from '@lumivane/core/i18n';
import { ClipboardPaste, Copy, Plus } from 'lucide-react';
import { useEffect } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { type MenuAction, PopupMenu } from '../../../kit/controls/index.ts';
import { pasteCards, pasteFromClipboard, useCardClipboard } from '../../cards/index.ts';
import type { Point } from '../../pan-zoom/index.ts';
import { ROW_STEP } from '../../reading/index.ts';
import { addFreeCard, HALF_ROW } from '../add-cards.ts';

const WIDTH = 220;
const MARGIN = 8;

export interface PaneMenuProps {
  /** Key of the map. */
  mk: string;
  /** On the screen, and on the canvas. */
  at: Point & { flow: Point };
  onClose: () => void;
}

/** What can be done on a spot of the empty canvas. */
export function PaneMenu({ mk, at, onClose }: PaneMenuProps) {
  const clip = useCardClipboard((clipboard) => clipboard.clip);
  useEffect(() => {
    window.addEventListener('wheel', onClose, { passive: true, once: true });
    return () => window.removeEventListener('wheel', onClose);
  }, [onClose]);

  const place = { x: at.flow.x, y: at.flow.y - HALF_ROW, dy: ROW_STEP };
  // Clears the single and the multiple selection before the action runs, so that it doesn't start
  // from cards chosen earlier.
  const unselected = (run: () => unknown) => () => {
    const { selectNode, patch } = useAppStore.getState();
    selectNode(null);
    patch({ multi: [] });
    run();
  };
  const items: MenuAction[] = [
    {
      id: 'new',
      label: tx('在这里新建卡片'),
      icon: <Plus size={15} aria-hidden />,
      run: unselected(() => addFreeCard(mk, at.flow)),
    },
    {
      id: 'paste',
      label: clip?.cut ? tx('把剪下的卡片挪到这里') : tx('在这里粘贴'),
      icon: <ClipboardPaste size={15} aria-hidden />,
      run: unselected(() => (clip ? pasteCards(mk, false, place) : pasteFromClipboard(mk))),
    },
  ];
  if (clip && !clip.cut) {
    items.push({
      id: 'paste-copy',
      label: tx('在这里粘贴为副本'),
      icon: <Copy size={15} aria-hidden />,
      run: unselected(() => pasteCards(mk, true, place)),
    });
  }
  // At x 900 in a window 1000 wide the menu starts at 772, as its 220 and a margin of 8 must fit.
  // In a very narrow window the left margin wins.
  return (
    <PopupMenu
      x={Math.max(MARGIN, Math.min(at.x, window.innerWidth - WIDTH - MARGIN))}
      y={Math.max(MARGIN, at.y)}
      className="map-pane-menu"
      items={items}
      onClose={onClose}
    />
  );
}
