// Reads a session of Claude Code as neutral items.
import { setImmediate } from 'node:timers/promises';
import { isRecord, type JsonRecord, recordsIn } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { statOf } from '../../regular-files/index.ts';
import { type Dropped, emptyDropped, type HistoryItem, type HistoryRead, str } from '../history/index.ts';
import { chainOf, isOwnWords, isReply, isUserTurn, messageOf, textIn, turnsOf, withPreserved } from './claude-chain.ts';
import { parseBranch } from './claude-marker.ts';
import { claudeConfigDir, findClaudeSession, SESSION_ID } from './paths.ts';
import { MAX_BYTES, type Row, readJsonl } from './rows.ts';

const ofType = (content: unknown, wanted: string) => recordsIn(content).filter(({ type }) => type === wanted);
const said = (text: string): HistoryItem[] => (/\S/.test(text) ? [{ kind: 'assistant', text }] : []);

/** A slash command as it was typed. Claude Code records its name and its arguments in tags. */
function typed(text: string): string {
  // The `s` flag lets arguments run over several lines, and a missing tag gives an empty string. A
  // name of `/compact` without arguments thus becomes `/compact` once trimmed.
  const tag = (name: string) => new RegExp(`<command-${name}>(.*?)</command-${name}>`, 's').exec(text)?.[1] ?? '';
  return isOwnWords(text) ? text : `${tag('name')} ${tag('args')}`.trim();
}

/** Gives the items of one row after another, and counts what it leaves behind. `turns` holds the rows that open one. */
function rowReader(dropped: Dropped, turns: Set<string | undefined>): (row: Row) => HistoryItem[] {
  // The ids of the calls read so far. A result is matched against them, so the rows must come
  // oldest first, and a reader serves one session only.
  const calls = new Set<string>();

  // The empty list lets a caller return the skip directly or use it inside a `flatMap`.
  function skip(reason: keyof Dropped): [] {
    dropped[reason]++;
    return [];
  }

  /** The report of a subagent that ran in the background is a loss that the user is told of. */
  const skipOwn = (content: unknown) =>
    skip(/^\s*<task-notification>.*<result>/s.test(textIn(content)) ? 'sidechain' : 'injected');

  function replyBlock({ type, text, id, name, input: given }: JsonRecord, cwd: string): HistoryItem[] {
    if (type === 'thinking' || type === 'redacted_thinking') return skip('thinking');
    if (type === 'text') return said(str(text));
    // Blocks of other kinds, and calls without an id, are left out without being counted.
    if (type !== 'tool_use' || typeof id !== 'string') return [];
    calls.add(id);
    const [tool, input] = [str(name) || 'tool', isRecord(given) ? given : {}];
    const { command } = input;
    // A Bash call keeps its command and folder, but no other field of its input. Other tools, and
    // a Bash call whose command is not a string, keep the whole input.
    const isCommand = tool === 'Bash' && typeof command === 'string';
    return [{ kind: 'call', id, tool, ...(isCommand ? { shell: { command, ...(cwd && { cwd }) } } : { input }) }];
  }

  function result({ tool_use_id: id, content, is_error: failed }: JsonRecord): HistoryItem[] {
    if (typeof id !== 'string') return [];
    // Counted before the check for an orphan, so an orphaned result with a picture adds to both
    // counts.
    dropped.imagesDropped += ofType(content, 'image').length;
    if (!calls.has(id)) return skip('orphanResults');
    return [{ kind: 'result', id, text: textIn(content), ...(failed === true && { isError: true }) }];
  }

  function userItem(content: unknown): HistoryItem {
    const images = ofType(content, 'image').flatMap(({ source }) => {
      const { type, media_type: mediaType, data } = Object(source);
      // Only embedded data can become a data URL. A picture given by its address is counted as
      // dropped.
      return type === 'base64' && mediaType && data ? [`data:${mediaType};base64,${data}`] : skip('imagesDropped');
    });
    return { kind: 'user', text: typed(textIn(content)), ...(images.length > 0 && { images }) };
  }

  function userRow(row: Row, content: unknown): HistoryItem[] {
    // This comes before the turn check. The tag keeps the summary out of the number of turns.
    if (row.j?.isCompactSummary === true) {
      const text = textIn(content);
      return /\S/.test(text) ? [{ kind: 'user', text, tag: 'summary' }] : [];
    }
    if (row.j?.isMeta === true) return skip('injected');
    const results = ofType(content, 'tool_result');
    // A row that opens a turn can also hold results of earlier calls; they go first, so that they
    // stay behind their calls.
    if (turns.has(row.uuid)) return [...results.flatMap(result), userItem(content)];
    // A slash command that got no answer opens no turn and ends here, counted as injected.
    return results.length > 0 ? results.flatMap(result) : skipOwn(content);
  }

  return (row) => {
    const { content } = messageOf(row);
    // Tested before the row's type, so a subagent's questions and replies are both counted here.
    if (row.j?.isSidechain === true) return skip('sidechain');
    if (row.type === 'user') return userRow(row, content);
    if (row.type === 'assistant') {
      if (!isReply(row)) return skip('injected');
      if (!Array.isArray(content)) return said(str(content));
      return recordsIn(content).flatMap((block) => replyBlock(block, str(row.j?.cwd)));
    }
    // What the user says while a tool runs is recorded in this form only.
    const { type, prompt, isMeta } = Object(row.j?.attachment);
    if (type !== 'queued_command') return [];
    return isMeta !== true && isOwnWords(textIn(prompt)) ? [userItem(prompt)] : skipOwn(prompt);
  };
}

