import { type BarMap, barStartTick } from '@lumivane/core/music';
import { create } from 'zustand';
import { BELOW_ROWS, clamp, ROW } from './dimensions.ts';
import { arrangeViews, loadPanelLayout } from './stored.ts';

/** What can have the keyboard. Elements say with `data-keys` which of these they belong to. */
export type KeyArea = 'tracks' | 'roll' | 'automation' | 'blobs' | 'library';
/** For `data-keeps`, where a press is meant for the song and not for what shows there. */
export const EDITOR_AREAS = 'tracks roll automation blobs';

export interface ArrangeView {
  pxPerTick: number;
  originTick: number;
  width: number;
  height: number;
  scrollY: number;
  rowH: number;
  selTrack: string | null;
  /** Clips with notes and audio clips alike. */
  selClips: ReadonlySet<string>;
  /** Who has the keyboard. */
  focus: KeyArea | 'none';
  /**
   * What was chosen last, by a press or a key: clips or their track, a mark of the ruler, or only another place for the
   * playhead. Keys change nothing else.
   */
  inHand: 'clips' | 'mark' | 'place' | null;
  loop: [number, number] | null;
  loopOn: boolean;
  metronome: boolean;
}

const NONE: ReadonlySet<string> = new Set();

export const useArrangeView = create<ArrangeView>()(() => ({
  pxPerTick: 0.03,
  originTick: 0,
  width: 0,
  height: 0,
  scrollY: 0,
  rowH: loadPanelLayout().rowH,
  selTrack: null,
  selClips: NONE,
  focus: 'tracks',
  inHand: null,
  loop: null,
  loopOn: false,
  metronome: false,
}));

/** For an editor that somebody comes to or leaves by other ways than a press on it. */
export const giveKeyboard = (focus: KeyArea): void => useArrangeView.setState({ focus, inHand: null });

export interface ArrangeTools {
  tool: 'pointer' | 'scissors' | 'glue' | 'eraser';
  /** What is selected on the ruler. */
  laneSel: { kind: 'tempo' | 'meter' | 'chord' | 'section'; id: string } | null;
  /** Where a dragged track head would go. */
  reorderAt: number | null;
}

export const useArrangeTools = create<ArrangeTools>()(() => ({ tool: 'pointer', laneSel: null, reorderAt: null }));

export const setRowHeight = (height: number): void =>
  useArrangeView.setState({ rowH: Math.round(clamp(height, ROW.min, ROW.max)) });

/** From the whole song in half the width to a pixel for each tick. A recording may have gone on beyond its end. */
export function moveArrangeView(
  map: BarMap,
  rowsHeight: number,
  to: Partial<Pick<ArrangeView, 'pxPerTick' | 'originTick' | 'scrollY' | 'width' | 'height'>> = {},
  playhead = 0,
): void {
  const next = { ...useArrangeView.getState(), ...to };
  const end = Math.max(barStartTick(map, map.totalBars + 1), playhead);
  const pxPerTick = clamp(next.pxPerTick, Math.max(next.width, 100) / 2 / end, 1);
  const lastOrigin = Math.max(0, end - next.width / 2 / pxPerTick);
  const originTick = clamp(next.originTick, 0, lastOrigin);
  const scrollY = clamp(next.scrollY, 0, Math.max(0, rowsHeight + BELOW_ROWS - next.height));
  useArrangeView.setState({ ...to, pxPerTick, originTick, scrollY });
}

let opened = { project: '', found: false };

/** Shows a project as it was left; its selection and loop begin anew. */
export function loadArrangeView(project: string): void {
  const saved = arrangeViews.load(project);
  opened = { project, found: saved !== undefined };
  useArrangeView.setState((now) => ({
    pxPerTick: saved?.pxPerTick ?? now.pxPerTick,
    originTick: saved?.originTick ?? 0,
    scrollY: saved?.scrollY ?? 0,
    selTrack: null,
    selClips: NONE,
    focus: 'tracks',
    inHand: null,
    loop: null,
    loopOn: false,
    metronome: false,
  }));
}

/** Whether the open project was seen here before; a new one is shown whole. */
export const arrangeViewWasSaved = (): boolean => opened.found;

export function saveArrangeView(): void {
  const { pxPerTick, originTick, scrollY } = useArrangeView.getState();
  if (opened.project) arrangeViews.save(opened.project, { pxPerTick, originTick, scrollY });
}

/** Makes a `ref` whose element is placed anew whenever the lanes are zoomed or scrolled. */
export const followingLanes =
  (place: (element: HTMLElement, view: Pick<ArrangeView, 'pxPerTick' | 'originTick'>) => void) =>
  (element: HTMLElement | null): (() => void) | undefined => {
    if (!element) return undefined;
    place(element, useArrangeView.getState());
    return useArrangeView.subscribe((now, before) => {
      if (now.pxPerTick !== before.pxPerTick || now.originTick !== before.originTick) place(element, now);
    });
  };
