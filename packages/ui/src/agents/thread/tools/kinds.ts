/*
 * Turns the name of a tool into what people see: a kind of action, a label and an icon. The kind
 * comes from prefixes and tables here, and a registered view doesn't change it. A label is sought
 * in the registered view first, then in the table, then among the declarations of library, phone,
 * browser, desktop and music tools. A name found nowhere is shown itself, with an outside prefix
 * made readable: "mcp__git__log" becomes "git · log". Icons follow an order of their own, in which
 * some names go before a registered view.
 */
import { DESKTOP_TOOL_DECLS } from '@lumivane/ai/desktop';
import { appToolDecl } from '@lumivane/ai/library-tools';
import { BROWSER_TOOL_DECLS } from '@lumivane/ai/page-scripts';
import { phoneToolTitles } from '@lumivane/ai/phone';
import { translated, tx } from '@lumivane/core/i18n';
import { MUSIC_TOOL_LABELS, type MusicToolName } from '@lumivane/core/music';
import {
  AppWindow,
  BookOpen,
  Bot,
  FilePen,
  FilePlus,
  FileText,
  Folder,
  FoldVertical,
  Globe,
  Image,
  LibraryBig,
  ListChecks,
  MousePointerClick,
  Music,
  Plug,
  Search,
  Smartphone,
  SquareTerminal,
  StickyNote,
  TextSearch,
  Workflow,
  Wrench,
} from 'lucide-react';
import type { Icon } from '../../../frame/app/index.ts';
import type { ToolCall } from '../../chat/index.ts';
import { toolViewOf } from '../slots.ts';

/**
 * The one list of kinds: ActionKind is taken from its keys, so a new kind starts here and can't
 * lack an icon. "satisfies" checks the values and still keeps the exact keys, which a plain Record
 * annotation would widen to string.
 */
const ICONS = {
  search: Search,
  fetch: Globe,
  read: FileText,
  write: FilePlus,
  edit: FilePen,
  run: SquareTerminal,
  find: TextSearch,
  list: Folder,
  agent: Bot,
  workflow: Workflow,
  todo: ListChecks,
  compact: FoldVertical,
  browser: MousePointerClick,
  phone: Smartphone,
  desktop: AppWindow,
  page: BookOpen,
  note: StickyNote,
  music: Music,
} satisfies Record<string, Icon>;

/** What a call does, whoever offers the tool. */
export type ActionKind = keyof typeof ICONS;

/**
 * Labels are functions so that the text is looked up when it is shown, not when the module loads.
 * An undefined kind means that the tool has a name but no shared behaviour, and it gets a general
 * icon unless another rule finds one. Different names may share a kind: "read_file" and "read" are
 * both "read". Being a Map, it finds nothing for a name like "constructor", which a plain object
 * would inherit.
 */
