// The cards of tool calls, with their output, diffs and pictures.
import type { JsonRecord } from '@lumivane/core/formats';
import type { Send } from '../../adapter/index.ts';
import { imageBlocks, isImagePath, isMediaPath, stashImage } from '../../media/index.ts';
import { contentText, diffFromPatch, diffFromTexts, diffWhole, toolOutput } from '../../output/index.ts';
import { claudeToolArgs, claudeToolName } from '../../permissions/index.ts';
import { recordOf, recordsOf, textOf } from '../../streams/index.ts';
import { TASK_TOOLS, type TaskReducer } from './todos.ts';

/**
 * For these the changed file itself is the media, and only these can give a diff.
 */
const WRITE_TOOLS = new Set(['Edit', 'Write', 'MultiEdit']);
const EXIT_CODE = /^Exit code (-?\d+)\n?/;

interface Call {
  id: string;
  /** The shell's own. */
  name: string;
  input: JsonRecord;
  /** The call that started the subagent; empty on the main thread. */
  parent: string;
}

/**
 * The input is empty when a result comes for a call that is not open; the path in the result then
 * stands in.
 */
const pathOf = ({ input }: Call, result: JsonRecord) => textOf(input.file_path) || textOf(result.filePath);

function claudeDiff(call: Call, result: JsonRecord): string {
  const { name, input } = call;
  const path = pathOf(call, result);
  if (!path || !WRITE_TOOLS.has(name)) return '';
  const isNew = result.type === 'create';
  const hunks = recordsOf(result.structuredPatch).filter(({ lines }) => Array.isArray(lines));
  // Hunks from the result come first because they hold the real line numbers, which the input's
  // texts lack. A `Write` with hunks counts as an update even if its result says `create`.
  if (hunks.length > 0) return diffFromPatch(path, hunks, isNew && name !== 'Write' ? 'add' : 'update');
  if (name === 'Write') {
    // An empty string in the input is kept as the content; `||` would wrongly fall through to the
    // result.
    const content = textOf(typeof input.content === 'string' ? input.content : result.content);
    return content || isNew ? diffWhole(path, content, 'add') : '';
  }
  // An `Edit` lacking either text gives no diff, whereas in a `MultiEdit` a missing text reads as
  // empty.
  const isWhole = typeof input.old_string === 'string' && typeof input.new_string === 'string';
  return (name === 'Edit' ? (isWhole ? [input] : []) : recordsOf(input.edits))
    .map((edit) => diffFromTexts(path, textOf(edit.old_string), textOf(edit.new_string)))
    .filter(Boolean)
    .join('\n');
}

function claudeMedia(call: Call, content: unknown, result: JsonRecord): string[] {
  const path = pathOf(call, result);
  if (WRITE_TOOLS.has(call.name)) return isMediaPath(path) ? [path] : [];
  const images = imageBlocks(content);
  const key = `claude-${call.id}`;
  // If the picture can't be stashed, the card falls back to the path that was read. Elsewhere such
  // a picture is left out.
  if (call.name === 'Read' && isImagePath(path) && images.length === 1) return [stashImage(key, images[0]!) ?? path];
  return images.flatMap((image, index) => stashImage(`${key}-${index}`, image) ?? []);
}

function outputOf({ name }: Call, content: unknown, isError: boolean): { output?: string; exitCode?: number } {
  // The file itself can be opened.
  const text = name === 'Read' && !isError ? '' : contentText(content);
  // `Exit code 2\nboom` gives exit code 2 and the output `boom`. Without that prefix a successful
  // `Bash` call counts as 0, and a failed one gets no exit code.
  const [prefix = '', code = isError ? undefined : '0'] = (name === 'Bash' && EXIT_CODE.exec(text)) || [];
  const output = toolOutput(text.slice(prefix.length));
  return { ...(output && { output }), ...(name === 'Bash' && code && { exitCode: Number(code) }) };
}

export function createToolCards(send: Send, tasks: TaskReducer) {
  // Entries stay after a call has ended, so a repeated block opens no second card and `nameOf`
  // still answers. `open` holds just the calls that await a result.
  const names = new Map<string, string>();
  const open = new Map<string, Call>();
  // A subagent's task calls are shown as ordinary cards and leave the chat's list alone.
  const isTodo = ({ name, parent }: Call) => !parent && TASK_TOOLS.has(name);

  function start(block: JsonRecord, parent: string): void {
    const call = { id: textOf(block.id), name: textOf(block.name), input: recordOf(block.input), parent };
    const { id, name, input } = call;
    if (!id || names.has(id)) return;
    names.set(id, name);
    open.set(id, call);
    // The call is already in `open` by now, which `end` relies on: folding needs the input.
    if (isTodo(call)) return;
    const ev = { type: 'tool_start', id, name: claudeToolName(name), args: claudeToolArgs(name, input) } as const;
    send(parent ? { type: 'sub', parent, ev } : ev);
  }

  function showTodos({ id, name, input }: Call, content: unknown): void {
    // Folding changes the shared list, so it must happen once per result. An update of an unknown
    // task, for example, gives nothing and shows no card.
    const todos = tasks.fold(name, input, content);
    if (!todos) return;
    const card = { id: `todo-${id}`, name: 'todo_write' };
    send({ type: 'tool_start', ...card, args: { todos } });
    send({ type: 'tool_end', ...card, isError: false });
  }

  /** `detail` is shown on the card of a call that failed. */
  function end(block: JsonRecord, result: JsonRecord, parent: string, detail?: string) {
    const id = textOf(block.tool_use_id);
    const call = open.get(id) ?? { id, name: names.get(id) ?? '', input: {}, parent };
    open.delete(id);
    const isError = block.is_error === true;
    // A failed task call needs no closing event, because `start` sent none for it, and the list
    // stays as it was.
    if (isTodo(call)) return isError ? undefined : showTodos(call, block.content);
    const name = claudeToolName(call.name);
    const ev = { type: 'tool_end', id, name, isError } as const;
    // A subagent's card gets neither output, diff nor pictures.
    if (parent) return send({ type: 'sub', parent, ev });
    const diff = isError ? '' : claudeDiff(call, result);
    const media = isError ? [] : claudeMedia(call, block.content, result);
    // The diff goes out before the card is closed, and takes the place of the output.
    if (diff) send({ type: 'tool_result', id, name, diff });
    send({
      ...ev,
      ...(!diff && outputOf(call, block.content, isError)),
      ...(isError && detail && { detail }),
      ...(media.length > 0 && { media }),
    });
  }

  return {
    start,
    end,
    nameOf: (id: string) => names.get(id),
    /** Whether a call that may have started processes waits for its result. */
    isCommandOpen: () => open.values().some(({ input }) => typeof input.command === 'string'),
    /** Closes the cards whose results will never come. */
    abandon(detail: string): void {
      // `end` deletes from `open`, hence the copy. Going from newest to oldest closes a subagent's
      // calls before the call that started it.
      for (const { id, parent } of [...open.values()].reverse())
        end({ tool_use_id: id, is_error: true }, {}, parent, detail);
    },
  };
}
