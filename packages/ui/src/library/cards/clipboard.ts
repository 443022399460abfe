/*
 * Carries map nodes from a copy or cut to a paste, through one clip in a store that the whole
 * window shares. Copying takes a snapshot of the nodes and their cards and also hands an outline
 * to the system clipboard. Pasting then either moves the original nodes or adds new ones, in one
 * edit, and reveals and selects the first. A cut is dropped once its paste has gone through or
 * turned out impossible, while a copy stays for further pastes.
 */
import type { MapNode, MindMap } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type EditOverlay, findNode } from '@lumivane/core/library';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { orSay, revealAdded } from './add-card.ts';
import { copyCardInto } from './clip/copy-card.ts';
import { type ClipNode, clipOutlineText, copyMapNodes, type MapClip } from './clip/map-clip.ts';
import { type PasteTarget, pasteClipTrees, pasteCut } from './clip/paste.ts';
import { copyPictures } from './copy-pictures.ts';
import { pastePlace } from './placement.ts';

export interface CardClip {
  /**
   * A copy is pasted from the trees in here. A cut uses the node ids instead and moves the
   * subtrees as they stand by then.
   */
  data: MapClip;
  /** The cards move when they are pasted; until then nothing has changed. */
  cut: boolean;
  /** What the system clipboard was given. */
  text: string;
}

/** The window's card clipboard. */
export const useCardClipboard = create<{ clip: CardClip | null }>()(() => ({ clip: null }));

const setClip = (clip: CardClip | null) => useCardClipboard.setState({ clip });
const say = (text: string) => useAppStore.getState().showToast(text);

const countNodes = (trees: readonly ClipNode[]): number =>
  trees.reduce((sum, { children }) => sum + 1 + countNodes(children), 0);

/** Puts nodes with all that hangs under them on the clipboard. */
export function copyCards(map: string, nodes: readonly string[], cut = false): void {
  const { vault } = useAppStore.getState();
  if (!vault || nodes.length === 0) return;
  const data = copyMapNodes(vault, map, nodes);
  // Happens when just the root was given. Returning here leaves an earlier clip in place.
  if (data.trees.length === 0) {
    say(cut ? tx('主干最上面那张不能剪切') : tx('没有可以复制的卡片'));
    return;
  }
  const text = clipOutlineText(vault, data);
  setClip({ data, cut, text });
  void copyText(text);
  const n = countNodes(data.trees);
  if (!cut) say(n === 1 ? tx('已复制 1 张卡片') : tx('已复制 {n} 张卡片', { n }));
  else if (n === 1) say(tx('已剪切 1 张卡片：选中要放的卡片（或点一下空白处），再粘贴'));
  else say(tx('已剪切 {n} 张卡片：选中要放的卡片（或点一下空白处），再粘贴', { n }));
}

/** What stands at the target after a paste; the pasted trees are its last. */
function treesAt(map: MindMap | undefined, target: PasteTarget): readonly MapNode[] {
  if (!map) return [];
  // A parent that is gone and a map without floats both give an empty list.
  return ('parent' in target ? findNode(map, target.parent)?.node.children : map.floats) ?? [];
}

function showPasted(map: string, node: string | undefined): void {
  if (node === undefined) return;
  revealAdded(map, node);
  useAppStore.getState().selectNode(node);
}

async function pasteMoved(map: string, { data }: CardClip, place?: PasteTarget): Promise<void> {
  const { vault, edit } = useAppStore.getState();
  const set = vault?.map(map)?.set;
  const source = vault?.map(data.from.map);
  // One node still in its map is enough to go on.
  if (!source || !data.nodes.some((node) => findNode(source, node))) {
    setClip(null);
    say(tx('剪切的卡片已经不在原处了'));
    return;
  }
  const target = place ?? pastePlace(map, data.trees.length);
  const first = await edit(tx('剪切后粘贴'), (overlay) => {
    const moved = pasteCut(overlay, map, target, data);
    // The moved trees are the last ones at the target, so counting back finds the first: with 3
    // moved among 5 children, `at(-3)` is the third child.
    return moved > 0 ? treesAt(overlay.map(map), target).at(-moved)?.node : undefined;
  });
  // Also reached when nothing moved. If the edit throws, the clip stays for another try.
  setClip(null);
  if (first === undefined) return say(tx('不能粘到它自己下面'));
  showPasted(map, first);
  // Moving nodes leaves their cards in the old set, so a paste into another set has them adopted
  // afterwards, with the step that the paste made.
  const step = vault?.lastChange;
  if (step && set !== data.from.set) await vault.adoptCards(Object.keys(data.cards), set!, step);
}

async function pasteCopied(map: string, set: string, { data }: CardClip, asCopy: boolean, place?: PasteTarget) {
  const { edit } = useAppStore.getState();
  const target = place ?? pastePlace(map, data.trees.length);
  // Files have to be waited for, which the edit's callback can't do, so the pictures are copied
  // beforehand. Undefined means that the same cards are shown again.
  const renames = asCopy ? await copyPictures(Object.values(data.cards), set) : undefined;
  // Runs for every node, so a card that stands twice in the clip becomes two separate copies.
  // Within the card's own set there are no renames, and its pictures keep their paths.
  const choose = (overlay: EditOverlay) => (node: ClipNode) =>
    renames ? copyCardInto(overlay, node.card, set, renames.get(data.cards[node.card]?.set ?? '')) : node.card;
  const nodes = await edit(asCopy ? tx('粘贴为副本') : tx('粘贴卡片'), (overlay) =>
    pasteClipTrees(overlay, map, target, data.trees, choose(overlay)),
  );
  showPasted(map, nodes[0]);
}

/**
 * Pastes the card clipboard. What was copied shows the same cards again, or with `asCopy` independent ones. False when
 * there was nothing to paste, or nowhere to.
 */
export async function pasteCards(map: string, asCopy = false, place?: PasteTarget): Promise<boolean> {
  const { clip } = useCardClipboard.getState();
  const set = useAppStore.getState().vault?.map(map)?.set;
  if (!clip || set === undefined) return false;
  await orSay(() => (clip.cut ? pasteMoved(map, clip, place) : pasteCopied(map, set, clip, asCopy, place)));
  // Says that a paste was tried, not that it moved or added something.
  return true;
}
