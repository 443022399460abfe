import { newId } from '@lumivane/core/formats';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { checkSaved, dividerAt, restoredPanes, type SavedSplit } from './saved-split.ts';

/** Two panes side by side, two below each other, or up to four in a grid. */
export type SplitLayout = 'cols' | 'rows' | 'grid';

export interface SplitPane {
  id: string;
  /** Path of the source that it shows, relative to the set. */
  source: string | null;
}

export interface PanePages {
  /** The page, or section, that the pane shows; counted from 1. */
  page: number;
  count: number;
}

export interface SplitState extends SavedSplit {
  /** Id of the set that the panes belong to. */
  set: string | null;
  /** By the id of the pane. */
  pages: Record<string, PanePages>;
}

const saved = preference<Record<string, SavedSplit>>('split-reading', {}, checkSaved);
const off = { on: false, layout: 'cols', panes: [], focus: '', x: 0.5, y: 0.5 } satisfies SavedSplit;

/** Split reading: up to four sources of one set side by side, of which one has the focus. */
export const useSplitStore = create<SplitState>()(() => ({ ...off, set: null, pages: {} }));

const MOST = 4;
const paneCount = (layout: SplitLayout): number => (layout === 'grid' ? MOST : 2);
const emptyPane = (): SplitPane => ({ id: newId(), source: null });

function save(): void {
  const { on, layout, panes, focus, x, y, set } = useSplitStore.getState();
  if (set !== null) saved.set({ ...saved.get(), [set]: { on, layout, panes, focus, x, y } });
}

let restoring = false;

useSplitStore.subscribe((now, before) => {
  const changed = (['on', 'layout', 'panes', 'focus'] as const).some((field) => now[field] !== before[field]);
  if (changed && !restoring) save();
});

/** Changes the panes, and has the window show what the focused one does. */
function change(fields: Partial<SplitState>): void {
  useSplitStore.setState(fields);
  showFocused();
}

/** Makes what the focused pane shows the window's open source and page. */
export function showFocused(): void {
  const { panes, focus, pages } = useSplitStore.getState();
  const pane = panes.find(({ id }) => id === focus);
  if (!pane) return;
  const { page, count } = pages[pane.id] ?? { page: 1, count: 0 };
  useAppStore.getState().patch({ source: pane.source, page, pageCount: count });
}

/** Brings back the panes that the set had when it was left. */
export function restoreSplit(set: string): void {
  restoring = true;
  useSplitStore.setState(splitBefore(set));
  restoring = false;
}

function splitBefore(set: string): SplitState {
  const before = saved.get()[set];
  const sources =
    useAppStore
      .getState()
      .vault?.sets.get(set)
      ?.sources.map(({ path }) => path) ?? [];
  const dividers = { x: dividerAt(before?.x), y: dividerAt(before?.y) };
  if (!before?.on || before.panes.length < 2) return { ...off, ...dividers, set, pages: {} };
  const panes = restoredPanes(before.panes.slice(0, MOST), sources);
  const { layout } = before;
  const focus = panes.some(({ id }) => id === before.focus) ? before.focus : (panes[0]?.id ?? '');
  return { on: true, layout, panes, focus, ...dividers, set, pages: {} };
}

export function focusSplitPane(id: string): void {
  if (useSplitStore.getState().focus !== id) change({ focus: id });
}

/** Shows a source in the pane that has it already, else in the focused one. */
export function showInSplit(source: string): void {
  const { on, panes, focus, pages } = useSplitStore.getState();
  if (!on) return;
  const shown = panes.find((pane) => pane.source === source);
  if (shown) focusSplitPane(shown.id);
  const target = shown ? undefined : (panes.find(({ id }) => id === focus) ?? panes[0]);
  if (!target) return;
  change({
    panes: panes.map((pane) => (pane === target ? { ...pane, source } : pane)),
    focus: target.id,
    pages: { ...pages, [target.id]: { page: 1, count: 0 } },
  });
}

/** Turns split reading on, or arranges its panes anew; the focused one and those that show a source stay first. */
export function setSplitLayout(layout: SplitLayout): void {
  const { set, source, page, pageCount } = useAppStore.getState();
  const now = useSplitStore.getState();
  const first = { ...emptyPane(), source };
  const {
    panes: before,
    focus,
    pages,
  } = now.on && now.set === set
    ? now
    : { panes: [first], focus: first.id, pages: { [first.id]: { page, count: pageCount } } };

  const count = paneCount(layout);
  const rank = (pane: SplitPane) => (pane.id === focus ? 0 : pane.source === null ? 2 : 1);
  const kept = new Set(before.toSorted((a, b) => rank(a) - rank(b)).slice(0, count));
  const panes = before.filter((pane) => kept.has(pane));
  while (panes.length < count) panes.push(emptyPane());
  change({ on: true, layout, panes, focus, pages, set });
}

/** Goes back to one reader, which shows what the focused pane did. */
export function leaveSplit(): void {
  const { panes, focus } = useSplitStore.getState();
  const shown = panes.filter(({ source }) => source !== null);
  change({ on: false, focus: (shown.find(({ id }) => id === focus) ?? shown[0])?.id ?? focus });
}

export function closeSplitPane(id: string): void {
  const { layout, panes, focus, pages } = useSplitStore.getState();
  if (!panes.some((pane) => pane.id === id)) return;
  const rest = panes.filter((pane) => pane.id !== id);
  const next = (rest.find(({ source }) => source !== null) ?? rest[0])?.id ?? '';
  if (rest.length < 2) {
    change({ on: false, panes: rest, focus: next });
    return;
  }
  const { [id]: _, ...left } = pages;
  change({
    panes: rest,
    pages: left,
    focus: focus === id ? next : focus,
    layout: layout === 'grid' && rest.length === 2 ? 'cols' : layout,
  });
}

/** Moves the dividers, as fractions of the width and height; they are remembered once `done`. */
export function moveDividers(at: { x?: number; y?: number }, done: boolean): void {
  const { x, y } = useSplitStore.getState();
  useSplitStore.setState({ x: dividerAt(at.x ?? x), y: dividerAt(at.y ?? y) });
  if (done) save();
}

/**
 * A reader tells what page (or section) it shows and how many there are. `pane` is the one that the reader was given;
 * what the focused pane or a reader on its own shows is the window's page.
 */
export function reportPanePage(pane: string | undefined, { page, pageCount }: { page?: number; pageCount?: number }) {
  const { on, focus, panes, pages } = useSplitStore.getState();
  if (pane !== undefined) {
    if (!on || !panes.some(({ id }) => id === pane)) return;
    const before = pages[pane] ?? { page: 1, count: 0 };
    const now = { page: page ?? before.page, count: pageCount ?? before.count };
    if (now.page !== before.page || now.count !== before.count || !pages[pane]) {
      useSplitStore.setState({ pages: { ...pages, [pane]: now } });
    }
    if (pane !== focus) return;
  }
  const app = useAppStore.getState();
  const changed = {
    ...(page !== undefined && page !== app.page && { page }),
    ...(pageCount !== undefined && pageCount !== app.pageCount && { pageCount }),
  };
  if (Object.keys(changed).length > 0) app.patch(changed);
}
