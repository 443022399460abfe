/*
 * Renders the results of a run as Markdown. summaryOf joins a heading, the run's settings, the
 * pass count, a table of rows, the time shares and the skipped cases; timingShareText can also be
 * used alone.
 */
import type { RunMetrics } from '@lumivane/core/channels';
import { langTag } from '@lumivane/core/i18n';
import { chatRunMetrics } from './run-metrics.ts';
import type { ScoreRow } from './score.ts';

/**
 * summaryOf prints the values in the order the object was built, so reordering the fields in
 * runInfo reorders the line.
 */
export interface RunInfo {
  model: string;
  thinking: string;
  runtime: string;
  mode: string;
  flags: string;
}

export interface Skipped {
  id: string;
  why: string;
}

const percent = (share: number) => `${Math.round(share * 100)}%`;

/** Where the time went, over all runs. */
export function timingShareText({ share, breaksAvg }: Partial<ReturnType<typeof chatRunMetrics.aggregate>>): string {
  const parts = share
    ? [
        `模型 ${percent(share.model)}`,
        `工具 ${percent(share.tool)}（等界面 ${percent(share.ui)}）`,
        share.user > 0 && `等你 ${percent(share.user)}`,
        `其他 ${percent(share.other)}`,
      ]
    : [];
  // The type test lets an average of 0 be shown. Converting back to a number drops a trailing
  // zero: 2.04 becomes 2, not 2.0.
  const breaks = typeof breaksAvg === 'number' && `平均断缓存 ${Number(breaksAvg.toFixed(1))} 次`;
  return [...parts, breaks].filter(Boolean).join('\n');
}

const twoDigits = (number: number) => String(number).padStart(2, '0');
/**
 * A pipe or line break inside a value would split the table row.
 */
const cell = (text: unknown) => String(text ?? '').replace(/[|\n]/g, ' ');

export function summaryOf(
  run: string,
  info: RunInfo,
  rows: readonly ScoreRow[],
  metrics: readonly RunMetrics[],
  skipped: readonly Skipped[],
): string {
  const now = new Date();
  const time = `${now.toLocaleDateString(langTag())} ${twoDigits(now.getHours())}:${twoDigits(now.getMinutes())}`;
  const passed = rows.filter((row) => row.passed).length;
  const table = rows.map(({ id, outcome, failure, failed, calls, steps, ms }) =>
    [id, outcome, failure ?? '✓', failed.join(' '), calls, steps, `${(ms / 1000).toFixed(1)} s`].map(cell).join(' | '),
  );
  // Empty sections, such as the list when nothing was skipped, are dropped before joining and
  // leave no gap.
  return [
    `# ${run}`,
    `${time} · ${Object.values(info).join(' · ')}`,
    `${passed} / ${rows.length}`,
    [
      '| id | outcome | failure | checks | calls | steps | time |',
      '|---|---|---|---|---|---|---|',
      ...table.map((row) => `| ${row} |`),
    ].join('\n'),
    timingShareText(chatRunMetrics.aggregate(metrics)),
    skipped.map(({ id, why }) => `- ${id}: ${why}`).join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n')
    .concat('\n');
}
