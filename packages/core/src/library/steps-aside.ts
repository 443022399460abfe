import type { Card } from '../formats/index.ts';
import { annotationPath } from './annotations.ts';
import { withMovedSources } from './citations.ts';
import { contentsOf, itemOf, itemsLike, textOf } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { baseName, joinPath, setOf } from './paths.ts';
import { isThere } from './reading.ts';
import type { StepsAside } from './step-stacks.ts';
import type { Renaming, UndoStep, VaultPatch } from './types.ts';

/** What can be undone and what can be done again, also once a deleted set is back. */
function allSteps(vault: LibraryState): [undo: UndoStep[], redo: UndoStep[]] {
  const aside = [...vault.steps.aside];
  return [
    [...vault.undoStack, ...aside.flatMap(({ undo }) => undo)],
    [...vault.redoStack, ...aside.flatMap(({ redo }) => redo)],
  ];
}

/** The steps that wrote, moved or named a source go with it, also into the trash: another one may take its name. */
export function followInHistory(vault: LibraryState, from: string, to: string): void {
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

/** The cards that cite another source, which is gone, by a name that one of these was given since. */
export function namesakesOf(vault: LibraryState, set: string, paths: readonly string[]): ReadonlySet<string> {
  const isNamed = ({ file, name }: Renaming) =>
    baseName(file) === name && paths.some((path) => joinPath(set, path) === file);
  const [undo] = allSteps(vault);
  return new Set(undo.flatMap(({ renamed }) => (renamed && isNamed(renamed) ? [...renamed.namesakes] : [])));
}

/** By a source's move to another set: how steps from before it name the source that has its place now. */
const formerPaths = new WeakMap<VaultPatch, string>();

/**
 * Makes of `present`, the paths that sources of a set have changed, what the steps beyond a move to another set need. A source
 * that came by this move was not there yet. One that takes the place from which the move took another keeps its former
 * path there, until it makes room again.
 */
function passMove(
  set: string,
  present: Map<string, string>,
  { move, near, far }: { move: VaultPatch; near: 'before' | 'after'; far: 'before' | 'after' },
): void {
  const former = formerPaths.get(move);
  for (const [from, to] of [...present]) {
    const [leaves, takes] = [from, to].map((path) => move[far] === joinPath(set, path));
    if (!leaves && !takes && move[near] !== joinPath(set, to)) continue;
    present.delete(from);
    if (takes) formerPaths.set(move, from);
    if (!leaves || !former) continue;
    if (formerPaths.get(move) === former) formerPaths.delete(move);
    if (former !== to) present.set(former, to);
  }
}

/**
 * The history's cards cite sources that have moved within their set under the new paths. Those from before a source came
 * into the set, or from after it leaves again, mean the place that it had then.
 */
export function followInCards(
  vault: LibraryState,
  set: string,
  moved: ReadonlyMap<string, string>,
  namesakes: ReadonlySet<string>,
): void {
  const follow = (steps: UndoStep[], near: 'before' | 'after', far: 'before' | 'after') => {
    const present = new Map(moved);
    const change = (patches: VaultPatch[], side: typeof near) => {
      for (const patch of patches) {
        const card = patch.kind === 'card' && !namesakes.has(patch.key) ? patch[side] : null;
        if (card?.set === set) patch[side] = withMovedSources(card as Card, present) ?? card;
      }
    };
    const latestFirst = steps.toSorted((a, b) => (vault.stepAt.get(b) ?? 0) - (vault.stepAt.get(a) ?? 0));
    for (const step of latestFirst) {
      const patches = patchesOf(vault, step);
      change(patches, near);
      for (const move of patches) if (move.kind === 'move') passMove(set, present, { move, near, far });
      if (present.size === 0) return;
      change(patches, far);
    }
  };
  const [undo, redo] = allSteps(vault);
  follow(undo, 'after', 'before');
  follow(redo, 'before', 'after');
}

/** The sets that a patch has to do with: also the one that its card has gone to since. */
export function setsOf(vault: LibraryState, { kind, key, before, after }: VaultPatch): string[] {
  if (kind === 'move') return [setOf(before as string), setOf(after as string)];
  return kind === 'card' ? [setOf(key), setOf(vault.presentCard(key))] : [setOf(key)];
}

const patchesOf = (vault: LibraryState, step: UndoStep): VaultPatch[] => [
  ...step.patches,
  ...(vault.steps.halfway.get(step) ?? []),
];

/** Whether a patch leaves a card its words, such as when a link goes with the card that it led to. */
const isSideEdit = ({ kind, before, after }: VaultPatch): boolean =>
  kind === 'card' && !!before && !!after && `${contentsOf(before)}` === `${contentsOf(after)}`;

/** All that the history has written, also in sets that are in the trash. */
export const allPatches = (vault: LibraryState): VaultPatch[] =>
  allSteps(vault)
    .flat()
    .flatMap((step) => patchesOf(vault, step));

/** The patches without those that only write in cards of sets that are gone, unless there are no others. */
export function withoutLostEdits(vault: LibraryState, patches: VaultPatch[]): VaultPatch[] {
  const left = patches.filter((patch) => !isSideEdit(patch) || vault.sets.has(setOf(patch.key)));
  return left.length > 0 ? left : patches;
}

function needsSet(vault: LibraryState, step: UndoStep, set: string): boolean {
  if (step.renamed) return setOf(step.renamed.file) === set;
  const patches = patchesOf(vault, step);
  const own = patches.filter((patch) => setsOf(vault, patch).includes(set));
  return own.length > 0 && (own.length === patches.length || !own.every(isSideEdit));
}

/** How many steps of the history change other sets, too, and can't be undone while this one is gone. */
export const stepsAcross = (vault: LibraryState, set: string): number =>
  vault.undoStack.filter(
    (step) =>
      needsSet(vault, step, set) &&
      patchesOf(vault, step).some((patch) => setsOf(vault, patch).some((other) => other !== set)),
  ).length;

/** With the time at which the set was made: another one may have its name by the time it comes back. */
const setName = (vault: LibraryState, set: string): string => `${set}/${vault.sets.get(set)?.meta.created}`;

/** Takes out of the history what needs a set that is about to be forgotten. */
export const setStepsAside = (vault: LibraryState, set: string): void =>
  putAside(vault, setName(vault, set), (step) => needsSet(vault, step, set), { set });

/** A source goes into the trash, and with it what can be undone of its moves and names. */
export function setSourceStepsAside(vault: LibraryState, home: string, trashed: string): void {
  followInHistory(vault, home, trashed);
  const isMove = ({ kind, before, after }: VaultPatch) => kind === 'move' && [before, after].includes(trashed);
  putAside(vault, trashed, ({ renamed, patches }) => renamed?.file === trashed || patches.some(isMove), { home });
}

function putAside(
  vault: LibraryState,
  needs: string,
  isTaken: (step: UndoStep) => boolean,
  { set, home }: { set?: string; home?: string },
): void {
  const taking = (near: 'before' | 'after') => {
    // What was done to a card before such a step took it away can't be taken back ahead of that step.
    const gone = new Set<string>();
    return (step: UndoStep): boolean => {
      const cards = patchesOf(vault, step).filter(({ kind }) => kind === 'card');
      if (!isTaken(step) && !cards.some(({ key }) => gone.has(key))) return false;
      for (const { key, [near]: card } of cards) if (!card && !vault.known.card(vault.presentCard(key))) gone.add(key);
      return true;
    };
  };
  const { undo, redo } = vault.steps.takeOut({ undo: taking('after'), redo: taking('before') });
  if (undo.length + redo.length === 0) return;
  const known: StepsAside['known'] = new Map();
  for (const { kind, key } of [...undo, ...redo].flatMap((step) => patchesOf(vault, step)))
    if ((kind === 'card' || kind === 'map') && setOf(key) === set)
      known.set(key, { text: textNow(vault, kind, key), touchedAt: vault.touchedAt.get(key) });
  vault.steps.putAside({ needs, home, undo, redo, known });
}

function textNow(vault: LibraryState, kind: 'card' | 'map', key: string): string | undefined {
  const ref = itemOf(kind, key);
  const item = itemsLike(vault, ref).get(key);
  return item && textOf(ref, item);
}

/** The set is back, whichever window has brought it, and with it what can be undone there. */
export const takeStepsBack = (vault: LibraryState, set: string): void => takeBack(vault, setName(vault, set));

/** A source is back from the trash. */
export function takeSourceStepsBack(vault: LibraryState, trashed: string, home: string): void {
  takeBack(vault, trashed);
  followInHistory(vault, trashed, home);
}

/** The same for the sources of a set that another window has brought back. */
export async function takeReturnedBack(vault: LibraryState, set: string): Promise<void> {
  for (const { needs, home } of [...vault.steps.aside]) {
    const isListed = vault.sets.get(set)?.sources.some(({ path }) => joinPath(set, path) === home);
    if (home && isListed && !(await isThere(vault.fs, needs))) takeSourceStepsBack(vault, needs, home);
  }
}

function takeBack(vault: LibraryState, needs: string): void {
  const aside = [...vault.steps.aside].find((steps) => steps.needs === needs);
  if (!aside) return;
  vault.steps.takeBack(aside);
  for (const { kind, key } of [...aside.undo, ...aside.redo].flatMap((step) => patchesOf(vault, step))) {
    const was = aside.known.get(key);
    if (!was || (kind !== 'card' && kind !== 'map') || was.text !== textNow(vault, kind, key)) continue;
    vault.untouch(key, was.touchedAt);
  }
}
