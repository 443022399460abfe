import { randomUUID } from 'node:crypto';
import type { AgentEvent } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';

/** What only a page can do for a conversation, until one has done it. */
interface Work {
  id: string;
  key: string;
  event: AgentEvent;
  /** Until that is open, no page can do it. */
  library: string;
  /** The page that is to do it. */
  page?: AppWindow | undefined;
  /** That page is at it. */
  isTaken?: boolean;
}

export interface PageWorkPorts {
  send(page: AppWindow, work: Pick<Work, 'id' | 'key' | 'event'>): void;
  libraryOf(key: string): string;
  openLibrary(): string;
  /** Whether a page can be reached, and may do such things. */
  isThere(page: AppWindow): boolean;
  /** The page that is to take the place of one that is not. */
  heir(): AppWindow | undefined;
  /** It does what it hears of and tells nobody. */
  isSilent(page: AppWindow): boolean;
}

/**
 * Has one page do what only a page can, and another one where that has gone or can't be reached. A page asks before it
 * begins, since it may hear of something late, and tells when it is done.
 */
export function createPageWork({ send, libraryOf, openLibrary, isThere, heir, isSilent }: PageWorkPorts) {
  const all = new Map<string, Work>();
  const watched = new WeakSet<AppWindow>();
  const isOf = (work: Work, key: string) => work.key === key && work.library === libraryOf(key);
  const isOpen = ({ library }: Work) => library === openLibrary();

  function give(work: Work, page: AppWindow | undefined): void {
    Object.assign(work, { page, isTaken: false });
    if (!page || page.isDestroyed()) return;
    if (!watched.has(page)) page.on('closed', look);
    watched.add(page);
    send(page, work);
    if (isSilent(page)) all.delete(work.id);
  }

  /** Finds another page for what nobody does. */
  function look(): void {
    for (const work of all.values()) {
      if (!isOpen(work)) Object.assign(work, { page: undefined, isTaken: false });
      const { page, isTaken } = work;
      // One that is at it goes on once its line is back.
      if (page && (isTaken ? !page.isDestroyed() : isThere(page))) continue;
      const next = isOpen(work) ? heir() : undefined;
      if (next) give(work, next);
    }
  }

  return {
    look,
    leave(asker: AppWindow | undefined, key: string, event: AgentEvent, id: string = randomUUID()): void {
      const work: Work = { id, key, event, library: libraryOf(key) };
      all.set(id, work);
      // Also where it can't be reached: it then sees later that its turn is over.
      if (isOpen(work)) give(work, asker);
      look();
    },
    /** Whether a page is to do it, and has not begun yet. */
    take(page: number, id: string): boolean {
      const work = all.get(id);
      if (!work || work.isTaken || work.page?.id !== page) return false;
      work.isTaken = true;
      return true;
    },
    done: (id: string): void => void all.delete(id),
    /** For a page that has just loaded. */
    repeat(page: number): void {
      for (const work of all.values()) if (work.page?.id === page) give(work, work.page);
      look();
    },
    isLeft: (key: string): boolean => [...all.values()].some((work) => isOf(work, key)),
    /** What follows a turn also follows the next one, but for a question that nobody has got. */
    turnBegins(key: string): void {
      for (const work of all.values()) {
        const { id, event, isTaken } = work;
        if (isOf(work, key) && event.type === 'done' && !isTaken && !('withheld' in event)) all.delete(id);
      }
    },
    forget(key: string): void {
      for (const [id, work] of all) if (isOf(work, key)) all.delete(id);
    },
  };
}
