/*
 * Installs the phone layout's parts on import: the settings index, the start in the practice feed,
 * the mode bar at the foot and the launch section in the general settings.
 */
import './phone.css';
import { tx } from '@lumivane/core/i18n';
import { registerPhoneStart, registerSettingsSection, registerView, setSettingsIndex } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { PhoneModeBar } from './PhoneModeBar.tsx';
import { PhoneSettingsIndex } from './PhoneSettingsIndex.tsx';
import { resumePracticeFeed, startFlag } from './practice-start.ts';

setSettingsIndex(PhoneSettingsIndex);
// A function, so the flag is read when asked and not once at import.
registerPhoneStart({ startsInFeed: () => startFlag.get() === '1', resumeFeed: resumePracticeFeed });
registerView('foot', {
  id: 'phone-modes',
  label: () => tx('模式'),
  component: PhoneModeBar,
  when: ({ platform }) => platform?.shell === 'mobile',
});
registerSettingsSection({
  page: 'general',
  id: 'PhoneLaunchSection',
  order: 50,
  component: lazy(async () => ({ default: (await import('./PhoneLaunchSection.tsx')).PhoneLaunchSection })),
  // Left out of a page shown through a remote connection.
  when: ({ platform }) => platform?.shell === 'mobile' && !platform.viaRemote,
});
