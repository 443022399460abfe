// All that runs at start. The rest loads when there is a conversation, or when the main process speaks of one.
import { useAppStore } from '../../../frame/app/index.ts';
import { loadPatiently } from '../../../kit/controls/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { useChatStore } from '../state/index.ts';
import type { Receiver } from './receiver.ts';

let listen: (() => Promise<void>) | undefined;

/** Resolves once this page hears what becomes of the conversations that it shows. */
export const listening = async (): Promise<void> => listen?.();

const libraryOpened = () =>
  new Promise<void>((resolve) => {
    const check = () => {
      const { vault, loadError } = useAppStore.getState();
      if (!vault && !loadError) return;
      stop();
      resolve();
    };
    const stop = useAppStore.subscribe(check);
    check();
  });

/** Connects the page to the agents of the main process, once and for the page's life. */
export function wireAgentBridge({ agent }: Platform): undefined {
  if (listen || !agent) return;
  let receiver: Receiver | undefined;
  const backlog: ((receiver: Receiver) => void)[] = [];
  let loading: Promise<void> | undefined;

  async function start(): Promise<void> {
    stopWaiting();
    const [{ startReceiver }] = await Promise.all([loadPatiently(() => import('./receiver.ts')), libraryOpened()]);
    receiver = startReceiver();
    for (const call of backlog.splice(0)) call(receiver);
  }
  const load = (): Promise<void> => (loading ??= start());
  listen = load;
  function deliver(call: (receiver: Receiver) => void): void {
    void load();
    if (receiver) call(receiver);
    else backlog.push(call);
  }

  const stopWaiting = useChatStore.subscribe(() => void load());
  agent.on({
    event: (key, event, work) => deliver((to) => to.event(key, event, work)),
    tool: (key, call, name, args) => deliver((to) => to.tool(key, call, name, args)),
    approve: (key, id, card) => deliver((to) => to.card(key, id, card, false)),
  });
  agent.toolsReady().catch(() => {});
  agent.onFiles((key, paths) => deliver((to) => to.files(key, paths)));
  // Means nothing to a page that has had no card.
  agent.sync.on({ approvalDone: (id, decision) => loading && deliver((to) => to.cardDone(id, decision)) });
  agent.pendingApprovals().then(
    (cards) => {
      for (const { sid, id, a } of cards) deliver((to) => to.card(sid, id, a, true));
    },
    () => {},
  );
}
