/*
 * Adds the update section, the banner and the checks to the application. The checks run once at
 * the 'later' step, then once a day, and whenever the menu asks.
 */
import './updates.css';
import { tx } from '@lumivane/core/i18n';
import { registerSettingsSection, registerStartStep, registerView } from '../app/index.ts';
import { UpdateBanner } from './UpdateBanner.tsx';
import { UpdateSection } from './UpdateSection.tsx';
import { checkForUpdate } from './update-store.ts';

const DAY = 86_400_000;

registerSettingsSection({
  page: 'general',
  id: 'updates',
  component: UpdateSection,
  // A platform without an updater gets no section.
  when: ({ platform }) => platform?.updater !== undefined,
  order: 100,
});
registerView('layer', {
  id: 'update',
  label: () => tx('更新'),
  component: UpdateBanner,
  when: ({ platform }) => platform?.updater !== undefined,
});
registerStartStep('later', ({ updater, onMenu }) => {
  if (!updater) return;
  // Passing false makes each run ask for the user's setting first, so switching it off needs no
  // change to the timer.
  const check = () => void checkForUpdate(false);
  check();
  const timer = setInterval(check, DAY);
  const stop = onMenu?.((command) => void (command === 'check-update' && checkForUpdate(true)));
  return () => {
    clearInterval(timer);
    stop?.();
  };
});
