/*
 * Builds a report from the status of a run: a sentence with its state and counts, then sections
 * for errors, failures, files, branches, the result of the script and how to resume. A section
 * with nothing to say is an empty string or another falsy value, and `runReport` drops those
 * before it joins the rest with blank lines. The helpers keep long lists and results within fixed
 * limits.
 */
import type { WorkflowState, WorkflowStatus } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

const MAX_RESULT = 30_000;
const MAX_LISTED = 50;

const stateText = (state: WorkflowState): string =>
  ({
    running: mt('还在运行', 'is still running'),
    done: mt('结束了', 'has finished'),
    failed: mt('失败了', 'has failed'),
    stopped: mt('被叫停了', 'was stopped'),
    interrupted: mt('被中断了', 'was interrupted'),
  })[state];

function list(head: string, items: string[]): string {
  if (items.length === 0) return '';
  // The last item tells how many are left out: 53 items give 50 and `… (+3)`.
  const more = items.length > MAX_LISTED ? [`… (+${items.length - MAX_LISTED})`] : [];
  return [head, ...[...items.slice(0, MAX_LISTED), ...more].map((item) => `- ${item}`)].join('\n');
}

function resultText(result: string): string {
  const cut =
    result.length > MAX_RESULT ? mt('\n…（太长，后面的没有给出）', '\n… (too long; the rest is left out)') : '';
  // The cut counts UTF-16 units and may split a surrogate pair; `toWellFormed` puts a replacement
  // character for the half that remains.
  return `${mt('脚本返回：', 'The script returned:')}\n${result.slice(0, MAX_RESULT).toWellFormed()}${cut}`;
}

/** A run in words for the main agent. `notes` say where working copies stay. */
export function runReport(
  { run, title, state, total, counts, entries, scriptErrors, files, branches }: WorkflowStatus,
  { result, notes = branches, filesIncomplete }: { result?: string; notes?: string[]; filesIncomplete?: boolean } = {},
): string {
  const { done, failed } = counts;
  // Takes in stopped, interrupted, queued and running agents: with 10 in all, 6 done and 1 failed,
  // 3 are unfinished.
  const rest = total - done - failed;
  const failures = entries
    .filter(({ status }) => status === 'failed')
    .map(({ label, reason }) => `${label}: ${reason}`);
  // A run can end as done although some agents failed, since the script may carry on without them.
  // Resuming is still useful then, because failed agents have no kept answer and are asked again.
  const canResume = state !== 'running' && (state !== 'done' || failed > 0);
  return [
    mt(
      `Ruzov Azir「${title}」（编号 ${run}）${stateText(state)}。共 ${total} 个 agent：${done} 个完成，${failed} 个失败，${rest} 个没做完。`,
      `Ruzov Azir run "${title}" (id ${run}) ${stateText(state)}. Agents: ${total}, of which ${done} done, ${failed} failed, ${rest} unfinished.`,
    ),
    list(mt('脚本错误：', 'Script errors:'), scriptErrors),
    list(mt('失败的 agent：', 'Failed agents:'), failures),
    list(mt('改动的文件：', 'Changed files:'), files),
    filesIncomplete &&
      mt(
        '改动的文件没有统计全：有些命令的前后没能比较。',
        'The count of changed files is incomplete: the project could not be compared around some commands.',
      ),
    list(mt('还没合并的分支：', 'Branches not merged yet:'), notes),
    result && resultText(result),
    canResume &&
      mt(
        `用 workflow 的 resume: "${run}" 可以接着跑（可以同时给出改好的 script），已完成的 agent 不会重做。`,
        `workflow with resume: "${run}" goes on from here (with a corrected script if need be); agents that are done are not run again.`,
      ),
  ]
    .filter(Boolean)
    .join('\n\n');
}
