/*
 * Draws the packs and instruments of the library as one flat, virtual list. The store's order,
 * entries and open packs are flattened into rows with their top offsets; the scroll position then
 * selects the slice that is rendered, each row placed by its offset inside a box of the full
 * height. The cursor lives in the store, so pressing a row and choosing a pack elsewhere both mark
 * a row and bring it into view. Focus stays on the list, which names its active row by DOM id.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, ChevronRight, Ellipsis, ListPlus, Star } from 'lucide-react';
import { memo, type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton, PopupMenu } from '../../kit/controls/index.ts';
import { dragToLanes } from '../panels/index.ts';
import { canEditProject } from '../session/index.ts';
import { AuditionButton } from './AuditionButton.tsx';
import { assignInstrument, landingOf, unusable } from './assign.ts';
import { instrumentAt, type Spot, useInstrumentBrowser } from './browser.ts';
import { findInDownloads } from './drops.ts';
import { libraryErrorText } from './errors.ts';
import { FamilyIcon } from './FamilyIcon.tsx';
import { InstallButton } from './InstallButton.tsx';
import { showFailure } from './install.ts';
import { applySpot, toggleExpanded } from './keys.ts';
import { isAway, packRowMenu } from './pack-menu.ts';
import { Rights } from './rights.tsx';
import { flattenLibraryRows, type LibraryRow, packTitle, rowKey, visibleRange } from './rows.ts';

/**
 * Reduces a row to its place. The entry key is left out, not set to undefined, for a row that has
 * none.
 */
const spotOf = ({ pack, entry }: Spot): Spot => ({ pack, ...(entry !== undefined && { entry }) });
const domId = (spot: Spot) => `mu-lib-${rowKey(spot)}`;

/** Below a pack whose file the user fetches in the browser. */
function WaitRow({ pack, top, h }: LibraryRow & { top: number }) {
  const [isLooking, setLooking] = useState(false);
  const look = () => {
    // The button stays disabled until the search settles, so a second one cannot start meanwhile;
    // finally also frees it after a failure.
    setLooking(true);
    void findInDownloads(pack).finally(() => setLooking(false));
  };
  return (
    <div className="mu-lib-row wait" data-pack={pack} style={{ top, height: h }}>
      <span className="mu-lib-note">{tx('拖入下载的文件')}</span>
      <button type="button" className="mu-lib-install" disabled={isLooking} onClick={look}>
        {tx('在下载文件夹里找')}
      </button>
    </div>
  );
}

interface RowProps {
  row: LibraryRow;
  top: number;
  current: boolean;
  onMenu: (menu: { x: number; y: number; pack: string }) => void;
}

/**
 * Being memoized and reading its own parts of the store, a row redraws for its own changes and not
 * for each scroll step of the list. That relies on onMenu keeping its identity, as the state
 * setter passed in does.
 */
