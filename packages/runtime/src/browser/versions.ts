/** The oldest Chromium that the pages are built for. */
export const OLDEST = 140;

/** The versions with which all tests have passed. */
export const TESTED = [156];
