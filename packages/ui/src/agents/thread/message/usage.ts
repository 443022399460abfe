/*
 * Puts a message's usage into words, as one short line and as a list of details. Both build arrays
 * in which absent parts are falsy values and filter those out at the end, so a new part needs no
 * branch of its own.
 */
import type { RunMetrics, Usage } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { compactNumber, fmtDuration, fmtUsd, groupedNumber } from '../numbers.ts';

/**
 * Cached tokens are counted on top of `input`: 200 new, 1,000 read and 300 written make 1,500.
 */
export const totalInput = ({ input, cacheRead, cacheWrite }: Usage): number => input + cacheRead + cacheWrite;

/** Tokens in and out, and the price where one is really paid. */
export function usageLine(usage: Usage): string {
  // `fmtUsd` gives an empty string for no cost, which the filter drops along with false, zero and
  // undefined, so no separator is left hanging.
  return [
    `↑${compactNumber(totalInput(usage))} ↓${compactNumber(usage.output)}`,
    usage.audioSecs && tx('听 {s} 秒', { s: Math.round(usage.audioSecs) }),
    !usage.subscription && fmtUsd(usage.cost),
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * The entries can be false, zero or undefined; `usageDetailLines` keeps just the non-empty
 * strings. The loss is part of the line on cache breaks and does not appear without it.
 */
function metricLines({ ttftMed, cacheBreaks, breakLossTok, net }: Partial<RunMetrics>): unknown[] {
  // Counts of `web` 3 and `mixed` 1 become `web 3` and `mixed 1`; a path with zero is left out.
  const paths = (['web', 'native', 'mixed'] as const).flatMap((path) => (net?.[path] ? `${path} ${net[path]}` : []));
  const loss = breakLossTok ? ` · ${tx('多花约 {n} Token', { n: compactNumber(breakLossTok) })}` : '';
  return [
    typeof ttftMed === 'number' && tx('中位首字 {t}', { t: fmtDuration(ttftMed) }),
    cacheBreaks && tx('断缓存 {n} 次', { n: cacheBreaks }) + loss,
    paths.length > 0 && tx('网络 {v}', { v: paths.join(' · ') }),
  ];
}

export function usageDetailLines(usage: Usage, label?: string, metrics?: Partial<RunMetrics>): string[] {
  const { cacheRead, output, calls, audioSecs, cost, subscription } = usage;
  const price = { c: fmtUsd(cost) };
  return [
    label,
    tx('输入 {n} token', { n: groupedNumber(totalInput(usage)) }) +
      (cacheRead > 0 ? tx('（其中缓存命中 {n}）', { n: groupedNumber(cacheRead) }) : ''),
    tx('输出 {n} token', { n: groupedNumber(output) }),
    tx('请求模型 {n} 次', { n: calls }),
    audioSecs && tx('带试听音频 {s} 秒', { s: Math.round(audioSecs) }),
    ...metricLines(metrics ?? {}),
    cost > 0 && (subscription ? tx('按 API 价格约 {c}（账号登录的订阅不另收费）', price) : tx('费用约 {c}', price)),
  ].filter((line): line is string => typeof line === 'string' && line !== '');
}
