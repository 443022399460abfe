import { onlyReadOnly } from '@lumivane/ai/guard';
import { mt, tx } from '@lumivane/core/i18n';
import { phoneClassOf, phoneLocalWhy } from '../mcp/index.ts';
import { unqualifiedTool } from '../mcp-name/index.ts';

/** What a card would allow; `local` can only be approved at the computer. */
export type ToolClass = 'read' | 'edit' | 'run' | 'local';

export interface CardLike {
  tool: string;
  title?: string | undefined;
  detail?: string | undefined;
}

export interface ClassOfCard {
  cls: ToolClass;
  /** For `local`: a short reason that repeats nothing of the card. */
  why?: string;
}

const classes: Record<string, ToolClass> = {
  read_file: 'read',
  glob: 'read',
  grep: 'read',
  list_dir: 'read',
  web_fetch: 'read',
  web_search: 'read',
  todo_write: 'read',
  task: 'read',
  skill: 'read',
  plan_done: 'read',
  bash_output: 'read',
  write_file: 'edit',
  edit_file: 'edit',
  bash: 'run',
};

const MCP_READISH =
  /(^|[_-])(get|list|read|search|fetch|query|describe|find|show|view|lookup|status|info|count)($|[_-])/i;
const MCP_COMPUTER =
  /computer|desktop|screen|mouse|keyboard|click|type_text|keystroke|cursor|window|browser|chrome|playwright|puppeteer|applescript|osascript|shell|terminal|exec/i;

const folder = String.raw`(^|[/\\])(\.git[/\\](hooks|config)|\.claude|\.codex|\.ssh|\.aws|\.gnupg|\.husky|\.github[/\\]workflows|\.config[/\\](gh|git)|Library[/\\]LaunchAgents)([/\\]|$)`;
const file = String.raw`(^|[/\\])(\.env(\.[\w-]+)?|\.npmrc|\.netrc|\.zshrc|\.zprofile|\.bashrc|\.bash_profile|\.profile|CLAUDE\.md|AGENTS\.md|settings(\.local)?\.json|config\.toml|authorized_keys|id_[a-z\d]+|\.mcp\.json|package\.json|tasks\.json|launch\.json|Makefile|Dockerfile|\.gitlab-ci\.yml|pre-commit-config\.yaml)$`;
const script = String.raw`\.(sh|bash|zsh|fish|ksh|command|plist|psm?1|bat|cmd|vbs|wsf|reg)$`;
/** Settings of the shells, logins, and files that run by themselves once they are written. */
const PROTECTED_PATH = new RegExp(`${folder}|${file}|${script}`, 'i');

const isDelete = (title: string): boolean => title === tx('删除文件') || /删除|delete|remove/i.test(title);

const local = (why: string): ClassOfCard => ({ cls: 'local', why });

function ownTool(name: string): ClassOfCard {
  const cls = phoneClassOf(name);
  if (cls !== 'local') return { cls };
  const why = { delete: tx('删除'), import: tx('导入本机文件'), unknown: tx('认不出的工具') };
  return local(why[phoneLocalWhy(name)]);
}

function outsideTool(name: string): ClassOfCard {
  if (MCP_COMPUTER.test(name)) return local(mt('操作电脑', 'controlling the computer'));
  return MCP_READISH.test(name) ? { cls: 'read' } : local(tx('外部工具的写操作'));
}

/** Windows leaves out dots and blanks at a name's end, and `::$DATA` is the file itself. */
const plainPath = (path: string): string =>
  path.replace(/::\$DATA\s*$/i, '').replace(/(?<=[^\\/.\s])[.\s]+(?=[\\/]|$)/g, '');

/** Codex names the old and the new place of a moved file in one line. */
const pathsOf = (line: string): string[] => line.split(/\s→\s/).map((path) => plainPath(path.trim()));

export function classifyCard({ tool = '', title = '', detail = '' }: CardLike): ClassOfCard {
  const own = unqualifiedTool(tool);
  if (own) return ownTool(own);
  if (tool.includes('__') || tool.startsWith('mcp:')) return outsideTool(tool);
  const cls = Object.hasOwn(classes, tool) ? classes[tool] : undefined;
  if (!cls) return local(tx('认不出的工具'));
  if (cls === 'edit') {
    if (isDelete(title)) return local(tx('删除'));
    const isProtected = pathsOf(detail.split('\n', 1)[0] ?? '').some((path) => PROTECTED_PATH.test(path));
    return isProtected ? local(tx('外壳或信任配置')) : { cls };
  }
  if (cls !== 'run') return { cls };
  if (!detail.trim()) return local(tx('看不出要运行什么'));
  return onlyReadOnly(detail, process.platform === 'win32') ? { cls } : local(tx('不是只读的命令'));
}
