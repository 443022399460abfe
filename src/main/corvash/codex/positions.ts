// Where a thread is cut. A position is the id of one of Codex's turns.
import { tx } from '@lumivane/core/i18n';
import type { Call } from './protocol.ts';

const TURN_ID = /^[\w.:-]{1,128}$/;
const MAX_PAGES = 50;

export interface ThreadTurn {
  id: string;
  /** A goal's turns and a compaction have no message of the user. */
  isUsers: boolean;
  /** As a compaction is listed. */
  isEmpty: boolean;
}

const notFound = () => new Error(tx('找不到这一轮的位置'));

export function checkPosition(position: string | undefined): void {
  if (position !== undefined && !TURN_ID.test(position)) throw notFound();
}

/** Codex lists the turns of a history that was written for it, but cuts at none of them. */
export const isBroughtIn = (turnId = ''): boolean => /^rollout-\d+$/.test(turnId);

/** The oldest come first. */
export async function listTurns(call: Call, threadId: string): Promise<ThreadTurn[]> {
  const turns: ThreadTurn[] = [];
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES && (page === 0 || cursor); page++) {
    const params = { threadId, limit: 100, sortDirection: 'asc', ...(page > 0 && { cursor }) };
    const { data, nextCursor } = Object(await call('thread/turns/list', params));
    for (const { id, items } of Array.isArray(data) ? data.map(Object) : []) {
      const types = Array.isArray(items) ? items.map((item) => item?.type) : [];
      const isEmpty = types.every((type) => type === 'contextCompaction');
      if (typeof id === 'string') turns.push({ id, isUsers: types.includes('userMessage'), isEmpty });
    }
    cursor = nextCursor;
  }
  return turns;
}

function userTurns(turns: ThreadTurn[], atLeast: number): string[] {
  const ids = turns.filter(({ isUsers }) => isUsers).map(({ id }) => id);
  if (!Number.isInteger(atLeast) || atLeast < 1 || atLeast > ids.length) throw notFound();
  return ids;
}

/** Of a fork that keeps so many of the user's turns. Nothing when it keeps all. */
export function lastKept(turns: ThreadTurn[], count: number): string | undefined {
  const ids = userTurns(turns, count);
  return count < ids.length ? ids[count - 1] : undefined;
}

/**
 * One message may have run as several turns, as a goal does, and its position is that of the last. So what goes begins
 * right behind the kept message, or at the start where the user has said nothing before.
 */
export function firstDropped(turns: ThreadTurn[], cut: { drop?: string; keep?: string; turns?: number }): string {
  const { drop, keep, turns: count = 1 } = cut;
  if (drop === undefined && keep === undefined) return userTurns(turns, count).at(-count)!;
  const [kept = -1, dropped = -1] = [keep, drop].map((position) => turns.findIndex(({ id }) => id === position));
  const next = kept < 0 ? undefined : turns.slice(kept + 1).find(({ id, isEmpty }) => !isEmpty || id === drop);
  if (drop === undefined && !next) throw notFound();
  if (drop === undefined || (next && kept < dropped)) return next!.id;
  const upToDrop = turns.slice(0, dropped + 1);
  return dropped > 0 && upToDrop.every(({ isUsers, isEmpty }) => !isUsers && !isEmpty) ? turns[0]!.id : drop;
}
