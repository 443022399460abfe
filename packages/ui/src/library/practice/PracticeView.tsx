/*
 * Draws the practice overlay and looks after what must happen while it is open. The app store
 * decides the mode and the set, and closing means setting `practice` to null there. The match and
 * the feed mount only once the data for `shown` is loaded, so they can count on it.
 */
import './sidebar.css';
import './practice.css';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { type AppState, useAppStore } from '../../frame/app/index.ts';
import { IconButton, Segments, useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { setInkActive } from '../ink/index.ts';
import { FeedView } from './feed/FeedView.tsx';
import { ALL_SETS } from './feed-set.ts';
import { MatchView } from './match/MatchView.tsx';
import { GenerationNotice } from './Notices.tsx';
import { flushPracticeLogs, loadPractice, useLoaded } from './practice-store.ts';

const close = () => useAppStore.getState().patch({ practice: null });

/** Whoever is sent to another place, by the search for one, wants to see it. */
const PLACE: (keyof AppState)[] = ['mode', 'screen', 'set', 'source', 'navTarget', 'reveal'];

/** Lies over the whole window while the user practises. */
export default function PracticeView() {
  const mode = useAppStore((app) => app.practice ?? 'rank');
  const set = useAppStore((app) => app.set ?? '');
  const name = useAppStore((app) => app.vault?.sets.get(set)?.meta.name);
  // Only the feed can span all sets. In a match `feedAll` has no effect and the open set is used.
  const shown = useAppStore((app) => (app.practice === 'feed' && app.feedAll ? ALL_SETS : set));
  const patch = useAppStore((app) => app.patch);
  const loaded = useLoaded(shown);
  const overlay = useRef<HTMLDivElement>(null);
  useLayer(overlay, true, close);
  useFocusInside(overlay);
  // Nothing is loaded while no set is open. `void` keeps the promise from React, which would take
  // a returned value for a cleanup.
  useEffect(() => void (shown && loadPractice(shown)), [shown]);
  useEffect(() => {
    setInkActive(false);
    // Each change is compared with the state just before it, so a place that was set before
    // practice opened does not close it. A change of mode is not in `PLACE` and keeps the view
    // open.
    const stop = useAppStore.subscribe((now, before) => {
      if (now.practice && PLACE.some((field) => now[field] !== before[field])) close();
    });
    // React runs no cleanup when the page itself is left or reloaded, so the logs are written out
    // here as well as on unmounting.
    window.addEventListener('pagehide', flushPracticeLogs);
    return () => {
      stop();
      window.removeEventListener('pagehide', flushPracticeLogs);
      flushPracticeLogs();
    };
  }, []);

  return (
    <div ref={overlay} className="practice" role="dialog" aria-modal aria-label={tx('练习')} tabIndex={-1}>
      <header className="practice-head">
        <h1>{shown === ALL_SETS ? tx('全部集合') : name}</h1>
        <Segments
          label={tx('练习')}
          value={mode}
          options={[
            { value: 'rank', label: tx('排位赛') },
            { value: 'feed', label: tx('刷短剧') },
          ]}
          onChange={(practice) => patch({ practice })}
        />
        <IconButton label={tx('关闭')} onClick={close}>
          <X size={17} aria-hidden />
        </IconButton>
      </header>
      <GenerationNotice />
      {!loaded ? (
        <p className="practice-loading" role="status">
          {tx('正在读取…')}
        </p>
      ) : mode === 'feed' ? (
        <FeedView key={shown} shown={shown} />
      ) : (
        <MatchView set={set} />
      )}
    </div>
  );
}
