import type { Rect } from '@lumivane/core/channels';

/** One element of a snapshot, as the model and the rules see it. */
export interface DesktopElement {
  /** `e` and a number, valid in its snapshot only. */
  ref: string;
  role: string;
  name?: string;
  value?: string;
  states?: string[];
  /** A password or something like it. */
  secure?: boolean;
  actions?: string[];
  multiline?: boolean;
}

export const STEP_ACTIONS = [
  'click',
  'double_click',
  'right_click',
  'select',
  'toggle',
  'check',
  'uncheck',
  'focus',
  'type',
  'set_value',
  'clear',
  'scroll',
  'press',
  'wait',
] as const;
export type StepAction = (typeof STEP_ACTIONS)[number];

export type Direction = 'up' | 'down' | 'left' | 'right';

/** A step that has been checked. */
export interface DesktopStep {
  action: StepAction;
  ref?: string;
  text?: string;
  value?: string;
  option?: string;
  direction?: Direction;
  amount?: number;
  /** A canonical chord such as `cmd+shift+z`. */
  keys?: string;
  ms?: number;
}

export interface KeyCombo {
  mods: string[];
  key: string;
  combo: string;
}

/** Most steps, characters and so on of one call, which must end within its time. */
export const STEP_LIMITS = { steps: 20, typed: 1000, value: 10_000, amount: 50, wait: 3000 } as const;

export type StepRisk = 'normal' | 'risky' | 'secret';

export interface StepCheck {
  risk: StepRisk;
  /** Names and values of what made it risky. */
  words: string;
  terminal?: true;
  pay?: true;
  /** A button whose words say nothing of what it does. */
  unknown?: true;
}

/** What is known of a program besides the elements that a call names. */
export interface RiskCtx {
  /** Null and absent both mean that the focus isn't known. */
  focused?: DesktopElement | null;
  secureInView?: boolean;
  inView?: DesktopElement[];
  inWindow?: DesktopElement[];
  dialogOpen?: boolean;
  bundle?: string;
  platform?: string;
}

export interface DesktopObserveOpts {
  app: string;
  window_id?: string;
  /** Reads below this element only. */
  root?: string;
  skeleton?: boolean;
  surface?: string;
  screenshot?: boolean;
}

export interface DesktopActOpts {
  app: string;
  snapshot_id: string;
  steps: unknown;
  observe_after?: boolean;
}

export interface DesktopShotOpts {
  app?: string;
  window_id?: string;
  screen?: 'work' | 'main' | number;
}

export interface DesktopScreenOpts {
  action: string;
  app?: string;
  window_id?: string;
}

export const POINTER_ACTIONS = ['click', 'double_click', 'right_click', 'drag', 'scroll', 'move'] as const;
export type PointerAction = (typeof POINTER_ACTIONS)[number];

export interface DesktopPointAt {
  window_id?: string;
  x?: number;
  y?: number;
}

export interface DesktopPointerOpts extends DesktopPointAt {
  action: PointerAction;
  snapshot_id?: string;
  ref?: string;
  to_x?: number;
  to_y?: number;
  to_ref?: string;
  count?: number;
  dx?: number;
  dy?: number;
}

/** What a real mouse action would hit. */
export interface PointerTarget {
  app: string;
  ref?: string;
  element?: DesktopElement;
  /** As cards and messages name it. */
  label: string;
  /** For points: whether that window's interface can be read. Absent when unknown. */
  accessible?: boolean;
}

export interface DesktopImage {
  /** Base64. */
  data: string;
  mime: string;
}

export interface DesktopPreview {
  open: boolean;
  /** Whether the one who asks may see it. */
  mine: boolean;
  jpeg?: Uint8Array;
  w?: number;
  h?: number;
  at?: number;
}

/** The windows at a point, from the front to the back. */
export interface WindowHit {
  id: number;
  pid: number;
  owner: string;
  layer: number;
  alpha: number;
  bounds: Rect;
  /** One of our own programs. */
  ours?: boolean;
}

export interface WindowHits {
  /** Where a click would land, as the system decides it; 0 for nowhere. */
  top: number;
  topOwner?: { pid: number; owner: string; layer: number; ours?: boolean };
  hits: WindowHit[];
}
