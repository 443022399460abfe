/*
 * Shows one waiting approval card in a dock over the page when its own thread doesn't have it in
 * view. The list of waiting cards and the record of seen ones decide which card is in front; that
 * card waits a moment, then appears with the name of its conversation, which is also the link to
 * it.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { switchMode, useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { openChat, splitKey, useApprovalList, useSession, VIBE, type WaitingCard } from '../../chat/index.ts';
import { uncoverChat } from '../../pane-tabs/index.ts';
import { ChatPlaceContext, usePlaceOf } from '../place.ts';
import { useSpokenDock } from '../spoken.ts';
import '../thread.css';
import { CardView } from './CardView.tsx';
import { Dock } from './Dock.tsx';

const DELAY_MS = 400;

/**
 * Brings the window to the conversation: first the mode, then the set and its inspector, then the
 * settings out of the way, and last the chat itself.
 */
function goToChat(key: string): void {
  const { collection, chatId } = splitKey(key);
  const mode = collection === VIBE ? 'zarize' : 'reading';
  if (useAppStore.getState().mode !== mode) switchMode(mode);
  // Read after the switch of mode, so that screen and set are the ones that hold then.
  const { screen, set, openSet, patch } = useAppStore.getState();
  if (mode === 'reading') {
    if (screen !== 'set' || set !== collection) openSet(collection);
    patch({ inspectorOpen: true, inspectorTab: 'ai' });
  }
  patch({ settingsOpen: false });
  uncoverChat(key);
  void openChat(collection, chatId);
}

function DockedCard({ waiting: { k, card }, others }: { waiting: WaitingCard; others: number }) {
  const place = usePlaceOf(k);
  const title = useSession(k, (session) => session.title) || tx('新对话');
  const { collection } = place;
  const origin = useAppStore(({ vault }) =>
    collection === VIBE ? 'Zarize' : vault?.sets.get(collection)?.meta.name || collection,
  );
  const [shown, setShown] = useState(false);
  useSpokenDock(shown ? card : undefined, tx('AI 等你确认'));
  // A card that leaves the dock within the delay, because it was answered or seen, unmounts and
  // clears its timer, so it never flashes up.
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!shown) return null;
  const from = `${origin} · ${title}`;
  return (
    <Dock
      id={card.id}
      title={card.title}
      label={tx('AI 等你确认')}
      from={from}
      link={
        <button type="button" className="chat-link" title={tx('回到这段对话')} onClick={() => goToChat(k)}>
          {from}
        </button>
      }
      others={others}
    >
      <ChatPlaceContext value={place}>
        <CardView sessionKey={k} card={card} docked />
      </ChatPlaceContext>
    </Dock>
  );
}

/** Floats the oldest waiting card that the user can't see over whatever the window shows. */
export default function ApprovalDock() {
  const { list, seen } = useApprovalList();
  // The settings cover a thread without scrolling it away.
  const covered = useAppStore((app) => app.settingsOpen);
  // It would lie over the page until somebody else has answered.
  const mayAnswer = useMayDo('approve');
  const [front, ...others] = list.filter(({ card }) => covered || !seen[card.id]);
  if (!mayAnswer || !front) return null;
  // The key restarts the delay for the next card.
  return <DockedCard key={front.card.id} waiting={front} others={others.length} />;
}
