import { type HistoryItem, type RowPatch, sameValue, type TableName } from '@lumivane/core/music';
import { actorOf } from './actor.ts';
import { isApart, swapped } from './reorder.ts';
import { patchesOf, type RowChange, type Store } from './store.ts';
import { isUsable } from './stored-rows.ts';

const LIMIT = 200;
/** So many edits may lie between two calls of one turn that still become one step. */
const FARTHEST = 60;

type RowOf = (table: TableName, id: string) => object | undefined;

/** One step of undo. */
export interface Step {
  label: string;
  /** `human`, or `agent:` and the turn's mark. */
  actor: string;
  time: number;
  changes: readonly RowChange[];
}

const isOfAgent = (step: Step, actor: string) => step.actor === actor && actorOf(actor).kind === 'agent';

function joined(first: readonly RowChange[], second: readonly RowChange[]): RowChange[] {
  const byRow = new Map(first.map((change) => [`${change.table}/${change.id}`, change]));
  for (const { table, id, before, after } of second) {
    const key = `${table}/${id}`;
    const earlier = byRow.get(key);
    const from = earlier ? earlier.before : before;
    byRow.set(key, { table, id, ...(from && { before: from }), ...(after && { after }) });
  }
  return [...byRow.values()].filter(({ before, after }) => !sameValue(before, after));
}

/** The steps that can be taken back and made again: one list for the user and the agents. */
export class History {
  private done: Step[] = [];
  private undone: Step[] = [];
  private trimmed = false;
  /** So many of the steps were there at the last undo or redo: no later call of an agent belongs to them. */
  private settled = 0;

  get canUndo(): boolean {
    return this.done.length > 0;
  }

  get canRedo(): boolean {
    return this.undone.length > 0;
  }

  /** `rowOf` finds the rows of the song as it is after the step. */
  add(step: Step, rowOf: RowOf = () => undefined): void {
    this.undone = [];
    if (actorOf(step.actor).kind === 'agent') this.bringForward(step.actor, rowOf);
    const last = this.done.at(-1);
    if (last && this.done.length > this.settled && isOfAgent(last, step.actor)) {
      const changes = joined(last.changes, step.changes);
      this.done.pop();
      // A turn that has put everything back leaves nothing to undo.
      if (changes.length > 0) this.done.push({ ...last, time: step.time, changes });
    } else this.done.push(step);
    this.trim();
  }

  /**
   * Takes in a step that came from elsewhere, below those that have nothing to do with it: what the user undoes next is
   * their own. What they have taken back can come again up to the first step that has to do with it.
   */
  addBeneath(step: Step, rowOf: RowOf): void {
    const related = this.undone.findLastIndex(({ changes }) => !isApart(changes, step.changes, rowOf));
    this.undone = this.undone.slice(related + 1);
    const order = [...this.done, step];
    let at = order.length - 1;
    for (const lowest = Math.max(0, at - FARTHEST); at > lowest; at--) {
      const own = order[at - 1];
      const steps = swapped(own.changes, order[at].changes, rowOf);
      if (!steps) break;
      order[at - 1] = { ...step, changes: steps.first };
      order[at] = { ...own, changes: steps.second };
    }
    this.done = order;
    if (at < this.settled) this.settled++;
    this.trim();
  }

  private trim(): void {
    if (this.done.length <= LIMIT) return;
    this.done.shift();
    this.settled = Math.max(0, this.settled - 1);
    this.trimmed = true;
  }

  /**
   * Puts what a turn has done already behind the edits that the user has made since, as long as the two have nothing to
   * do with each other: so all of the turn is one step, and the user's edits stay when it is taken back.
   */
  private bringForward(actor: string, rowOf: RowOf): void {
    const start = Math.max(this.settled, this.done.length - FARTHEST);
    let at = this.done.findLastIndex((step, index) => index >= start && isOfAgent(step, actor));
    if (at < 0 || at === this.done.length - 1) return;
    const order = [...this.done];
    for (; at < order.length - 1; at++) {
      const [earlier, later] = [order[at], order[at + 1]];
      const steps = swapped(earlier.changes, later.changes, rowOf);
      if (!steps) return;
      order[at] = { ...later, changes: steps.first };
      order[at + 1] = { ...earlier, changes: steps.second };
    }
    this.done = order;
  }

  /** The step that the song is at; null before the first. */
  get last(): Step | null {
    return this.done.at(-1) ?? null;
  }