const Row = memo(function Row({ row, top, current, onMenu }: RowProps) {
  const pack = useInstrumentBrowser(({ packs }) => packs[row.pack]);
  const count = useInstrumentBrowser(({ entries }) => entries[row.pack]?.length ?? 0);
  const instrument = useInstrumentBrowser((state) => instrumentAt(state, row));
  // Finds the job through the pack's id. A pack without a job, or with one that has not failed,
  // gives null.
  const failure = useInstrumentBrowser(({ jobs, jobByPack }) => {
    const job = jobs[jobByPack[row.pack]];
    return job?.state === 'failed' ? job.error : null;
  });
  // A pack with an entry in found is shown open even if the user has not expanded it.
  const isOpen = useInstrumentBrowser(({ expanded, found }) => (found?.[row.pack] ? true : expanded.has(row.pack)));
  if (!pack) return null;
  const isPack = row.kind === 'pack';
  const isUsable = instrument !== undefined && unusable(instrument) === null && canEditProject();
  const { installed } = pack.status;
  const bytes = isPack ? pack.downloadSize : (instrument?.size ?? 0);

  const press = (event: PointerEvent) => {
    // The cursor moves for any row pressed, also one that cannot be used; only a usable instrument
    // goes on to start a drag.
    useInstrumentBrowser.setState({ cursor: spotOf(row) });
    if (!instrument || !isUsable) return;
    dragToLanes(event.nativeEvent, {
      name: instrument.name,
      landing: (target) => landingOf(instrument, target),
      drop: (target) => void assignInstrument(instrument, target),
    });
  };
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus, and names its active row
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list takes the keys
    <div
      id={domId(row)}
      role="option"
      aria-selected={current}
      aria-label={isPack ? packTitle(pack) : instrument?.name}
      className={`mu-lib-row ${row.kind}${current ? ' on' : ''}${instrument && !isUsable ? ' off' : ''}`}
      data-pack={row.pack}
      data-entry={row.entry}
      style={{ top, height: row.h }}
      onPointerDown={press}
      onClick={() => isPack && count > 1 && toggleExpanded(row.pack)}
      onDoubleClick={() => instrument && applySpot(spotOf(row))}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening as well.
        event.preventDefault();
        onMenu({ x: event.clientX, y: event.clientY, pack: row.pack });
      }}
    >
      {isPack && count > 1 && <Chevron size={13} aria-hidden />}
      {instrument && (
        <span className="mu-lib-icon">
          <FamilyIcon family={instrument.family} />
          <AuditionButton instrument={instrument} />
        </span>
      )}
      <span
        className="mu-lib-name"
        title={isPack ? [packTitle(pack), pack.description].filter(Boolean).join('\n') : instrument?.name}
      >
        {isPack ? packTitle(pack) : instrument?.name}
        {isPack && failure && (
          <small>
            <button
              type="button"
              className="mu-lib-link mu-lib-bad"
              tabIndex={-1}
              onClick={(event) => {
                // Without this the click would also reach the row and open or close the pack.
                event.stopPropagation();
                showFailure(spotOf(row), failure);
              }}
            >
              {libraryErrorText(failure)}
            </button>
          </small>
        )}
        {isPack && !failure && (
          <small>
            {!installed && bytes > 0 && <span>{sizeText(bytes)}</span>}
            {isAway(pack) ? <span className="mu-lib-bad">{tx('未连接')}</span> : <Rights {...pack} small />}
          </small>
        )}
      </span>
      {!isPack && !instrument?.installed && bytes > 0 && <span className="mu-lib-count">{sizeText(bytes)}</span>}
      {instrument?.quality === 'draft' && <span className="mu-lib-tag">{tx('草稿')}</span>}
      {isPack && pack.favorite && (
        <Star className="mu-lib-star" size={12} fill="currentColor" aria-label={tx('已收藏')} />
      )}
      <span className="mu-lib-tools">
        {isUsable && (
          <IconButton
            label={tx('用到工程里')}
            className="mu-lib-more"
            tabIndex={-1}
            onPointerDown={(event) => event.stopPropagation()}
            onDoubleClick={(event) => event.stopPropagation()}
            onClick={(event) => {
              // The row listens to the same pointer events. Letting them through would start a
              // drag on pressing the button, and a double click would apply the instrument once
              // more.
              event.stopPropagation();
              applySpot(spotOf(row));
            }}
          >
            <ListPlus size={14} aria-hidden />
          </IconButton>
        )}
        {isPack && (
          <IconButton
            label={tx('更多')}
            className="mu-lib-more"
            tabIndex={-1}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={(event) => {
              event.stopPropagation();
              const { left, bottom } = event.currentTarget.getBoundingClientRect();
              onMenu({ x: left, y: bottom + 2, pack: row.pack });
            }}
          >
            <Ellipsis size={14} aria-hidden />
          </IconButton>
        )}
      </span>
      {isPack && count > 1 && <span className="mu-lib-count">{count}</span>}
      <InstallButton spot={spotOf(row)} instrument={isPack ? undefined : instrument} />
    </div>
  );
});

