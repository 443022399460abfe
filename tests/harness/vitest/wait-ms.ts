/** How long a test waits for something to come true. A busy machine needs more than the usual second. */
export const WAIT_MS = 15_000;
