import { normalizePerm } from '@lumivane/ai/guard';
import { APP_TOOL_DECLS } from '@lumivane/ai/library-tools';
import { textOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { unqualifiedTool } from '../mcp-name/index.ts';
import { folderChange, type Gated, gated } from './gated.ts';

type Input = Record<string, unknown>;

/** The given fields as they are; an absent one stays absent. */
const kept = (input: Input, ...names: string[]) =>
  Object.fromEntries(names.flatMap((name) => (input[name] === undefined ? [] : [[name, input[name]]])));

/** A record of one text, from the field `from`, and of some fields as they are. */
const shape =
  (name: string, from = name, ...others: string[]) =>
  (input: Input): Input => ({ [name]: textOf(input[from]), ...kept(input, ...others) });

const todos = ({ todos }: Input): Input => ({
  todos: (Array.isArray(todos) ? todos : []).map((item) => ({
    content: textOf(item?.content),
    status: textOf(item?.status) || 'pending',
  })),
});

const task = (input: Input): Input => ({
  description: textOf(input.description) || textOf(input.prompt).slice(0, 80),
  ...kept(input, 'subagent_type', 'isolation'),
});

const TOOLS = new Map(
  Object.entries<[ours: string, args?: (input: Input) => Input]>({
    Write: ['write_file', shape('path', 'file_path', 'content')],
    Edit: ['edit_file', shape('path', 'file_path', 'old_string', 'new_string')],
    MultiEdit: ['edit_file', shape('path', 'file_path', 'edits')],
    NotebookEdit: ['edit_file', shape('path', 'notebook_path', 'new_source')],
    Bash: ['bash', shape('command', 'command', 'description')],
    Read: ['read_file', shape('path', 'file_path')],
    Glob: ['glob', shape('pattern', 'pattern', 'path')],
    Grep: ['grep', shape('pattern', 'pattern', 'path')],
    LS: ['list_dir', shape('path')],
    WebFetch: ['web_fetch', shape('url')],
    WebSearch: ['web_search', shape('query')],
    TodoWrite: ['todo_write', todos],
    Task: ['task', task],
    Agent: ['task', task],
    BashOutput: ['bash_output'],
    KillShell: ['bash_kill'],
    KillBash: ['bash_kill'],
    ExitPlanMode: ['plan_done', shape('plan')],
    Skill: ['skill'],
  }),
);

/** They only read, or change Claude Code's own task list. */
export const INTERNAL_TOOLS = new Set([
  ...['ToolSearch', 'SlashCommand'],
  ...['TaskCreate', 'TaskUpdate', 'TaskList', 'TaskGet', 'TaskOutput', 'TaskStop'],
]);

/** An unknown name stays, so that the guard asks about it. */
export const claudeToolName = (name: string): string => TOOLS.get(name)?.[0] ?? name;

export const claudeToolArgs = (name: string, input: Input): Input => TOOLS.get(name)?.[1]?.(input) ?? input;

/** Only a floor: our hook decides every call. */
export const claudePermissionMode = (level?: unknown): 'plan' | 'manual' =>
  normalizePerm(level) === 'plan' ? 'plan' : 'manual';

function ownToolTitle(name: string, input: Input): string {
  const declaration = APP_TOOL_DECLS.find((tool) => tool.name === name);
  const plain = tx('Lumivane：{v0}', { v0: declaration?.label ?? name });
  try {
    return declaration?.write?.(input) || plain;
  } catch {
    return plain;
  }
}

const marked = (mark: string, text: string) => mark + text.replaceAll('\n', `\n${mark}`);

/** Of a call with one edit or several; a notebook's cell comes with its new text alone. */
function changesOf(args: Input): string[] {
  const edits: Input[] = Array.isArray(args.edits) ? args.edits.map((edit) => Object(edit)) : [args];
  return edits.flatMap((edit) => {
    const [before, after] = [textOf(edit.old_string), textOf(edit.new_string)];
    if (before || after) return `${marked('- ', before)}\n${marked('+ ', after)}`;
    return textOf(edit.new_source) ? marked('+ ', textOf(edit.new_source)) : [];
  });
}

function cardOf(tool: string, name: string, args: Input, input: Input): [title: string, detail: string] {
  const text = (field: string) => textOf(args[field]);
  if (tool === 'read_file') return [tx('读取文件'), text('path')];
  if (tool === 'write_file') return [tx('写入文件'), `${text('path')}\n\n${text('content')}`];
  if (tool === 'edit_file') return [tx('修改文件'), [text('path'), ...changesOf(args)].join('\n\n')];
  if (tool === 'bash') return [tx('运行命令'), text('command') + (text('description') && `\n${text('description')}`)];
  if (tool === 'web_fetch') return [tx('读取网页'), text('url')];
  if (tool === 'web_search') return [tx('联网搜索'), text('query')];
  const own = unqualifiedTool(name);
  return [own ? ownToolTitle(own, input) : name, JSON.stringify(input, null, 2)];
}

/** `moved` is the folder in which an earlier command has left the shell, when that is not the project's root. */
export function claudeToPerm(name: string, input: Input, subagent?: string, moved = ''): Gated {
  // It runs a command line, so the rules for commands hold for it.
  if (name === 'Monitor' && textOf(input.command)) return claudeToPerm('Bash', input, subagent, moved);
  const tool = INTERNAL_TOOLS.has(name) ? 'todo_write' : claudeToolName(name);
  const args = claudeToolArgs(name, input);
  const [title, detail] = cardOf(tool, name, args, input);
  const shown = subagent ? title + tx('（{text}）', { text: subagent }) : title;
  if (tool !== 'bash' || !moved) return gated(tool, args, shown, detail);
  return gated(tool, { ...args, command: folderChange(moved) + textOf(args.command) }, shown, `${detail}\n${moved}`);
}
