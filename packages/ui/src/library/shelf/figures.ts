import { getLang, tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';

/** What is printed on a set's tile. */
export interface SetFigures {
  year: number;
  /** The day of the year on which the set was made, as three digits. */
  no: string;
  /** When it was last opened, as `YYYY-MM-DD`; empty when that is unknown. */
  date: string;
  /** Number of sources. */
  n: number;
  /** 1 to 5, by the number of sources. */
  rarity: number;
}

const DAY = 86_400_000;
const two = (value: number): string => String(value).padStart(2, '0');

export function setCardStats({ meta, sources }: Pick<SetEntry, 'meta' | 'sources'>): SetFigures {
  const created = new Date(meta.created);
  const known = !Number.isNaN(created.getTime());
  const year = (known ? created : new Date()).getFullYear();
  // Days have 23 or 25 hours where the clocks change.
  const date = Date.UTC(year, created.getMonth(), created.getDate());
  const day = known ? (date - Date.UTC(year, 0, 0)) / DAY : 1;
  const opened = new Date(meta.opened ?? meta.created);
  const n = sources.length;
  return {
    year,
    no: String(day).padStart(3, '0'),
    date: Number.isNaN(opened.getTime())
      ? ''
      : `${opened.getFullYear()}-${two(opened.getMonth() + 1)}-${two(opened.getDate())}`,
    n,
    rarity: 1 + [1, 3, 6, 11].filter((least) => n >= least).length,
  };
}

/** A past time in milliseconds, as people say it. */
export function relativeTime(time: number, now: number = Date.now()): string {
  const seconds = Math.round((now - time) / 1000);
  if (seconds < 60) return tx('刚刚');
  if (seconds < 3600) return tx('{v0} 分钟前', { v0: Math.round(seconds / 60) });
  if (seconds < 86_400) return tx('{v0} 小时前', { v0: Math.round(seconds / 3600) });
  const days = Math.max(1, Math.floor((now - time) / DAY));
  if (days < 30) return tx('{v0} 天前', { v0: days });
  return dateText(new Date(time), new Date(now).getFullYear());
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const formats = new Map<string, Intl.DateTimeFormat>();

function dateText(date: Date, year: number): string {
  const withYear = date.getFullYear() !== year;
  // The first format of all takes a while to load, for which the shelf would wait at every start.
  const [month, day] = [date.getMonth(), date.getDate()];
  if (getLang() === 'en') return `${MONTHS[month]} ${day}${withYear ? `, ${date.getFullYear()}` : ''}`;
  if (getLang() === 'zh') return `${withYear ? `${date.getFullYear()}年` : ''}${month + 1}月${day}日`;
  const key = `${getLang()} ${withYear}`;
  const format =
    formats.get(key) ??
    new Intl.DateTimeFormat(getLang(), { month: 'short', day: 'numeric', ...(withYear && { year: 'numeric' }) });
  formats.set(key, format);
  return format.format(date);
}
