/** Where a file that can't be read is copied before another replaces it. */
export const unreadableCopy = (path: string, now: number = Date.now()): string => `${path}.unreadable-${now}`;
