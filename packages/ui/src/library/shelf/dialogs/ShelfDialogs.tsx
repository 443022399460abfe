/*
 * Shows the dialog that the shelf's store asks for, one at a time, and passes it the shelf and the
 * keys it is about. Answers close the dialog first and then start the work, which runs on without
 * it. Making a set is the longest path: create, open, then either select the first thought or
 * import the dropped files and open one.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { PromptDialog } from '../../../kit/controls/index.ts';
import { notionBridge, openNotionImport } from '../../notion-import/index.ts';
import { importReadable } from '../../sources/index.ts';
import { makeSet, renameKey } from '../commands.ts';
import { closeShelfDialog as close, type ShelfDialog, useShelfDialog } from '../open-dialog.ts';
import { useShelf } from '../tree/use-shelf.ts';
import { CoverPicker } from './CoverPicker.tsx';
import { MoveSetsDialog } from './MoveSetsDialog.tsx';
import { RemoveSetDialog } from './RemoveSetDialog.tsx';

/** The question that the shelf is asking, if any. */
export function ShelfDialogs() {
  const dialog = useShelfDialog((state) => state.dialog);
  // `Asked` is a component of its own, so the shelf is only read while a dialog is open.
  return dialog && <Asked dialog={dialog} />;
}

function Asked({ dialog }: { dialog: ShelfDialog }) {
  const shelf = useShelf();
  // No shelf, no question, even if one is still in the store.
  if (!shelf) return null;
  switch (dialog.kind) {
    case 'new':
      return <NewSetDialog {...dialog} />;
    case 'rename':
      return (
        <PromptDialog
          title={tx('重命名')}
          initial={shelf.nameOf(dialog.key)}
          ok={tx('完成')}
          onDone={(name) => {
            close();
            // Null means cancelled.
            if (name !== null) void renameKey(dialog.key, name);
          }}
        />
      );
    case 'move':
      return <MoveSetsDialog shelf={shelf} keys={dialog.keys} />;
    case 'remove':
      return <RemoveSetDialog shelf={shelf} set={dialog.key} />;
    case 'cover': {
      // Looked up by id on each render, so the picker gets the present entry, and nothing shows
      // once the set is gone.
      const set = shelf.vault.sets.get(dialog.set);
      return set ? <CoverPicker set={set} /> : null;
    }
  }
}

/** Makes a set and opens it. Files that were dropped on the shelf go into it. */
function NewSetDialog({ parent, files = [] }: Extract<ShelfDialog, { kind: 'new' }>) {
  // The first file proposes the name, without its last extension: `notes.v2.pdf` gives `notes.v2`.
  const [first] = files;
  const make = async (name: string) => {
    const set = await makeSet(name, parent);
    // No set was made, so there is nothing to open or fill.
    if (!set) return;
    const { vault, openSet, openSource, selectNode } = useAppStore.getState();
    // Opened before the import, so the user is already in the set while the files come in.
    openSet(set.id);
    // From there the Tab key writes the first thought.
    if (files.length === 0) selectNode(vault?.mapsOf(set.id)[0]?.root.node ?? null);
    const [opened] = files.length > 0 ? await importReadable(set.id, files) : [];
    // The import takes time, and the user may have gone to another set. The store is read again so
    // that the file doesn't pull them back.
    if (opened && useAppStore.getState().set === set.id) openSource(opened.path);
  };
  const fromNotion = () => {
    close();
    openNotionImport();
  };
  // Notion is offered only for an empty set at the top level, and only when its bridge is there.
  return (
    <PromptDialog
      aside={!first && !parent && notionBridge() ? { label: tx('从 Notion 导入'), run: fromNotion } : undefined}
      title={
        !first
          ? tx('新建集合')
          : files.length === 1
            ? tx('把这份文件放进新集合')
            : tx('把 {n} 份文件放进新集合', { n: files.length })
      }
      initial={first ? first.name.replace(/\.[^.]*$/, '') : ''}
      placeholder={tx('集合的名字')}
      ok={tx('创建')}
      onDone={(name) => {
        // Closed on cancel as well; only a name that isn't null goes on to `make`.
        close();
        if (name !== null) void make(name);
      }}
    />
  );
}
