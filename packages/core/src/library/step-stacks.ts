import type { UndoStep, VaultPatch } from './types.ts';

const MOST_STEPS = 500;

/** Steps that wait for a set or a source to come back from the trash. */
export interface StepsAside {
  /** What they wait for: a set with the time at which it was made, or the source's path in the trash. */
  needs: string;
  /** Where the source was in the library. */
  home?: string;
  undo: UndoStep[];
  redo: UndoStep[];
  /** By key: what the set held of all that they changed, and when others had last changed it. */
  known: Map<string, { text: string | undefined; touchedAt: number | undefined }>;
}

type Stacks = Pick<StepsAside, 'undo' | 'redo'>;

/** What can be undone and done again. The next step of each is its last. */
export class StepStacks {
  private readonly undoable: UndoStep[] = [];
  private readonly redoable: UndoStep[] = [];
  private readonly waiting = new Set<StepsAside>();
  private readonly times = new WeakMap<UndoStep, number>();
  private readonly done = new WeakMap<UndoStep, VaultPatch[]>();
  private readonly unmade = new Set<string>();

  get undo(): readonly UndoStep[] {
    return this.undoable;
  }

  get redo(): readonly UndoStep[] {
    return this.redoable;
  }

  /** What can be undone in sets that are gone. */
  get aside(): ReadonlySet<StepsAside> {
    return this.waiting;
  }

  /** When, by `seq`, each was last written. */
  get writtenAt(): Pick<WeakMap<UndoStep, number>, 'get'> {
    return this.times;
  }

  /** What is already done of a step whose undo (or redo) failed on the way. */
  get halfway(): Pick<WeakMap<UndoStep, VaultPatch[]>, 'get' | 'has'> {
    return this.done;
  }

  /** Puts a step on top that was written at that time, unless it is there, and lets go of the oldest of too many. */
  push(step: UndoStep, time: number): void {
    if (this.undoable.at(-1) !== step) this.undoable.push(step);
    this.times.set(step, time);
    this.redoable.length = 0;
    for (const { redo } of this.waiting) redo.length = 0;
    this.undoable.splice(0, this.undoable.length - MOST_STEPS);
  }

  /** The next step to undo (or redo) has been, and goes onto the other stack. */
  turnOver(redo: boolean, time: number): void {
    const step = this.drop(redo);
    if (!step) return;
    (redo ? this.undoable : this.redoable).push(step);
    this.done.delete(step);
    this.times.set(step, time);
  }

  drop(redo: boolean): UndoStep | undefined {
    return (redo ? this.redoable : this.undoable).pop();
  }

  noteHalfway(step: UndoStep, patches: Iterable<VaultPatch>): void {
    this.done.set(step, [...(this.done.get(step) ?? []), ...patches]);
  }

  /** An undo has taken the card of this id out of the world, wherever other steps may have put it. */
  noteUnmade(card: string): void {
    this.unmade.add(card);
  }

  noteMade(card: string): void {
    this.unmade.delete(card);
  }

  isUnmade(card: string): boolean {
    return this.unmade.has(card);
  }

  /** Asks for each step of both stacks, beginning with the next one. */
  takeOut(isTaken: Record<keyof Stacks, (step: UndoStep) => boolean>): Stacks {
    const take = (stack: UndoStep[], isTaken: (step: UndoStep) => boolean): UndoStep[] => {
      const taken = stack.toReversed().filter(isTaken).reverse();
      stack.splice(0, stack.length, ...stack.filter((step) => !taken.includes(step)));
      return taken;
    };
    return { undo: take(this.undoable, isTaken.undo), redo: take(this.redoable, isTaken.redo) };
  }

  putAside(steps: StepsAside): void {
    this.waiting.add(steps);
  }

  takeBack(steps: StepsAside): void {
    this.waiting.delete(steps);
    const byTime = (a: UndoStep, b: UndoStep) => (this.times.get(a) ?? 0) - (this.times.get(b) ?? 0);
    this.undoable.push(...steps.undo);
    this.undoable.sort(byTime);
    this.redoable.push(...steps.redo);
    this.redoable.sort(byTime);
  }
}