  /** The step that undo or redo would take. */
  next(way: 'undo' | 'redo'): Step | undefined {
    return (way === 'undo' ? this.done : this.undone).at(-1);
  }

  /** How many steps lead to where the song was at a step; undefined when they are no longer known. */
  countTo(step: Step | null): number | undefined {
    if (step === null) return this.trimmed ? undefined : 0;
    const index = this.done.indexOf(step);
    return index < 0 ? undefined : index + 1;
  }

  undo(): Step | undefined {
    const step = this.done.pop();
    if (step) this.undone.push(step);
    this.settled = this.done.length;
    return step;
  }

  redo(): Step | undefined {
    const step = this.undone.pop();
    if (step) this.done.push(step);
    this.settled = this.done.length;
    return step;
  }

  /** Oldest first, then what was taken back in the order in which it would come again. */
  items(): HistoryItem[] {
    const item = (undone: boolean) => (step: Step) => ({
      label: step.label,
      actor: actorOf(step.actor),
      undone,
      time: step.time,
    });
    return [...this.done.map(item(false)), ...this.undone.toReversed().map(item(true))];
  }

  /** A text that `read` understands, as long as the song is as it is now. */
  write(): string {
    const lines = (steps: readonly Step[]) => `[\n${steps.map(lineOf).join(',\n')}\n]`;
    return `"done": ${lines(this.done)},\n"undone": ${lines(this.undone)}`;
  }

  /** Takes over stored steps. Throws, and has none, when one of them would leave something that is no song. */
  read({ done, undone }: StoredHistory, store: Store): void {
    const rows = new Map<string, object | undefined>();
    const rowOf = (table: TableName, id: string) => {
      const key = `${table}/${id}`;
      return rows.has(key) ? rows.get(key) : store.get(table, id);
    };
    // From the song as it is, each step is known by what its patches make of the rows.
    const walk = (steps: readonly StoredStep[], way: 'undo' | 'redo') =>
      steps.toReversed().map(({ undo, redo, label, actor, time }): Step => {
        const patched = apply(way === 'undo' ? undo : redo, rowOf);
        const changes = [...patched].map(([key, to]): RowChange => {
          const table = key.slice(0, key.indexOf('/')) as TableName;
          const id = key.slice(table.length + 1);
          const from = rowOf(table, id);
          const [before, after] = way === 'undo' ? [to, from] : [from, to];
          return { table, id, ...(before && { before }), ...(after && { after }) };
        });
        for (const [key, row] of patched) rows.set(key, row);
        for (const { table, id } of changes)
          if (!isUsable(table, id, rowOf(table, id), rowOf)) throw new Error(`${way} breaks ${table}/${id}`);
        return { label: String(label), actor: String(actor), time: Number(time), changes };
      });
    const earlier = walk(done, 'undo').reverse();
    rows.clear();
    this.undone = walk(undone, 'redo').reverse();
    this.done = earlier;
  }
}

interface StoredStep {
  label: string;
  actor: string;
  time: number;
  undo: RowPatch[];
  redo: RowPatch[];
}

export interface StoredHistory {
  done: StoredStep[];
  undone: StoredStep[];
}

const lines = new WeakMap<Step, string>();

/** Steps never change, so each is put into words once. */
function lineOf(step: Step): string {
  const known = lines.get(step);
  if (known) return known;
  const { label, actor, time, changes } = step;
  const stored: StoredStep = { label, actor, time, undo: patchesOf(changes, 'undo'), redo: patchesOf(changes, 'redo') };
  const line = JSON.stringify(stored);
  lines.set(step, line);
  return line;
}

/** What patches make of rows; undefined for a row that they delete. */
export function apply(
  patches: readonly RowPatch[],
  rowOf: (table: TableName, id: string) => object | undefined,
): Map<string, object | undefined> {
  const rows = new Map<string, object | undefined>();
  for (const patch of patches) {
    const key = `${patch.table}/${patch.id}`;
    if (patch.op === 'insert') rows.set(key, patch.row);
    else if (patch.op === 'delete') rows.set(key, undefined);
    else {
      const row = rows.has(key) ? rows.get(key) : rowOf(patch.table, patch.id);
      const { [patch.field]: _, ...others } = (row ?? {}) as Record<string, unknown>;
      rows.set(key, patch.value === null ? others : { ...others, [patch.field]: patch.value });
    }
  }
  return rows;
}
