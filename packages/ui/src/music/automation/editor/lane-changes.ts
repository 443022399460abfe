import type { Command, ControlPointRow } from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { commitGuardedEdit, EDIT_CONFLICT, editErrorText } from '../../edits/index.ts';
import { keyReleased } from '../../keys/index.ts';
import { type LaneEdit, signatureOf } from '../model/index.ts';

type Points = readonly ControlPointRow[];

/** Points on their way to other places. */
interface Move {
  ids: ReadonlySet<string>;
  label: string;
  from: Points;
  to: Points;
}

interface Change {
  edit: LaneEdit;
  /** What must stay as it is for the change to be sent a second time. */
  guard: (points: Points) => unknown;
}

type Send = typeof commitGuardedEdit;

const sayOvertaken = () => useAppStore.getState().showToast(editErrorText({ code: EDIT_CONFLICT, message: '' }));

const isSame = (a: ReadonlySet<string>, b: ReadonlySet<string>) => a.size === b.size && a.isSubsetOf(b);

/**
 * The edits of one lane, one after another. Until the song has them all, the lane shows what they will make of it, and
 * moves that wait become one, and so do those of a held key.
 */
export class LaneChanges {
  #shown: Points | null = null;
  #waiting: (Move | Change)[] = [];
  #running = false;
  readonly #read: () => Points;
  readonly #settled: () => void;
  readonly #send: Send;

  constructor(read: () => Points, settled: () => void, send: Send = commitGuardedEdit) {
    this.#read = read;
    this.#settled = settled;
    this.#send = send;
  }

  points(): Points {
    return this.#shown ?? this.#read();
  }

  /** `base` is the points' signature from when a gesture took hold of them. */
  move(ids: ReadonlySet<string>, to: Points, label: string, base?: string): Promise<void> {
    const from = this.points();
    if (base !== undefined && signatureOf(from, ids) !== base) {
      sayOvertaken();
      return Promise.resolve();
    }
    const last = this.#waiting.at(-1);
    if (last && 'to' in last && isSame(last.ids, ids)) Object.assign(last, { to, label });
    else this.#waiting.push({ ids, label, from, to });
    this.#shown = to;
    return this.#run();
  }

  /** `shown` is the lane as it will be. */
  change(edit: LaneEdit, guard: Change['guard'], shown: Points): Promise<void> {
    this.#waiting.push({ edit, guard });
    this.#shown = shown;
    return this.#run();
  }

  async #run(): Promise<void> {
    if (this.#running) return;
    this.#running = true;
    while (this.#waiting.length > 0) {
      if ('to' in this.#waiting[0]) await keyReleased();
      const [next] = this.#waiting.splice(0, 1);
      const done = 'to' in next ? await this.#sendMove(next) : await this.#sendChange(next);
      // What waits was made on top of this one.
      if (!done) this.#waiting = [];
    }
    this.#running = false;
    this.#shown = null;
    this.#settled();
  }

  #sendChange({ edit, guard }: Change): Promise<boolean> {
    return this.#send(edit, () => guard(this.#read()));
  }

  async #sendMove({ ids, label, from, to }: Move): Promise<boolean> {
    const now = this.#read();
    if (signatureOf(now, ids) !== signatureOf(from, ids)) {
      sayOvertaken();
      return false;
    }
    const before = new Map(now.map((point) => [point.id, point]));
    const edits = to.flatMap(({ id, tick, value }) => {
      const point = ids.has(id) && before.get(id);
      if (!point || (point.tick === tick && point.value === value)) return [];
      return [{ pointId: id, ...(point.tick !== tick && { tick }), ...(point.value !== value && { value }) }];
    });
    if (edits.length === 0) return true;
    const commands: Command[] = [{ cmd: 'updatePoints', edits }];
    return this.#send({ commands, label, snapshot: true }, () => signatureOf(this.#read(), ids));
  }
}
