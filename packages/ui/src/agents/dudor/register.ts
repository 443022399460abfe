/*
 * Registers the engine, its slash commands, two chat views and a settings section on import. The
 * code behind them is loaded only when one is first needed.
 */
import { tx } from '@lumivane/core/i18n';
import { Tornado } from 'lucide-react';
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatEngine, registerChatView, registerSlashSource } from '../chat-places/index.ts';

/**
 * Reached through a dynamic import, which keeps the controls out of the initial load; repeated
 * calls get the same module.
 */
const views = () => import('./index.ts');

registerChatEngine({
  id: 'storm',
  name: 'Dudor',
  note: () => tx('Pi 编程 agent 的做法，带分支和插件'),
  icon: Tornado,
  // A `pro` conversation in the `piBare` mode does not count as run by this engine.
  runs: ({ engine, vibeMode }) => engine === 'pro' && vibeMode !== 'piBare',
  choose: async (key) => (await views()).chooseEngine(key, 'dudor'),
});
registerSlashSource(async (key) => (await views()).commandItems(key));
registerChatView('bar', { id: 'dudor', component: lazy(async () => ({ default: (await views()).DudorBar })) });
registerChatView('control', { id: 'branches', component: lazy(async () => ({ default: (await views()).BranchTree })) });
registerSettingsSection({
  page: 'zarize',
  id: 'dudor',
  order: 35,
  component: lazy(() => import('./DudorSection.tsx')),
  when: ({ platform }) => platform?.agent !== undefined,
});
