import { tx } from '@lumivane/core/i18n';
import { Waypoints } from 'lucide-react';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatEngine } from '../chat-places/index.ts';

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
  runs: ({ engine }) => engine === 'harness',
  choose: async (key, shell) => (await views()).chooseHub(key, shell),
  views: {
    box: lazy(async () => ({ default: (await views()).HubBox })),
    bar: lazy(async () => ({ default: (await views()).HubBar })),
    meter: lazy(async () => ({ default: (await views()).HubMeter })),
  },
});
