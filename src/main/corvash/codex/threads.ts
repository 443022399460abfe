// What is done to a chat's thread without a turn. None of it touches the project's files.
import type { RolledBack } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { KvDeps, ShellImpl } from '../adapter/index.ts';
import { codexHome, injectViaRpc, readCodexHistoryFile, writeCodexRollout } from '../transcript/index.ts';
import type { Borrowed, Chat, Connections } from './connection.ts';
import { codexGoalClear, codexGoalGet, codexGoalSet, restGoal } from './goals.ts';
import { checkPosition, firstDropped, isBroughtIn, lastKept, listTurns } from './positions.ts';
import type { Call, OpenedThread } from './protocol.ts';
import { ResumeError } from './resume.ts';

/** Said of a thread that a transfer has written, or an older Codex. */
const CANNOT_REVERT = /only supports paginated threads/i;

/**
 * Serves as a handler for rejections. Only a lost thread gets the message for the user; any other
 * error goes on unchanged.
 */
function explainLoss(error: unknown): never {
  throw error instanceof ResumeError && error.kind === 'lost' ? new Error(tx('找不到这段会话')) : error;
}

/**
 * The goal has to rest before the load, because loading a thread with an active goal starts its
 * next turn.
 */
async function loadAtRest({ call, load }: Borrowed, session: string): Promise<void> {
  await restGoal(call, session);
  await load(session);
}

/** The process that makes a thread keeps it locked: end it before the copy is used. */
async function copyThread(call: Call, threadId: string, options: object): Promise<string> {
  const answer = await call<OpenedThread | null>('thread/fork', { threadId, ...options, excludeTurns: true });
  const session = answer?.thread?.id;
  // The answer can be null or lack an id. Failing here keeps an empty session from being taken for
  // a copy.
  if (!session) throw new Error(tx('Codex 没有返回新的会话'));
  return session;
}

/**
 * Cuts in place if Codex can, and otherwise makes a shortened copy. The full copy has to come
 * first, as the revert changes the thread itself. In the second case there is no `former`: the old
 * thread keeps its id and all its turns.
 */
async function cutBefore(call: Call, threadId: string, beforeTurnId: string): Promise<RolledBack> {
  const withGoal = { deferGoalContinuation: true };
  const former = await copyThread(call, threadId, withGoal);
  try {
    await call('thread/revert', { threadId, beforeTurnId });
    return { session: threadId, former };
  } catch (error) {
    // Only the refusal to revert leads to the copy; other errors must not pass for a rollback.
    if (!CANNOT_REVERT.test(String(error))) throw error;
    return { session: await copyThread(call, threadId, { beforeTurnId, ...withGoal }) };
  }
}

/** A new thread of the first `count` messages of the user, with their answers. Without any there is no thread. */
async function writeBeginning({ env }: KvDeps, { root, info }: Chat, threadId: string, count: number) {
  if (count === 0) return { session: '' };
  const { items, meta } = await readCodexHistoryFile(env, threadId);
  if (meta.compactions) throw new Error(tx('找不到这一轮的位置'));
  // This is the first message to go. With a count of 1, the items a, A, b, B are cut before b, and
  // two remain. If no message follows, all items stay.
  const next = items.filter(({ kind }) => kind === 'user')[count];
  // `indexOf` compares objects, not texts, so an earlier message with the same words is not
  // mistaken for this one.
  const kept = next ? items.slice(0, items.indexOf(next)) : items;
  const { session } = await writeCodexRollout({ home: codexHome(env), root, items: kept, version: info.version });
  return { session };
}

/**
 * The four are optional in `ShellImpl`; `Required` makes the compiler insist on each of them here.
 */
type ThreadOps = Required<Pick<ShellImpl, 'fork' | 'rollback' | 'goalOp' | 'injectHistory'>>;

/**
 * Builds the four operations on one way to a connection. Fork and rollback end their process, so
 * that the resulting thread is free for use. A cut inside a brought-in part goes through
 * `writeBeginning`, which writes a new file; other cuts are left to Codex.
 */
export const createThreadOps = ({ withCodexConn }: Connections): ThreadOps => ({
  async fork(deps, { session, head, atTurn, ...chat }) {
    if (!session) throw new Error(tx('这段对话还没有外壳会话，不能分叉'));
    checkPosition(head);
    // The process has to end. The chat's own would take the commands with it that the chat has left running.
    return withCodexConn(deps, { ...chat, sid: `${chat.sid} fork` }, async (conn) => {
      try {
        // A given `head` wins over `atTurn`, and then no turns are listed.
        const isCounted = !head && atTurn !== undefined;
        const lastTurnId = isCounted ? lastKept(await listTurns(conn.call, session), atTurn) : head;
        // The `await` matters: without it the `finally` below would end the process while the file
        // is still being read and written.
        if (isCounted && isBroughtIn(lastTurnId)) return await writeBeginning(deps, chat, session, atTurn);
        return { session: await copyThread(conn.call, session, { lastTurnId }) };
      } finally {
        await conn.end();
      }
    });
  },

  async rollback(deps, { session, drop, keep, turns, ...chat }) {
    if (!session) throw new Error(tx('这段对话还没有外壳会话，不能回退'));
    checkPosition(drop ?? keep);
    return withCodexConn(deps, chat, async (conn) => {
      await loadAtRest(conn, session).catch(explainLoss);
      const listed = await listTurns(conn.call, session);
      const beforeTurnId = firstDropped(listed, { drop, keep, turns });
      // The index among the user's turns is also the number of turns to keep. For a, b, c and
      // "one" with two turns to drop, the cut falls before c, whose index is 2. A turn that is not
      // the user's gives -1 and is left to `cutBefore`.
      const kept = listed.filter(({ isUsers }) => isUsers).findIndex(({ id }) => id === beforeTurnId);
      if (kept >= 0 && isBroughtIn(beforeTurnId)) return writeBeginning(deps, chat, session, kept).finally(conn.end);
      return cutBefore(conn.call, session, beforeTurnId).finally(conn.end);
    });
  },

  async goalOp(deps, { session, op, ...chat }) {
    if (!session) throw new Error(tx('这段对话还没有外壳会话，没有目标'));
    return withCodexConn(deps, chat, async ({ call, load }) => {
      // A function, because it may run twice: at once, and again after the load if the first try
      // fails. Errors of the second try are passed on, while `explainLoss` sees only those of the
      // load.
      const operate = () => {
        if (op === 'pause') return codexGoalSet(call, session, { status: 'paused' });
        return op === 'clear' ? codexGoalClear(call, session) : codexGoalGet(call, session);
      };
      // Loading the thread first would start an active goal's next turn.
      return { goal: await operate().catch(() => load(session).then(operate, explainLoss)) };
    });
  },

  async injectHistory(deps, { session, items, ...chat }) {
    const { root, info } = chat;
    // Without a session there is no thread to add to, so a new one is written straight to a file
    // and no connection is needed.
    if (!session) {
      const home = codexHome(deps.env);
      return { ...(await writeCodexRollout({ home, root, items, version: info.version })), home, mode: 'file' };
    }
    return withCodexConn(deps, chat, async (conn) => {
      await loadAtRest(conn, session);
      // The session stays the same here, as the items are added to the loaded thread.
      return { session, lines: await injectViaRpc(conn.call, session, items, root), mode: 'inject' };
    });
  },
});
