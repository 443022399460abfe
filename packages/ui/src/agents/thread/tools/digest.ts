/*
 * Sums up what tool calls did to files, for a single message and for a whole conversation. Diffs
 * are parsed once per result and digests made once per message, both held in weak maps that let go
 * with their objects. This relies on results and messages being replaced rather than changed in
 * place; otherwise an old digest would be returned.
 */
import { addUsage } from '@lumivane/ai/metrics';
import type { Usage } from '@lumivane/core/channels';
import type { ChatMessage, ToolCall } from '../../chat/index.ts';
import { type DiffFile, parseUnifiedDiff } from '../diff/unified-diff.ts';
import { joinRoot } from '../paths.ts';
import { actionKindOf } from './kinds.ts';

/** What a diff tells of a file; absent where the call brought none. */
type Change = Partial<Pick<DiffFile, 'kind' | 'added' | 'removed'>>;

export interface FileTouch extends Change {
  path: string;
  /** Id of the call. */
  tool: string;
}

export interface MessageDigest {
  touches: FileTouch[];
  subs: { chip: ToolCall; title: string }[];
  wfs: ToolCall[];
  /** With that of its subagents. */
  usage?: Usage;
}

export interface TouchedFile extends Change {
  path: string;
  turns: string[];
  tools: string[];
}

/** The calls, each followed by those of its subagent. */
export const allCalls = (calls: ToolCall[]): ToolCall[] =>
  calls.flatMap((call) => [call, ...allCalls(call.sub?.tools ?? [])]);

const diffs = new WeakMap<object, DiffFile[]>();

/**
 * Gives out the cached array itself, so callers must not change it.
 */
export function diffOfCall({ kvr }: ToolCall): DiffFile[] {
  if (!kvr?.diff) return [];
  if (!diffs.has(kvr)) diffs.set(kvr, parseUnifiedDiff(kvr.diff));
  return diffs.get(kvr)!;
}

function touchesOf(call: ToolCall): FileTouch[] {
  const tool = call.id;
  const files = diffOfCall(call);
  // When the diff covers a single file, the call's own path replaces the one in the diff; with
  // several files each keeps its own.
  const place = files.length === 1 && call.path ? { path: call.path } : {};
  if (call.kvr?.diff) return files.map(({ hunks: _, ...file }) => ({ ...file, ...place, tool }));
  // Without a diff, only a write or edit that hasn't failed counts, and nothing is known of its
  // lines.
  const kind = actionKindOf(call.name);
  const path = call.path || call.detail;
  return (kind === 'write' || kind === 'edit') && call.status !== 'err' && path ? [{ path, tool }] : [];
}

const digests = new WeakMap<ChatMessage, MessageDigest>();

/** Computed once for each message object. */
export function messageDigest(message: ChatMessage): MessageDigest {
  let digest = digests.get(message);
  if (digest) return digest;
  const calls: ToolCall[] = message.tools;
  // A workflow with a sub counts here for usage, but is left out of subs.
  const tasks = calls.filter(({ sub }) => sub);
  digest = {
    touches: allCalls(calls).flatMap(touchesOf),
    subs: tasks
      .filter(({ name }) => name !== 'workflow')
      .map((chip) => ({ chip, title: chip.detail || chip.sub?.kind || chip.name })),
    wfs: calls.filter(({ wf }) => wf),
    usage:
      message.role === 'assistant'
        ? tasks.reduce((sum, { sub }) => addUsage(sum, sub?.usage), message.usage)
        : undefined,
  };
  digests.set(message, digest);
  return digest;
}

const addOnce = (list: string[], item: string | undefined) => item && !list.includes(item) && list.push(item);

/** The files that a conversation changed: those of its calls, latest first, then those in its `changed` list. */
export function chatFileTouches(session: {
  messages: ChatMessage[];
  root?: string;
  changed?: string[];
}): TouchedFile[] {
  const files = new Map<string, TouchedFile>();
  const lastMessage = new Map<TouchedFile, number>();
  let turn: string | undefined;
  session.messages.forEach((message, index) => {
    // Touches belong to the latest user message with a cp; those before the first such message get
    // no turn.
    if (message.role === 'user' && message.cp) turn = message.cp;
    for (const touch of messageDigest(message).touches) {
      const path = joinRoot(session.root, touch.path);
      const file = files.get(path) ?? { path, turns: [], tools: [] };
      files.set(path, file);
      lastMessage.set(file, index);
      // A file that was added and then updated is still new to the conversation, so it stays
      // "add". Any other later kind wins.
      if (touch.kind && !(file.kind === 'add' && touch.kind === 'update')) file.kind = touch.kind;
      // Sums over calls, not a net change: 5 and then 3 added lines give 8. Stays undefined while
      // no call has told a count.
      if (touch.added !== undefined) file.added = (file.added ?? 0) + touch.added;
      if (touch.removed !== undefined) file.removed = (file.removed ?? 0) + touch.removed;
      addOnce(file.turns, turn);
      addOnce(file.tools, touch.tool);
    }
  });
  // Taken out of the map, so a listed file keeps its history but isn't repeated among the others.
  const listed = (session.changed ?? []).map((path) => {
    const file = files.get(path) ?? { path, turns: [], tools: [] };
    files.delete(path);
    return file;
  });
  // Files last touched in the same message keep the order in which they first appeared, as the
  // sort is stable.
  return [...[...files.values()].sort((a, b) => lastMessage.get(b)! - lastMessage.get(a)!), ...listed];
}
