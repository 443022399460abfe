/*
 * Turns a widget value into the text shown for it. Text, lists, NaN, infinities and raw numbers
 * are settled in formatWidgetValue; other numbers go through formatNumber, which keeps its Intl
 * formatters in a map for the life of the module. The language is read on each call, so a change
 * shows at the next one.
 */
import { getLang, type Lang, langTag } from '@lumivane/core/i18n';

const CURRENCIES: Readonly<Record<Lang, string>> = {
  en: 'USD',
  zh: 'CNY',
  ja: 'JPY',
  ko: 'KRW',
  de: 'EUR',
  fr: 'EUR',
  es: 'EUR',
  it: 'EUR',
  pt: 'BRL',
  ru: 'RUB',
};

/** Four digits are not grouped, since they are often a year. */
const DEFAULT_FORMAT: Intl.NumberFormatOptions = { maximumFractionDigits: 4, useGrouping: 'min2' };
/** Without it a very small or very large number would read as 0 or fill the line. */
const EXTREME_FORMAT = 'sci2';

function optionsOf(format: string): Intl.NumberFormatOptions | undefined {
  const [code = '', argument = ''] = format.split(':');
  // NaN for a code such as compact, which is harmless because only branches whose pattern ends in
  // a digit use it.
  const digits = Number(code.at(-1));
  const exactly = { minimumFractionDigits: digits, maximumFractionDigits: digits };
  if (/^n[0-3]$/.test(code)) return exactly;
  if (/^p[0-2]$/.test(code)) return { style: 'percent', ...exactly };
  if (/^money[02]$/.test(code)) {
    const currency = /^[A-Za-z]{3}$/.test(argument) ? argument : CURRENCIES[getLang()];
    return { style: 'currency', currency, ...exactly };
  }
  if (code === 'compact') return { notation: 'compact', maximumFractionDigits: 1 };
  if (code === 'sci2') return { notation: 'scientific', maximumFractionDigits: 2 };
  return code === 'int' ? { maximumFractionDigits: 0, useGrouping: false } : undefined;
}

const formatters = new Map<string, Intl.NumberFormat>();

function formatNumber(value: number, format: string): string {
  const options = optionsOf(format);
  const size = Math.abs(value);
  // Zero is excepted because it is below 1e-4 yet reads well. The recursion ends after one turn,
  // since sci2 has options: 1e-7 becomes 1E-7.
  if (!options && size !== 0 && (size < 1e-4 || size >= 1e15)) return formatNumber(value, EXTREME_FORMAT);
  // Unknown codes leave the middle part empty and so share the default formatter.
  const key = `${getLang()} ${options ? format.split(':', 1)[0] : ''} ${options?.currency}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    // With signDisplay negative, a number that rounds to zero loses its minus: -0.001 in n2 gives
    // 0.00.
    formatter = new Intl.NumberFormat(langTag(), { signDisplay: 'negative', ...(options ?? DEFAULT_FORMAT) });
    formatters.set(key, formatter);
  }
  return formatter.format(value);
}

/** A value as the user reads it, in the interface language. */
export function formatWidgetValue(value: unknown, format = ''): string {
  if (typeof value === 'string' || typeof value === 'boolean') return String(value);
  if (Array.isArray(value)) return value.join(', ');
  if (typeof value !== 'number') return '';
  if (Number.isNaN(value)) return '—';
  if (!Number.isFinite(value)) return value > 0 ? '∞' : '−∞';
  return /^raw(:|$)/.test(format) ? String(value) : formatNumber(value, format);
}
