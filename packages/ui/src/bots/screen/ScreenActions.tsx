/*
 * Offers the buttons to take a bot's screen over, to give it back and to open it in a window,
 * according to who holds it and what the user may do. Each click goes through `run`, which blocks
 * taking and giving back while a request is out and shows a failure as a toast. Giving back is
 * tied to the bot's pending cards: a waiting screen card is answered first, and the screen is
 * released only if that brought no success.
 */
import type { BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { AppWindow } from 'lucide-react';
import { useState } from 'react';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { askBots, botErrorText, canUseScreens, hostOf, isHeldHere, useBotsStore } from '../store/index.ts';
import { closeScreenView } from '../watching.ts';

const isScreenCard = (kind: string) => kind === 'computer' || kind === 'secret';

interface ScreenActionsProps {
  entry: BotListEntry;
  /**
   * Called once the takeover has succeeded, not when it failed.
   */
  onTaken: () => void;
  /** The owner is done there. */
  onFinished?: () => void;
}

/** Takes a bot's screen over, gives it back, and opens it in a window of its own. */
export function ScreenActions({ entry: { bot }, onTaken, onFinished }: ScreenActionsProps) {
  const botId = bot.id;
  const state = useBotsStore(({ screens }) => screens[botId]);
  const isHeld = useBotsStore((bots) => isHeldHere(bots, bots.screens[botId]));
  const waiting = useBotsStore(({ pending }) =>
    pending.find(({ botId: of, card }) => of === botId && isScreenCard(card.kind)),
  );
  const isHere = useBotsStore((bots) => hostOf(bots, botId)?.me.device === 'local');
  const mayTake = useMayDo('approve');
  const [busy, setBusy] = useState(false);

  // An action that throws ends at that point, so its closing step, such as `onTaken`, is left out.
  // The buttons become usable again either way.
  async function run(action: () => Promise<unknown>): Promise<void> {
    setBusy(true);
    try {
      await action();
    } catch (error) {
      useAppStore.getState().showToast(botErrorText(error));
    }
    setBusy(false);
  }
  const release = () => askBots('screen.release', { botId });
  async function finish(): Promise<void> {
    const cardId = waiting?.card.id;
    const answer = cardId ? await askBots('cards.answer', { cardId, choice: 'done' }) : undefined;
    // Without a waiting card there is no answer, so this releases the screen. A successful answer
    // skips the release, and a thrown error skips both this and `onFinished`.
    if (!answer?.ok) await release();
    onFinished?.();
  }
  async function take(): Promise<void> {
    await askBots('screen.take', { botId });
    onTaken();
  }

  // Uses `url`, which is declared further down. That works because this runs on a click, after the
  // render has reached that line.
  async function openWindow(): Promise<void> {
    await askBots('screen.openWindow', { botId, ...(url && { url }) });
    // It would lie above that window.
    closeScreenView();
  }

  const card = waiting?.card;
  // The active tab's address comes first. An empty one falls through to the address on the waiting
  // card, if that kind of card has one.
  const url = state?.tabs.find(({ id }) => id === state.active)?.url || (card && 'url' in card ? card.url : undefined);
  return (
    <div className="screen-actions">
      {isHere && mayTake && (
        <IconButton label={tx('在窗口里打开')} onClick={() => void run(openWindow)}>
          <AppWindow size={16} aria-hidden />
        </IconButton>
      )}
      {isHeld && (
        <button type="button" className="btn p" disabled={busy} onClick={() => void run(finish)}>
          {card ? tx('完成') : tx('交还')}
        </button>
      )}
      {!isHeld && mayTake && canUseScreens() && (
        <button
          type="button"
          className="btn p"
          disabled={busy || state?.status === 'error'}
          onClick={() => void run(take)}
        >
          {tx('接管')}
        </button>
      )}
    </div>
  );
}
