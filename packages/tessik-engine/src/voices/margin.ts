/** A piece gets so many seconds more at either end, where it goes over into the next. */
export const MARGIN = 0.05;
