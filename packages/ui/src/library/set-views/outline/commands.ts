import { tx } from '@lumivane/core/i18n';
import { deleteNode, type EditOverlay, findNode, moveNode, type Passage } from '@lumivane/core/library';
import { editOptimistically, useAppStore } from '../../../frame/app/index.ts';
import { addTopicCard, saveCardTitle } from '../../cards/index.ts';
import type { Line } from './lines.ts';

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

export function saveTitle({ node }: Line, title: string, passage: Passage): void {
  saveCardTitle(node.card, title, passage);
}

/** Where the card stands by the time of the edit: changes that were made just before may still be under way. */
function placeOf(overlay: Pick<EditOverlay, 'map'>, { map, node }: Line) {
  const now = overlay.map(map);
  const found = now && findNode(now, node.node);
  return {
    parent: found?.parent,
    index: found?.index ?? 0,
    above: now && found?.parent && findNode(now, found.parent.node),
  };
}

/** Adds a card with the title still to be typed: after this one, or below it when it is at the top. */
export function addAfter(line: Line): void {
  useAppStore.getState().patch({ map: line.map });
  addTopicCard(line.map, (overlay) => {
    const { parent, index } = placeOf(overlay, line);
    return parent ? { parent: parent.node, index: index + 1 } : { parent: line.node.node, index: 0 };
  });
}

const moveCard = (move: (overlay: EditOverlay) => void): void => editOptimistically(tx('移动卡片'), move);

/** Hangs the card under the one before it. */
export const indent = (line: Line): void =>
  moveCard((overlay) => {
    const { parent, index } = placeOf(overlay, line);
    const before = parent?.children[index - 1];
    if (before) moveNode(overlay, line.map, line.node.node, before.node);
  });

/** Puts the card after the one that it hangs under. */
export const outdent = (line: Line): void =>
  moveCard((overlay) => {
    const { above } = placeOf(overlay, line);
    if (above?.parent) moveNode(overlay, line.map, line.node.node, above.parent.node, above.index + 1);
  });

export const isBlank = ({ card, node }: Line): boolean =>
  !card.excerpt && !card.note.trim() && !card.image && !card.parts?.length && node.children.length === 0;

export const removeLine = ({ map, node }: Line): void =>
  editOptimistically(tx('删除卡片'), (overlay) => deleteNode(overlay, map, node.node));
