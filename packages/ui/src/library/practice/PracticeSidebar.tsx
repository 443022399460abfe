/*
 * Offers the two modes of practice as buttons, one with the user's tier and one with the number of
 * unseen fragments. The data of the set is loaded after a paint, and both figures stay away until
 * it is there. A click only patches the app store.
 */
import './sidebar.css';
import { tx } from '@lumivane/core/i18n';
import { tierOf } from '@lumivane/core/practice';
import { Clapperboard, Trophy } from 'lucide-react';
import { useEffect } from 'react';
import { painted, useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { loadPractice, useLoaded, usePracticeStore, visibleItems } from './practice-store.ts';

/** The ways into practice, below a set's sources. */
export default function PracticeSidebar({ set }: { set: string }) {
  const vault = useAppStore((app) => app.vault);
  const practice = useAppStore((app) => app.practice);
  const overAll = useAppStore((app) => app.practice === 'feed' && app.feedAll);
  useEffect(() => {
    // The feed over all sets fills the same practice store, and loading this one set would compete
    // with it.
    if (!vault || overAll) return;
    // The set can change, or the sidebar go, before the paint comes; the load for the former set
    // is then skipped.
    let isOver = false;
    // To look through all cards would keep them from showing.
    void painted().then(() => {
      if (!isOver) void loadPractice(set);
    });
    return () => {
      isOver = true;
    };
  }, [vault, set, overAll]);
  const loaded = useLoaded(set);
  const state = usePracticeStore((store) => store.state);
  const pool = usePracticeStore((store) => store.pool);
  const tier = tierOf(state.elo, state.answered);
  const unseen = visibleItems({ pool, state }, 'fragment').filter(({ id }) => !state.seen.has(id)).length;

  const entry = (mode: 'rank' | 'feed') => ({
    className: 'practice-entry',
    'aria-current': practice === mode || undefined,
    // `feedAll` is reset, so the feed opens on this set even if it last ran over all of them. In a
    // narrow window the sidebar closes as well; elsewhere the spread of `false` adds nothing and
    // leaves it as it is.
    onClick: () =>
      useAppStore.getState().patch({ practice: mode, feedAll: false, ...(isNarrow() && { sidebarOpen: false }) }),
  });
  return (
    <nav className="practice-side" aria-label={tx('练习')}>
      <h2>{tx('练习')}</h2>
      <button type="button" {...entry('rank')}>
        <Trophy size={15} aria-hidden />
        <span>{tx('排位赛')}</span>
        {loaded && <small data-tier={Math.max(0, tier.index)}>{tier.name}</small>}
      </button>
      <button type="button" {...entry('feed')}>
        <Clapperboard size={15} aria-hidden />
        <span>{tx('刷短剧')}</span>
        {loaded && unseen > 0 && <small>{tx('{unseen} 新', { unseen })}</small>}
      </button>
    </nav>
  );
}
