// Pi's session files: JSON lines whose entries form a tree. The last line is the current position.
import type { BranchMessage, BranchNode, BranchTree, PiTarget } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { shownCall } from '../mcp-tools/index.ts';
import {
  blocksOf,
  isUserTurn,
  type Message,
  summarizedTurns,
  type TextBlock,
  textOf,
  type UserMessage,
} from '../messages/index.ts';
import { withoutSkill } from '../skills/index.ts';
import { attachRecords, recordsIn } from '../tiered/index.ts';

interface Entry {
  type: string;
  id: string;
  parentId?: string | null;
  message?: Message;
  summary?: string;
  firstKeptEntryId?: string;
  /** Of a `context_edit`, which hides its target from the model when `replacement` is null. */
  targetId?: string;
  replacement?: unknown;
}

const CARRIED = ['user', 'assistant', 'toolResult'];
const NODE_TEXT = 80;

const hex = (digits: number) =>
  Array.from({ length: digits }, () => Math.floor(Math.random() * 16).toString(16)).join('');
const uuid = () => [hex(8), hex(4), `4${hex(3)}`, `a${hex(3)}`, hex(12)].join('-');
const linesOf = (entries: object[]) => entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');

/** A line that a crash has torn is skipped, as Pi skips it. */
function read(text: string): { headers: Entry[]; entries: Entry[] } {
  const all = text.split('\n').map(parseJson).filter(isRecord) as unknown as Entry[];
  return {
    headers: all.filter(({ type }) => type === 'session'),
    entries: all.filter(({ type }) => type !== 'session'),
  };
}

function branchOf(entries: Entry[]): Entry[] {
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const branch = new Set<Entry>();
  for (let at = entries.at(-1); at && !branch.has(at); at = byId.get(at.parentId ?? '')) branch.add(at);
  return [...branch].reverse();
}

const isUser = ({ type, message }: Entry) => type === 'message' && message !== undefined && isUserTurn(message);

/** As the user typed it, and without the summary that rides on the first turn after it. */
const wordsOf = (message: Message): string =>
  withoutSkill(textOf(message.lumivane?.summary ? { content: blocksOf(message).slice(1) } : message));

function summaryAlone(message: Message): Message[] {
  const { summary } = message.lumivane ?? {};
  return summary ? [{ ...message, content: blocksOf(message).slice(0, 1), lumivane: { summary } } as Message] : [];
}

/** Without the failed replies that Pi has asked for again. */
function messagesIn(entries: Entry[], branch = entries): Message[] {
  const edits = branch.filter(({ type, replacement }) => type === 'context_edit' && replacement === null);
  const hidden = new Set(edits.map(({ targetId }) => targetId));
  return entries.flatMap(({ type, id, message }) =>
    type === 'message' && message && CARRIED.includes(message.role) && !hidden.has(id) ? message : [],
  );
}

function findUser(branch: Entry[], targets: readonly PiTarget[]): Entry | undefined {
  const turns = branch.filter(isUser);
  return targets
    .values()
    .map(({ text, after }) => turns.filter(({ message }) => wordsOf(message!).includes(text)).at(-1 - after))
    .find(Boolean);
}

function entriesOf(messages: readonly Message[], idAt: (position: number) => string | null, now: Date) {
  const timestamp = now.toISOString();
  return messages
    .filter(({ role }) => CARRIED.includes(role))
    .map(({ lumivane: { nudge, relay, summary } = {}, ...fields }, at) => {
      const kept = { ...(nudge && { nudge }), ...(relay && { relay }), ...(summary && { summary }) };
      const marks = Object.keys(kept).length > 0 && { lumivane: kept };
      const message = { ...fields, timestamp: fields.timestamp ?? now.getTime(), ...marks };
      return { type: 'message', id: idAt(at + 1), parentId: idAt(at), timestamp, message };
    });
}

export function toPiSession(messages: readonly Message[], cwd: string, now = new Date()): string {
  const idAt = (position: number) => (position > 0 ? position.toString(16).padStart(8, '0') : null);
  const header = { type: 'session', version: 3, id: uuid(), timestamp: now.toISOString(), cwd };
  return linesOf([header, ...entriesOf(messages, idAt, now)]);
}

