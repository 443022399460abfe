/*
 * Asks for confirmation and says what else the deletion touches: child sets, other sets' maps,
 * cards cut to elsewhere and undo steps. All of this is worked out from the vault and the shelf's
 * tree while rendering, and lines that don't apply drop out of the message. Only a yes leads to
 * `deleteSetWithUndo`.
 */
import { type CardHead, cardKey, type MindMap } from '@lumivane/core/formats';
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { cardsShown } from '@lumivane/core/library';
import { useState } from 'react';
import { cleanErrorText, useAppStore, useRead } from '../../../frame/app/index.ts';
import { ConfirmDialog } from '../../../kit/controls/index.ts';
import { deleteSetWithUndo } from '../deletion/delete-set.ts';
import { closeShelfDialog } from '../open-dialog.ts';
import { hasKids } from '../tree/questions.ts';
import type { Shelf } from '../tree/use-shelf.ts';

interface Props {
  shelf: Shelf;
  set: string;
}

/** Asks before a set is moved into the trash. */
export function RemoveSetDialog(props: Props) {
  // The question counts maps and cards, so nothing shows until `useRead` agrees.
  return useRead(props.set) ? <Question {...props} /> : null;
}

function Question({ shelf: { vault, tree, nameOf }, set }: Props) {
  // Taken once, when the question appears, and passed on at the end. What comes into the set while
  // the dialog is open thus keeps it from being deleted.
  const [seen] = useState(() => vault.contentsOfSet(set));
  // The slash keeps a set `a` from matching the cards of a set `ab`.
  const borrows = (map: MindMap) => map.set !== set && [...cardsShown(map)].some((card) => card.startsWith(`${set}/`));
  const own = new Set(vault.mapsOf(set).flatMap((map) => [...cardsShown(map)]));
  const isShownHere = (card: string) => own.has(card);
  // A set with several borrowing maps is named once.
  const borrowers = [
    ...new Set(
      vault
        .allMaps()
        .filter(borrows)
        .map((map) => nameOf(map.set)),
    ),
  ];
  // A card whose source belongs to this set, wherever the card is shown.
  const isLent = ({ set: home, source }: CardHead) => home === set && source !== undefined;
  const n = vault.stepsAcross(set);
  // True when another set borrows and at least one such card is on none of this set's own maps.
  const lends =
    borrowers.length > 0 && vault.known.allCards().some((card) => isLent(card) && !isShownHere(cardKey(card)));
  // Conditions that fail leave `false` here, which is filtered out before the lines are joined.
  const message = [
    tx('集合会连同里面的原文和卡片移到书库的回收站（.trash 文件夹）。'),
    hasKids(tree, set) && tx('它下面的集合会留在书库里。'),
    borrowers.length > 0 &&
      tx('这些集合的脑图里有它的卡片，也会跟着消失：{names}', { names: borrowers.join(tx('、')) }),
    lends && tx('剪切到别处的卡片，原文在这里的，仍属于这个集合。'),
    n > 0 && tx('之前有 {n} 步改动也涉及别的集合，这个集合放回来之前都不能撤销。', { n }),
    glyphShortcuts(tx('删完马上可以撤销（⌘Z 或工具栏的撤销）。')),
  ];
  return (
    <ConfirmDialog
      title={tx('删除「{name}」？', { name: nameOf(set) })}
      message={message.filter(Boolean).join('\n')}
      ok={tx('删除')}
      danger
      onDone={(confirmed) => {
        closeShelfDialog();
        if (!confirmed) return;
        // The dialog is gone by then, so an error is shown as a toast.
        deleteSetWithUndo(vault, set, seen).catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
      }}
    />
  );
}
