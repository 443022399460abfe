/*
 * Answers the requests that clients make about a bot's screen: watching it, waking it, taking it
 * over and giving it back, opening it in a window, and previewing the desktop. Most handlers first
 * resolve the bot and its screen through placeOf, act on them, and then reply with the state as it
 * stands afterwards. Giving a screen back, or finishing with its window, also answers the cards
 * that were waiting for the owner to act there.
 */
import { type BotId, LOCAL_DEVICE, type PendingCard, type ScreenState, sessionKey } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { DesktopPreview } from '../../../desktop/index.ts';
import type { BotScreen, ScreenProvider } from '../../ports/index.ts';
import { answerCard } from '../cards.ts';
import type { HostClient } from '../clients.ts';
import { type BotEntry, currentLibrary, type Engine, ownBotOf, type VaultState } from '../engine.ts';
import { HostError, idOf, numberOf, type Params, textOf, wholeOf } from '../params.ts';
import type { Handlers } from '../requests.ts';
import { unwatchScreen, watchScreen } from './screen-frames.ts';
import { screenCards, screensOf, takeOver } from './screens.ts';
import { fillSecretCard } from './secret-cards.ts';

const NO_PREVIEW: DesktopPreview = { open: false, mine: false };

interface Place {
  library: VaultState;
  entry: BotEntry;
  botId: BotId;
  screens: ScreenProvider;
  /** None before its first use. */
  screen: BotScreen | null;
}

/**
 * Throws when the bot is not an own one or when this computer offers no screens, so handlers need
 * no such checks. The screen is looked up but not opened.
 */
function placeOf(host: Engine, { botId: given }: Params): Place {
  const library = currentLibrary(host);
  const entry = ownBotOf(library, idOf(given));
  const screens = screensOf(host);
  if (!screens) throw new HostError('offline', tx('这台电脑上的 Bot 没有屏幕'));
  const botId = entry.bot.id;
  return { library, entry, botId, screens, screen: screens.get(botId) };
}

/**
 * Asks the provider again instead of using place.screen, which stays null when open() has only
 * just made the screen.
 */
const stateOf = ({ screens, botId }: Place): ScreenState | null => screens.get(botId)?.state() ?? null;

/** The owner has done what these cards asked for. */
async function answerDone(library: VaultState, client: HostClient, cards: PendingCard[], tag: string): Promise<void> {
  const { log } = library.host.ports;
  for (const { card } of cards) {
    // Answering one card takes time, and another may have been settled meanwhile. A card that
    // fails is logged and the rest still get their turn.
    if (!library.cards.has(card.id)) continue;
    try {
      const result = await answerCard(library, client, { cardId: card.id, choice: 'done' });
      if (!result.ok) log(tag, card.id, result.why);
    } catch (error) {
      log(tag, card.id, String(error).slice(0, 300));
    }
  }
}

export const screenRequests: Handlers = {
  'screen.watch'(host, params, client) {
    const place = placeOf(host, params);
    // A rate of 0 is refused, others are clamped: 100 becomes 30 and 0.05 becomes 0.2.
    const fps = numberOf(params.fps);
    if (!fps) throw new HostError('invalid', 'fps');
    const wish = {
      fps: Math.min(30, Math.max(0.2, fps)),
      maxWidth: wholeOf(params.maxWidth, 160, 2560, 1280),
      quality: wholeOf(params.quality, 10, 95, 60),
    };
    // The screen may be null or asleep here. The wish is kept, and frames start once the screen is
    // live.
    watchScreen(host, client, place.botId, wish, place.screen);
    return stateOf(place);
  },

  'screen.unwatch': (host, { botId }, client) => unwatchScreen(host, client, idOf(botId)),

  'screen.last'(host, params) {
    const shot = placeOf(host, params).screen?.last();
    if (!shot) return null;
    const { jpeg, at, w, h } = shot;
    return { jpeg, at, w, h };
  },

  async 'screen.wake'(host, params) {
    const place = placeOf(host, params);
    await place.screens.open(place.botId);
    return stateOf(place);
  },

  async 'screen.take'(host, params, client) {
    const place = placeOf(host, params);
    const screen = place.screen ?? (await place.screens.open(place.botId));
    await takeOver(place.library, client, place.entry, screen);
    return stateOf(place);
  },

  async 'screen.release'(host, params, client) {
    const place = placeOf(host, params);
    const { library, botId, screen } = place;
    if (screen) {
      // The release comes first, because an answered card lets the run go on and it waits while a
      // person holds the screen.
      await screen.control.release();
      await answerDone(library, client, screenCards(library, botId, 'human'), 'bot-screen-release');
    }
    return stateOf(place);
  },

  'screen.openWindow'(host, params, client) {
    if (client.device !== LOCAL_DEVICE) throw new HostError('invalid', tx('只能在这台电脑上打开窗口'));
    const { library, botId, screens } = placeOf(host, params);
    if (!screens.openWindow) throw new HostError('invalid', tx('这台电脑不能在窗口里打开'));
    const url = textOf(params.url, 4000);
    if (url && !/^https?:\/\//i.test(url)) throw new HostError('invalid', 'url');
    // Collected before the window opens, so that cards which come up while it is open are not
    // answered as done.
    const cards = screenCards(library, botId, 'pending', 'human');
    // Not awaited: the request returns at once, and the cards are answered when the provider's
    // promise resolves.
    screens
      .openWindow(botId, url || undefined)
      .then(() => answerDone(library, client, cards, 'bot-screen-window'))
      .catch((error) => host.ports.log('bot-screen-window', botId, String(error).slice(0, 300)));
  },

  async 'desktop.preview'(host, { botId, maxWidth }) {
    // Resolved without placeOf, so a preview also works where bots have no screens.
    const { bot } = ownBotOf(currentLibrary(host), idOf(botId));
    const { previewDesktop } = host.ports.computer({ kind: 'local' });
    const width = wholeOf(maxWidth, 160, 1280, 480);
    const { open, mine, jpeg, w, h } = (await previewDesktop?.(sessionKey(bot.id, ''), width)) ?? NO_PREVIEW;
    // Without a picture its width and height are left out too.
    return { open, mine, ...(jpeg && { jpeg, w, h }) };
  },

  'cards.secret': (host, params, client) => fillSecretCard(currentLibrary(host), client, params),
};
