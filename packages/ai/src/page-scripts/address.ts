const HOST_FIRST = /^(localhost|\[[\da-f:]+\]|[^\s/:?#@.]+(?:\.[^\s/:?#@.]+)+)(?::\d+)?(?:[/?#]|$)/i;

/** An http or https address; empty when the text cannot become one. */
export function normalizeBrowserUrl(given: string): string {
  const text = given.trim();
  if (/^https?:\/\/[^\s/?#]+(?:[/?#]|$)/i.test(text)) return text;
  const host = HOST_FIRST.exec(text)?.[1];
  if (!host) return '';
  return `${/^(?:localhost|[\d.]+|\[.*)$/i.test(host) ? 'http' : 'https'}://${text}`;
}
