import type { BarMap, Issue, TimelineView } from '@lumivane/core/music';
import type { CanvasPalette } from '../canvas/index.ts';
import type { NoteColumns, Room } from './columns.ts';
import type { DragOffsets, PitchView } from './geometry.ts';
import type { RollGesture } from './gestures.ts';

/** Notes on their way back after a refused move. */
export interface Bounce extends DragOffsets {
  since: number;
  indices: readonly number[];
  /** The notes themselves have stayed where they are. */
  isCopy: boolean;
}

/** Bars that somebody else has just changed. */
export interface Flash {
  from: number;
  to: number;
  since: number;
}

export const BOUNCE_MS = 220;
export const FLASH_MS = 900;

/** All that the painters read. */
export interface RollScene {
  view: TimelineView;
  rows: PitchView;
  keyW: number;
  laneH: number;
  map: BarMap;
  cols: NoteColumns;
  rooms: readonly Room[];
  isVocal: boolean;
  mainLang: string;
  /** The committed selection, and that of a running marquee. */
  mask: Uint8Array;
  live: Uint8Array | null;
  /** Pitches with a selected note. */
  selectedPitches: Uint8Array;
  gesture: RollGesture | null;
  dragged: readonly number[];
  /** Notes drawn at their preview place instead of their own. */
  lifted: Uint8Array | null;
  bounce: Bounce | null;
  flashes: readonly Flash[];
  hoverPitch: number | null;
  preview: ReadonlyMap<string, string>;
  lyricAt: string | null;
  issuesOf(note: string): readonly Issue[] | undefined;
  /** Names of a kit's sounds by pitch. */
  noteNames: ReadonlyMap<number, string>;
  /** Where the next typed step goes. */
  stepAt: number | null;
  loop: readonly [number, number] | null;
  loopOn: boolean;
  /** The roll has the keyboard. */
  focus: boolean;
  pal: CanvasPalette;
  slot: CanvasPalette['slots'][number];
  stats: { notes: number; stems: number };
}
