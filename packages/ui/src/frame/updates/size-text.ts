/*
 * Formats a byte count in the current language, in steps of 1000.
 */
import { getLang } from '@lumivane/core/i18n';

const units = ['kilobyte', 'megabyte', 'gigabyte'];

/** A file's size as people read it. */
export function sizeText(bytes: number): string {
  // 1,500,000 gives floor(6.18 / 3) = 2, so 1.5 megabytes; 0 stays at kilobytes and very large
  // sizes at gigabytes.
  const step = Math.min(units.length, Math.max(1, Math.floor(Math.log10(Math.max(1, bytes)) / 3)));
  const format = { style: 'unit', unit: units[step - 1], maximumFractionDigits: step === 1 ? 0 : 1 } as const;
  return new Intl.NumberFormat(getLang(), format).format(bytes / 1000 ** step);
}
