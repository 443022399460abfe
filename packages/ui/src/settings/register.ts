/*
 * Registers the settings pages, their sections and a start step when the module is imported. The
 * components sit behind a dynamic import of sections.ts, so here only their names are known. A
 * section may carry a condition on the app state that decides whether it is offered.
 */
import { tx } from '@lumivane/core/i18n';
import { BookOpen, CircleHelp, Keyboard, Library, SlidersHorizontal } from 'lucide-react';
import { type AppState, registerSettingsPage, registerSettingsSection, registerStartStep } from '../frame/app/index.ts';
import { hapticsInstalled, lazy } from '../kit/controls/index.ts';
import { followOptionalModes } from './general/optional-modes.ts';
import { feedbackPage, webSite } from './help/sites.ts';

registerStartStep('start', followOptionalModes);

// Order numbers leave gaps, so a page can go between two others without renumbering.
registerSettingsPage({ id: 'general', label: () => tx('通用'), icon: SlidersHorizontal, order: 0 });
registerSettingsPage({ id: 'reading', label: () => tx('阅读'), icon: BookOpen, order: 20 });
registerSettingsPage({ id: 'library', label: () => tx('书库'), icon: Library, order: 30 });
registerSettingsPage({ id: 'shortcuts', label: () => tx('快捷键'), icon: Keyboard, order: 40 });
registerSettingsPage({ id: 'help', label: () => tx('帮助'), icon: CircleHelp, order: 100 });

/**
 * Only a type is taken from sections.ts, which loads nothing at run time but makes a misspelt
 * section name a compile error.
 */
type SectionName = keyof typeof import('./sections.ts');

/** Puts sections onto a page in this order, between those of other features. */
function sections(page: string, ...entries: [name: SectionName, when?: (app: AppState) => boolean][]): void {
  for (const [order, [name, when]] of entries.entries()) {
    const component = lazy(async () => ({ default: (await import('./sections.ts'))[name] }));
    // The five general sections get the orders 0, 10, 20, 30 and 40. Without a condition, `when`
    // is left out altogether rather than set to undefined.
    registerSettingsSection({ page, id: name, component, order: order * 10, ...(when && { when }) });
  }
}

/**
 * Without a platform both tests hold, so that case counts as a computer too.
 */
const isComputer = ({ platform }: AppState) => platform?.shell !== 'mobile' && !platform?.viaRemote;

sections(
  'general',
  ['LanguageSection'],
  ['UiThemeSection'],
  ['PaletteSection'],
  ['ModesSection', isComputer],
  ['HapticsSection', hapticsInstalled],
);
sections('shortcuts', ['ShortcutsSection', isComputer]);
sections('help', ['HelpDocs'], ['SiteLinks', () => webSite !== '' || feedbackPage !== '']);
