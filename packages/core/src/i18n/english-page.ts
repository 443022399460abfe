/** What the dictionary's own script leaves for the page's modules; it runs before them, and never in a Chinese page. */
const place = globalThis as { lumivaneEnglish?: Record<string, string> };

export const english = place.lumivaneEnglish ?? {};

/** Only programs have something to load. */
export const loadEnglish = async (): Promise<void> => {};
