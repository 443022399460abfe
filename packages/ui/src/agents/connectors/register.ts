/*
 * Registers two sections as a side effect of being loaded, one in the workspace settings and one
 * in the overview. Their components come from a dynamic import inside `lazy`.
 */
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerOverviewSection } from '../pane-tabs/index.ts';

registerSettingsSection({
  page: 'workspace',
  id: 'connectors',
  order: 10,
  approversOnly: true,
  component: lazy(async () => ({ default: (await import('./index.ts')).ServerSettings })),
  // `useMcp` reads this same path with non-null assertions, so the two must change together.
  when: ({ platform }) => platform?.agent?.mcp !== undefined,
});

registerOverviewSection({
  id: 'connectors',
  order: 60,
  component: lazy(async () => ({ default: (await import('./index.ts')).ConnectorsSection })),
});
