/*
 * Registers the browser's mode, views, settings and start steps as a side effect of being
 * imported. Screens and settings sections sit behind dynamic imports, so they load on first use.
 * Going through `load` also sets the `browser-used` preference, which a later start step reads to
 * start the browser without waiting for its screen.
 */
import { tx } from '@lumivane/core/i18n';
import { Globe } from 'lucide-react';
import {
  type AppState,
  registerMode,
  registerSettingsPage,
  registerSettingsSection,
  registerStartStep,
  registerView,
} from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { WindowLayer } from './WindowLayer.tsx';

const hasBrowser = ({ platform }: AppState) => platform?.guests !== undefined;
const label = () => tx('浏览器');
const used = preference<boolean>('browser-used', false);

/**
 * The settings section comes through here as well, so showing it counts as use just as the screen
 * does.
 */
function load() {
  used.set(true);
  return import('./index.ts');
}

registerMode({ id: 'browser', label, icon: Globe, when: hasBrowser });
registerView('main', {
  id: 'browser',
  label,
  component: lazy(async () => ({ default: (await load()).BrowserScreen }), PaneWaiting),
  when: (app) => app.mode === 'browser' && hasBrowser(app),
});
registerView('layer', { id: 'browser-windows', label, component: WindowLayer, when: hasBrowser });
registerSettingsPage({ id: 'browser', label, icon: Globe, order: 25 });
registerSettingsSection({
  page: 'browser',
  id: 'browser',
  component: lazy(async () => ({ default: (await load()).BrowserSettings })),
  when: hasBrowser,
});
registerSettingsSection({
  page: 'browser',
  id: 'phone-adblock',
  component: lazy(async () => ({ default: (await import('../extensions/index.ts')).PhoneAdblockSection })),
  when: ({ platform }) => Boolean(platform?.adblock?.adblockApply && platform.adblock.request && !platform.extensions),
});

// The listener is attached at the start, but the tabs module is imported only when a popup comes.
registerStartStep(
  'start',
  ({ guests, extensions }) =>
    guests && extensions?.onPopup(async (...popup) => (await import('../tabs/index.ts')).openPopup(...popup)),
);
registerStartStep('start', ({ downloads }) =>
  downloads?.onChanged(async (...news) => (await import('../downloads/index.ts')).hearDownloads(...news)),
);
// What the last run had no time to write reaches the library, and with it the other devices.
registerStartStep(
  'later',
  ({ guests }) => void (guests && used.get() && load().then(({ startBrowser }) => startBrowser())),
);
// `void` drops the promise, so the step returns undefined and the import finishes in its own time.
registerStartStep(
  'later',
  ({ adblock }) =>
    void (adblock?.adblockApply && import('../phone-adblock/index.ts').then(({ startAdblock }) => startAdblock())),
);
