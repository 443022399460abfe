import { preference } from '../../kit/preferences/index.ts';

/** Stands for the feed over the whole library. */
export const ALL_SETS = '*';

/** The set of the last feed, or `ALL_SETS`. */
export const lastFeedSet = preference('phone-feed-set', '');
