/** Card width of a set that has none of its own, in canvas pixels. */
export const CARD_W = 300;
/** Free space below each card box of a map, and between a box and its children's. */
export const MAP_GAP_Y = 18;
export const MAP_GAP_X = 56;
/** Distance between free-standing cards that are put below one another. */
export const ROW_STEP = 110;
/** Height of the line that stands for a folded piece of a page. */
export const FOLD_LINE = 14;
/** Ink units of a canvas: screen pixels at zoom 1. */
export const INK_UNITS = 1000;
