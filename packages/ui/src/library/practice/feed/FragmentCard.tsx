/*
 * Draws one fragment with its origin and the means to star or hide it. Starring goes out as a
 * logged event, and the star that shows is read back from the practice store, so the card holds no
 * copy of it. Only whether the hide dialog is open is kept here. Buttons and keys lead to the same
 * actions.
 */
import { tx } from '@lumivane/core/i18n';
import type { PracticeItem } from '@lumivane/core/practice';
import { BookOpen, EyeOff, Star } from 'lucide-react';
import { useMemo, useState } from 'react';
import { haptic, IconButton } from '../../../kit/controls/index.ts';
import { InlineMarkdown, MarkdownView } from '../../../text/markdown/index.ts';
import { ALL_SETS } from '../feed-set.ts';
import { HideDialog } from '../HideDialog.tsx';
import { typeLabel } from '../labels.ts';
import { originOf } from '../origin.ts';
import { logPracticeEvent, practiceOfItem, usePracticeStore } from '../practice-store.ts';
import { usePracticeKeys } from '../use-keys.ts';

/** The keys act on the `current` one. */
export function FragmentCard({ item, current }: { item: PracticeItem; current: boolean }) {
  // In a feed over all sets the neighbours may belong to different ones, so the item's own set is
  // looked up for its Markdown and its origin.
  const set = useMemo(() => practiceOfItem(item.id)?.set ?? '', [item.id]);
  // The name helps only where sets mix. In the feed of a single set this is false, and the filter
  // in the tags drops it.
  const setName = usePracticeStore((store) => store.set === ALL_SETS && store.vault?.sets.get(set)?.meta.name);
  const starred = usePracticeStore((store) => store.state.starred.has(item.id));
  const [hiding, setHiding] = useState(false);
  const origin = originOf(item, set);
  const star = () => {
    haptic('select');
    // `on` is the state to reach: a starred item logs false.
    logPracticeEvent({ t: Date.now(), e: 'star', item: item.id, on: !starred });
  };
  // The neighbours of the current card are mounted too. They get no keys, or one press would act
  // on several fragments.
  usePracticeKeys(current ? { s: star, o: origin?.open, delete: () => setHiding(true) } : {});
  // Built once and placed by type: an item of type `quote` opens with it, the others show it below
  // the prompt.
  const quote = item.quote && (
    <blockquote>
      <MarkdownView text={item.quote} set={set} />
    </blockquote>
  );
  return (
    <article className="feed-card" data-type={item.type} aria-label={item.topic}>
      <p className="practice-tags">
        <b>{typeLabel(item.type) ?? tx('片段')}</b>
        {[setName, item.topic !== tx('原文') && item.topic].filter(Boolean).join(' · ')}
      </p>
      <div className="feed-text">
        {item.hook && (
          <h2>
            <InlineMarkdown text={item.hook} />
          </h2>
        )}
        {item.type === 'quote' && quote}
        <MarkdownView text={item.prompt} set={set} />
        {item.type !== 'quote' && quote}
      </div>
      <footer>
        {origin && (
          <button type="button" className="practice-link" title={`${tx('看出处')} (O)`} onClick={origin.open}>
            <BookOpen size={15} aria-hidden />
            <span>{origin.label}</span>
          </button>
        )}
        <IconButton className="feed-star" label={`${tx('收藏这条')} (S)`} pressed={starred} onClick={star}>
          <Star size={17} fill={starred ? 'currentColor' : 'none'} aria-hidden />
        </IconButton>
        <IconButton label={`${tx('不再出现')} (Delete)`} onClick={() => setHiding(true)}>
          <EyeOff size={17} aria-hidden />
        </IconButton>
      </footer>
      {hiding && <HideDialog item={item.id} onDone={() => setHiding(false)} />}
    </article>
  );
}
