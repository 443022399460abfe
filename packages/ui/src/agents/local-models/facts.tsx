/*
 * Turns sizes, parameter counts and memory fit into the short texts and tags shared by the rows
 * and dialogs of local models.
 */
import type { Fit } from '@lumivane/core/channels';
import { getLang, tx } from '@lumivane/core/i18n';

const POWERS = { kilobyte: 10, megabyte: 20, gigabyte: 30 };

/** In powers of 1024, as memory is counted. */
export function bytesText(bytes: number): string {
  // The unit changes at 1000, not 1024, to avoid four-digit numbers such as 1010 MB, which reads
  // 1.0 GB instead. The division still uses 1024.
  const unit = bytes >= 1000 * 2 ** 20 ? 'gigabyte' : bytes >= 1000 * 1024 ? 'megabyte' : 'kilobyte';
  const digits = unit === 'kilobyte' ? 0 : 1;
  const format = { style: 'unit', unit, minimumFractionDigits: digits, maximumFractionDigits: digits } as const;
  const text = new Intl.NumberFormat(getLang(), { ...format, useGrouping: false }).format(bytes / 2 ** POWERS[unit]);
  return text.replace('kB', 'KB');
}

/**
 * Billions start at half a billion: 5e8 reads 0.5B and 2.7e8 reads 270M. `Number` strips a
 * trailing zero, so 7e9 reads 7B and not 7.0B.
 */
export const paramsText = (count: number): string =>
  count >= 5e8 ? `${Number((count / 1e9).toFixed(1))}B` : `${Math.round(count / 1e6)}M`;

/** One line of those that are given. */
export const factLine = (...facts: (string | false | 0 | null | undefined)[]): string =>
  facts.filter(Boolean).join(' · ');

/** Shown only where memory is a concern. */
export function FitTag({ fit }: { fit: Fit }) {
  if (fit === 'no') return <span className="local-tag bad">{tx('内存放不下')}</span>;
  return fit === 'tight' ? <span className="local-tag warn">{tx('内存吃紧')}</span> : null;
}

export function Failure({ text }: { text: string | null | undefined }) {
  if (!text) return null;
  return (
    <p className="local-failure" role="alert">
      {text}
    </p>
  );
}
