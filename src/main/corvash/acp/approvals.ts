// An agent's requests go to our permission engine. What can't be made out is refused, not guessed.
import { dirname, resolve } from 'node:path';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { realOf } from '../../workspace/index.ts';
import { folderChange, type Gated, gated } from '../permissions/index.ts';
import { recordOf, recordsOf, textOf } from '../streams/index.ts';
import { CANCELLED, ELICITATION_METHODS, PERMISSION_METHOD, replyIdle } from './client.ts';
import type { Conn } from './connection.ts';
import { type AcpToolCall, acpPaths, commandWords, diffsOf, firstText, infoByKind, isNewFile } from './tool-calls.ts';

const FOLDER_KEYS = ['cwd', 'Cwd', 'workdir', 'workingDirectory', 'working_directory'];

function diffCheck(diff: JsonRecord): Gated {
  const path = textOf(diff.path);
  if (isNewFile(diff)) return gated('write_file', { path }, tx('写入文件'), `${path}\n\n${textOf(diff.newText)}`);
  const marked = (mark: string, text: unknown) => mark + textOf(text).replaceAll('\n', `\n${mark}`);
  const detail = `${path}\n\n${marked('- ', diff.oldText)}\n${marked('+ ', diff.newText)}`;
  return gated('edit_file', { path }, tx('修改文件'), detail);
}

function changeChecks(call: AcpToolCall): Gated[] {
  const [title, isDelete] = [textOf(call.title), call.kind === 'delete'];
  const diffs = isDelete ? [] : diffsOf(call);
  const shown = diffs.filter(({ path }) => textOf(path));
  if (diffs.length > 0 && (call.kind === 'edit' || shown.length === 0)) return shown.map(diffCheck);
  // A move has two ends, and its diff names only one.
  const others = acpPaths(call).filter((path) => !shown.some((diff) => diff.path === path));
  const heading = isDelete ? tx('删除文件') : tx('修改文件');
  return [
    ...shown.map(diffCheck),
    ...others.map((path) => gated('edit_file', { path }, heading, path + (title && `\n\n${title}`))),
  ];
}

const quoted = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`);

function commandChecks(call: AcpToolCall, root: string): Gated[] {
  const words = commandWords(call);
  // Merely joined, an argument such as `#` would hide the later ones from the guard.
  const command = (words.length > 1 ? words.map(quoted) : words).join(' ');
  if (!command.trim()) return [];
  const [title, folder] = [textOf(call.title), firstText(call.rawInput, FOLDER_KEYS)];
  const change = folderChange(folder, root);
  const detail = [command, title !== command && title, change && folder].filter(Boolean).join('\n');
  return [gated('bash', { command: change + command }, tx('运行命令'), detail)];
}

/** All of them must be allowed. None means that the action can't be told. */
export function acpToPerms(call: AcpToolCall, root: string): Gated[] {
  const args = infoByKind(call)?.args ?? {};
  switch (call.kind) {
    case 'switch_mode':
      return [];
    case 'edit':
    case 'move':
    case 'delete':
      return changeChecks(call);
    case 'execute':
      return commandChecks(call, root);
    case 'read':
      return acpPaths(call).map((path) => gated('read_file', { path }, tx('读取文件'), path));
    case 'fetch':
      return [gated('web_fetch', args, tx('读取网页'), textOf(args.url))];
    case 'search':
      return [gated('grep', args, tx('搜索'), textOf(args.pattern))];
    default: {
      const name = textOf(call.title) || textOf(call.kind) || 'tool';
      // With the prefix, no title can pass for a tool that the engine allows unasked.
      return [gated(`acp:${name}`, recordOf(call.rawInput), name, JSON.stringify(call.rawInput ?? {}, null, 2))];
    }
  }
}

/** Never one that the agent would remember: that would be a rule out of the user's sight. */
export function pickOption(options: unknown, allow: boolean): unknown {
  const wanted = allow ? 'allow_once' : 'reject_once';
  return recordsOf(options).find(({ kind, optionId }) => kind === wanted && typeof optionId === 'string')?.optionId;
}

/** Behind a link, `..` leads elsewhere for the system than for an agent that tidies the path first. */
function isAmbiguous(path: string, root: string): boolean {
  const [first = '', ...rest] = path.split(/(?<=^|[\\/])\.\.(?=[\\/]|$)/);
  const walked = rest.reduce((at, part) => resolve(dirname(realOf(at)), `./${part}`), resolve(root, first));
  return rest.length > 0 && realOf(walked) !== realOf(resolve(realOf(root), path));
}

async function isAllowed({ deps, sid, root }: Conn, toolCall: AcpToolCall, signal: AbortSignal): Promise<boolean> {
  const checks = acpToPerms(toolCall, root);
  if (acpPaths(toolCall).some((path) => isAmbiguous(path, root))) return false;
  try {
    const id = textOf(toolCall.toolCallId);
    for (const { call, card } of checks) await deps.check(sid, call, { ...card, ...(id && { call: id }) }, signal);
  } catch {
    return false;
  }
  return checks.length > 0;
}

/** Answers a request during a turn or a follow-on. `signal` fires when that is stopped or ends. */
export async function permReq(conn: Conn, method: string, params: JsonRecord, signal: AbortSignal): Promise<object> {
  if (conn.loading) return replyIdle(method);
  if (method !== PERMISSION_METHOD) {
    conn.log(ELICITATION_METHODS.includes(method) ? 'acp-elicitation-declined' : 'acp-unknown-request', method);
    return replyIdle(method);
  }
  if (signal.aborted) return CANCELLED;
  const call = conn.mapper.merged(recordOf(params.toolCall));
  const allowed = await isAllowed(conn, call, signal);
  if (signal.aborted) return CANCELLED;
  const optionId = pickOption(params.options, allowed);
  if (allowed && optionId !== undefined) conn.watchCommands();
  else conn.mapper.deny(textOf(call.toolCallId));
  return optionId === undefined ? CANCELLED : { outcome: { outcome: 'selected', optionId } };
}
