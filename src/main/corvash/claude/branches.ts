// Fork and rollback. Both leave the session's file as it is, and give the session with which to go on.
import { tx } from '@lumivane/core/i18n';
import type { KvDeps, ShellImpl, TurnRequest } from '../adapter/index.ts';
import {
  branchToken,
  claudeConfigDir,
  claudeResumeAt,
  parseBranch,
  readClaudeSession,
  type SessionTurn,
  turnsOf,
  writeClaudeCopy,
} from '../transcript/index.ts';

const notFound = () => new Error(tx('找不到这一轮的位置'));
const nothingToFork = () => new Error(tx('这段对话还没有外壳会话，不能分叉'));

/** A turn with background tasks reports a position after each of its replies, so any reply may be one. */
function upTo(turns: SessionTurn[], position: string): SessionTurn[] {
  const index = turns.findIndex(({ replies }) => replies.includes(position));
  if (index < 0) throw notFound();
  const { user, replies } = turns[index]!;
  return [...turns.slice(0, index), { user, replies: replies.slice(0, replies.indexOf(position) + 1) }];
}

/** Where the user's turn with this number stands, counted from 1. */
function indexOfTurn(turns: SessionTurn[], number: number): number {
  const turn = turns.filter(({ user }) => user)[number - 1];
  if (!turn) throw notFound();
  return turns.indexOf(turn);
}

/** A chat's turn has its position behind the answers to its interjections, but begins before them. */
function startOfTurn(turns: SessionTurn[], position: string): number {
  const index = turns.findIndex(({ user, replies }) => user === position || replies.includes(position));
  const start = turns.findLastIndex(({ isInterjection }, at) => at <= index && !isInterjection);
  return start < 0 ? index : start;
}

async function openSession(
  { env }: KvDeps,
  { root, session: text = '', info }: Pick<TurnRequest, 'root' | 'session' | 'info'>,
) {
  const { session, head } = parseBranch(text) ?? { session: text, head: '' };
  const folder = claudeConfigDir(env);
  const rows = await readClaudeSession(folder, root, session);
  if (!rows) throw new Error(tx('找不到这段会话'));
  return {
    turns: head ? upTo(turnsOf(rows), head) : turnsOf(rows),
    /** Empty when none of the turns has a reply. Last turns without one are left out. */
    async branchWith(kept: SessionTurn[]): Promise<string> {
      const position = kept.flatMap(({ replies }) => replies).at(-1);
      if (!position) return '';
      return claudeResumeAt(info.version)
        ? branchToken(session, position)
        : writeClaudeCopy(folder, root, rows, position);
    },
  };
}

export const claudeFork: NonNullable<ShellImpl['fork']> = async (deps, { head, atTurn, ...request }) => {
  if (!request.session) throw nothingToFork();
  const { turns, branchWith } = await openSession(deps, request);
  const count = () => (atTurn === undefined ? turns.length : indexOfTurn(turns, atTurn) + 1);
  const session = await branchWith(head ? upTo(turns, head) : turns.slice(0, count()));
  if (!session) throw nothingToFork();
  return { session };
};

export const claudeRollback: NonNullable<ShellImpl['rollback']> = async (deps, { keep, drop, ...request }) => {
  if (!request.session) throw new Error(tx('这段对话还没有外壳会话，不能回退'));
  const { turns, branchWith } = await openSession(deps, request);
  if (keep) return { session: await branchWith(upTo(turns, keep)) };
  const firstDropped = drop
    ? startOfTurn(turns, drop)
    : turns.length - 1 - indexOfTurn(turns.toReversed(), request.turns);
  // What a summary has swallowed can't be taken out of it.
  if (!turns[firstDropped]?.user) throw notFound();
  return { session: await branchWith(turns.slice(0, firstDropped)) };
};
