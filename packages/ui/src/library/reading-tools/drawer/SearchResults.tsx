import { tx } from '@lumivane/core/i18n';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { IconButton, isComposing } from '../../../kit/controls/index.ts';
import { MOST_HITS } from '../text/search-text.ts';

/** A place where the searched text stands, with what is around it. */
export interface ShownHit {
  before: string;
  match: string;
  after: string;
  /** Tells where it is: a heading above it, or a number beside it. */
  title?: string;
  place?: ReactNode;
}

interface SearchResultsProps {
  shown: boolean;
  /** Says what is searched. */
  label: string;
  query: string;
  hits: readonly ShownHit[];
  /** The index of the current hit; -1 for none. */
  current: number;
  /** How many hits there are. */
  count: ReactNode;
  /** Why there are none, or not yet all. */
  status?: ReactNode;
  /** Called with a text that has been typed, once the typing rests. */
  onQuery: (typed: string) => void;
  onStep: (by: 1 | -1) => void;
  /** `byKey` when no pointer pressed it: the text then takes over the keys. */
  onPick: (index: number, byKey: boolean) => void;
}

const TYPING = 200;

/** The number of hits as it is shown; a search that has stopped at its limit does not know it. */
export const hitCount = ({ length }: readonly unknown[]): string => (length < MOST_HITS ? `${length}` : `${length}+`);

/** A field for a text, and the places where it was found. */
export function SearchResults(props: SearchResultsProps) {
  const { shown, label, query, hits, current, count, onStep, onPick } = props;
  const status =
    hits.length < MOST_HITS ? props.status : tx('只列出前 {n} 处，多输入几个字可以缩小范围', { n: MOST_HITS });
  const [typed, setTyped] = useState(query);
  const field = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const onQuery = useRef(props.onQuery);
  onQuery.current = props.onQuery;

  useEffect(() => {
    if (shown) field.current?.select();
  }, [shown]);
  useEffect(() => {
    const timer = setTimeout(() => onQuery.current(typed), TYPING);
    return () => clearTimeout(timer);
  }, [typed]);
  useEffect(() => {
    list.current?.children[current]?.scrollIntoView({ block: 'nearest' });
  }, [current]);

  return (
    <div className="read-search" hidden={!shown}>
      <div className="read-query">
        <div className="read-field">
          <input
            ref={field}
            type="search"
            className="text-input"
            placeholder={label}
            aria-label={label}
            value={typed}
            onChange={(event) => setTyped(event.currentTarget.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || isComposing(event)) return;
              event.preventDefault();
              onStep(event.shiftKey ? -1 : 1);
            }}
          />
          <output className="read-number">{count}</output>
        </div>
        <IconButton label={tx('上一处')} disabled={hits.length === 0} onClick={() => onStep(-1)}>
          <ChevronUp size={16} aria-hidden />
        </IconButton>
        <IconButton label={tx('下一处')} disabled={hits.length === 0} onClick={() => onStep(1)}>
          <ChevronDown size={16} aria-hidden />
        </IconButton>
      </div>
      {status && (
        <p className="read-found" role="status">
          {status}
        </p>
      )}
      <ul ref={list} className="read-hits">
        {hits.map(({ before, match, after, title, place }, index) => (
          <li key={index}>
            <button
              type="button"
              className="read-hit"
              aria-current={index === current || undefined}
              onClick={({ detail }) => onPick(index, detail === 0)}
            >
              <span dir="auto">
                {title && <small>{title}</small>}
                {before && '…'}
                {before}
                <mark>{match}</mark>
                {after}
              </span>
              {place && <span className="read-number">{place}</span>}
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