/**
 * `chain` must be made from these same `rows`. The items come from the chain, while the other rows
 * serve to detect a branch or a compaction.
 */
export function claudeHistory(rows: Row[], modifiedAt?: number, chain = chainOf(rows)): HistoryRead {
  const dropped = emptyDropped();
  const read = rowReader(dropped, new Set(turnsOf(rows, chain).map(({ user }) => user)));
  const items = chain.flatMap((row) => {
    // A missing or unreadable timestamp parses to NaN, and the items of that row then carry no
    // time.
    const at = Date.parse(str(row.j?.timestamp));
    return read(row).map((item) => (Number.isNaN(at) ? item : { ...item, at }));
  });

  // The oldest row on the chain that has the field decides, so a session continued under a newer
  // version reports the older one.
  const first = (field: string) => str(chain.find(({ j }) => str(j?.[field]))?.j?.[field]) || undefined;
  // Looks through all rows, so a boundary that lies off the chain counts too.
  const compacted = rows.some(({ j }) => j?.subtype === 'compact_boundary' || j?.isCompactSummary === true);
  // Parallel calls of a reply are already back on the chain, so they do not look like a branch.
  // Off the chain, only a user's turn or a reply makes one.
  const onChain = new Set(chain.map(({ uuid }) => uuid));
  // What lies before a compaction is no branch.
  const branched = rows
    .slice(compacted ? rows.indexOf(chain[0]!) : 0)
    .some((row) => row.uuid && !onChain.has(row.uuid) && (isUserTurn(row) || isReply(row)));
  const facts = { version: first('version'), cwd: first('cwd'), session: first('sessionId'), modifiedAt };
  const meta = {
    ...Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined)),
    ...(branched && { branched }),
    ...(compacted && { compactedSession: compacted }),
    turns: items.filter((item) => item.kind === 'user' && item.tag !== 'summary').length,
  };
  return { items, dropped, meta };
}

/** The windows get their turn between its steps, each of which takes a while in a long session. */
export async function claudeHistoryInSteps(rows: Row[], modifiedAt?: number): Promise<HistoryRead> {
  // The argument is worked out first; the pause comes after it and hands the result on. The same
  // holds for the step below.
  const chain = await setImmediate(chainOf(rows));
  return setImmediate(claudeHistory(rows, modifiedAt, chain));
}

/**
 * Gives the active chain alone, up to and including `head`. A position on another branch is not
 * found and throws, and rows off the chain are gone, so a cut history reports no branch.
 */
function upTo(rows: Row[], head: string): Row[] {
  const chain = chainOf(rows);
  const end = chain.findIndex(({ uuid }) => uuid === head);
  if (end < 0) throw new Error(tx('找不到这一轮的位置'));
  return chain.slice(0, end + 1);
}

/** `text` is a session's id, or the marker of a fork that has had no turn yet. */
export async function readClaudeHistoryFile(env: NodeJS.ProcessEnv, root: string, text: string): Promise<HistoryRead> {
  if (!text) throw new Error(tx('这段对话还没有外壳会话，没有可转接的历史'));
  // `abcd1234@` has an empty head and reads the whole session, as the plain id `abcd1234` does.
  const { session, head } = parseBranch(text) ?? { session: text, head: '' };
  // Text that does not fit the id pattern is not looked up, and ends in the same error as an
  // unknown session.
  const file = SESSION_ID.test(session) && findClaudeSession(claudeConfigDir(env), root, session);
  const stats = file && statOf(file);
  if (!stats) throw new Error(tx('找不到这段会话'));
  // Checked before the read, so a file that is too large is not loaded first.
  if (stats.size > MAX_BYTES) throw new Error(tx('会话文件太大，读不了'));
  // The kept rows must be in their new place before the chain is walked, or a cut at `head` would
  // follow the old order.
  const all = withPreserved(await readJsonl(file));
  const rows = head ? upTo(all, head) : all;
  const history = await claudeHistoryInSteps(rows, stats.mtimeMs);
  return { ...history, meta: { ...history.meta, file, size: stats.size } };
}
