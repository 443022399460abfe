/** What a window shows, chosen by the location hash when its page loads. */
export type Route = { root: 'app' } | { root: 'pdf-service' } | { root: 'quick-open'; id: string };

export function routeOf(hash: string): Route {
  if (hash === '#semantic-pdf') return { root: 'pdf-service' };
  const quick = /^#quick-(?:open|md)=(.*)$/.exec(hash);
  return quick ? { root: 'quick-open', id: decodeURIComponent(quick[1] as string) } : { root: 'app' };
}
