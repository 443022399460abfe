/*
 * Starts the card fonts with the app and adds their section to the reading page of the settings,
 * loading its component lazily.
 */
import { registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { installCardFonts } from './apply.ts';

registerStartStep('start', installCardFonts);
registerSettingsSection({
  page: 'reading',
  id: 'CardFontsSection',
  order: 5,
  component: lazy(() => import('./CardFontsSection.tsx')),
});
