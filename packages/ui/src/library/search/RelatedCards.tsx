/*
 * Lists the cards and passages that lie near one card in meaning, and opens the one that is
 * clicked. An effect asks `relatedTo` again whenever the card, the library's `rev` or the index
 * changes, and stores the answer together with the card it was asked for. Rendering turns the hits
 * into display data and drops those whose card or source no longer exists.
 */
import './search.css';
import { percentText, tx } from '@lumivane/core/i18n';
import type { SemHit } from '@lumivane/core/semantic';
import { FileText, StickyNote } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Marked } from './box/Marked.tsx';
import { hitDisplay, openHit } from './hits.ts';
import { relatedTo } from './search-library.ts';

const COUNT = 8;
const AFTER_CHANGE = 600;
const NONE: { hits: SemHit[]; waiting: boolean } = { hits: [], waiting: false };

/** Changes when the index has new vectors. */
function useIndexed(): string | undefined {
  const semantic = useAppStore((app) => app.platform?.semantic);
  const [indexed, setIndexed] = useState<string>();
  // Joining the count with the last run's `at` makes a run that leaves the count unchanged still
  // show up as a change.
  useEffect(
    () =>
      semantic?.onStatus(({ vectors, stats }) =>
        setIndexed(vectors > 0 ? `${vectors} ${stats.lastRun?.at}` : undefined),
      ),
    [semantic],
  );
  return indexed;
}

/** The cards and passages that are near a card in meaning. */
export function RelatedCards({ card }: { card: string }) {
  const rev = useAppStore((app) => app.rev);
  const indexed = useIndexed();
  const [found, setFound] = useState({ card, ...NONE });
  const answered = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is asked again when the library or the index changes
  useEffect(() => {
    let wanted = true;
    const ask = async () => {
      const answer = await relatedTo(card, COUNT).catch(() => NONE);
      answered.current = true;
      if (wanted) setFound({ card, ...answer });
    };
    // The first question goes out at once. Later ones wait 600 ms, and as each change clears the
    // timer, a burst of edits ends in one question.
    const timer = setTimeout(ask, answered.current ? AFTER_CHANGE : 0);
    return () => {
      // Clearing the timer can't recall a question already sent, so this flag keeps its late
      // answer out of the state.
      wanted = false;
      clearTimeout(timer);
    };
  }, [card, rev, indexed]);

  // Hides the former card's hits in the very render where `card` changes, before the effect has
  // run.
  const { hits, waiting } = found.card === card ? found : NONE;
  const shown = hits.map((hit) => ({ hit, ...hitDisplay(hit) })).filter(({ exists }) => exists);
  if (shown.length === 0 && !waiting) return null;
  return (
    <section className="related" aria-label={tx('意思相近')}>
      <h3>{tx('意思相近')}</h3>
      {shown.length === 0 && <p>{tx('待索引：电脑上的 lumivane 同步到这张卡片后会建好索引')}</p>}
      {shown.map(({ hit, kind, title, text, where }) => (
        <button key={hit.id} type="button" className="hit" title={`${kind} · ${where}`} onClick={() => openHit(hit)}>
          {hit.item.card ? <StickyNote size={14} aria-hidden /> : <FileText size={14} aria-hidden />}
          <Marked className="hit-title" text={title || text} />
          {hit.sim !== undefined && <small>{percentText(Math.round(hit.sim * 100))}</small>}
          <span className="hit-text">{where}</span>
        </button>
      ))}
    </section>
  );
}