const TOOLS = new Map<string, [kind: ActionKind | undefined, label: () => string]>([
  ['web_search', ['search', () => tx('搜索网页')]],
  ['show_widget', [undefined, () => tx('显示组件')]],
  ['read_widget_guide', [undefined, () => tx('读组件规范')]],
  ['web_fetch', ['fetch', () => tx('读取网页')]],
  ['read_file', ['read', () => tx('读取文件')]],
  ['write_file', ['write', () => tx('写入文件')]],
  ['edit_file', ['edit', () => tx('修改文件')]],
  ['bash', ['run', () => tx('运行命令')]],
  ['glob', ['find', () => tx('查找文件')]],
  ['grep', ['find', () => tx('搜索文件内容')]],
  ['list_dir', ['list', () => tx('查看目录')]],
  ['hand_over_file', [undefined, () => tx('交出文件')]],
  ['task', ['agent', () => tx('子 agent')]],
  ['zarize_start', [undefined, () => tx('把任务交给 Zarize')]],
  ['zarize_control', [undefined, () => tx('跟进 Zarize 的任务')]],
  ['project_diff', ['read', () => tx('查看 Git 改动')]],
  ['project_files', ['list', () => tx('列出项目文件')]],
  ['project_write', ['write', () => tx('写入文件')]],
  ['workflow', ['workflow', () => 'Ruzov Azir']],
  ['todo_write', ['todo', () => tx('更新待办')]],
  ['compact_context', ['compact', () => tx('压缩上下文')]],
  ['context_compress', ['compact', () => tx('压缩上下文')]],
  ['context_decompress', [undefined, () => tx('展开压缩内容')]],
  ['context_search', [undefined, () => tx('检索上下文')]],
  ['context_status', [undefined, () => tx('上下文概况')]],
  ['read_page', ['page', () => tx('阅读原文')]],
  ['task_send', [undefined, () => tx('给子 agent 发消息')]],
  ['task_stop', [undefined, () => tx('停止子 agent')]],
  ['workflow_status', [undefined, () => tx('查看运行进度')]],
  ['workflow_stop', [undefined, () => tx('停止运行')]],
  ['search_source', ['note', () => tx('搜索原文')]],
  ['search_cards', ['note', () => tx('搜索卡片')]],
  ['read_cards', ['note', () => tx('查看卡片')]],
  ['view_map', ['note', () => tx('查看脑图')]],
  ['create_card', ['note', () => tx('提议新卡片')]],
  ['update_card', ['note', () => tx('提议修改卡片')]],
  ['move_node', ['note', () => tx('提议移动卡片')]],
  ['delete_node', ['note', () => tx('提议删除卡片')]],
  ['image_gen', [undefined, () => tx('生成图片')]],
  ['bash_output', [undefined, () => tx('查看后台命令')]],
  ['bash_kill', [undefined, () => tx('停止后台命令')]],
  ['bash_watch', [undefined, () => tx('等待后台命令')]],
  ['read_app_guide', [undefined, () => tx('查阅使用说明')]],
  ['skill', [undefined, () => tx('使用技能')]],
  ['schedule_wakeup', [undefined, () => tx('定时唤醒')]],
  ['schedule_task', [undefined, () => tx('新建定时任务')]],
  ['exit_plan_mode', [undefined, () => tx('提交方案')]],
  // Of outside shells.
  ['background_task', [undefined, () => tx('后台任务')]],
  ['plan_done', [undefined, () => tx('提交方案')]],
  ['AskUserQuestion', [undefined, () => tx('向你提问')]],
  // Of bots.
  ['ask_owner', [undefined, () => tx('向你提问')]],
  ['propose_change', [undefined, () => tx('提议修改名片')]],
  ['propose_routine', [undefined, () => tx('提议例行任务')]],
  ['propose_skill', [undefined, () => tx('提议存成技能')]],
  ['memory_write', [undefined, () => tx('记下来')]],
  ['memory_forget', [undefined, () => tx('忘掉')]],
  ['memory_search', [undefined, () => tx('查记忆')]],
  ['routine_report', [undefined, () => tx('交例行任务的结果')]],
  ['routine_no_update', [undefined, () => tx('这次没有新东西')]],
  ['download', [undefined, () => tx('下载文件')]],
  ['browser_request_owner', [undefined, () => tx('请你操作屏幕')]],
  ['bot_create', [undefined, () => tx('新建 Bot')]],
  ['bot_send', [undefined, () => tx('交给别的 Bot')]],
  // Pi's own.
  ['read', ['read', () => tx('读取文件')]],
  ['write', ['write', () => tx('写入文件')]],
  ['edit', ['edit', () => tx('修改文件')]],
  ['ls', ['list', () => tx('查看目录')]],
  ['find', ['find', () => tx('查找文件')]],
  ['rg', ['find', () => tx('搜索文件内容')]],
  ['todo', ['todo', () => tx('更新待办')]],
  ['subagent', [undefined, () => tx('子 agent')]],
]);

/**
 * Marks the finished label of a tool that changes cards or the map as a mere proposal, so that it
 * doesn't claim a change already made.
 */
const proposed = (done: string) => tx('{done}（仅提议）', { done });

