let last = 0;

/** Numbers the deletions of sets and sources of this window, so that the latest is undone first. */
export const nextDeletion = (): number => ++last;
