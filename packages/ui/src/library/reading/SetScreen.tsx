/*
 * Shows an open set as one pane, or as source and map side by side with a divider between them.
 * The divider's place is a stored preference, the source's share of the room, and dragging, double
 * click and arrow keys all change it through one clamping setter. A narrow row stacks the panes,
 * which turns the axis that a drag is measured on.
 */
import { tx } from '@lumivane/core/i18n';
import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ErrorBoundary } from '../../kit/controls/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { type SetPane, setPane } from './panes.ts';

const LEAST = 0.2;
/**
 * A stored share outside 0.2 to 0.8, or one that is no number, is turned down.
 */
const share = preference('set-split', 0.5, (stored) =>
  typeof stored === 'number' && stored >= LEAST && stored <= 1 - LEAST ? stored : undefined,
);

/** With less width than this, source and map are easier to read one above the other. */
const BESIDE = 640;

function useStacked(row: RefObject<HTMLElement | null>, shown: boolean): boolean {
  const [stacked, setStacked] = useState(false);
  useLayoutEffect(() => {
    // The row exists only in split view, so `shown` has to be a dependency: the observer starts
    // anew whenever the row comes back.
    if (!shown || !row.current) return;
    const watching = new ResizeObserver(([entry]) => entry && setStacked(entry.contentRect.width < BESIDE));
    watching.observe(row.current);
    return () => watching.disconnect();
  }, [row, shown]);
  return stacked;
}

const labels: Record<SetPane, () => string> = {
  source: () => tx('阅读器'),
  map: () => tx('脑图'),
  note: () => tx('笔记'),
};

/** An open set: its source, its map, both together, or its notes. */
export function SetScreen() {
  const view = useAppStore((app) => app.view);
  const left = share.use();
  const row = useRef<HTMLDivElement>(null);
  const stacked = useStacked(row, view === 'split');
  if (view !== 'split') return <Pane pane={view === 'read' ? 'source' : view} />;

  const set = (value: number) => share.set(Math.min(1 - LEAST, Math.max(LEAST, value)));
  const move = ({ clientX, clientY }: PointerEvent) => {
    if (!row.current) return;
    const box = row.current.getBoundingClientRect();
    // With a row that starts at 100 and is 1000 wide, a pointer at 400 gives (400 - 100) / 1000 =
    // 0.3.
    set(stacked ? (clientY - box.top) / box.height : (clientX - box.left) / box.width);
  };
  // The zero minimum lets a pane get narrower than its content, which would otherwise push the
  // divider away from its share.
  const tracks = `minmax(0, ${left}fr) auto minmax(0, ${1 - left}fr)`;
  return (
    <div
      className="set-split"
      ref={row}
      style={stacked ? { gridTemplateRows: tracks } : { gridTemplateColumns: tracks }}
    >
      <Pane pane="source" />
      {/* biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged */}
      <div
        className="set-divider"
        role="separator"
        aria-orientation={stacked ? 'horizontal' : 'vertical'}
        aria-label={stacked ? tx('拖动调整窗格大小') : tx('拖动调整宽度')}
        aria-valuenow={Math.round(left * 100)}
        aria-valuemin={LEAST * 100}
        aria-valuemax={(1 - LEAST) * 100}
        tabIndex={0}
        onPointerDown={(event) => {
          event.preventDefault();
          // `left` is still the share from when the drag began, so cancelling brings that back.
          if (event.button === 0) followDrag(event, { element: event.currentTarget, move, cancel: () => set(left) });
        }}
        onDoubleClick={() => set(0.5)}
        onKeyDown={(event) => {
          const step = { ArrowLeft: -0.02, ArrowUp: -0.02, ArrowRight: 0.02, ArrowDown: 0.02 }[event.key];
          if (step === undefined) return;
          event.preventDefault();
          // Clamped as well: 0.79 and a step of 0.02 end at 0.8.
          set(left + step);
        }}
      />
      <Pane pane="map" />
    </div>
  );
}

function Pane({ pane }: { pane: SetPane }) {
  // Undefined until a feature has registered the pane; the section then stays empty but keeps its
  // place in the grid.
  const Shown = setPane(pane);
  return (
    <section className="set-pane" data-pane={pane} aria-label={labels[pane]()}>
      {Shown && (
        <ErrorBoundary key={pane} label={labels[pane]()}>
          <Shown />
        </ErrorBoundary>
      )}
    </section>
  );
}
