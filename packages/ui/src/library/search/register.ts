/*
 * Registers the search box as a view, and a settings page with two sections that depend on what
 * the platform offers. The components load on first use, with `SearchOpening` in place of the box
 * until then.
 */
import { tx } from '@lumivane/core/i18n';
import { Search } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { SearchOpening } from './box/SearchOpening.tsx';

registerView('search', {
  id: 'library',
  // A function, so the text is looked up when needed, not once at import.
  label: () => tx('搜索'),
  component: lazy(() => import('./box/SearchBox.tsx'), SearchOpening),
  when: ({ vault }) => vault !== null,
});
registerSettingsPage({ id: 'search', label: () => tx('搜索⟨设置页⟩'), icon: Search, order: 32 });
registerSettingsSection({
  page: 'search',
  id: 'semantic',
  component: lazy(() => import('./settings/SemanticSection.tsx')),
  when: ({ platform }) => platform?.semantic !== undefined,
});
registerSettingsSection({
  page: 'search',
  id: 'cross-language',
  order: 10,
  component: lazy(() => import('./settings/CrossLangSection.tsx')),
  when: ({ platform }) => platform?.ai !== undefined,
});
