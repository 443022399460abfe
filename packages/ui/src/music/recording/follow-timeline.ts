import { followingLanes } from '../state/index.ts';

/** As a `ref`: gives the element the lanes' zoom and scrolling, as `--mu-ppt` and `--mu-x`. */
export const followTimeline = followingLanes(({ style }, { pxPerTick, originTick }) => {
  style.setProperty('--mu-ppt', String(pxPerTick));
  style.setProperty('--mu-x', `${-originTick * pxPerTick}px`);
});
