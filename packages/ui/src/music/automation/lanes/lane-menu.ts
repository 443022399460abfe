import { create } from 'zustand';
import type { LaneRef } from '../../state/index.ts';

interface OpenMenu {
  ref: LaneRef;
  /** Whose lane it is; the roll shows those of its track. */
  owner: string;
  at: { x: number; y: number };
}

/** The menu of one lane, wherever it was asked for. */
export const useLaneMenu = create<{ menu: OpenMenu | null }>()(() => ({ menu: null }));
