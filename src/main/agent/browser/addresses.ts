import { permGuard } from '../../guard/index.ts';

/** By conversation, the sites whose pages it may read: public ones, and private ones that the user has allowed. */
const admitted = new Map<string, Set<string>>();

export const forgetAddresses = (sid: string): void => void admitted.delete(sid);

/** Asks before a private address is opened. The user's rules for reading web pages hold as well. */
export async function admitAddress(sid: string, url: string, signal?: AbortSignal): Promise<void> {
  permGuard.denied(sid, { tool: 'web_fetch', input: { url } });
  const { approvePrivate, privateTarget } = await import('../web/index.ts');
  const target = await privateTarget(url);
  if (target) await approvePrivate(target, url, { sid, signal });
  admitted.set(sid, (admitted.get(sid) ?? new Set<string>()).add(new URL(url).origin));
}

/** The same for where a page has led by itself, before the model learns what is there. */
export async function admitArrival(sid: string, url: string, signal?: AbortSignal): Promise<void> {
  const { protocol, origin } = URL.parse(url) ?? {};
  if (!protocol?.startsWith('http') || !origin || admitted.get(sid)?.has(origin)) return;
  await admitAddress(sid, url, signal);
}
