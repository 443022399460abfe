import { type JsonRecord, recordsIn } from '@lumivane/core/formats';
import { oldestKept } from '@lumivane/core/retention';
import { isWebAddress } from '../addresses/index.ts';
import { deviceFiles, libraryPreference } from '../device-files/index.ts';

export interface Visit {
  url: string;
  title: string;
  t: number;
}
type Gone = Pick<Visit, 'url' | 't'>;
interface Clear {
  since: number;
  at: number;
}

const DAY = 86_400_000;
/** For how long visits are kept, and with them the news of their removal. */
const RETENTION_DAYS = 90;
/** What of this device's visits the other devices get. */
const VISIT_WINDOW = 30 * DAY;
const VISIT_LIMIT = 1000;
const MOST_VISITS = 3000;
const LONGEST_ADDRESS = 1000;
const LONGEST_TITLE = 200;
const SAME_VISIT = 10_000;
/** Later titles, such as a count of new messages, would be written down without end. */
const TITLE_SETTLES = 30_000;

const readVisits = (list: unknown): Visit[] =>
  recordsIn(list).flatMap(({ url, title, t }) =>
    isWebAddress(url) && typeof t === 'number' && Math.abs(t) < 8e15
      ? [{ url, title: typeof title === 'string' ? title : '', t }]
      : [],
  );
const readGone = (list: unknown): Gone[] => readVisits(list).map(({ url, t }) => ({ url, t }));
const readClears = (list: unknown): Clear[] =>
  recordsIn(list).flatMap(({ since, at }) =>
    typeof since === 'number' && typeof at === 'number' ? [{ since, at }] : [],
  );

/** Both the newest first. */
const ownVisits = libraryPreference('browser-visits', [], readVisits);
const otherVisits = libraryPreference('browser-visits-others', [], readVisits);
const gone = libraryPreference('browser-visits-gone', [], readGone);
const clears = libraryPreference('browser-visits-clears', [], readClears);

const keyOf = ({ t, url }: Gone) => `${t}\n${url}`;
const newestFirst = (visits: Visit[]) => visits.sort((a, b) => b.t - a.t);
const uniqueBy = <T>(list: T[], key: (item: T) => string) => [
  ...new Map(list.map((item) => [key(item), item])).values(),
];

/** A clock that is years ahead for a while must not empty the history. */
const oldest = (others: Visit[]): number => {
  const times = [...ownVisits.get(), ...others].map(({ t }) => t);
  return oldestKept(times, RETENTION_DAYS, Date.now());
};

function dropRemoved(others = otherVisits.get()): void {
  const keys = new Set(gone.get().map(keyOf));
  const cutoff = oldest(others);
  const stays = (visit: Visit) =>
    visit.t > cutoff &&
    !keys.has(keyOf(visit)) &&
    !clears.get().some(({ since, at }) => since <= visit.t && visit.t <= at);
  ownVisits.set(ownVisits.get().filter(stays));
  otherVisits.set(others.filter(stays).slice(0, MOST_VISITS));
}

const files = deviceFiles('history', {
  delay: 5000,
  merge(all) {
    const [own, others] = [true, false].map((isOwn) =>
      all.filter((file) => file.isOwn === isOwn).map(({ content }) => content),
    ) as [JsonRecord[], JsonRecord[]];
    // A library whose folder has moved brings back what this device wrote there, also after new visits.
    const known = ownVisits.get();
    const earliest = known.at(-1)?.t ?? Infinity;
    const written = own.flatMap((file) => readVisits(file.visits)).filter(({ t }) => t < earliest);
    ownVisits.set([...known, ...newestFirst(written)]);
    const visits = newestFirst(others.flatMap((file) => readVisits(file.visits)));
    const cutoff = oldest(visits);
    const allGone = [...gone.get(), ...all.flatMap(({ content }) => readGone(content.gone))];
    const allClears = [...clears.get(), ...all.flatMap(({ content }) => readClears(content.clears))];
    gone.set(uniqueBy(allGone, keyOf).filter(({ t }) => t > cutoff));
    clears.set(uniqueBy(allClears, ({ since, at }) => `${since}-${at}`).filter(({ at }) => at > cutoff));
    dropRemoved(visits);
    const recent = ownVisits.get().filter(({ t }) => t > Date.now() - VISIT_WINDOW);
    return { visits: recent.slice(0, VISIT_LIMIT), gone: gone.get(), clears: clears.get() };
  },
});
export const { sync: syncHistory, follow: followHistory } = files;

/** Of all devices, the newest first. */
export const allVisits = (): Visit[] => newestFirst(uniqueBy([...ownVisits.get(), ...otherVisits.get()], keyOf));

export function onVisitsChanged(listener: () => void): () => void {
  const stops = [ownVisits.subscribe(listener), otherVisits.subscribe(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

function withoutLogin(url: string): string {
  return Object.assign(new URL(url), { username: '', password: '' }).href;
}

/** A page that only rewrites its query or fragment, as maps do all the time, stays one visit. */
export function recordVisit(address: string): void {
  if (!isWebAddress(address) || address.length > LONGEST_ADDRESS) return;
  const url = withoutLogin(address);
  const t = Date.now();
  const [last, ...earlier] = ownVisits.get();
  const pageOf = (url: string) => url.replace(/[?#].*/, '');
  const isSame = last && t - last.t < (last.url === url ? SAME_VISIT : 1000) && pageOf(last.url) === pageOf(url);
  const visits = isSame ? [{ ...last, url, t }, ...earlier] : [{ url, title: '', t }, ...ownVisits.get()];
  ownVisits.set(visits.slice(0, MOST_VISITS));
  files.syncSoon();
}

/** Gives the latest visit of the address its title. */
export function titleVisit(address: string, title: string): void {
  if (!isWebAddress(address)) return;
  const url = withoutLogin(address);
  const visits = ownVisits.get();
  const at = visits.findIndex((visit) => visit.url === url);
  const visit = visits[at];
  if (!visit || visit.title === title || (visit.title && Date.now() - visit.t > TITLE_SETTLES)) return;
  ownVisits.set(visits.with(at, { ...visit, title: title.slice(0, LONGEST_TITLE) }));
  files.syncSoon();
}

export function removeVisit({ url, t }: Gone): void {
  gone.set([...gone.get(), { url, t }]);
  dropRemoved();
  void syncHistory();
}

/** On every device. */
export function clearHistory(since: number): void {
  clears.set([...clears.get(), { since, at: Date.now() }]);
  dropRemoved();
  void syncHistory();
}
