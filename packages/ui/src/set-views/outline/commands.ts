import { tx } from '@lumivane/core/i18n';
import { deleteNode, findNode, moveNode } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../app/index.ts';
import { addTopicCard } from '../../cards/index.ts';
import { changeCard } from '../../map/index.ts';
import type { Line } from './lines.ts';

/** Runs a change that nobody waits for; what goes wrong is said. */
function orSay(work: Promise<unknown>): void {
  work.catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
}

export function selectLine({ map, node }: Line): void {
  const { patch, selectNode, map: open, node: selected } = useAppStore.getState();
  if (open === map && selected === node.node) return;
  patch({ map, multi: [] });
  selectNode(node.node);
}

export function editTitle(line: Line | null): void {
  if (line) selectLine(line);
  useAppStore.getState().patch({ editing: line?.node.node ?? null });
}

export function saveTitle({ node }: Line, title: string): void {
  const change = changeCard(node.card, tx('修改标题'), (card) =>
    (card.title ?? '') === title ? card : { ...card, title: title || undefined },
  );
  orSay(change);
}

/**
 * Adds a card with the title still to be typed: after this one, or below it when it is at the top. Gives null when that
 * failed.
 */
export function addAfter({ map, node, parent, index }: Line): Promise<string | null> {
  useAppStore.getState().patch({ map });
  const place = parent ? { parent: parent.node, index: index + 1 } : { parent: node.node, index: 0 };
  return addTopicCard(map, () => place);
}

/** Hangs the card under the one before it. */
export function indent({ map, node, parent, index }: Line): void {
  const before = parent?.children[index - 1];
  if (!before) return;
  orSay(useAppStore.getState().edit(tx('移动卡片'), (overlay) => moveNode(overlay, map, node.node, before.node)));
}

/** Puts the card after the one that it hangs under. */
export function outdent({ map, node, parent }: Line): void {
  const { vault, edit } = useAppStore.getState();
  const on = vault?.map(map);
  const above = on && parent && findNode(on, parent.node);
  if (!above?.parent) return;
  const { parent: top, index } = above;
  orSay(edit(tx('移动卡片'), (overlay) => moveNode(overlay, map, node.node, top.node, index + 1)));
}

export const isBlank = ({ card, node }: Line): boolean =>
  !card.excerpt && !card.note.trim() && !card.image && !card.parts?.length && node.children.length === 0;

export const removeLine = ({ map, node }: Line): void =>
  orSay(useAppStore.getState().edit(tx('删除卡片'), (overlay) => deleteNode(overlay, map, node.node)));
