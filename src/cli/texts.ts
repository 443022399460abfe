/*
 * Holds the command line's wording: the choice between Chinese and English, the help text and the
 * error type for expected failures. The language is settled once, while the module loads, because
 * FORMS and HELP are built with t at that time. A later change of the setting shows in the next
 * process.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import release from '../../package.json' with { type: 'json' };
import { extDataDir } from '../agent-socket/index.ts';

export const VERSION = release.version;

/** A failure that the user is told by its message alone. */
export class CliError extends Error {
  /** The conversation in which a failed task can be continued. */
  session?: string;
}

/**
 * A stored language wins over the environment: "en" there gives English even under
 * LANG=zh_CN.UTF-8. A missing or unreadable file falls through to the variables, of which the
 * first non-empty one decides.
 */
function prefersChinese(): boolean {
  try {
    const { lang } = JSON.parse(readFileSync(join(extDataDir(), 'lang.json'), 'utf8'));
    if (typeof lang === 'string' && lang) return lang.startsWith('zh');
  } catch {}
  const { LC_ALL, LC_MESSAGES, LANG } = process.env;
  return /^zh/i.test(LC_ALL || LC_MESSAGES || LANG || '');
}

/**
 * Has to stand above FORMS and HELP, whose calls of t read it during loading.
 */
const chinese = prefersChinese();

export const t = (zh: string, en: string): string => (chinese ? zh : en);

/**
 * Where descriptions begin: "  lumivane mcp" has 14 characters and gets 22 spaces. A longer form
 * would push its description to the right.
 */
const DESCRIPTION_COLUMN = 36;

/**
 * An empty form puts its description on a line of its own, under the form before it.
 */
const FORMS: [form: string, description?: string][] = [
  ['[-p "task"] [--engine revazez|reruvovid|dudor|corvash] [--shell codex] [--resume ID] [--format json]'],
  ['', t('在当前项目里和 AI 对话；-p 只做一个任务', 'talk to the AI in this project; -p runs one task')],
  [
    'mcp',
    t(
      '通过 stdio 启动 MCP 服务器（给 Codex、Claude Code、Antigravity 用）',
      'start the MCP server over stdio (for Codex, Claude Code or Antigravity)',
    ),
  ],
  ['state', t('界面状态和所有集合（同 sets）', 'interface state and all collections (same as sets)')],
  ['search <query> [--set S] [--limit N] [--mode hybrid|semantic|keyword]'],
  ['find [query] [--set S] [--tag T] [--source S]'],
  ['new-set <name> [--open]'],
  ['import <set> <file>... [--folder F]'],
  ['add-card [--set S] [--map M] [--parent NODE] [--title T] [--excerpt E] [--note N] [--tags a,b] [--color C]'],
  ['outline [--set S] [--map M]'],
  ['undo | redo'],
  [
    'call <tool> [JSON|-]',
    t(
      '直接调用任何工具；- 从标准输入读，--out 保存图片',
      'call any tool directly; - reads standard input, --out saves an image',
    ),
  ],
  ['tools', t('列出所有工具', 'list all tools')],
];

export const HELP = [
  `lumivane ${VERSION} — ${t('在终端里操作正在运行的 Lumivane', 'operate the running Lumivane from a terminal')}`,
  '',
  t('用法：', 'Usage:'),
  ...FORMS.map(([form, description = '']) =>
    `${(form && `  lumivane ${form}`).padEnd(DESCRIPTION_COLUMN)}${description}`.trimEnd(),
  ),
  '',
  t(
    '第一次使用要在 Lumivane 里点「允许」；可以在 设置 › 外部 agent 里撤销。',
    'The first time, click "Allow" in Lumivane; you can revoke it in Settings › External agents.',
  ),
].join('\n');

export const usageError = (message: string): CliError => new CliError(`${message}\n\n${HELP}`);
