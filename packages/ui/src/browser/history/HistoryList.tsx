/*
 * Shows the visits of all devices as a searchable list grouped by day, and offers to remove one
 * visit or a whole span of time. The list keeps a copy of the visits in its state and renews it
 * whenever the history store tells of a change, so removals reach the screen through the store.
 * Both ways of removing first change the stored history and then call a shared step that tidies
 * the site icons and informs the platform.
 */
import { langTag, tx } from '@lumivane/core/i18n';
import { Trash2, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, IconButton, PickerRow } from '../../kit/controls/index.ts';
import { keepIconsOf } from '../addresses/index.ts';
import { bookmarks, quickSitesState } from '../bookmarks/index.ts';
import { type OpenSite, orSay, SiteRow, useSiteSearch } from '../controls/index.ts';
import { dayLabel } from './day-label.ts';
import { allVisits, clearHistory, onVisitsChanged, removeVisit } from './history.ts';

const HOUR = 3_600_000;
/**
 * Functions, so that a span is counted from the moment of confirming. The week is a rolling 168
 * hours, while today begins at local midnight.
 */
const STARTS = {
  hour: () => Date.now() - HOUR,
  today: () => new Date().setHours(0, 0, 0, 0),
  week: () => Date.now() - 7 * 24 * HOUR,
  all: () => 0,
};

/**
 * Call this after the stored history has changed: the addresses whose icons are kept are gathered
 * from the visits still left, along with bookmarks and quick sites.
 */
function forget(since: number, url?: string): void {
  keepIconsOf([...allVisits(), ...bookmarks(), ...quickSitesState().v].map(({ url }) => url));
  void orSay(useAppStore.getState().platform?.extensions?.forgetVisits(since, url));
}

export function ClearHistoryDialog({ onClose }: { onClose(): void }) {
  const [span, setSpan] = useState<keyof typeof STARTS>('hour');
  const options = [
    { value: 'hour', label: tx('最近一小时') },
    { value: 'today', label: tx('今天') },
    { value: 'week', label: tx('最近七天') },
    { value: 'all', label: tx('全部') },
  ] as const;
  return (
    <ConfirmDialog
      title={tx('清除浏览记录')}
      message={
        <>
          <p>{tx('同步这个书库的其他设备上也会清除。书签和网站的登录状态不受影响。')}</p>
          <PickerRow label={tx('时间范围')} value={span} options={options} onChange={setSpan} />
        </>
      }
      ok={tx('清除')}
      danger
      cancelFirst
      onDone={(confirmed) => {
        onClose();
        if (!confirmed) return;
        const since = STARTS[span]();
        // Must come before forget, which would otherwise still count the cleared visits among
        // those whose icons are kept.
        clearHistory(since);
        forget(since);
      }}
    />
  );
}

export function HistoryList({ onOpen }: { onOpen: OpenSite }) {
  const [visits, setVisits] = useState(allVisits);
  // Subscribing returns its own unsubscribe function, which React runs when the list goes away.
  useEffect(() => onVisitsChanged(() => setVisits(allVisits())), []);
  const { shown, field, foot } = useSiteSearch(visits, tx('搜索浏览记录'));
  const [isClearing, setClearing] = useState(false);
  const clock = new Intl.DateTimeFormat(langTag(), { timeStyle: 'short' });
  // The key is the local midnight of the visit's day. Groups come in the order in which their
  // first visit appears in the shown list, so nothing sorts the days again.
  const days = Map.groupBy(shown, ({ t }) => new Date(t).setHours(0, 0, 0, 0));
  return (
    <>
      <div className="web-tools">
        {field}
        <IconButton label={tx('清除浏览记录')} disabled={visits.length === 0} onClick={() => setClearing(true)}>
          <Trash2 size={16} aria-hidden />
        </IconButton>
      </div>
      <div className="web-list">
        {[...days].map(([day, ofDay]) => (
          <section key={day}>
            <h3>{dayLabel(day)}</h3>
            {ofDay.map((visit) => (
              <SiteRow key={`${visit.t} ${visit.url}`} {...visit} note={clock.format(visit.t)} onOpen={onOpen}>
                <IconButton
                  label={tx('删除这条记录')}
                  className="web-rare"
                  onClick={() => {
                    removeVisit(visit);
                    forget(0, visit.url);
                  }}
                >
                  <X size={14} aria-hidden />
                </IconButton>
              </SiteRow>
            ))}
          </section>
        ))}
        {visits.length === 0 && <p className="web-note">{tx('还没有浏览记录')}</p>}
        {foot}
      </div>
      {isClearing && <ClearHistoryDialog onClose={() => setClearing(false)} />}
    </>
  );
}