/** Packs and instruments; only what is in view is drawn. */
export function LibraryList() {
  // The selector builds a new object on each run. Shallow comparison keeps the previous one while
  // its five fields are unchanged, so the memo below flattens the rows only when one of them
  // changes.
  const list = useInstrumentBrowser(
    useShallow(({ order, entries, expanded, found, waiting }) => ({ order, entries, expanded, found, waiting })),
  );
  const cursor = useInstrumentBrowser((state) => state.cursor);
  const [menu, setMenu] = useState<{ x: number; y: number; pack: string } | null>(null);
  // The menu remembers only the id of its pack. Its items thus follow the pack's current state,
  // and it disappears if the pack leaves the store.
  const menuPack = useInstrumentBrowser(({ packs }) => (menu ? packs[menu.pack] : undefined));
  const box = useRef<HTMLDivElement>(null);
  const flat = useMemo(() => flattenLibraryRows(list), [list]);
  // Starts as an empty slice; nothing is drawn until the first measurement.
  const [[from, to], setRange] = useState<[number, number]>([0, 0]);

  // A layout effect measures before the browser paints, so the empty first slice is not seen. It
  // runs again for new rows, since the same scroll position may then cover others.
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const measure = () => {
      const { scrollTop, clientHeight } = element;
      const next = visibleRange(flat, scrollTop, scrollTop + clientHeight);
      // Returning the old pair when both ends match avoids a render for each scroll event that
      // stays within the same rows.
      setRange((range) => (range[0] === next[0] && range[1] === next[1] ? range : next));
    };
    measure();
    // Scroll events do not tell of a resized panel, which changes how many rows fit.
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    element.addEventListener('scroll', measure, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, [flat]);

  const currentKey = cursor && rowKey(cursor);
  // Lets the scroll effect read the newest rows without depending on them. As a dependency, each
  // change of the list would pull the view back to the cursor.
  const latest = useRef(flat);
  latest.current = flat;
  // A new pack is chosen before the list has it.
  const isListed = useMemo(() => flat.rows.some((row) => rowKey(row) === currentKey), [flat, currentKey]);
  // Runs when the cursor moves to another row or when its row first gets listed, and leaves the
  // user's scrolling alone otherwise.
  useEffect(() => {
    const element = box.current;
    if (!element || !isListed) return;
    const { rows, tops } = latest.current;
    const at = rows.findIndex((row) => rowKey(row) === currentKey);
    const { scrollTop, clientHeight } = element;
    // Scrolls only as far as needed. In a view from 100 to 300, a row from 60 to 90 sets scrollTop
    // to 60, and one from 310 to 340 sets it to 340 - 200 = 140. The next offset serves as the
    // row's lower edge, so tops needs one entry more than there are rows.
    if (tops[at] < scrollTop) element.scrollTop = tops[at];
    else if (tops[at + 1] > scrollTop + clientHeight) element.scrollTop = tops[at + 1] - clientHeight;
  }, [currentKey, isListed]);

  return (
    <div
      ref={box}
      className="mu-lib-list"
      role="listbox"
      tabIndex={0}
      aria-label={tx('乐器')}
      aria-activedescendant={cursor ? domId(cursor) : undefined}
    >
      <div style={{ height: flat.height }}>
        {flat.rows.slice(from, to).map((row, index) => {
          const key = rowKey(row);
          // The slice counts from 0 again, so the start is added back: with from at 40, its third
          // row takes tops[42].
          const top = flat.tops[from + index];
          if (row.kind === 'wait') return <WaitRow key={key} {...row} top={top} />;
          return <Row key={key} row={row} top={top} current={key === currentKey} onMenu={setMenu} />;
        })}
      </div>
      {menu && menuPack && (
        <PopupMenu {...menu} items={packRowMenu(menuPack)} label={packTitle(menuPack)} onClose={() => setMenu(null)} />
      )}
    </div>
  );
}
