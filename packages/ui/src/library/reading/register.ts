/*
 * Registers the set screen as a main view and three sections of the reading settings, all as a
 * side effect of being imported. The sections' code is fetched by dynamic imports, while the set
 * screen is part of this module's own imports.
 */
import './reading.css';
import { tx } from '@lumivane/core/i18n';
import { registerSettingsSection, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { canRead } from './readers.ts';
import { SetScreen } from './SetScreen.tsx';

registerView('main', {
  id: 'set',
  label: () => tx('集合'),
  component: SetScreen,
  // The id alone is not enough: the vault must still hold that set.
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
registerSettingsSection({
  page: 'reading',
  id: 'CardSourceLinkSection',
  order: 0,
  component: lazy(async () => ({
    default: (await import('./settings/CardSourceLinkSection.tsx')).CardSourceLinkSection,
  })),
});
registerSettingsSection({
  page: 'reading',
  id: 'ReadingToolbarSection',
  order: 10,
  component: lazy(async () => ({
    default: (await import('./settings/ReadingToolbarSection.tsx')).ReadingToolbarSection,
  })),
});
registerSettingsSection({
  page: 'reading',
  id: 'EpubSection',
  order: 20,
  component: lazy(async () => ({ default: (await import('./settings/EpubSection.tsx')).EpubSection })),
  // Asked when called, not at import, so the e-book reader may register later than this.
  when: () => canRead('epub'),
});
