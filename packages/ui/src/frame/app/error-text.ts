/** An error's text as people should read it: without what the page channel puts before a failed request's message. */
export function cleanErrorText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.replace(/^Error invoking remote method(?: '[^']*')?: /, '').replace(/^Error: /, '');
}
