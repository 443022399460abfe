/** Sizes that several views share, in CSS pixels. */
export const ROW = { height: 56, min: 32, max: 160 };
export const LANE_HEIGHT = 48;
/** Room below the last row, for adding a track and for drops. */
export const BELOW_ROWS = 72;
export const HEADS = { width: 220, min: 160, max: 360 };
export const EDITORS = { height: 340, min: 160, max: 640 };
export const LIBRARY = { width: 240, min: 160, max: 420 };
export const INSPECTOR = { width: 240, min: 180, max: 420 };
export const AI_PANEL = { width: 360, min: 300, max: 640 };
export const KEYS = { height: 14, min: 6, max: 32, vocalMin: 16 };
export const VELOCITY_LANE = { height: 72, max: 200 };

/** A press becomes a drag after this way; from a list after a longer one. */
export const DRAG_START = 4;
export const LIST_DRAG_START = 6;

export const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max);
