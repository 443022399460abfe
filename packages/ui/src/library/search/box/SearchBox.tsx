/*
 * Shows the search dialog: the field's text goes to `useSearch`, and its answer is merged with
 * names found in the vault into one list of rows. The arrow keys and the mouse choose a row by its
 * id while the field keeps the focus, and Enter or a click opens it. `found.query` may lag behind
 * the field, so rows, marked words and the empty message all go by the query that was answered.
 * The text itself is also written to the shared `typed`, from which the next opening starts.
 */
import '../search.css';
import { tx } from '@lumivane/core/i18n';
import { baseName } from '@lumivane/core/library';
import { type SearchMode, wordPattern } from '@lumivane/core/semantic';
import { Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { openSettings, useAppStore, useRead } from '../../../frame/app/index.ts';
import { isComposing, Segments, swallowNextClick, useFocusInside, useLayer } from '../../../kit/controls/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { matchShortcut } from '../../../kit/shortcuts/index.ts';
import { modeName } from '../tool-answer.ts';
import { useSemanticStatus } from '../use-status.ts';
import { Marked } from './Marked.tsx';
import { exactFirst, hitRows, namedRows } from './rows.tsx';
import { typed } from './SearchOpening.tsx';
import { type Found, HITS, useSearch } from './use-search.ts';

const MODES: SearchMode[] = ['hybrid', 'semantic', 'keyword'];
const chosenMode = preference<SearchMode>('search-mode', 'hybrid', (stored) => MODES.find((mode) => mode === stored));

const close = () => useAppStore.getState().patch({ searchOpen: false });

function toSettings(): void {
  close();
  openSettings('search');
}

/** What the user should know of an answer besides its hits. */
function Remarks({ answer, isCut, partial }: Found & { partial: boolean }) {
  const { note, alt = [], unreadable = [] } = answer ?? {};
  const [first] = unreadable;
  return (
    <div className="search-remarks" role="status">
      {partial && <p>{tx('书库还没读完，结果可能不全。')}</p>}
      {isCut && <p>{tx('只列出最合适的 {n} 条，还有更多。写得更具体一些就能找到。', { n: HITS })}</p>}
      {note && <p>{note}</p>}
      {alt.length > 0 && <p>{tx('也搜了：{alt}', { alt: alt.join(' / ') })}</p>}
      {first && (
        <button type="button" className="search-link" onClick={toSettings}>
          {unreadable.length > 1
            ? tx('有几份原文读不了，没有搜里面的内容')
            : tx('没有搜「{name}」：{reason}', { name: baseName(first.path), reason: first.reason })}
        </button>
      )}
    </div>
  );
}

/** Finds anything in the library while one types. */
export default function SearchBox() {
  const vault = useAppStore((app) => app.vault!);
  const semantic = useAppStore((app) => app.platform?.semantic);
  const openSet = useAppStore((app) => (app.mode === 'reading' && app.screen === 'set' ? app.set : null));
  const [status] = useSemanticStatus();
  const [text, setText] = useState(typed.query);
  /** While an input method composes: the text before its syllables, which mean nothing yet. */
  const [composedFrom, setComposedFrom] = useState<string>();
  const [onlyOpenSet, setOnlyOpenSet] = useState(false);
  const [chosen, choose] = useState<string>();
  /** Enter was pressed before the answer had come. */
  const [entered, setEntered] = useState(false);
  const [box, input] = [useRef<HTMLDivElement>(null), useRef<HTMLInputElement>(null)];
  const listId = useId();
  useLayer(box, true, close);
  useFocusInside(box);

  // With "卡" in the field and "pian" being composed, `text` is "卡pian" but the query stays "卡".
  // When composing ends, `composedFrom` is cleared and the whole text counts.
  const query = (composedFrom ?? text).trim();
  // Where the platform has `semantic`, its status must say it is enabled; until a status has come,
  // the search goes by keywords. Where the platform has none, the chosen mode is used as it is.
  const byMeaning = !semantic || status?.enabled === true;
  const mode = chosenMode.use();
  // The tick alone isn't enough: once no set is open, the search covers the whole library again.
  const set = (onlyOpenSet && openSet) || undefined;
  const found = useSearch(query, byMeaning ? mode : 'keyword', set);
  const { answer, error } = found;
  // The words of the alternative queries are marked too. The memo keeps the same pattern object
  // between renders, as a new one would make each `Marked` build its content again.
  const words = useMemo(() => wordPattern([found.query, ...(found.answer?.alt ?? [])].join(' ')), [found]);
  const rows = useMemo(
    () =>
      exactFirst(
        [...namedRows(vault, found.query, set), ...hitRows(found.answer?.hits ?? [], words)],
        found.query,
        openSet,
      ),
    [vault, found, set, words, openSet],
  );
  // `findIndex` gives -1 when nothing is chosen or the chosen row is missing from a newer answer,
  // and the first row is then current. Since the choice is an id and not a position, it stays on
  // its row when a better answer reorders the list.
  const at = Math.max(
    0,
    rows.findIndex(({ id }) => id === chosen),
  );
  const isCurrent = found.query === query;
  const partial = !useRead() || answer?.partial === true;
  const isFinal = isCurrent && !found.more && !partial;

  useLayoutEffect(() => {
    // Read again here because keys may still have reached the opening field after the first
    // render.
    setText(typed.query);
    input.current!.focus();
    // A query left from the last opening is selected, so that typing replaces it. One typed while
    // the box was loading must not be, or the next key would wipe out its beginning.
    if (!typed.isEarly) input.current!.select();
    typed.isEarly = false;
    semantic?.warm().catch(() => {});
  }, [semantic, input]);
  useEffect(() => {
    // An Enter pressed too soon waits until the answer belongs to the text in the field, so it
    // can't open a row of the former query. If there is no row yet, the wish lasts as long as
    // `found.more` promises another answer.
    if (!entered || !isCurrent) return;
    rows[at]?.open();
    if (!found.more) setEntered(false);
  }, [entered, isCurrent, found.more, rows, at]);
  // `nearest` leaves the list still when the row is already in view.
  useEffect(() => void document.getElementById(`${listId}-${at}`)?.scrollIntoView({ block: 'nearest' }), [listId, at]);

  function onKeyDown(event: KeyboardEvent): void {
    // React events bubble from a portal to its parents in the component tree, so keys are stopped
    // here. The search shortcut alone is let through to the handlers further out.
    if (!matchShortcut(event.nativeEvent, 'search')) event.stopPropagation();
    // Enter and the arrows belong to the input method while it composes.
    if (isComposing(event)) return;
    // Going up is a step of one less than the number of rows, which avoids a negative index: with
    // 5 rows, from row 0, (0 + 4) % 5 is 4, the last. With no rows the remainder is NaN, no row is
    // found and the choice is cleared.
    const step = { ArrowDown: 1, ArrowUp: rows.length - 1 }[event.key];
    if (event.key === 'Escape') close();
    else if (step !== undefined) choose(rows[(at + step) % rows.length]?.id);
    else if (event.key === 'Enter' && event.target === input.current) setEntered(true);
    else return;
    event.preventDefault();
  }

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className="modal-backdrop search-backdrop"
      onKeyDown={onKeyDown}
      onMouseDown={(event) => {
        // Presses inside the box bubble up to here as well; only those on the backdrop itself
        // close it.
        if (event.target !== event.currentTarget) return;
        // The box is gone after the press, so the click that ends it would otherwise land on
        // whatever lies behind.
        swallowNextClick();
        close();
      }}
    >
      <div ref={box} className="search-box" role="dialog" aria-modal="true" aria-label={tx('搜索')} tabIndex={-1}>
        <div className="search-field">
          <Search size={18} aria-hidden />
          <input
            ref={input}
            role="combobox"
            aria-label={tx('搜索')}
            aria-expanded={rows.length > 0}
            aria-controls={listId}
            aria-activedescendant={rows.length > 0 ? `${listId}-${at}` : undefined}
            placeholder={tx('搜索卡片和原文')}
            spellCheck={false}
            value={text}
            onCompositionStart={() => setComposedFrom(text)}
            onCompositionEnd={() => setComposedFrom(undefined)}
            onChange={({ currentTarget: { value } }) => {
              typed.query = value;
              setText(value);
              // The choice and a waiting Enter were meant for the former text, so neither outlives
              // a change.
              choose(undefined);
              setEntered(false);
            }}
          />
        </div>
        <div
          id={listId}
          className="search-hits"
          role="listbox"
          aria-busy={!isFinal}
          aria-label={tx('搜索结果')}
          tabIndex={-1}
        >
          {rows.map((row, index) => (
            <button
              key={row.id}
              id={`${listId}-${index}`}
              type="button"
              className="hit"
              role="option"
              aria-selected={index === at}
              tabIndex={-1}
              onMouseMove={() => choose(row.id)}
              onClick={row.open}
            >
              {row.icon}
              <Marked className="hit-title" text={row.title} words={words} />
              <small>{row.where}</small>
              {row.text && <Marked className="hit-text" text={row.text} words={words} />}
            </button>
          ))}
        </div>
        {error && (
          <p className="search-empty" role="alert">
            {tx('没能搜索：{reason}', { reason: error })}
          </p>
        )}
        {found.query && !error && rows.length === 0 && (
          <p className="search-empty">
            {found.more || partial ? tx('正在搜索…') : tx('没有找到「{query}」', { query: found.query })}
          </p>
        )}
        <Remarks {...found} partial={partial} />
        <div className="search-foot">
          {byMeaning && (
            <Segments
              label={tx('搜索方式')}
              value={mode}
              options={MODES.map((value) => ({ value, label: modeName(value) }))}
              onChange={(value) => {
                chosenMode.set(value);
                input.current!.focus();
              }}
            />
          )}
          {status && !byMeaning && (
            <button type="button" className="search-link" onClick={toSettings}>
              {tx('也按意思搜…')}
            </button>
          )}
          {openSet !== null && (
            <label>
              <input
                type="checkbox"
                checked={onlyOpenSet}
                onChange={({ currentTarget }) => setOnlyOpenSet(currentTarget.checked)}
              />
              {tx('只搜这个集合')}
            </label>
          )}
        </div>
      </div>
    </div>,
    document.body,
  );
}
