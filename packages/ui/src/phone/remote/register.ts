/*
 * Adds the remote settings, the start steps and the list of connected phones to the application,
 * all as a side effect of being imported. The components are loaded lazily, so importing this
 * doesn't pull in their code.
 */
import { tx } from '@lumivane/core/i18n';
import { Smartphone } from 'lucide-react';
import { registerOverviewSection } from '../../agents/pane-tabs/index.ts';
import { registerSettingsPage, registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { followBackButton } from './back-button.ts';

registerSettingsPage({ id: 'remote', label: () => tx('手机远程'), icon: Smartphone, order: 17 });
registerSettingsSection({
  page: 'remote',
  id: 'remote',
  component: lazy(() => import('./RemoteSettings.tsx')),
  // The section appears only where the platform can act as a host.
  when: ({ platform }) => platform?.remoteHost !== undefined,
});

// The phone app has a Back of its own.
registerStartStep('ready', ({ viaRemote }) => (viaRemote && !viaRemote.phoneNav ? followBackButton() : undefined));

registerStartStep('ready', ({ viaRemote }) => {
  const place = viaRemote?.place;
  // The step doesn't wait for the place to open, and a failure only reaches the console.
  if (place) void import('./place.ts').then(({ openPlace }) => openPlace(place)).catch(console.warn);
  return undefined;
});

registerOverviewSection({
  id: 'phones',
  order: 70,
  component: lazy(async () => ({ default: (await import('./PhonesSection.tsx')).PhonesSection })),
});
