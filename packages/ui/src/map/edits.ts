/*
 * Changes to a map run as labelled edits of the store. The callback given to `edit` reads the map
 * from the overlay, builds a changed copy and puts that copy back, so nodes are replaced and not
 * altered in place. A map that the overlay doesn't hold is left alone without an error. Deleting
 * also moves the selection, which needs the old tree to find the neighbour.
 */
import type { MapNode } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { changeNodes, deleteNode, findNode, topmostNodes } from '@lumivane/core/library';
import { useAppStore } from '../app/index.ts';

/**
 * Asks the store for its state at each call, so nothing is read from it while the modules load.
 */
const edit: ReturnType<typeof useAppStore.getState>['edit'] = (...given) => useAppStore.getState().edit(...given);

const changeNode = (map: string, label: string, id: string, change: (node: MapNode) => MapNode): Promise<void> =>
  edit(label, (overlay) => {
    const now = overlay.map(map);
    if (now) overlay.putMap(changeNodes(now, (node) => (node.node === id ? change(node) : node)));
  });

export const setFolded = (map: string, id: string, folded: boolean): Promise<void> =>
  changeNode(map, folded ? tx('收起') : tx('展开'), id, (node) => ({ ...node, collapsed: folded }));

/** Gives a card on the map a size of its own, or takes it away. */
export const resizeNode = (map: string, id: string, size: { w?: number; h?: number } | null): Promise<void> =>
  changeNode(map, tx('调整卡片大小'), id, ({ w, h, ...node }) =>
    size ? { ...node, ...(w && { w }), ...(h && { h }), ...size } : node,
  );

/** Unfolds everything above a node, so that it can be seen. */
export const unfoldTo = (map: string, id: string): Promise<void> =>
  edit(tx('展开'), (overlay) => {
    let now = overlay.map(map);
    // Starts at the parent, so the node itself stays folded if it was. Each step searches the
    // newest `now`, since the copy made below replaces the tree searched before.
    for (let at = now && findNode(now, id)?.parent; now && at; at = findNode(now, at.node)?.parent) {
      const { node } = at;
      now = changeNodes(now, (each) => (each.node === node && each.collapsed ? { ...each, collapsed: false } : each));
    }
    if (now) overlay.putMap(now);
  });

/** Deletes nodes with what hangs under them, and selects what stands nearest. */
export async function deleteNodes(mapKey: string, ids: readonly string[]): Promise<void> {
  const { vault, selectNode, patch, showToast } = useAppStore.getState();
  const map = vault?.map(mapKey);
  if (!map) return;
  const tops = topmostNodes(map, new Set(ids));
  const [first] = tops;
  if (!first) return showToast(tx('最上面的卡片不能删除'));
  const { parent, index } = findNode(map, first.node)!;
  const siblings = parent?.children.filter((node) => !tops.includes(node)) ?? [];
  // With a, b, c, d, deleting b (index 1) leaves a, c, d and selects c; deleting d (index 3) is
  // held to index 2 and also selects c. With no sibling left the index is -1, which finds nothing,
  // so the parent is taken.
  const next = siblings[Math.min(index, siblings.length - 1)] ?? parent;
  await edit(tx('删除卡片'), (overlay) => {
    for (const { node } of tops) deleteNode(overlay, mapKey, node);
  });
  // Runs only after the edit has resolved; if it rejects, the selection stays as it was.
  patch({ multi: [] });
  selectNode(next?.node ?? null);
}