/** Appended to the session, these messages follow its current position. */
export function linesAfter(text: string, messages: readonly Message[], now = new Date()): string {
  const ids = [read(text).entries.at(-1)?.id ?? null, ...messages.map(() => hex(8))];
  return linesOf(entriesOf(messages, (position) => ids[position]!, now));
}

/**
 * The current branch as the model has it. `seedTurns` were summarised before the conversation came to Pi; a session that
 * marks its summary tells so itself.
 */
export function fromPiSession(text: string, seedTurns = 0): Message[] {
  const branch = branchOf(read(text).entries);
  const compaction = branch.findLast(({ type }) => type === 'compaction');
  if (!compaction) return messagesIn(branch);

  const firstKept = Math.max(
    0,
    branch.findIndex(({ id }) => id === compaction.firstKeptEntryId),
  );
  const kept = messagesIn(branch.slice(firstKept), branch);
  const turns = (summarizedTurns(messagesIn(branch)) || seedTurns) + branch.slice(0, firstKept).filter(isUser).length;
  const body = compaction.summary ?? '';
  const summary = { text: body, body, turns, at: Date.now(), read: [], modified: [] };
  const block: TextBlock = { type: 'text', text: body };
  const first: UserMessage =
    kept[0]?.role === 'user' ? (kept.shift() as UserMessage) : { role: 'user', content: [], timestamp: Date.now() };
  const content = typeof first.content === 'string' ? [{ ...block, text: first.content }] : first.content;
  return [{ ...first, content: [block, ...content], lumivane: { ...first.lumivane, summary } }, ...kept];
}

/** The current branch with the automatic folds of tiered compaction on its messages. */
export const withPiFolds = (text: string): Message[] =>
  attachRecords(fromPiSession(text), recordsIn(branchOf(read(text).entries)));

/** The current branch up to the target; null when none is found. */
export function cutPiSession(text: string, targets: readonly PiTarget[]): string | null {
  const { headers, entries } = read(text);
  const branch = branchOf(entries);
  const target = findUser(branch, targets);
  if (!target) return null;
  const summary = summaryAlone(target.message!).map((message) => ({ ...target, message }));
  return linesOf([...headers, ...branch.slice(0, branch.indexOf(target)), ...summary]);
}

/** With these fields of its header changed; all other lines stay as they are. */
export const withHeader = (text: string, fields: object): string =>
  text.replace(/^.*/, (header) => JSON.stringify({ ...Object(parseJson(header)), ...fields }));

export const forkPiSession = (text: string, targets: readonly PiTarget[]): string =>
  withHeader(cutPiSession(text, targets) ?? text, { id: uuid() });

/** Appended to a session, it makes this entry the current position; null is the very beginning. */
export const leafLine = (parentId: string | null, now = new Date()): string =>
  linesOf([
    { type: 'custom', id: hex(8), parentId, timestamp: now.toISOString(), customType: 'lumivane-leaf', data: {} },
  ]);

/**
 * Appended to a session, it leads back to the branch on which these messages end; empty where the session is on it, or
 * never had them.
 */
export function returnLine(text: string, messages: readonly Message[], now = new Date()): string {
  const { entries } = read(text);
  const isLast =
    ({ role, timestamp }: Message) =>
    (entry: Entry) =>
      entry.message?.role === role && entry.message.timestamp === timestamp;
  const last = messages.findLast((message) => entries.some(isLast(message)));
  if (!last || branchOf(entries).some(isLast(last))) return '';
  return leafLine(entries.findLast(isLast(last))!.id, now);
}

/**
 * Appended to a session, they take it back to before the target; undefined when none is found. Turns that were summarised
 * before the conversation came to Pi are in no entry, so `recap` tells of those that stay, in case one of them is meant.
 */
