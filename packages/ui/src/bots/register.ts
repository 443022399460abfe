/*
 * Loading this module puts the bots into the app: it registers a mode, three views, a settings
 * page with its sections, and steps that run at start. The mode, the views and the sections each
 * carry a `when` test on the app state, and their components come through dynamic imports. The
 * start steps look for bots in the `.bots` folder and on linked computers, and set `useBotsHere`
 * as soon as one turns up.
 */
import { tx } from '@lumivane/core/i18n';
import { Bot } from 'lucide-react';
import {
  type AppState,
  onFilesChanged,
  registerMode,
  registerSettingsPage,
  registerSettingsSection,
  registerStartStep,
  registerView,
} from '../frame/app/index.ts';
import { lazy, PaneWaiting } from '../kit/controls/index.ts';
import type { Platform } from '../kit/platform/index.ts';

import { lastBot, useBotsHere } from './presence.ts';

const hasBots = ({ platform }: AppState) => platform?.bots !== undefined;
const inBots = (app: AppState) => app.mode === 'bot' && app.vault !== null && hasBots(app);

registerMode({
  id: 'bot',
  label: () => tx('Bot⟨模式⟩'),
  icon: Bot,
  when: hasBots,
  // Read anew on each call, so the answer changes as soon as a bot or group has been shown.
  writes: () => (lastBot.get() === '' ? undefined : 'message'),
});
registerView('main', {
  id: 'bots',
  label: () => tx('Bot⟨模式⟩'),
  component: lazy(async () => ({ default: (await import('./BotsScreen.tsx')).BotsScreen }), PaneWaiting),
  when: inBots,
});
registerView('sidebar', {
  id: 'bots',
  label: () => tx('Bot 列表'),
  component: lazy(async () => ({ default: (await import('./list/index.ts')).BotSidebar })),
  when: inBots,
});
registerView('layer', {
  id: 'bots',
  label: () => tx('Bot⟨模式⟩'),
  component: lazy(() => import('./BotsLayer.tsx')),
  when: hasBots,
});

registerSettingsPage({ id: 'bots', label: () => tx('Bot⟨模式⟩'), icon: Bot, order: 15 });
// The place in the array becomes the order: `BotSettingsComputer` gets 0 and `BotComputers` 4,
// which leaves `BotImport` with its 9 behind them. Each name also picks the export of
// `./settings/index.ts`, so the two must match.
for (const [order, id] of (
  ['BotSettingsComputer', 'BotRules', 'SharedMemory', 'BotHostSettings', 'BotComputers'] as const
).entries())
  registerSettingsSection({
    page: 'bots',
    id,
    order,
    component: lazy(async () => ({ default: (await import('./settings/index.ts'))[id] })),
    when: hasBots,
  });

registerSettingsSection({
  page: 'bots',
  id: 'BotImport',
  order: 9,
  component: lazy(async () => ({ default: (await import('./placement/index.ts')).BotImport })),
  when: hasBots,
});

/** Messages of an earlier page that no host may have yet. Who misses one would write it again. */
registerStartStep('ready', ({ bots }) => {
  // Matches names that begin with `kq:bots-outgoing:` and the exact name `kq:bots-queue`. The test
  // runs before the import, so the chat code isn't loaded for nothing.
  if (bots && Object.keys(localStorage).some((name) => /^kq:bots-(outgoing:|queue$)/.test(name)))
    void import('./chat/index.ts').then(({ resumeOutgoing }) => resumeOutgoing()).catch(console.warn);
});

/** Nothing of the bots loads for who has none, here or on another computer. */
function lookForBots({ bots, botLinks, fs }: Platform): (() => void) | undefined {
  if (!bots) return undefined;
  // A phone may lose its computer at any moment.
  const look = () =>
    fs.list('.bots').then(
      (entries) => entries.length > 0 && useBotsHere.setState({ here: true }),
      () => {},
    );
  void look();
  const lookFurther = () =>
    botLinks?.list().then(
      (links) => links.length > 0 && useBotsHere.setState({ here: true }),
      () => {},
    );
  void lookFurther();
  // A change under `.bots/` looks again, so a bot that is made later is found too. The linked
  // computers are asked just once.
  return onFilesChanged((path) => path.startsWith('.bots/'), look);
}

/** Milliseconds. A phone's page is often opened just to see what the bots have done. */
const PHONE_LOOKS_AFTER = 2000;

registerStartStep('later', (platform) => (platform.viaRemote ? undefined : lookForBots(platform)));
registerStartStep('ready', (platform) => {
  if (!platform.viaRemote) return undefined;
  // Unset until the timer fires. Ending the step before that cancels the timer; ending it later
  // stops the watch on files.
  let end: (() => void) | undefined;
  const timer = setTimeout(() => {
    end = lookForBots(platform);
  }, PHONE_LOOKS_AFTER);
  return () => {
    clearTimeout(timer);
    end?.();
  };
});
