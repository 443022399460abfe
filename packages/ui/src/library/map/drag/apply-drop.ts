import { tx } from '@lumivane/core/i18n';
import { findNode, mergeIntoParent, moveNode, moveNodes, nodesToFloats } from '@lumivane/core/library';
import { cleanErrorText, nextNonce, requireTypedSaved, useAppStore } from '../../../frame/app/index.ts';
import type { Point } from '../../pan-zoom/index.ts';
import type { DragRecord, DropTarget } from './drop-target.ts';

/** Does what the drop meant, as one step to undo. Without a target only a free-standing card stays where it was put. */
export async function applyDrop(
  map: string,
  target: DropTarget | null,
  { node, group }: DragRecord,
  place: Point,
): Promise<void> {
  const { edit, vault, patch, selectNode, showToast } = useAppStore.getState();
  const now = vault?.map(map);
  if (!now) return;
  try {
    if (target?.mode === 'merge') {
      // What was typed in the card just before would go with it.
      await requireTypedSaved();
      const parent = await edit(tx('合并卡片'), (overlay) => mergeIntoParent(overlay, map, node));
      selectNode(parent);
    } else if (target?.mode === 'into') {
      await edit(tx('移动卡片'), (overlay) => moveNodes(overlay, map, group, target.target));
      // Below a card at the edge it may have landed out of sight.
      patch({ reveal: { node, nonce: nextNonce() } });
    } else if (target?.mode === 'reorder') {
      const { parent, index } = target;
      await edit(tx('移动卡片'), (overlay) => {
        if (group.length === 1) return moveNode(overlay, map, node, parent, index);
        const siblings = findNode(now, parent)?.node.children ?? [];
        const before = siblings.slice(index).find((sibling) => !group.includes(sibling.node));
        moveNodes(overlay, map, group, parent, before?.node);
      });
    } else {
      const floats = now.floats ?? [];
      const dragged = floats.find((float) => float.node === node);
      if (!dragged) return;
      const [dx, dy] = [place.x - dragged.x, place.y - dragged.y];
      const moved = floats.filter((float) => group.includes(float.node));
      await edit(tx('移动卡片'), (overlay) =>
        nodesToFloats(
          overlay,
          map,
          moved.map(({ node: top, x, y }) => ({ node: top, x: x + dx, y: y + dy })),
        ),
      );
    }
  } catch (error) {
    showToast(cleanErrorText(error));
  }
}