export function rewindLines(
  text: string,
  targets: readonly PiTarget[],
  recap?: readonly Message[],
  now = new Date(),
): string | undefined {
  const branch = branchOf(read(text).entries);
  const isSummarized = recap && summarizedTurns(recap) < summarizedTurns(messagesIn(branch));
  const target = isSummarized ? undefined : findUser(branch, targets);
  if (!isSummarized && !target) return undefined;
  const opening = isSummarized ? recap : summaryAlone(target!.message!);
  const leaf = leafLine((opening.length === 0 && target?.parentId) || null, now);
  return leaf + linesAfter(leaf, opening, now);
}

/**
 * Appended to a session that knows the conversation, they make these messages its current branch and leave the others.
 * Undefined where it knows none of them.
 */
export function carryOnLines(text: string, messages: readonly Message[], now = new Date()): string | undefined {
  const { entries } = read(text);
  const carried = messages.filter(({ role }) => CARRIED.includes(role));
  const entryOf = ({ role, timestamp }: Message) =>
    entries.findLast(({ message }) => message?.role === role && message.timestamp === timestamp);
  const last = carried.findLastIndex(entryOf);
  if (last < 0) return undefined;
  const summary = carried.findLast(({ lumivane }) => lumivane?.summary)?.lumivane?.summary?.text;
  if (summary && !text.includes(JSON.stringify(summary).slice(1, -1))) {
    // What was summed up elsewhere must not come back in full.
    const start = leafLine(null, now);
    return start + linesAfter(start, carried, now);
  }
  const { id } = entryOf(carried[last]!)!;
  const leaf = tipOf(text) === id ? '' : leafLine(id, now);
  return leaf + linesAfter(leaf || text, carried.slice(last + 1), now);
}

/** Where the current branch ends: the `tip` of its last node, unless that has been rewound. */
export const tipOf = (text: string): string | undefined =>
  branchOf(read(text).entries).findLast(({ type }) => type === 'message')?.id;

export function treeOf(text: string): BranchTree {
  const { entries } = read(text);
  const current = new Set(branchOf(entries));
  const nodes = new Map<string, BranchNode>();
  /** By entry, the nearest node at or above it. Parents stand before their children. */
  const nearest = new Map<string, BranchNode | undefined>();
  const newest = new Map<BranchNode, number>();
  for (const [at, entry] of entries.entries()) {
    const { id, parentId, message, type } = entry;
    const above = nearest.get(parentId ?? '');
    if (isUser(entry)) {
      const words = wordsOf(message!).slice(0, NODE_TEXT);
      nodes.set(id, { id, parent: above?.id ?? null, text: words, tip: id, on: current.has(entry) });
    }
    const node = nodes.get(id) ?? above;
    nearest.set(id, node);
    if (node && type === 'message') newest.set(node, at);
  }
  for (const node of [...nodes.values()].reverse()) {
    node.tip = entries[newest.get(node)!]!.id;
    const parent = nodes.get(node.parent ?? '');
    if (parent) newest.set(parent, Math.max(newest.get(parent)!, newest.get(node)!));
  }
  const parents = new Set(nodes.values().map(({ parent }) => parent));
  return { nodes: [...nodes.values()], branches: 1 + nodes.size - parents.size };
}

/** The current branch as the chat shows it, compacted parts included. */
export function uiOf(text: string): BranchMessage[] {
  const messages = messagesIn(branchOf(read(text).entries));
  const failed = new Set(
    messages.map((message) => message.role === 'toolResult' && message.isError && message.toolCallId),
  );
  const view: BranchMessage[] = [];
  for (const message of messages) {
    if (isUserTurn(message)) view.push({ role: 'user', text: wordsOf(message), tools: [] });
    if (message.role !== 'assistant') continue;
    if (view.at(-1)?.role !== 'assistant') view.push({ role: 'assistant', text: '', tools: [] });
    const answer = view.at(-1)!;
    answer.text = [answer.text, textOf(message)].filter(Boolean).join('\n\n');
    for (const block of message.content) {
      if (block.type !== 'toolCall') continue;
      const { name, args } = shownCall([], block.name, block.arguments);
      const status = failed.has(block.id) ? 'err' : 'ok';
      const at = answer.text.length;
      answer.tools.push({ id: block.id ?? '', name, status, at, ...(isRecord(args) && { args }) });
    }
  }
  return view;
}
