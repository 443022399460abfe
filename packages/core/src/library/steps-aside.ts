import { annotationPath } from './annotations.ts';
import { itemOf, itemsLike, textOf } from './items.ts';
import type { UndoStep, VaultPatch } from './types.ts';
import type { Vault } from './vault.ts';

/** Steps that wait for a set to come back from the trash. */
export interface StepsAside {
  set: string;
  undo: UndoStep[];
  redo: UndoStep[];
  /** By key: what the set held of all that they changed, and when others had last changed it. */
  known: Map<string, { text: string | undefined; touchedAt: number | undefined }>;
}

const setOf = (path: string): string => path.slice(0, path.indexOf('/'));

/** What can be undone and what can be done again, also once a deleted set is back. */
function allSteps(vault: Vault): [undo: UndoStep[], redo: UndoStep[]] {
  const aside = [...vault.stepsAside.values()];
  return [
    [...vault.undoStack, ...aside.flatMap(({ undo }) => undo)],
    [...vault.redoStack, ...aside.flatMap(({ redo }) => redo)],
  ];
}

/** The steps that wrote, moved or named a source go with it, also into the trash: another one may take its name. */
export function followInHistory(vault: Vault, from: string, to: string): void {
  const [undo, redo] = allSteps(vault);
  for (const { renamed } of [...undo, ...redo]) if (renamed?.file === from) renamed.file = to;
  const files = new Map([
    [from, to],
    [annotationPath(from), annotationPath(to)],
  ]);
  const follow = (steps: UndoStep[], side: 'before' | 'after') => {
    for (const patch of steps.flatMap(({ patches }) => patches)) {
      if (patch.kind === 'source') patch.key = files.get(patch.key) ?? patch.key;
      // On the other side stands where it goes, which others may have taken.
      if (patch.kind === 'move' && patch[side] === from) patch[side] = to;
    }
  };
  follow(undo, 'after');
  follow(redo, 'before');
}

/** The sets that a patch has to do with. */
const setsOf = ({ kind, key, before, after }: VaultPatch): string[] =>
  kind === 'move' ? [setOf(before as string), setOf(after as string)] : [setOf(key)];

const patchesOf = (vault: Vault, step: UndoStep): VaultPatch[] => [...step.patches, ...(vault.halfway.get(step) ?? [])];

/** Whether a patch only writes in a card, such as when a link goes with the card that it led to. */
const isSideEdit = ({ kind, before, after }: VaultPatch): boolean => kind === 'card' && !!before && !!after;

/** All that the history has written, also in sets that are in the trash. */
export const allPatches = (vault: Vault): VaultPatch[] =>
  allSteps(vault)
    .flat()
    .flatMap((step) => patchesOf(vault, step));

/** The patches without those that only write in cards of sets that are gone, unless there are no others. */
export function withoutLostEdits(vault: Vault, patches: VaultPatch[]): VaultPatch[] {
  const left = patches.filter((patch) => !isSideEdit(patch) || vault.sets.has(setOf(patch.key)));
  return left.length > 0 ? left : patches;
}

function needsSet(vault: Vault, step: UndoStep, set: string): boolean {
  if (step.renamed) return setOf(step.renamed.file) === set;
  const patches = patchesOf(vault, step);
  const own = patches.filter((patch) => setsOf(patch).includes(set));
  return own.length > 0 && (own.length === patches.length || !own.every(isSideEdit));
}

/** How many steps of the history change other sets, too, and can't be undone while this one is gone. */
export const stepsAcross = (vault: Vault, set: string): number =>
  vault.undoStack.filter(
    (step) =>
      needsSet(vault, step, set) &&
      patchesOf(vault, step).some((patch) => setsOf(patch).some((other) => other !== set)),
  ).length;

/** Takes out of the history what needs a set that goes into the trash, where it gets this name. */
export function setStepsAside(vault: Vault, set: string, trashName: string): void {
  const take = (stack: UndoStep[]): UndoStep[] => {
    const taken = stack.filter((step) => needsSet(vault, step, set));
    stack.splice(0, stack.length, ...stack.filter((step) => !taken.includes(step)));
    return taken;
  };
  const [undo, redo] = [take(vault.undoStack), take(vault.redoStack)];
  const known: StepsAside['known'] = new Map();
  for (const { kind, key } of [...undo, ...redo].flatMap((step) => patchesOf(vault, step)))
    if ((kind === 'card' || kind === 'map') && setOf(key) === set)
      known.set(key, { text: textNow(vault, kind, key), touchedAt: vault.touchedAt.get(key) });
  vault.stepsAside.set(trashName, { set, undo, redo, known });
}

function textNow(vault: Vault, kind: 'card' | 'map', key: string): string | undefined {
  const ref = itemOf(kind, key);
  const item = itemsLike(vault, ref).get(key);
  return item && textOf(ref, item);
}

/** The set is back, and with it what can be undone there. */
export function takeStepsBack(vault: Vault, set: string, trashName: string): void {
  const aside = vault.stepsAside.get(trashName);
  if (aside?.set !== set) return;
  vault.stepsAside.delete(trashName);
  const byTime = (a: UndoStep, b: UndoStep) => (vault.stepAt.get(a) ?? 0) - (vault.stepAt.get(b) ?? 0);
  vault.undoStack.push(...aside.undo);
  vault.undoStack.sort(byTime);
  vault.redoStack.push(...aside.redo);
  vault.redoStack.sort(byTime);
  // Reading the set back in is no change by others.
  for (const { kind, key } of [...aside.undo, ...aside.redo].flatMap((step) => patchesOf(vault, step))) {
    const was = aside.known.get(key);
    if (!was || (kind !== 'card' && kind !== 'map') || was.text !== textNow(vault, kind, key)) continue;
    if (was.touchedAt === undefined) vault.touchedAt.delete(key);
    else vault.touchedAt.set(key, was.touchedAt);
  }
}
