/*
 * Wires talking to a computer into the app's start steps and views, for two sides. In the phone
 * app the start step loads the connection code, and a main view shows the computer's screen. In a
 * page whose platform carries a `phoneNav`, the ready step hands it to the code that follows the
 * app, and two bar views appear. The larger modules are imported on demand.
 */
import { tx } from '@lumivane/core/i18n';
import { type AppState, registerStartStep, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { isPhoneApp } from '../../kit/platform/index.ts';

const isInApp = ({ platform }: AppState) => platform?.viaRemote?.phoneNav !== undefined;

registerStartStep('start', (platform) => {
  if (isPhoneApp(platform)) void import('./start.ts').then(({ startPhoneApp }) => startPhoneApp(platform));
  return undefined;
});
registerView('main', {
  id: 'computer',
  label: () => tx('电脑上的对话'),
  order: -1,
  component: lazy(async () => ({ default: (await import('./ComputerScreen.tsx')).ComputerScreen })),
  // The view needs an open vault as well as the mode, so it is absent while `vault` is null.
  when: ({ mode, vault, platform }) => mode === 'zarize' && vault !== null && isPhoneApp(platform),
});

// The computer's page inside the app.
registerStartStep('ready', ({ viaRemote }) => {
  const phoneNav = viaRemote?.phoneNav;
  if (phoneNav) void import('./in-app.ts').then(({ followForApp }) => followForApp(phoneNav));
  return undefined;
});
registerView('bar-start', {
  id: 'where',
  label: () => tx('电脑'),
  component: lazy(async () => ({ default: (await import('./WhereSwitch.tsx')).WhereSwitch })),
  when: isInApp,
});
registerView('bar', {
  id: 'ntfy',
  label: () => tx('在 ntfy 里订阅推送'),
  component: lazy(async () => ({ default: (await import('./NtfySubscribeButton.tsx')).NtfySubscribeButton })),
  when: (app) => isInApp(app) && app.platform?.agent !== undefined,
});
