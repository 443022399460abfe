let own: string | undefined;

/** The name of a lock that this page holds for as long as it lives, where pages may have any. */
export function lockOfThisPage(): string {
  if (own) return own;
  own = `kq:page:${crypto.randomUUID()}`;
  void navigator.locks?.request(own, () => new Promise(() => {}));
  return own;
}

/** The locks of the pages that are open. */
export async function openPages(): Promise<ReadonlySet<string | undefined>> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return new Set(held.map(({ name }) => name));
}
