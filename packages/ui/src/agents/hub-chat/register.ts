/*
 * Makes the hub known to the chat as an engine, together with its transfer views. The
 * registrations run at import, while the views and actions are loaded on first use through
 * `views`, which also installs the hub's buttons and commands.
 */
import { tx } from '@lumivane/core/i18n';
import { Waypoints } from 'lucide-react';
import { registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatEngine, setChatTransfers } from '../chat-places/index.ts';
import { TransferLayer } from './transfer/TransferLayer.tsx';

/**
 * The module is evaluated once however often this runs, and installing is guarded in the same way,
 * so each entry point can call it without regard to order.
 */
async function views() {
  const loaded = await import('./index.ts');
  loaded.installHubChat();
  return loaded;
}

registerChatEngine({
  id: 'corvash',
  name: 'Corvash',
  note: () => tx('用你自己装的 Claude Code、Codex 等'),
  icon: Waypoints,
  // Sessions belong to this engine by the same `harness` mark that `chooseHubShell` sets.
  runs: ({ engine }) => engine === 'harness',
  choose: async (key, shell) => (await views()).chooseHub(key, shell),
  leave: async (key, to) => (await views()).leaveHub(key, to),
  views: {
    box: lazy(async () => ({ default: (await views()).HubBox })),
    bar: lazy(async () => ({ default: (await views()).HubBar })),
    meter: lazy(async () => ({ default: (await views()).HubMeter })),
    usage: lazy(async () => ({ default: (await views()).UsageMenu })),
  },
});

setChatTransfers({
  menu: lazy(() => import('./transfer/TransferMenuItems.tsx')),
  card: lazy(() => import('./transfer/TransferCard.tsx')),
});

registerView('layer', { id: 'chat-transfer', label: () => tx('转接'), component: TransferLayer });
