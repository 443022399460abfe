import { tx } from '@lumivane/core/i18n';
import { Globe } from 'lucide-react';
import { type AppState, registerMode, registerView } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';

const hasBrowser = ({ platform }: AppState) => platform?.guests !== undefined;

registerMode({ id: 'browser', label: () => tx('浏览器'), icon: Globe, when: hasBrowser });
registerView('main', {
  id: 'browser',
  label: () => tx('浏览器'),
  component: lazy(async () => ({ default: (await import('./index.ts')).BrowserScreen }), PaneWaiting),
  when: (app) => app.mode === 'browser' && hasBrowser(app),
});
