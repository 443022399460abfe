/*
 * The library's own history knows only cards and maps. What an agent does to sets, sources and folders is kept here, in
 * step with that history, so that an undo takes back what was really done last.
 */

import { mt } from '@lumivane/core/i18n';
import type { UndoStep, Vault } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import { cleanErrorText, refreshUndo, registerUndoScope } from '../../frame/app/index.ts';
import { app, library } from './library.ts';

/** Does one thing, and gives the action that takes it back. */
export type Action = () => Promise<Action>;

interface FileStep {
  vault: Vault;
  label: string;
  /** What takes the step back (or does it again); the last runs first. */
  actions: Action[];
  /** The library's next steps to undo and to redo as this one left them: while they are others, they come first. */
  after: UndoStep | undefined;
  before: UndoStep | undefined;
  /** By the library's `seq`. Of what it can undo, all that is newer comes first. */
  at: number;
}

const done: FileStep[] = [];
const undone: FileStep[] = [];
const queue = createQueue();
let isOffered = false;

const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => queue(() => work().finally(refreshUndo));

function nextFileStep(redo: boolean): FileStep | undefined {
  const { vault } = app();
  const step = (redo ? undone : done).at(-1);
  if (!vault || step?.vault !== vault) return undefined;
  const { lastChange } = vault;
  const isNext = redo
    ? step.after === lastChange && step.before === vault.redoStack.at(-1)
    : !lastChange || (vault.stepAt.get(lastChange) ?? 0) < step.at;
  return isNext ? step : undefined;
}

/** Runs the actions as far as they go, and keeps what was done as a step. */
async function perform(steps: FileStep[], label: string, actions: Action[]): Promise<void> {
  const vault = library();
  const inverses: Action[] = [];
  try {
    for (let action = actions.at(-1); action; action = actions.at(-1)) {
      inverses.push(await action());
      actions.pop();
    }
  } finally {
    const [after, before] = [vault.lastChange, vault.redoStack.at(-1)];
    if (inverses.length > 0) steps.push({ vault, label, actions: inverses, after, before, at: vault.nextSeq() });
  }
}

/** Undoes (or redoes) the next step if it is one of these, and gives its label. */
export const revertFileStep = (redo: boolean): Promise<string | undefined> =>
  inTurn(async () => {
    const step = nextFileStep(redo);
    if (!step) return undefined;
    // A step that fails is given up, or it would bar the way to all before it.
    (redo ? undone : done).pop();
    const failures: unknown[] = [];
    while (step.actions.length > 0) {
      await perform(redo ? done : undone, step.label, step.actions).catch((error) => {
        failures.push(error);
        step.actions.pop();
      });
    }
    if (failures.length > 0) throw failures[0];
    return step.label;
  });

function offerToUndoCommand(): void {
  isOffered = true;
  const revert = (redo: boolean) => async () => (await revertFileStep(redo)) ?? '';
  registerUndoScope({
    canUndo: () => nextFileStep(false) !== undefined,
    canRedo: () => nextFileStep(true) !== undefined,
    undo: revert(false),
    redo: revert(true),
  });
}

/** What went wrong after the first `n`. */
export function partlyDone(n: number, all: number, error: unknown): Error {
  const why = cleanErrorText(error);
  return new Error(mt(`${all} 个里只完成了前 ${n} 个：${why}`, `Only the first ${n} of ${all} were done: ${why}`));
}

/** Runs the actions in order as one step to undo. A failure says how far they came. */
export const fileStep = (label: string, actions: Action[]): Promise<void> =>
  inTurn(async () => {
    if (!isOffered) offerToUndoCommand();
    const waiting = actions.toReversed();
    try {
      await perform(done, label, waiting);
    } catch (error) {
      const n = actions.length - waiting.length;
      throw n === 0 ? error : partlyDone(n, actions.length, error);
    } finally {
      if (waiting.length < actions.length) undone.length = 0;
    }
  });
