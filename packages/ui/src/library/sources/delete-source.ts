import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry, type UndoStep, type Vault } from '@lumivane/core/library';
import { refreshUndo, registerUndoScope, useAppStore } from '../../frame/app/index.ts';
import { nextDeletion } from './deletion-order.ts';

interface Deletion {
  vault: Vault;
  set: string;
  path: string;
  name: string;
  /** The library's undo position right after it: once the library moves on, its own undo comes first. */
  after: UndoStep | undefined;
  order: number;
}
interface Deleted extends Deletion {
  /** The file's path in the trash. */
  trash: string;
}

const deleted: Deleted[] = [];
const restored: Deletion[] = [];

/** The latest deletion that can be undone now (or redone). On the shelf it may be of any set. */
function latest<Entry extends Deletion>(entries: readonly Entry[]): Entry | undefined {
  const entry = entries.at(-1);
  const { vault, mode, screen, set } = useAppStore.getState();
  if (!entry || entry.vault !== vault || mode !== 'reading' || !vault.sets.has(entry.set)) return undefined;
  const inSight = screen === 'library' || set === entry.set;
  return inSight && vault.lastChange === entry.after ? entry : undefined;
}

/** When the next source deletion to undo (or redo) was made, by `nextDeletion`; 0 when there is none. */
export const latestSourceDeletion = (redo: boolean): number => latest(redo ? restored : deleted)?.order ?? 0;

const deletedHere = new Set<string>();

/** Whether the user has deleted the file in this window, and so needs no word about it. */
export const isDeletedHere = (file: string): boolean => deletedHere.has(file);

async function remove(vault: Vault, set: string, path: string, name: string): Promise<Deleted> {
  // Views look as soon as it is gone.
  deletedHere.add(joinPath(set, path));
  const trash = await vault.deleteSource(set, path);
  const entry = { vault, set, path, name, trash, after: vault.lastChange, order: nextDeletion() };
  deleted.push(entry);
  refreshUndo();
  return entry;
}

/** Moves a source into the trash; the window's undo brings it back, and so does the notice. */
export async function deleteSourceWithUndo(set: string, path: string, name: string): Promise<void> {
  const { vault, showToast } = useAppStore.getState();
  if (!vault) return;
  const entry = await remove(vault, set, path, name);
  restored.length = 0;
  showToast(tx('已删除「{name}」', { name }), async () => {
    if (deleted.includes(entry)) await carryOut(deleted, entry, putBack);
  });
}

async function putBack({ vault, set, path, name, trash }: Deleted): Promise<void> {
  await vault.restoreSource(set, trash, path);
  deletedHere.delete(joinPath(set, path));
  restored.push({ vault, set, path, name, after: vault.lastChange, order: nextDeletion() });
  refreshUndo();
}

const labelOf = (entry?: Deletion) => entry && tx('删除原文「{name}」', { name: entry.name });

/** When it fails, it can be tried again. */
async function carryOut<Entry>(entries: Entry[], entry: Entry, work: (entry: Entry) => Promise<unknown>) {
  const at = entries.indexOf(entry);
  entries.splice(at, 1);
  await work(entry).catch((error) => {
    entries.splice(at, 0, entry);
    throw error;
  });
}

async function run<Entry extends Deletion>(
  entries: Entry[],
  work: (entry: Entry) => Promise<unknown>,
): Promise<string> {
  const entry = entries.at(-1);
  if (!entry) return '';
  await carryOut(entries, entry, work);
  return labelOf(entry) ?? '';
}

/** Lets the window's undo command bring deleted sources back; gives the function that ends this. */
export const installSourceDeleteUndo = (): (() => void) =>
  registerUndoScope({
    canUndo: () => latest(deleted) !== undefined,
    canRedo: () => latest(restored) !== undefined,
    undo: () => run(deleted, putBack),
    redo: () => run(restored, ({ vault, set, path, name }) => remove(vault, set, path, name)),
    label: (redo) => labelOf((redo ? restored : deleted).at(-1)),
  });

/** What the user should know before a source is deleted. */
export function deleteSourceMessage({ set, path }: Pick<SourceEntry, 'set' | 'path'>): string {
  const cards = useAppStore.getState().vault?.known.allCards() ?? [];
  const n = cards.filter(
    (card) => card.set === set && (card.source === path || card.parts?.some((part) => part.source === path)),
  ).length;
  const kept =
    n === 0
      ? ''
      : n === 1
        ? tx('从它摘出来的 1 张卡片都会保留（文字、图片都在），只是暂时跳不回原文。')
        : tx('从它摘出来的 {n} 张卡片都会保留（文字、图片都在），只是暂时跳不回原文。', { n });
  return glyphShortcuts(
    tx('文件会移到书库的回收站（.trash 文件夹）。{v0}删完马上可以撤销（⌘Z 或工具栏的撤销）。', { v0: kept }),
  );
}
