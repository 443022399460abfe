import type { BotRun, RunId } from '@lumivane/core/bots';

/** Who goes first when several runs wait for one chat. */
const ORDER = ['closing', 'owner', 'handoff', 'reply', 'routine'];

type Queued = Pick<BotRun, 'id' | 'chatId' | 'origin'>;
type Release = () => void;

const rank = ({ origin }: Queued): number => {
  const place = ORDER.indexOf(origin);
  return place < 0 ? ORDER.length : place;
};

/** Lets one run of each chat work at a time. Different chats don't wait for each other. */
export function createRunQueue() {
  let waiting: { run: Queued; admit(release: Release): void }[] = [];
  const admitted = new Map<RunId, Queued>();

  const isFree = (chatId: string) => [...admitted.values()].every((run) => run.chatId !== chatId);

  function admitNext(): void {
    // The sort is stable, so runs of one rank keep their order.
    for (const entry of waiting.toSorted((a, b) => rank(a.run) - rank(b.run))) {
      const { run, admit } = entry;
      if (!isFree(run.chatId)) continue;
      waiting = waiting.filter((other) => other !== entry);
      admitted.set(run.id, run);
      admit(() => {
        if (admitted.get(run.id) !== run) return;
        admitted.delete(run.id);
        admitNext();
      });
    }
  }

  return {
    /** Resolves with what gives the chat free again. */
    enter(run: Queued): Promise<Release> {
      const { promise, resolve } = Promise.withResolvers<Release>();
      waiting.push({ run, admit: resolve });
      admitNext();
      return promise;
    },
    drop(id: RunId): void {
      const dropped = waiting.filter(({ run }) => run.id === id);
      waiting = waiting.filter(({ run }) => run.id !== id);
      for (const { admit } of dropped) admit(() => {});
    },
    isFree,
    queued: (id: RunId): boolean => waiting.some(({ run }) => run.id === id),
    running: (): RunId[] => [...admitted.keys()],
  };
}
