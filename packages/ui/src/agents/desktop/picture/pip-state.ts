import type { Rect } from '@lumivane/core/channels';

/** The view's place, as its distance from the corner of the window that it keeps to. */
export interface PipPos {
  side: 'left' | 'right';
  vside: 'top' | 'bottom';
  dx: number;
  dy: number;
  w: number;
}

export interface PipState {
  /** The work screen is open. */
  open: boolean;
  mode: 'hidden' | 'pip' | 'dot' | 'expanded';
  /** How many calls of agents are under way. */
  running: number;
  /** The user has closed the view and not asked for it again. */
  dismissed: boolean;
  pos: PipPos;
}

export type PipAction =
  /** `mayPop` is false in windows that the user hasn't used last. */
  | { type: 'screen'; open: boolean; mayPop?: boolean }
  | { type: 'activity'; phase: 'start' | 'end'; mayPop?: boolean }
  | { type: 'focus' | 'close' | 'show' | 'collapse' | 'restore' | 'expand' }
  | { type: 'move'; pos: PipPos };

const MARGIN = 16;
const [LEAST_WIDTH, GREATEST_WIDTH] = [240, 960];
export const DEFAULT_POS: PipPos = { side: 'right', vside: 'bottom', dx: MARGIN, dy: MARGIN, w: 360 };
/** The line of buttons over the picture. */
const BAR_HEIGHT = 36;

/** Shows a hidden view, unless the user wants none. */
const popped = (state: PipState): PipState =>
  state.open && state.mode === 'hidden' && !state.dismissed ? { ...state, mode: 'pip' } : state;

const within = (value: number, least: number, greatest: number) => Math.max(least, Math.min(greatest, value));

export function pipReducer(state: PipState, action: PipAction): PipState {
  const change = (mode: PipState['mode']) => (state.mode === 'hidden' ? state : { ...state, mode });
  switch (action.type) {
    case 'screen': {
      if (action.open === state.open) return state;
      if (!action.open) return { ...state, open: false, mode: 'hidden', running: 0 };
      const opened = { ...state, open: true };
      return action.mayPop === false ? opened : popped(opened);
    }
    case 'activity': {
      const isStart = action.phase === 'start';
      const counted = { ...state, running: Math.max(0, state.running + (isStart ? 1 : -1)) };
      return isStart && action.mayPop !== false ? popped(counted) : counted;
    }
    case 'focus':
      return popped(state);
    case 'close':
      return { ...state, mode: 'hidden', dismissed: true };
    case 'show':
      return { ...state, mode: state.open ? 'pip' : 'hidden', dismissed: false };
    case 'collapse':
      return change('dot');
    case 'restore':
      return change('pip');
    case 'expand':
      return change(state.mode === 'expanded' ? 'pip' : 'expanded');
    case 'move':
      return { ...state, pos: action.pos };
  }
}

/** A place out of whatever was stored, field by field. */
export function readPipPos(stored: unknown): PipPos {
  const { side, vside, dx, dy, w } = Object(stored) as Record<keyof PipPos, unknown>;
  const distance = (value: unknown, otherwise: number) =>
    typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : otherwise;
  return {
    side: side === 'left' ? side : 'right',
    vside: vside === 'top' ? vside : 'bottom',
    dx: distance(dx, MARGIN),
    dy: distance(dy, MARGIN),
    w: within(distance(w, DEFAULT_POS.w), LEAST_WIDTH, GREATEST_WIDTH),
  };
}

export interface Size {
  width: number;
  height: number;
}

/** Moves the view as far into the window as it fits. */
export const keptInside = ({ x, y, width, height }: Rect, view: Size): Rect => ({
  x: within(x, 0, Math.max(0, view.width - width)),
  y: within(y, 0, Math.max(0, view.height - height)),
  width,
  height,
});

/** Where the view lies in a window of this size. `aspect` is the picture's width by its height. */
export function pipRect({ side, vside, dx, dy, w }: PipPos, view: Size, aspect: number): Rect {
  const width = Math.min(w, view.width);
  const height = BAR_HEIGHT + Math.round(width / aspect);
  const x = side === 'left' ? dx : view.width - dx - width;
  const y = vside === 'top' ? dy : view.height - dy - height;
  return keptInside({ x, y, width, height }, view);
}

/** The place of a view that was dragged here: it keeps to the nearest corner. */
export function posOf({ x, y, width, height }: Rect, view: Size, w: number): PipPos {
  const [right, bottom] = [view.width - x - width, view.height - y - height];
  const side = x < right ? 'left' : 'right';
  const vside = y < bottom ? 'top' : 'bottom';
  return { side, vside, dx: Math.min(x, right), dy: Math.min(y, bottom), w };
}

/** The place after its free edge was drawn by so many pixels to the right. */
export function resizedPos(pos: PipPos, width: number, moved: number, viewWidth: number): PipPos {
  const wanted = width + (pos.side === 'left' ? moved : -moved);
  const room = Math.max(LEAST_WIDTH, Math.min(GREATEST_WIDTH, viewWidth - pos.dx));
  return { ...pos, w: within(wanted, LEAST_WIDTH, room) };
}

/** The view at its largest. */
export function expandedRect(view: Size, aspect: number): Rect {
  const [roomWide, roomHigh] = [view.width - 4 * MARGIN, view.height - 4 * MARGIN - BAR_HEIGHT];
  const width = Math.round(Math.max(LEAST_WIDTH, Math.min(roomWide, roomHigh * aspect)));
  const height = BAR_HEIGHT + Math.round(width / aspect);
  return { x: Math.round((view.width - width) / 2), y: Math.round((view.height - height) / 2), width, height };
}
