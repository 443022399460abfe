/*
 * Shows one item large in a modal: a picture for an image, a running widget for a live item, plain
 * words for the rest. What the widget saves goes out under the item's id, and its request to be
 * enlarged closes the modal instead, so the same button leads back to the board.
 */
import { tx } from '@lumivane/core/i18n';
import type { BoardItem } from '@lumivane/core/ink';
import { X } from 'lucide-react';
import { IconButton, Modal } from '../../kit/controls/index.ts';
import { ItemPicture } from './ItemView.tsx';
import { displayName, field, isLive, type WidgetComponent, type WidgetRecord, widgetOf } from './items.ts';

interface EnlargedItemProps {
  it: BoardItem;
  set: string;
  Widget: WidgetComponent;
  onClose: () => void;
  onWidgetSave: (id: string, snap: WidgetRecord) => void;
}

export function EnlargedItem({ it, set, Widget, onClose, onWidgetSave }: EnlargedItemProps) {
  return (
    <Modal title={displayName(it)} width={1200} onClose={onClose}>
      <IconButton className="board-enlarged-close" label={tx('关闭')} onClick={onClose}>
        <X size={16} aria-hidden />
      </IconButton>
      <div className="board-enlarged">
        {it.kind === 'image' ? (
          <ItemPicture it={it} set={set} />
        ) : isLive(it) ? (
          <Widget snap={widgetOf(it)} onSave={(snap) => onWidgetSave(it.id, snap)} onEnlarge={onClose} />
        ) : (
          <p className="board-words">{field(it, 'text') || field(it, 'title')}</p>
        )}
      </div>
    </Modal>
  );
}
