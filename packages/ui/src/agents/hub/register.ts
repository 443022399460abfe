/*
 * Importing this module registers the settings page and its sections as a side effect. Section
 * components load lazily, and each `when` decides from the platform whether its section applies.
 */
import { Waypoints } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsPage({ id: 'corvash', label: () => 'Corvash', icon: Waypoints, order: 15 });
registerSettingsSection({
  page: 'corvash',
  id: 'shells',
  component: lazy(() => import('./ShellsSection.tsx')),
  // Before the platform is known, `agent` reads as undefined and the section stays hidden.
  when: ({ platform }) => platform?.agent !== undefined && !platform.viaRemote,
});
registerSettingsSection({
  page: 'corvash',
  id: 'mcp-calls',
  order: 80,
  component: lazy(() => import('./RecentMcpCalls.tsx')),
  when: ({ platform }) => platform?.agent !== undefined && !platform.viaRemote,
});
registerSettingsSection({
  page: 'corvash',
  id: 'push',
  order: 75,
  component: lazy(() => import('./PushSection.tsx')),
  when: ({ platform }) => platform?.agent !== undefined && !platform.viaRemote,
});
registerSettingsSection({
  page: 'corvash',
  id: 'subscription',
  order: 75,
  component: lazy(() => import('./PushSubscription.tsx')),
  // The counterpart of `push`, with the same order: given an agent, an undefined `viaRemote` shows
  // that section and a truthy one shows this, so they take the same place.
  when: ({ platform }) => platform?.agent !== undefined && platform.viaRemote !== undefined,
});
registerSettingsSection({
  page: 'corvash',
  id: 'diagnostics',
  order: 90,
  component: lazy(() => import('./DiagnosticsSection.tsx')),
  when: ({ platform }) => platform?.agent !== undefined && !platform.viaRemote,
});
