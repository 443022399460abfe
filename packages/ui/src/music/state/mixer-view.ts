import type { MeterKind } from '@lumivane/core/music';
import { create } from 'zustand';

export interface MixerView {
  /** The selected strips. */
  sel: readonly string[];
  /** For strips whose song names no kind of meter. */
  meterKind: MeterKind | null;
  /** Rises when what may be done with strips has changed: views that show it draw again. */
  cap: number;
  /** Tracks that are being frozen. */
  busy: Readonly<Record<string, true>>;
  /** Value drags in progress. */
  dragging: number;
}

export const useMixerView = create<MixerView>()(() => ({ sel: [], meterKind: null, cap: 0, busy: {}, dragging: 0 }));

export type MixerPopoverRecord =
  | { kind: 'params'; strip: string; insert: string }
  | { kind: 'slots'; strip: string; which: 'inserts' | 'sends' }
  | { kind: 'sendPan'; strip: string; bus: string }
  | { kind: 'group'; id: string; members: readonly string[] }
  | { kind: 'delay'; strip: string }
  | { kind: 'master' }
  | { kind: 'stems' };

/** The one popover of the mixer, and whichever view draws it. */
export interface MixerPopoverState {
  host: string | null;
  pop: MixerPopoverRecord | null;
  at: { x: number; y: number };
}

export const useMixerPopover = create<MixerPopoverState>()(() => ({ host: null, pop: null, at: { x: 0, y: 0 } }));

/** Opens at the last press, or beside an element when the keyboard asked for it. */
export function openMixerPopover(pop: MixerPopoverRecord, beside?: Element): void {
  const box = beside?.getBoundingClientRect();
  useMixerPopover.setState(box ? { pop, at: { x: box.right, y: box.top } } : { pop });
}
export const closeMixerPopover = (): void => useMixerPopover.setState({ pop: null });

export type MixDialog =
  | { kind: 'bus' }
  | { kind: 'reverb' | 'vocal'; strip: string }
  | { kind: 'section'; target: string | null }
  | { kind: 'goals' }
  | { kind: 'handbook' };

export const useMixDialog = create<{ dialog: MixDialog | null }>()(() => ({ dialog: null }));
export const openMixDialog = (dialog: MixDialog): void => useMixDialog.setState({ dialog });
export const closeMixDialog = (): void => useMixDialog.setState({ dialog: null });
