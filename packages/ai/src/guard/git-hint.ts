import { mt } from '@lumivane/core/i18n';

const USES_GIT = /(^|[\s;&|(`$])git(\s|$)/;
const GIT_MISSING = [
  'git: command not found',
  'command not found: git',
  "'git' is not recognized",
  'git: not found',
  'git: no such file or directory',
  'xcrun: error: invalid active developer path',
  'no developer tools were found',
  'xcode-select: note: no developer tools',
  'requires the command line developer tools',
];

/** What to append to a command's result when it failed for want of git; else the empty text. */
export function gitMissingHint(command: string, output: string): string {
  const said = USES_GIT.test(command) ? output.toLowerCase() : '';
  if (!GIT_MISSING.some((sign) => said.includes(sign))) return '';
  return `\n\n${mt(
    '（本机没有安装 Git，可在 设置 → 工作区与工具 → Git 安装。）',
    '(Git is not installed on this computer; it can be installed in Settings → Workspace & Tools → Git.)',
  )}`;
}
