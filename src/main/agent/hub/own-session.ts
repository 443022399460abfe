import type { Harness } from '@lumivane/core/channels';
import type { loadCorvash } from '../../corvash/index.ts';
import { keyOnDevice, stayInVault } from '../../library/index.ts';
import { shownMessages } from '../../open-chats/index.ts';
import type { Turn } from '../turns/index.ts';

type Hub = Awaited<ReturnType<typeof loadCorvash>>;

/**
 * A conversation of a copied library names the session of the first one's, which may have gone on since. With its first
 * message here it gets a session of its own, which ends where its own messages do.
 */
export async function ownSession(hub: Hub, { sid, window }: Turn, root: string, harness: Harness): Promise<Harness> {
  if (!harness.session || keyOnDevice(sid) === sid || hub.corvashHasRun(sid)) return harness;
  const messages = await shownMessages(stayInVault({ window, page: window.id, load: 0 }), sid);
  const head = messages.findLast(({ kvrHead }) => kvrHead)?.kvrHead;
  const forked = head ? await hub.ops.fork({ sid, root, harness, head }) : undefined;
  return forked?.ok ? { ...harness, session: forked.session } : harness;
}
