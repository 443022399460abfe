/*
 * Installs the phone layout on import, with its settings index, feed start and mode bar, and
 * passes on the phone parts that others use.
 */
import './phone.css';
import { tx } from '@lumivane/core/i18n';
import { registerPhoneStart, registerView, setSettingsIndex } from '../app/index.ts';
import { PhoneModeBar } from './PhoneModeBar.tsx';
import { PhoneSettingsIndex } from './PhoneSettingsIndex.tsx';
import { resumePracticeFeed, startFlag } from './practice-start.ts';

export { PhoneModeBar } from './PhoneModeBar.tsx';
export { PhoneSettingsIndex } from './PhoneSettingsIndex.tsx';
export { ALL_SETS, lastFeedSet, resumePracticeFeed, startFlag, startSet } from './practice-start.ts';
export { type OverlayGeometry, overlayGeometry, phoneWebCover } from './web-cover.ts';

setSettingsIndex(PhoneSettingsIndex);
// The flag is read at each call, so a changed preference counts without registering again.
registerPhoneStart({ startsInFeed: () => startFlag.get() === '1', resumeFeed: resumePracticeFeed });
registerView('foot', {
  id: 'phone-modes',
  label: () => tx('模式'),
  component: PhoneModeBar,
  // The bar belongs to the mobile shell alone.
  when: ({ platform }) => platform?.shell === 'mobile',
});
