/** What a window shows, chosen by its address when its page loads. */
export type Route =
  { root: 'app' } | { root: 'bots-library' } | { root: 'pdf-service' } | { root: 'quick-open'; id: string };

export function routeOf(hash: string, query = ''): Route {
  if (new URLSearchParams(query).get('role') === 'uihost') return { root: 'bots-library' };
  if (hash === '#semantic-pdf') return { root: 'pdf-service' };
  const quick = /^#quick-(?:open|md)=(.*)$/.exec(hash);
  return quick ? { root: 'quick-open', id: decodeURIComponent(quick[1] as string) } : { root: 'app' };
}
