// One item of what Codex's model sees, in the neutral form.
import { type JsonRecord, parseJson } from '@lumivane/core/formats';
import { type Dropped, type HistoryItem, parseDataUrl, str } from '../history/index.ts';
import { recordOf } from '../streams/index.ts';
import { argvToCommand, parseExecJs } from './codex-commands.ts';

const INJECTED_TAGS = [
  ...['environment_context', 'user_instructions', 'INSTRUCTIONS', 'turn_aborted', 'permissions instructions'],
  ...['skills_instructions', 'subagent_notification', 'user_action', 'recent_conversation'],
];
/**
 * Only the start of the text counts, after blanks. The word boundary lets a tag carry attributes,
 * while a longer tag name that merely begins with one of these does not match.
 */
const INJECTED_TEXT = new RegExp(`^\\s*(?:<(?:${INJECTED_TAGS.join('|')})\\b|#\\s*AGENTS\\.md instructions)`);
/** How Codex tells its model that the user has set or changed the goal. */
const GOAL_NOTE = /^<codex_internal_context source="user_goal">\n(.*)\n<\/codex_internal_context>$/s;
/** Stand around a picture, and name a file that is gone after the turn. */
const IMAGE_TAG = /^<(?:image(?: name=[^\n]*)?|\/image)>$/;
/**
 * The group is filled by the failing words alone, so `Script completed` is a header without a
 * failure.
 */
const SCRIPT_HEADER = /^Script (?:completed|(failed|errored|error|threw))\b/i;

export type Call = Extract<HistoryItem, { kind: 'call' }>;

const blocksOf = (content: unknown, ...types: string[]) =>
  (Array.isArray(content) ? content.map(recordOf) : []).filter(({ type }) => types.includes(str(type)));
const textsOf = (blocks: JsonRecord[]) => blocks.map(({ text }) => str(text));
/**
 * A missing exit code, or one that is no number, does not count as a failure.
 */
export const isFailure = (exitCode: unknown): boolean => typeof exitCode === 'number' && exitCode !== 0;

/** Codex files what a transfer has brought it under `unknown`. */
function isUsersKind({ internal_chat_message_metadata_passthrough: notes }: JsonRecord): boolean {
  const kinds = recordOf(notes).content_item_kinds;
  // Without a list of kinds the message counts as the user's. With one, a single fitting kind is
  // enough: `user.text` passes, and `goal.x` alone does not.
  return !Array.isArray(kinds) || kinds.some((kind) => str(kind).startsWith('user') || kind === 'unknown');
}

export function messageOf(item: JsonRecord, dropped: Dropped): HistoryItem | undefined {
  const { role, content } = item;
  if (role === 'assistant') {
    const text = textsOf(blocksOf(content, 'output_text')).join('');
    return /\S/.test(text) ? { kind: 'assistant', text } : undefined;
  }
  if (role === 'user') {
    const text = textsOf(blocksOf(content, 'input_text', 'text'))
      .filter((part) => !IMAGE_TAG.test(part))
      .join('\n');
    // The goal is looked for before the tests for injected text, so it is kept as a message of its
    // own instead of being counted among the injected ones.
    const goal = GOAL_NOTE.exec(text)?.[1];
    if (goal) return { kind: 'user', text: goal, tag: 'auto' };
    const urls = blocksOf(content, 'input_image').map(({ image_url: url }) => str(url));
    // A picture whose address is no data URL is left out and counted, even if the message itself
    // is then dropped.
    const images = urls.filter(parseDataUrl);
    dropped.imagesDropped += urls.length - images.length;
    // Blank text is enough when a picture comes with it. What fails here falls through to the
    // count of injected messages below.
    if (isUsersKind(item) && !INJECTED_TEXT.test(text) && (/\S/.test(text) || images.length > 0))
      return { kind: 'user', text, ...(images.length > 0 && { images }) };
  }
  if (role === 'user' || role === 'developer' || role === 'system') dropped.injected++;
  return undefined;
}

export const commandIn = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : argvToCommand(value);

/** `folder` is where a command runs that names none. */
export function callOf(item: JsonRecord, folder: string): Call {
  const [id, name] = [str(item.call_id), str(item.name)];
  const other = (tool: string, input: unknown): Call => ({ kind: 'call', id, tool, input });
  function shell(tool: string, command: string | undefined, given: unknown): Call | undefined {
    const cwd = str(given) || folder;
    return command === undefined ? undefined : { kind: 'call', id, tool, shell: { command, ...(cwd && { cwd }) } };
  }

  if (item.type === 'local_shell_call') {
    const action = recordOf(item.action);
    return (
      shell('local_shell', argvToCommand(action.command), action.working_directory) ?? other('local_shell', action)
    );
  }
  if (item.type === 'custom_tool_call') {
    const input = str(item.input);
    if (name !== 'exec') return other(name || 'custom_tool', { input });
    const { cmd, workdir } = parseExecJs(input) ?? {};
    // The name `exec` stays on a script that could not be read. By that name `createCodexHistory`
    // knows which calls may still get their command from an event.
    return shell('exec_command', cmd, workdir) ?? other(name, { code: input });
  }
  // Arguments that are no JSON are kept as they came: `{` becomes `{ arguments: '{' }`.
  const input = parseJson(str(item.arguments)) ?? { arguments: str(item.arguments) };
  const { cmd, command, workdir } = recordOf(input);
  const takesCmd = name === 'exec_command' || name === 'shell_command';
  const isShell = takesCmd || name === 'shell' || name === 'container.exec';
  // `exec_command` and `shell_command` prefer `cmd` when it is a string, and otherwise look at
  // `command` as the other shell tools do, where a list is turned into one line.
  const line = takesCmd && typeof cmd === 'string' ? cmd : commandIn(command);
  // Namespace `gh` and name `pr` give `gh.pr`. The shell branch below passes the bare name
  // instead.
  const tool = [str(item.namespace), name].filter(Boolean).join('.') || 'function';
  return (isShell && shell(name, line, workdir)) || other(tool, input);
}

export function outputOf(output: unknown): { text: string; failed?: boolean } {
  if (Array.isArray(output)) {
    const texts = textsOf(output.map(recordOf));
    const header = SCRIPT_HEADER.exec(texts[0] ?? '');
    // The header is cut off only if it was recognised: `Script failed` followed by `raw` gives the
    // text `raw` and a failure. Without a header the first block belongs to the output.
    return { text: texts.slice(header ? 1 : 0).join(''), failed: !!header?.[1] };
  }
  if (typeof output !== 'string') {
    const { content, success } = recordOf(output);
    return { text: str(content), failed: typeof content === 'string' && success === false };
  }
  // Older wrapping: `{"output":"no","metadata":{"exit_code":1}}` gives the text `no` and a
  // failure. A string that does not begin so, or holds no text under `output`, is taken whole.
  const { output: text, metadata } = recordOf(output.startsWith('{"output"') && parseJson(output));
  return typeof text === 'string' ? { text, failed: isFailure(recordOf(metadata).exit_code) } : { text: output };
}
