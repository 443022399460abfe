export { ALL_SETS, lastFeedSet } from './feed-set.ts';
