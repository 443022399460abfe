/*
 * Shows the proposals in a session's ops and turns the user's ticks into review actions. Ticks and
 * the buttons for the whole set go to reviewProposals as toggle, all, discard or apply; the panel
 * changes no card itself and draws again from the session's ops. A row shows the kind of change,
 * its text and any conflict, unfolds its detail, and can jump to a quoted place. Since a click on
 * a row is a tick, the buttons inside it stop their clicks from reaching it.
 */
import type { Conflict, Proposal, QuotedPlace } from '@lumivane/ai/reading-tools';
import { tx } from '@lumivane/core/i18n';
import { ArrowUpRight, ChevronDown, ListChecks } from 'lucide-react';
import { type MouseEvent, memo, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { isNarrow } from '../../../kit/appearance/index.ts';
import { InlineMarkdown, MarkdownCard } from '../../../text/markdown/index.ts';
import { reviewProposals, splitKey, useSession } from '../../chat/index.ts';

/**
 * Keyed by entry.kind, so a new kind of change needs a mark here.
 */
const MARKS = { add: '＋', edit: '✎', move: '↳', delete: '－' };

/**
 * Functions, so that the text is looked up when a row is drawn and not once when the module loads.
 * The Record type makes the compiler ask for a text for each new Conflict.
 */
const CONFLICTS: Record<Conflict, () => string> = {
  'card-deleted': () => tx('这张卡片已经删掉了。勾上再应用，会带着这项改动把它放回来。'),
  'card-changed': () => tx('要删的卡片后来改过，或者下面多了卡片。勾上再应用，会照样删除。'),
  'node-gone': () => tx('要挪的卡片或它的去处已经不在了。'),
};

export function PlaceButton({ place: { set, source, label, anchor } }: { place: QuotedPlace }) {
  const jump = (event: MouseEvent) => {
    event.stopPropagation();
    const { jumpToPlace, patch } = useAppStore.getState();
    // On a narrow screen the inspector is closed before the jump, so that it doesn't stay open
    // over the source.
    if (isNarrow()) patch({ inspectorOpen: false });
    if (anchor.type === 'pdf') {
      const { page, rects, quote } = anchor;
      // Without rectangles the spread adds nothing and the jump gets the page alone: page 12 with
      // an empty rects gives { page: 12 }. With at least one, the rectangles and the quote go
      // along.
      jumpToPlace(set, source, { page, ...(rects?.length && { rects, quote }) });
    }
    if (anchor.type === 'doc') jumpToPlace(set, source, { section: anchor.section, quote: anchor.quote ?? '' });
  };
  return (
    <button type="button" className="change-place" title={tx('在原文里看这一处')} onClick={jump}>
      <span>{label}</span>
      <ArrowUpRight size={12} aria-hidden />
    </button>
  );
}

/**
 * Memoised, so a row is drawn again only for another proposal object, another session key or its
 * own unfolding. Whoever changes a proposal must therefore put a new object into ops; one changed
 * in place would leave the row as it was.
 */
const ChangeRow = memo(function ChangeRow({ sessionKey, proposal }: { sessionKey: string; proposal: Proposal }) {
  const { id, entry, selected, conflict } = proposal;
  const [open, setOpen] = useState(false);
  // Only the first place gets a button, even when the entry quotes several.
  const [place] = entry.places ?? [];
  const unfold = (event: MouseEvent) => {
    event.stopPropagation();
    setOpen(!open);
  };
  // Selecting some of the words to copy them is no tick.
  const toggle = ({ target, currentTarget }: MouseEvent) => {
    // Only a selection that began inside this row holds back the tick. One left over elsewhere on
    // the page doesn't.
    const selection = getSelection();
    const isCopying = selection?.isCollapsed === false && currentTarget.contains(selection.anchorNode);
    // A click on the checkbox counts even while words are selected. The input is read-only and
    // merely shows the state, so this is the one place that toggles; the space key on the checkbox
    // arrives here too, as a click that bubbles up.
    if (target instanceof HTMLInputElement || !isCopying) reviewProposals(sessionKey, { type: 'toggle', id });
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the checkbox takes the keys
    <li className={selected ? 'change' : 'change off'} data-kind={entry.kind} onClick={toggle}>
      <div className="change-line">
        <input type="checkbox" checked={selected} readOnly aria-labelledby={`change-${id}`} />
        <span className="change-mark" aria-hidden>
          {MARKS[entry.kind]}
        </span>
        <span id={`change-${id}`} className="change-text">
          <InlineMarkdown text={entry.text} />
        </span>
        {place && <PlaceButton place={place} />}
        {entry.detail && (
          <button type="button" className="change-more" aria-label={tx('内容')} aria-expanded={open} onClick={unfold}>
            <ChevronDown size={14} aria-hidden />
          </button>
        )}
      </div>
      {conflict && <p className="change-conflict">{CONFLICTS[conflict]()}</p>}
      {open && entry.detail && (
        <MarkdownCard className="change-detail" text={entry.detail} set={splitKey(sessionKey).collection} />
      )}
    </li>
  );
});

/** The changes that the assistant proposes, for the user to tick and apply. */
export function ChangesetPanel({ sessionKey }: { sessionKey: string }) {
  const proposals = useSession(sessionKey, ({ ops }) => ops);
  if (!proposals?.length) return null;
  const { length } = proposals;
  // Drives both labels. With 2 of 5 ticked, the header button ticks all and the footer offers to
  // apply 2; with 5 of 5 the header button unticks all; with 0 the apply button is disabled.
  const selected = proposals.filter((proposal) => proposal.selected).length;
  const title = tx('AI 提议的改动 · {length} 项', { length });
  return (
    <section className="changeset" aria-label={title}>
      <header>
        <ListChecks size={15} aria-hidden />
        <strong>{title}</strong>
        <button
          type="button"
          className="chat-link"
          onClick={() => reviewProposals(sessionKey, { type: 'all', selected: selected < length })}
        >
          {selected < length ? tx('全选') : tx('全不选')}
        </button>
      </header>
      <ul>
        {proposals.map((proposal) => (
          <ChangeRow key={proposal.id} sessionKey={sessionKey} proposal={proposal} />
        ))}
      </ul>
      <footer>
        <button type="button" className="btn s" onClick={() => reviewProposals(sessionKey, { type: 'discard' })}>
          {tx('全部放弃')}
        </button>
        <button
          type="button"
          className="btn p"
          disabled={selected === 0}
          onClick={() => reviewProposals(sessionKey, { type: 'apply' })}
        >
          {tx('应用选中的 {selected} 项', { selected })}
        </button>
      </footer>
    </section>
  );
}
