/*
 * Shows fragments as a reel of slides, with controls above it for the scope, the starred ones and
 * the making of new ones. The scroll position leads: it gives the index, the index gives how many
 * fragments are wanted, and more are picked before the user reaches them. Keys, wheel and buttons
 * only scroll. A change of the star filter or a new round gives the reel another key, so it starts
 * again with nothing picked.
 */
import './feed.css';
import { tx } from '@lumivane/core/i18n';
import { type PracticeItem, pickFragments } from '@lumivane/core/practice';
import { ChevronDown, ChevronUp, Quote, Sparkles, Star } from 'lucide-react';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { reduceMotion } from '../../../kit/appearance/index.ts';
import { IconButton, Segments } from '../../../kit/controls/index.ts';
import { ALL_SETS, lastFeedSet } from '../feed-set.ts';
import { generateItems, generateQuotes } from '../making/generate.ts';
import { logPracticeEvent, practiceOf, practiceOfItem, usePracticeStore, visibleItems } from '../practice-store.ts';
import { takeFocus, usePracticeKeys } from '../use-keys.ts';
import { FragmentCard } from './FragmentCard.tsx';
import { useWheelTurning } from './use-wheel-turning.ts';

/** So many fragments wait below the one that shows. */
const AHEAD = 2;
/** Milliseconds that a fragment must stay to count as seen. */
const SEEN_AFTER = 600;

/** The feed of a set, or of `ALL_SETS`. */
export function FeedView({ shown }: { shown: string }) {
  const { vault, generating } = usePracticeStore();
  const openSet = useAppStore((app) => app.set ?? '');
  const canGenerate = useAppStore((app) => app.platform?.ai !== undefined);
  const [starredOnly, setStarredOnly] = useState(false);
  const [round, setRound] = useState(0);
  const [current, setCurrent] = useState<string>();
  useEffect(() => lastFeedSet.set(shown), [shown]);

  // New fragments are made for the set of the one that shows, which matters when the feed spans
  // all sets. If that gives no practice, the open set is used.
  const practice = practiceOfItem(current) ?? practiceOf(vault!, openSet);
  // The number is part of the key of `Reel`, so raising it mounts a fresh reel with an empty list
  // of picks.
  const restart = () => setRound((count) => count + 1);
  const make = async (making: Promise<number>, done: (n: number) => string) => {
    const n = await making;
    if (n > 0) useAppStore.getState().showToast(done(n));
  };
  return (
    <div className="feed">
      <div className="feed-top">
        {vault!.sets.size > 1 && (
          <Segments
            label={tx('集合')}
            value={shown === ALL_SETS ? 'all' : 'one'}
            options={[
              { value: 'one', label: tx('这个集合') },
              { value: 'all', label: tx('全部集合') },
            ]}
            onChange={(scope) => useAppStore.getState().patch({ feedAll: scope === 'all' })}
          />
        )}
        <IconButton label={tx('只看收藏')} pressed={starredOnly} onClick={() => setStarredOnly(!starredOnly)}>
          <Star size={16} fill={starredOnly ? 'currentColor' : 'none'} aria-hidden />
        </IconButton>
        <div className="feed-making">
          {canGenerate && practice.cardsNeedingQuotes().length > 0 && (
            <button
              type="button"
              className="btn s"
              title={tx('让模型把摘录整理成单独也读得懂的片段')}
              disabled={generating !== null}
              onClick={() => void make(generateQuotes(practice), (n) => tx('整理了 {n} 张卡片', { n }))}
            >
              <Quote size={14} aria-hidden />
              {tx('整理原文卡')}
            </button>
          )}
          {canGenerate && (
            <button
              type="button"
              className="btn s"
              disabled={generating !== null}
              onClick={() => void make(generateItems(practice, 'fragment'), (n) => tx('新写了 {n} 条片段', { n }))}
            >
              <Sparkles size={15} aria-hidden />
              {tx('写新片段')}
            </button>
          )}
        </div>
      </div>
      <Reel key={`${starredOnly} ${round}`} starredOnly={starredOnly} onShow={setCurrent} onRestart={restart} />
    </div>
  );
}

/** The fragments of one round, each once, picked as the user comes near them. */
function useFragments(starredOnly: boolean, wanted: number): PracticeItem[] {
  const { pool, state, graph } = usePracticeStore();
  // Ids are kept instead of items, so a fragment that changes in the pool shows its new content
  // and keeps its place in the round.
  const [picked, setPicked] = useState<string[]>([]);
  const available = useMemo(
    () => new Map(visibleItems({ pool, state }, 'fragment').map((item) => [item.id, item])),
    [pool, state],
  );
  // An id that is no longer available drops out here and the later ones move up. It stays in
  // `picked`, so the round does not pick it again.
  const fragments = picked.flatMap((id) => available.get(id) ?? []);
  const missing = wanted - fragments.length;
  // A layout effect sets the picks before the browser paints, so a new reel does not flash its
  // empty slide.
  useLayoutEffect(() => {
    if (missing <= 0) return;
    const taken = new Set(picked);
    // The star filter holds for new picks only: a fragment that loses its star during the round
    // stays where it is.
    const left = [...available.values()].filter(({ id }) => !taken.has(id) && (!starredOnly || state.starred.has(id)));
    // Asks for more than are missing, so that not every step picks again. At index 0, 3 are wanted
    // and 5 asked for; if all 5 come, the next pick is at index 3, where 6 are wanted and 3 more
    // are asked for.
    const more = pickFragments(left, state, graph, picked, missing + AHEAD);
    // An empty pick must not be set: it would make a new array, which runs this effect again
    // without end.
    if (more.length > 0) setPicked([...picked, ...more.map(({ id }) => id)]);
  }, [missing, picked, available, starredOnly, state, graph]);
  return fragments;
}

