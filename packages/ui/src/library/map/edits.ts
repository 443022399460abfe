import { type MapNode, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { changeNodes, createMap, deleteNode, findNode, retitleMap, topmostNodes } from '@lumivane/core/library';
import { editOptimistically, useAppStore } from '../../frame/app/index.ts';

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
    for (let at = now && findNode(now, id)?.parent; now && at; at = findNode(now, at.node)?.parent) {
      const { node } = at;
      now = changeNodes(now, (each) => (each.node === node && each.collapsed ? { ...each, collapsed: false } : each));
    }
    if (now) overlay.putMap(now);
  });

/** Nodes whose deletion is still being written. */
const leaving = new Set<string>();

/** Deletes nodes with what hangs under them, and selects what stands nearest: it may be the next to go. */
export async function deleteNodes(key: string, ids: readonly string[]): Promise<void> {
  const { vault, node: selected, multi, selectNode, patch, showToast } = useAppStore.getState();
  const map = vault?.map(key);
  if (!map || ids.every((id) => leaving.has(id))) return;
  const tops = topmostNodes(map, new Set(ids)).filter(({ node }) => !leaving.has(node));
  const [first] = tops;
  if (!first) return showToast(tx('最上面的卡片不能删除'));
  for (const { node } of tops) leaving.add(node);
  const { parent } = findNode(map, first.node)!;
  const siblings = parent?.children ?? [];
  const stays = ({ node }: MapNode) => !leaving.has(node);
  const at = siblings.indexOf(first);
  const next = siblings.slice(at).find(stays) ?? siblings.slice(0, at).findLast(stays) ?? parent;
  patch({ multi: [] });
  selectNode(next?.node ?? null);
  try {
    await edit(tx('删除卡片'), (overlay) => {
      for (const { node } of tops) deleteNode(overlay, key, node);
    });
  } catch (error) {
    if (useAppStore.getState().node === next?.node) {
      patch({ multi });
      selectNode(selected);
    }
    throw error;
  } finally {
    for (const { node } of tops) leaving.delete(node);
  }
}

/** Makes a map in a set; gives its key. */
export const addMap = (set: string, title: string): Promise<string> =>
  edit(tx('新建脑图'), (overlay) => mapKey(createMap(overlay, set, title)));

export const renameMap = (key: string, title: string): Promise<void> =>
  edit(tx('重命名脑图'), (overlay) => retitleMap(overlay, key, title));

/** Deletes a map with the cards that no other one shows. */
export const deleteMap = (key: string): Promise<void> =>
  edit(tx('删除脑图'), (overlay) => {
    const map = overlay.map(key);
    if (!map) return;
    // Hung under nothing, the whole map goes the way of any deleted card.
    const trees = [map.root, ...(map.floats ?? [])];
    overlay.putMap({ ...map, root: { node: '', card: '', children: trees }, floats: undefined });
    for (const { node } of trees) deleteNode(overlay, key, node);
    overlay.deleteMap(key);
  });

/** Gives the cards of these nodes a colour, or none. */
export function colorNodes(key: string, ids: readonly string[], color: string | undefined): void {
  const updated = new Date().toISOString();
  editOptimistically(tx('修改颜色'), (overlay) => {
    const map = overlay.map(key);
    for (const id of ids) {
      const found = map && findNode(map, id);
      const card = found && overlay.card(found.node.card);
      if (card && card.color !== color) overlay.putCard({ ...card, color, updated });
    }
  });
}

/** Has a map show the relations between its cards, or its tree again. */
export const showRelations = (key: string, on: boolean): Promise<void> =>
  edit(on ? tx('打开关系视图') : tx('关闭关系视图'), (overlay) => {
    const map = overlay.map(key);
    if (map) overlay.putMap({ ...map, complex: on || undefined });
  });
