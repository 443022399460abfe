/*
 * Lets files be dropped anywhere in the window by listening for drags on `window` itself. While
 * files hover, `targetAt` works out from the screen and the element under the pointer where they
 * would go, and the component shows that as a hint. On a drop the target is worked out anew from
 * the event; `take` then imports into a set or opens the dialog for a new one. The component's
 * state serves the hint alone.
 */
import { tx } from '@lumivane/core/i18n';
import { Ban, FileDown } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { droppedFiles } from '../../../kit/controls/index.ts';
import type { ImportFile } from '../../cards/index.ts';
import { importReadable, isReadable, refuseUnreadable } from '../../sources/index.ts';
import { askInShelf } from '../open-dialog.ts';
import { useShelfStore } from '../shelf-store.ts';
import { currentShelf } from '../tree/use-shelf.ts';

/** Where dropped files would go: into a set, or (null) into a new one. */
interface Target {
  set: string | null;
  folder?: string;
}

/**
 * On the shelf the tile under the pointer decides, and a spot without `data-drop-set` means a new
 * set. In an open set the set is given and just the folder depends on the pointer; an empty folder
 * attribute counts as none.
 */
function targetAt(element: Element | null): Target {
  const { screen, set } = useAppStore.getState();
  if (screen !== 'set') return { set: element?.closest<HTMLElement>('[data-drop-set]')?.dataset.dropSet ?? null };
  return { set, folder: element?.closest<HTMLElement>('[data-drop-folder]')?.dataset.dropFolder || undefined };
}

async function take(files: ImportFile[], { set, folder }: Target): Promise<void> {
  if (set === null) {
    const readable = files.filter(({ name }) => isReadable(name));
    // Gets the whole list and runs before the return below, so it is called even when nothing
    // readable is left.
    refuseUnreadable(files);
    if (readable.length === 0) return;
    const { at } = useShelfStore.getState();
    // The new set goes below the place now open on the shelf if that place can have children,
    // otherwise to the top.
    const parent = at !== null && currentShelf()?.canKids(at) ? at : null;
    askInShelf({ kind: 'new', parent, files: readable });
    return;
  }
  const [first] = await importReadable(set, files, folder);
  const app = useAppStore.getState();
  // The import takes time, in which somebody may have gone elsewhere. The state is read again so
  // that the first new source opens just when its set is still on the screen.
  if (first && app.set === set && app.screen === 'set') app.openSource(first.path);
}

/** Whether somebody drags files over a place that doesn't take them itself. */
const bringsFiles = (event: DragEvent): boolean =>
  !event.defaultPrevented && event.dataTransfer?.types.includes('Files') === true;

function canImport(): boolean {
  const { mode, vault } = useAppStore.getState();
  // An open dialog keeps files from landing in what lies behind it.
  return mode === 'reading' && vault !== null && !document.querySelector('[aria-modal="true"]');
}

async function takeDropped({ dataTransfer, target }: DragEvent): Promise<void> {
  // Target and transfer are both used before the first wait: the browser empties `dataTransfer`
  // once the event is over, and the screen may change meanwhile.
  const into = targetAt(target as Element);
  const { files, hasFolder } = await droppedFiles(dataTransfer!);
  if (hasFolder) useAppStore.getState().showToast(tx('文件夹不能放进来，里面的文件可以'));
  // Happens when nothing but a folder was dropped; the message above is then all that follows.
  if (files.length === 0) return;
  await take(
    files.map((blob) => ({ name: blob.name, blob })),
    into,
  );
}

/**
 * Imports files that are dropped anywhere on the shelf or an open set, unless a view there takes them itself, and says
 * where they can't be dropped.
 */
export function FileDrop() {
  const [over, setOver] = useState<Target | 'refused' | null>(null);
  useEffect(() => {
    // One signal takes both listeners off again.
    const listening = new AbortController();
    const { signal } = listening;
    let leaving: ReturnType<typeof setTimeout> | undefined;
    const leave = () => setOver(null);
    window.addEventListener(
      'dragover',
      (event) => {
        // Each `dragover` puts off the hiding of the hint, so the hint goes half a second after
        // the last one.
        clearTimeout(leaving);
        // Also reached when a view has taken the drag itself by calling `preventDefault`; the hint
        // then gives way to that view's own.
        if (!bringsFiles(event)) return leave();
        // The drag sends no event when it ends outside the window.
        leaving = setTimeout(leave, 500);
        if (!canImport()) return setOver('refused');
        // Cancelling `dragover` is what tells the browser that files can be dropped here. The
        // refusal above returns before this.
        event.preventDefault();
        if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy';
        const target = targetAt(event.target as Element);
        const isSame = (before: typeof over) =>
          before !== null && before !== 'refused' && before.set === target.set && before.folder === target.folder;
        // The event fires many times a second. Handing back the same object while the target is
        // unchanged spares a new render each time.
        setOver((before) => (isSame(before) ? before : target));
      },
      { signal },
    );
    window.addEventListener(
      'drop',
      (event) => {
        clearTimeout(leaving);
        leave();
        if (!bringsFiles(event)) return;
        // Comes before the question whether an import is possible, since the browser would
        // otherwise open a refused file in place of the app.
        event.preventDefault();
        if (canImport()) void takeDropped(event);
        else useAppStore.getState().showToast(tx('文件不能放在这里'));
      },
      { signal },
    );
    // The timer has to go too, or it would set state after the component is gone.
    return () => {
      clearTimeout(leaving);
      listening.abort();
    };
  }, []);
  if (!over) return null;
  if (over === 'refused')
    return (
      <div className="file-drop refused">
        <span>
          <Ban size={16} aria-hidden />
          {tx('文件不能放在这里')}
        </span>
      </div>
    );
  const name = over.set === null ? null : useAppStore.getState().vault?.sets.get(over.set)?.meta.name;
  return (
    <div className="file-drop">
      <span>
        <FileDown size={16} aria-hidden />
        {name ? tx('放开就导入到「{name}」', { name }) : tx('放开就放进一个新集合')}
      </span>
    </div>
  );
}
