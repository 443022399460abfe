/*
 * Adds skills to the slash menu and to the settings, importing the code of either only when it is
 * needed.
 */
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerSlashSource } from '../chat-places/index.ts';

registerSlashSource(async (key, project) => (await import('./slash-items.ts')).skillItems(key, project));

registerSettingsSection({
  page: 'zarize',
  id: 'skills',
  order: 25,
  approversOnly: true,
  component: lazy(async () => ({ default: (await import('./SkillsSection.tsx')).SkillsSection })),
  // SkillsSection uses the agent without checking for it.
  when: ({ platform }) => platform?.agent !== undefined,
});