interface ReelProps {
  starredOnly: boolean;
  /**
   * Must keep its identity between renders, since the effect with the timer depends on it and
   * would start the wait anew.
   */
  onShow: (id: string | undefined) => void;
  onRestart: () => void;
}

/**
 * Index and scroll target are both reckoned from the height of the reel, so each slide must be
 * exactly as tall. Slides far from the current one stay in place but hold no card.
 */
function Reel({ starredOnly, onShow, onRestart }: ReelProps) {
  const reel = useRef<HTMLDivElement>(null);
  const [index, setIndex] = useState(0);
  /** Where a scroll by key is heading, so that quick presses add up. */
  const heading = useRef<number>(null);
  const fragments = useFragments(starredOnly, index + 1 + AHEAD);
  // Undefined on the end slide, which lies one past the last fragment.
  const id = fragments[index]?.id;
  useEffect(() => takeFocus(reel.current), []);
  useEffect(() => {
    onShow(id);
    if (id === undefined) return;
    // Whoever moves on sooner clears the timer, so fragments that are only passed by are not
    // logged as seen.
    const timer = setTimeout(() => logPracticeEvent({ t: Date.now(), e: 'seen', item: id }), SEEN_AFTER);
    return () => clearTimeout(timer);
  }, [id, onShow]);

  const turn = (step: 1 | -1) => {
    // Counts from the target of a scroll under way, else from the slide that shows: two quick
    // presses at index 2 lead to 3 and then 4. `fragments.length` is a valid target, the end
    // slide.
    const to = Math.min(fragments.length, Math.max(0, (heading.current ?? index) + step));
    // A scroll to where the reel already rests fires no `scrollend`, and `heading` would then stay
    // set.
    if (to === index && heading.current === null) return;
    heading.current = to;
    reel.current?.scrollTo({ top: to * reel.current.clientHeight, behavior: reduceMotion() ? 'instant' : 'smooth' });
  };
  /** A long fragment is read to its end first. */
  const unreadText = (step: 1 | -1) => {
    // While the reel is on its way to another slide no text counts, so further presses go on
    // turning.
    const text = heading.current === null ? reel.current?.children[index]?.querySelector('.feed-text') : undefined;
    // The pixels left to read in the direction of the step. With 900 of text, 500 visible and 300
    // scrolled, 100 are left below and 300 above.
    const room = !text ? 0 : step < 0 ? text.scrollTop : text.scrollHeight - text.clientHeight - text.scrollTop;
    // Scroll positions can be fractions, so a rest of up to one pixel counts as the end.
    return room > 1 ? text : undefined;
  };
  const scroll = (step: 1 | -1) => () => {
    const text = unreadText(step);
    // Less than a full height, so that the last lines read stay in view: 400 pixels where 500 are
    // visible.
    if (text) text.scrollBy({ top: step * text.clientHeight * 0.8 });
    else turn(step);
  };
  useWheelTurning(reel, unreadText, turn);
  const [down, up] = [scroll(1), scroll(-1)];
  const keys = { arrowdown: down, pagedown: down, j: down, ' ': down, arrowup: up, pageup: up, k: up };
  // An empty feed is left out, since its only slide has no round to repeat.
  const atEnd = id === undefined && fragments.length > 0;
  usePracticeKeys({ ...keys, enter: atEnd ? onRestart : undefined }, Object.keys(keys));

  return (
    <div className="feed-stage">
      <div
        ref={reel}
        className="feed-reel"
        tabIndex={-1}
        onScroll={({ currentTarget }) => setIndex(Math.round(currentTarget.scrollTop / currentTarget.clientHeight))}
        onScrollEnd={() => {
          // At rest, the next step counts from `index` again and long texts are looked at once
          // more.
          heading.current = null;
        }}
      >
        {[...fragments, undefined].map((item, place) => (
          // Keyed by place: the browser follows the slide that it snapped to, and new fragments would push the end away.
          <div key={place} className="feed-slide" inert={place !== index}>
            {!item ? (
              <FeedEnd empty={place === 0} starredOnly={starredOnly} onRestart={onRestart} />
            ) : (
              Math.abs(place - index) <= AHEAD && <FragmentCard key={item.id} item={item} current={place === index} />
            )}
          </div>
        ))}
      </div>
      {fragments.length > 0 && (
        <div className="feed-steps">
          <IconButton label={tx('上一条')} disabled={index === 0} onClick={() => turn(-1)}>
            <ChevronUp size={18} aria-hidden />
          </IconButton>
          <IconButton label={tx('下一条')} disabled={atEnd} onClick={() => turn(1)}>
            <ChevronDown size={18} aria-hidden />
          </IconButton>
        </div>
      )}
    </div>
  );
}

function FeedEnd({ empty, starredOnly, onRestart }: { empty: boolean; starredOnly: boolean; onRestart: () => void }) {
  if (empty) {
    return (
      <p className="practice-note">
        {starredOnly ? tx('还没有收藏的片段。') : tx('还没有片段。摘录会自己出现在这里，也可以让模型写新的。')}
      </p>
    );
  }
  return (
    <div className="feed-end">
      <h2>{tx('都刷完了')}</h2>
      <button type="button" className="btn p" onClick={onRestart}>
        {tx('再刷一遍')}
        <kbd aria-hidden>↵</kbd>
      </button>
    </div>
  );
}