/** What the library's card and map tools are called while they run, and afterwards. */
export const NOTE_LABELS = new Map<string, () => [running: string, done: string]>([
  ['search_cards', () => [tx('正在搜索卡片'), tx('已搜索卡片')]],
  ['read_cards', () => [tx('正在查看卡片'), tx('已查看卡片')]],
  ['search_source', () => [tx('正在搜索原文'), tx('已搜索原文')]],
  ['view_map', () => [tx('正在查看脑图'), tx('已查看脑图')]],
  ['create_card', () => [tx('正在创建卡片'), proposed(tx('已创建卡片'))]],
  ['update_card', () => [tx('正在修改卡片'), proposed(tx('已修改卡片'))]],
  ['move_node', () => [tx('正在整理脑图'), proposed(tx('已移动节点'))]],
  ['delete_node', () => [tx('正在整理脑图'), proposed(tx('已删除节点'))]],
]);

/**
 * Prefixes go before the tables, so a new tool of these families needs no entry to get its kind.
 * They also override one: "browser_request_owner" has no kind in the table but counts as "browser"
 * here.
 */
export function actionKindOf(name: string): ActionKind | undefined {
  if (name.startsWith('browser_')) return 'browser';
  if (name.startsWith('phone_')) return 'phone';
  if (name.startsWith('desktop_')) return 'desktop';
  if (name.startsWith('tessik_')) return 'music';
  // An unknown name gives undefined, which callers have to handle; toolIcon then falls back to a
  // general icon.
  return NOTE_LABELS.has(name) ? 'note' : TOOLS.get(name)?.[0];
}

/** Whether another program offers the tool. */
export const isOutsideTool = (name: string): boolean => name.startsWith('mcp__') || name === 'mcp_call';

function declaredLabel(name: string): string | undefined {
  if (name === 'phone_replay') return tx('照上次的路走');
  // Needs the exact name, so a phone tool that isn't listed goes on to the next sources and may
  // end up shown by its raw name.
  const onPhone = Object.entries(phoneToolTitles()).find(([tool]) => tool === name);
  if (onPhone) return onPhone[1].label;
  const declared = { browser_: BROWSER_TOOL_DECLS, desktop_: DESKTOP_TOOL_DECLS };
  // Only the list whose prefix fits is asked for. For other names the empty array leaves the
  // function undefined, and the result is undefined too, which lets toolLabel try its next source.
  const [, declarations] = Object.entries(declared).find(([start]) => name.startsWith(start)) ?? [];
  return declarations?.().find((tool) => tool.name === name)?.label;
}

/** Another engine's own tools tell their names only while music mode is open. */
function musicLabel(name: string): string | undefined {
  // Checks for an own key because tool names can be any text; "toString" would otherwise find an
  // inherited function instead of a label.
  const label = Object.hasOwn(MUSIC_TOOL_LABELS, name) ? MUSIC_TOOL_LABELS[name as MusicToolName] : undefined;
  if (label) return translated(label);
  // A music tool missing from the table still gets a general name; others get undefined, so that
  // toolLabel can fall back to the name itself.
  return name.startsWith('tessik_') ? tx('音乐工具') : undefined;
}

/** The name under which people see a tool. */
export const toolLabel = (name: string): string =>
  toolViewOf(name)?.label?.() ??
  TOOLS.get(name)?.[1]() ??
  appToolDecl(name)?.label ??
  declaredLabel(name) ??
  musicLabel(name) ??
  name.replace(/^mcp__(.+?)__/, '$1 · ');

/**
 * The first three rules win even over the icon of a registered view. The "bash_" rule is needed
 * because "bash_output" and its siblings have no kind and would get the wrench; "bash" itself
 * doesn't match it and gets the same terminal through "run". After those come the view's icon, the
 * icon of the kind, a plug for outside tools and the wrench.
 */
export function toolIcon(name: string): Icon {
  const kind = actionKindOf(name);
  if (name === 'image_gen') return Image;
  if (name.startsWith('app_')) return LibraryBig;
  if (name.startsWith('bash_')) return SquareTerminal;
  return toolViewOf(name)?.icon ?? (kind ? ICONS[kind] : isOutsideTool(name) ? Plug : Wrench);
}

export const kindIcon = (kind: ActionKind): Icon => ICONS[kind];

/**
 * In a unified diff, /dev/null as the old side means that the file didn't exist before. Only the
 * start is looked at, so the first file decides for a diff of several, and a call without a diff
 * gives false.
 */
export const createsFile = ({ kvr }: ToolCall): boolean => kvr?.diff?.startsWith('--- /dev/null') ?? false;
