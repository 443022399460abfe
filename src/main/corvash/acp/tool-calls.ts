// An agent's tool calls under the names of our own tools. The protocol leaves their input to each agent.
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { clip } from '../permissions/index.ts';
import { redactOutput } from '../secrets/index.ts';
import { recordOf, recordsOf, textOf } from '../streams/index.ts';

/** As far as it is known: an update or a request may carry any part of it. */
export type AcpToolCall = JsonRecord;

const PATH_KEYS = [
  ...['path', 'file_path', 'filePath', 'TargetFile', 'AbsolutePath', 'absolute_path'],
  ...['file', 'target', 'source', 'destination'],
];
const COMMAND_KEYS = ['command', 'CommandLine', 'commandLine', 'cmd', 'script'];
const TOOL_KEYS = ['tool', 'toolName', 'tool_name', 'function', 'method'];
const AGENT_KEYS = [
  ...['subagent_type', 'subagentType', 'agent_name', 'agentName', 'subagent_name', 'subagentName'],
  ...['subagent', 'agent', 'name', 'role', 'AgentName', 'Name'],
];
const TASK_KEYS = [
  ...['description', 'task_description', 'taskDescription', 'task', 'prompt', 'instruction', 'instructions'],
  ...['objective', 'goal', 'query', 'message', 'Description', 'Task', 'Prompt'],
];
const RESULT_KEYS = ['summary', 'result', 'output', 'text', 'content', 'message', 'response'];

/** Their titles quote a file's name, a pattern or an address, in which any word may stand. */
const NEVER_SUBAGENT: unknown[] = ['read', 'edit', 'delete', 'move', 'search', 'fetch'];
const OWN_TOOL =
  /^(?:Run\s+)?mcp__?(lumivane_kvr[A-Za-z\d]+)__?(show_widget|read_widget_guide|(?:app|tessik)_[a-z\d_]+)$/;

/** The first of these members that holds a text, or a list of words. */
function firstWords(record: unknown, keys: string[]): string[] {
  const lists = keys.map((key) => recordOf(record)[key]).map((value) => (value === '' ? [] : [value].flat()));
  return (lists.find((list) => list.length > 0 && list.every((word) => typeof word === 'string')) ?? []) as string[];
}

export const firstText = (record: unknown, keys: string[]): string => firstWords(record, keys).join(' ');

const contentOf = ({ content }: AcpToolCall) => recordsOf([content].flat());

export const diffsOf = (call: AcpToolCall): JsonRecord[] => contentOf(call).filter(({ type }) => type === 'diff');

export const isNewFile = ({ oldText }: JsonRecord): boolean => oldText === null || oldText === undefined;

export function acpPaths(call: AcpToolCall): string[] {
  const input = recordOf(call.rawInput);
  const placed = [...recordsOf(call.locations), ...diffsOf(call)].map(({ path }) => path);
  return [...new Set([...placed, ...PATH_KEYS.map((key) => input[key])].map(textOf).filter(Boolean))];
}

/** What the call edits. A diff says so whatever the agent calls its tool. */
export function acpEdits(call: AcpToolCall): string[] {
  const isEdit = call.kind === 'edit' || call.kind === 'move' || call.kind === 'delete';
  return isEdit ? acpPaths(call) : diffsOf(call).flatMap(({ path }) => textOf(path) || []);
}

/** One text for a command line; several for a program and its arguments. */
export const commandWords = (call: AcpToolCall): string[] => firstWords(call.rawInput, COMMAND_KEYS);

export const acpCommand = (call: AcpToolCall): string => commandWords(call).join(' ');

function acpSubagent({ title, kind, rawInput }: AcpToolCall): { name: string; desc: string } | null {
  const input = recordOf(rawInput);
  // A command's title quotes the command.
  const named = kind === 'execute' && firstText(input, COMMAND_KEYS) ? '' : title;
  const isNamed = [named, kind, firstText(input, TOOL_KEYS)].some((text) => /sub[_\s-]?agent/i.test(textOf(text)));
  if (NEVER_SUBAGENT.includes(kind) || !(isNamed || 'subagent_type' in input || 'subagentType' in input)) return null;
  const desc = redactOutput(firstText(input, TASK_KEYS)).replace(/\s+/g, ' ').trim();
  return { name: firstText(input, AGENT_KEYS).slice(0, 60), desc: clip(desc, 200) };
}

/** Only for showing a call: a title proves nothing. */
function kvrMcpName(title: string): string | null {
  const [, server, tool] = OWN_TOOL.exec(title.trim()) ?? [];
  return server ? `mcp__${server}__${tool}` : null;
}

interface ToolInfo {
  name: string;
  args: JsonRecord;
}

/** What the call's kind alone makes of it. Null for a step of thinking. */
export function infoByKind(call: AcpToolCall): ToolInfo | null {
  const [title, paths] = [textOf(call.title), acpPaths(call)];
  const [path = ''] = paths;
  const given = (...keys: string[]) => firstText(call.rawInput, keys) || title;
  switch (call.kind) {
    case 'think':
      return null;
    case 'read':
      return { name: 'read_file', args: { path } };
    case 'edit':
      return { name: diffsOf(call).slice(0, 1).some(isNewFile) ? 'write_file' : 'edit_file', args: { path } };
    case 'move':
      return { name: 'edit_file', args: { path } };
    case 'delete':
      return { name: 'bash', args: { command: ['rm', ...paths].join(' '), description: title } };
    case 'execute':
      return { name: 'bash', args: { command: acpCommand(call) || title, description: title } };
    case 'search':
      return { name: 'grep', args: { pattern: given('pattern', 'query', 'Query', 'regex'), ...(path && { path }) } };
    case 'fetch':
      return { name: 'web_fetch', args: { url: given('url', 'Url', 'URL') } };
    default:
      return { name: title || textOf(call.kind) || 'tool', args: recordOf(call.rawInput) };
  }
}

/** Null for a call that is never shown. */
export function acpToolInfo(call: AcpToolCall): ToolInfo | null {
  const subagent = acpSubagent(call);
  if (subagent) {
    const { name, desc } = subagent;
    return {
      name: 'task',
      args: { description: desc || name || tx('子 agent'), ...(name && { subagent_type: name }) },
    };
  }
  const own = kvrMcpName(textOf(call.title));
  return own ? { name: own, args: recordOf(call.rawInput) } : infoByKind(call);
}

export function acpResultText(call: AcpToolCall): string {
  const blocks = contentOf(call).map((item) => (item.type === 'content' ? recordOf(item.content) : item));
  const texts = blocks.flatMap(({ type, text }) => (type === 'text' && textOf(text)) || []);
  return texts.join('\n\n') || textOf(call.rawOutput) || firstText(call.rawOutput, RESULT_KEYS);
}
