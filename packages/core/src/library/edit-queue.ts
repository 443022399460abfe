import { NotReadError, type Unread } from './errors.ts';
import { Turns } from './turns.ts';

/** What work has come to, or what it has to wait for: the work before it, when nothing is `lacking`. */
type Outcome<Result> = { result: Result } | { lacking: NotReadError | undefined };

/**
 * Runs edits, undo, redo and whatever rewrites cards one after another, as they were asked for. What needs a part of the
 * library that has yet to be read waits for that, and all that follows waits behind it.
 */
export class EditQueue {
  private readonly turns = new Turns();
  private readonly read: (unread: Unread) => Promise<void>;
  /** The last of those that wait for the library. */
  private waiting: Promise<unknown> | undefined;

  constructor(read: (unread: Unread) => Promise<void>) {
    this.read = read;
  }

  /** `work` fails with a `NotReadError` before it has changed anything. It may `overtake` what waits for the library. */
  async take<Result>(work: () => Promise<Result>, overtake = false): Promise<Result> {
    const turn = await this.turns.take('', async () => {
      const isNext = overtake || !this.waiting;
      const outcome: Outcome<Result> = isNext ? await attempt(work) : { lacking: undefined };
      // In an object, or this turn would wait for it.
      return 'result' in outcome ? outcome : { later: this.wait(work, outcome.lacking) };
    });
    return 'later' in turn ? turn.later : turn.result;
  }

  private wait<Result>(work: () => Promise<Result>, lacking: NotReadError | undefined): Promise<Result> {
    const later = this.finish(work, this.waiting, lacking);
    const end = () => {
      if (this.waiting === later) this.waiting = undefined;
    };
    this.waiting = later;
    later.then(end, end);
    return later;
  }

  private async finish<Result>(
    work: () => Promise<Result>,
    before: Promise<unknown> | undefined,
    lacking: NotReadError | undefined,
  ): Promise<Result> {
    await before?.catch(() => {});
    for (let missing = lacking; ; ) {
      if (missing) await this.read(missing.unread);
      const outcome = await this.turns.take('', () => attempt(work));
      if ('result' in outcome) return outcome.result;
      missing = outcome.lacking;
    }
  }
}

async function attempt<Result>(work: () => Promise<Result>): Promise<Outcome<Result>> {
  try {
    return { result: await work() };
  } catch (error) {
    if (error instanceof NotReadError) return { lacking: error };
    throw error;
  }
}
