// A session file of Claude Code is a tree of rows. The conversation is the branch that ends in its last message.
import { isRecord } from '@lumivane/core/formats';
import type { Row } from './rows.ts';

/** How the user rows begin that Claude Code writes itself. */
const INJECTED =
  /^\s*(?:<(?:command-(?:name|message|args)|local-command-(?:stdout|stderr|caveat)|system-reminder|task-notification|bash-(?:input|stdout|stderr))\b|Caveat:|\[Request interrupted by user[^\]]*\]\s*$)/;

export const SYNTHETIC_MODEL = '<synthetic>';
/** The `entrypoint` of the rows that a transfer wrote. */
export const OUR_ORIGIN = 'lumivane';

export interface SessionTurn {
  /** The uuid of the user's row. A compaction's summary, with the rest of the reply that it cut into, has none. */
  user?: string;
  /** Its positions in order: those of the summary and of its assistant rows. The last is the turn's head. */
  replies: string[];
  /** Said during the turn before it, to which it belongs in the chat. */
  isInterjection?: true;
}

export const messageOf = ({ j }: Row) => (isRecord(j?.message) ? j.message : {});

const leafOf = (rows: Row[]): Row | undefined =>
  rows.findLast(({ type, uuid }) => uuid && (type === 'user' || type === 'assistant'));

const holds = (row: Row, type: string) => [messageOf(row).content].flat().some((block) => Object(block).type === type);

/**
 * Calls that run side by side fork the tree: each result hangs on its own call, and the conversation goes on from the
 * one that came last. This puts the other calls of a reply, and their results, back behind it.
 */
function withParallelCalls(chain: Set<Row>, rows: Row[]): Row[] {
  if (rows.filter(({ uuid }) => uuid).length === chain.size) return [...chain];
  const replyId = (row: Row) => row.type === 'assistant' && row.j?.isSidechain !== true && messageOf(row).id;
  const replies = new Map(rows.map((row) => [row.uuid, replyId(row)]));
  const strays = Map.groupBy(
    rows.filter((row) => row.uuid && !chain.has(row)),
    (row) => replyId(row) || (holds(row, 'tool_result') && replies.get(row.parentUuid)),
  );
  const lastOf = new Map([...chain].map((row) => [replyId(row), row]));
  return [...chain].flatMap((row) => {
    const id = replyId(row);
    return id && lastOf.get(id) === row ? [row, ...(strays.get(id) ?? [])] : [row];
  });
}

/**
 * A compaction may keep the last rows beside its summary. The file leaves them in their old place, and what follows
 * hangs on them; this puts them behind the summary, as Claude Code does when it loads the session.
 */
export function withPreserved(rows: Row[]): Row[] {
  const boundary = rows.findLast(({ j }) => j?.subtype === 'compact_boundary');
  const { headUuid, anchorUuid, tailUuid } = Object(Object(boundary?.j?.compactMetadata).preservedSegment);
  const [head, tail, anchor] = [headUuid, tailUuid, anchorUuid].map((id) =>
    id ? rows.findIndex(({ uuid }) => uuid === id) : -1,
  ) as [number, number, number];
  if (head < 0 || tail < head || anchor <= tail) return rows;
  const hung = (row: Row, parentUuid: string): Row => ({ ...row, parentUuid, j: { ...row.j, parentUuid } });
  return [
    ...rows.slice(0, head),
    ...rows.slice(tail + 1, anchor + 1),
    hung(rows[head]!, anchorUuid),
    ...rows.slice(head + 1, tail + 1),
    ...rows.slice(anchor + 1).map((row) => (row.parentUuid === anchorUuid ? hung(row, tailUuid) : row)),
  ];
}

/** The oldest row comes first. */
export function chainOf(rows: Row[]): Row[] {
  const byUuid = new Map<string | undefined, Row>();
  for (const row of rows.toReversed()) byUuid.set(row.uuid, row);
  const chain = new Set<Row>();
  for (let row = leafOf(rows); row && !chain.has(row); row = row.parentUuid ? byUuid.get(row.parentUuid) : undefined)
    chain.add(row);
  return withParallelCalls(new Set([...chain].reverse()), rows);
}

export function textIn(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  return content.flatMap((block) => (block?.type === 'text' ? String(block.text ?? '') : [])).join('\n');
}

export const isOwnWords = (text: string): boolean => /\S/.test(text) && !INJECTED.test(text);

const isPlainUserRow = ({ type, j }: Row) =>
  type === 'user' && !['isSidechain', 'isMeta', 'isCompactSummary'].some((flag) => j?.[flag] === true);

export const isUserTurn = (row: Row): boolean => isPlainUserRow(row) && isOwnWords(textIn(messageOf(row).content));

/** A slash command or a picture without words is a turn too, once the model has answered it. */
const mayBeAnswered = (row: Row) =>
  isPlainUserRow(row) && (holds(row, 'image') || /^\s*<command-(?:name|message)>/.test(textIn(messageOf(row).content)));

/** Not what Claude Code makes up in the model's place, as after a stop or a failure. */
export const isReply = (row: Row): boolean =>
  row.type === 'assistant' &&
  row.j?.isSidechain !== true &&
  (messageOf(row).model !== SYNTHETIC_MODEL || row.j?.entrypoint === OUR_ORIGIN);

/** Only an interjection brings an id of its own, which Claude Code notes in its row. */
const broughtId = ({ uuid, j }: Row) => j?.promptSource === 'sdk' && j.turnAttributionKey === uuid;

export function turnsOf(rows: Row[], chain = chainOf(rows)): SessionTurn[] {
  const turns: SessionTurn[] = [];
  const wordless = new Set<SessionTurn>();
  for (const row of chain) {
    const turn: SessionTurn = { user: row.uuid!, replies: [], ...(broughtId(row) && { isInterjection: true }) };
    if (row.j?.isCompactSummary === true) turns.push({ replies: [row.uuid!] });
    else if (isReply(row)) turns.at(-1)?.replies.push(row.uuid!);
    else if (isUserTurn(row)) turns.push(turn);
    else if (mayBeAnswered(row) && !holds(row, 'tool_result')) {
      turns.push(turn);
      wordless.add(turn);
    }
  }
  return turns.filter((turn) => turn.replies.length > 0 || !wordless.has(turn));
}
