const MAX_PROMPT = 2000;

/** Control characters but tab and line feed, and those that hide text or turn it round. Joiners stay: emoji need them. */
const HIDDEN = /(?![\t\n\u200c\u200d])[\p{Cc}\p{Cf}\p{Co}]/gu;

/** What a widget may say in the user's name: a text of which the user sees every character. Empty for anything else. */
export const sanitizeWidgetPrompt = (text: unknown): string =>
  typeof text === 'string' ? text.replace(HIDDEN, '').trim().slice(0, MAX_PROMPT).toWellFormed() : '';
