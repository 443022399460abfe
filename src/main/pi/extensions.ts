import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { saveFileNow } from '../save/index.ts';

/**
 * Of Pi's own example extensions, with whether each is on unless the user says otherwise. Others need a terminal, another
 * machine, or sessions that Pi changes by itself.
 */
const PRO_EXTENSIONS: [id: string, on: boolean, desc: () => string][] = [
  ['plan-mode', true, () => tx('只读探索、先出计划（/plan）')],
  ['subagent', true, () => tx('把任务派给独立上下文的子 agent')],
  ['todo', true, () => tx('待办清单工具')],
  ['permission-gate', false, () => tx('危险命令前确认')],
  ['protected-paths', true, () => tx('不让写 .env、.git、node_modules')],
  ['claude-rules', true, () => tx('读取项目的 .claude/rules')],
  ['trigger-compact', false, () => tx('到 10 万 token 就提前压缩')],
  ['session-name', true, () => tx('给会话命名')],
  ['bookmark', true, () => tx('给会话节点加书签')],
  ['truncated-tool', true, () => tx('带截断的 ripgrep 搜索工具')],
  ['structured-output', false, () => tx('用工具交回结构化结果')],
  ['git-checkpoint', false, () => tx('每轮存 git 检查点')],
  ['auto-commit-on-exit', false, () => tx('退出时自动提交')],
  ['inline-bash', false, () => tx('消息里的 !{command} 先运行再发送')],
  ['preset', false, () => tx('模型、工具、指令的命名预设')],
];
const IN_FOLDERS = ['plan-mode', 'subagent'];

const choiceFile = () => join(getFolder('userData'), 'pi-extensions.json');

export function enabled(): string[] {
  try {
    return JSON.parse(readFileSync(choiceFile(), 'utf8')).map(String);
  } catch {
    return PRO_EXTENSIONS.flatMap(([id, on]) => (on ? id : []));
  }
}

export function chooseExtension(id: string, on: boolean): void {
  const others = enabled().filter((other) => other !== id);
  saveFileNow(choiceFile(), JSON.stringify(on ? [...others, id] : others));
}

export function proExtensions(): ProInfo['extensions'] {
  const chosen = enabled();
  return PRO_EXTENSIONS.map(([id, , desc]) => ({ id, desc: desc(), on: chosen.includes(id) }));
}

/** Below the folder of Pi's examples. */
export const extensionPaths = (ids: readonly string[]): string[] =>
  PRO_EXTENSIONS.flatMap(([id]) => (ids.includes(id) ? (IN_FOLDERS.includes(id) ? `${id}/index.ts` : `${id}.ts`) : []));

/** For a message that the user has not typed: an extension would run the commands in it, and nobody be asked. */
export const withoutCommands = (text: string): string =>
  enabled().includes('inline-bash') ? text.replaceAll('!{', '! {') : text;
