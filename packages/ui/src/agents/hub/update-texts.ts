import type { KvrUpdateJob } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

const DETAIL_MAX = 240;

const NPM_MARK = /^npm (?:error|ERR!)\s*/;
/** The fields that npm lists before its message, and the place of its log. */
const NPM_FRAME = /^(?:code|syscall|errno|path|dest|signal|command)\b|^A complete log|^Log files|-debug[-\d]*\.log$/;

/** npm ends with advice and the path of its log. Its reason comes first, or is what an install script said last. */
function npmReason(output: string[]): string | undefined {
  const report = output.filter((line) => NPM_MARK.test(line)).map((line) => line.replace(NPM_MARK, ''));
  const said = report.filter((line) => line && !NPM_FRAME.test(line));
  if (!report.includes('command failed')) return said[0]?.replace(/^(?:network|notarget|notsup|nospc|enoent) /, '');
  return (
    said.find((line) => /^\w*Error\b/.test(line)) ?? said.at(-1) ?? report.findLast((line) => /^command/.test(line))
  );
}

/** What went wrong, with the line of the output that tells most. */
export function updateFailureText({
  reason = 'exit',
  code,
  out,
}: Pick<KvrUpdateJob, 'reason' | 'code' | 'out'>): string {
  const head = {
    perm: tx('权限不够，没能更新'),
    lock: tx('Homebrew 正被占用，稍后再试'),
    timeout: tx('更新超时'),
    spawn: tx('没能启动更新命令'),
    exit: tx('更新失败（退出码 {code}）', { code: code ?? '?' }),
  }[reason];
  const output = out.split('\n').map((line) => line.trim());
  const lines = output.map((line) => line.replace(NPM_MARK, '')).filter((line) => line && !line.startsWith('$ '));
  const denial = () =>
    lines.findLast((line) => /permission denied|operation not permitted/i.test(line)) ??
    lines.findLast((line) => /\b(?:EACCES|EPERM)\b/.test(line) && !line.startsWith('code'));
  const line = (reason === 'perm' && denial()) || npmReason(output) || lines.at(-1);
  if (!line) return head;
  return tx('{head}：{detail}', {
    head,
    detail: line.length > DETAIL_MAX ? `${line.slice(0, DETAIL_MAX - 1)}…` : line,
  });
}

export function jobText(job: KvrUpdateJob): string {
  const { state, wait, busy = 0, from, to } = job;
  if (wait === 'brew') return tx('等另一个 Homebrew 更新结束后开始');
  if (state === 'waiting') return tx('等正在运行的对话（{n} 个）结束后开始更新', { n: busy });
  if (state === 'running') return tx('正在更新…');
  if (state === 'canceled') return tx('更新已取消');
  if (state === 'failed') return updateFailureText(job);
  if (!to) return tx('更新命令已结束，但没能读到版本');
  return to === from
    ? tx('更新命令已结束，版本仍是 {version}', { version: to })
    : tx('已更新到 {version}', { version: to });
}
