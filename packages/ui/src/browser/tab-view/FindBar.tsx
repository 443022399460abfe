/*
 * A search bar for the text of a guest page sends the words to the platform and shows which match
 * is current and how many there are. Typing searches after a short pause, while Enter and the
 * arrow buttons step through the matches at once. The words outlive the bar in a module variable,
 * so the next bar starts with them already filled in and selected.
 */
import type { GuestMatches } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, isComposing } from '../../kit/controls/index.ts';
import type { GuestPage } from '../guest/index.ts';
import { onFocusWanted, useViewStore } from './view-store.ts';

const TYPING_PAUSE = 80;

let lastWords = '';

/**
 * The bar goes and the page gets the focus in a single update. This is the default; a caller
 * outside a tab passes its own `onClose`.
 */
const closeInTab = () => useViewStore.setState({ finding: undefined, focus: { on: 'page' } });

export function FindBar({ page, onClose: close = closeInTab }: { page: GuestPage; onClose?(): void }) {
  const guests = useAppStore((app) => app.platform!.guests!);
  const { id, loading } = useStore(page.store);
  const field = useRef<HTMLInputElement>(null);
  const [words, setWords] = useState(lastWords);
  const [matches, setMatches] = useState<GuestMatches>();
  // Step 0 searches for the words as they stand, and -1 or 1 moves to the previous or next match.
  // Without a guest id there is nothing to search, so the call does nothing.
  function find(step: -1 | 0 | 1): void {
    if (id !== null) guests.find(id, words, step).then(setMatches, console.error);
  }
  // An effect event sees the newest words and id when the timer fires, without making the effect
  // below depend on them.
  const findAgain = useEffectEvent(() => find(0));

  useEffect(() => {
    const focus = () => {
      field.current?.focus();
      field.current?.select();
    };
    focus();
    return onFocusWanted('find', focus);
  }, []);
  useEffect(() => {
    lastWords = words;
    // Each keystroke cancels the timer before it. No search starts during a load; when `loading`
    // turns false the effect runs again and searches the new content.
    const timer = loading ? undefined : setTimeout(() => findAgain(), TYPING_PAUSE);
    return () => clearTimeout(timer);
  }, [words, loading]);
  // An empty search is sent when the bar closes or the guest changes, so the old guest does not
  // keep the former words.
  useEffect(() => () => void (id !== null && guests.find(id, '', 0).catch(console.error)), [guests, id]);

  // True before the first answer as well as for zero matches, so both step buttons stay disabled
  // until there is something to step to.
  const isNone = !matches?.count;
  return (
    <search
      className="web-find"
      onKeyDown={(event) => {
        if (isComposing(event)) return;
        if (event.key === 'Escape') close();
        else if (event.key === 'Enter' && event.target === field.current) find(event.shiftKey ? -1 : 1);
        else return;
        event.preventDefault();
      }}
    >
      <input
        ref={field}
        className="text-input"
        aria-label={tx('在网页里查找')}
        placeholder={tx('在网页里查找')}
        spellCheck={false}
        value={words}
        onChange={(event) => setWords(event.currentTarget.value)}
      />
      <output>{words.trim() && matches && (isNone ? tx('没有找到') : `${matches.index} / ${matches.count}`)}</output>
      <IconButton label={tx('上一个')} disabled={isNone} onClick={() => find(-1)}>
        <ChevronUp size={16} aria-hidden />
      </IconButton>
      <IconButton label={tx('下一个')} disabled={isNone} onClick={() => find(1)}>
        <ChevronDown size={16} aria-hidden />
      </IconButton>
      <IconButton label={tx('关闭')} onClick={close}>
        <X size={16} aria-hidden />
      </IconButton>
    </search>
  );
}
