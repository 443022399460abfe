import { tx } from '@lumivane/core/i18n';
import { ChevronUp } from 'lucide-react';
import { useEffect, useState } from 'react';
import { isPhoneShell, switchMode, useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { openChat, splitKey, useApprovalList, useSession, VIBE, type WaitingCard } from '../../chat/index.ts';
import { ChatPlaceContext, usePlaceOf } from '../place.ts';
import { useSpokenDock } from '../spoken.ts';
import '../thread.css';
import { CardView } from './CardView.tsx';
import { DockPlace } from './DockPlace.tsx';

const DELAY_MS = 400;

function goToChat(key: string): void {
  const { collection, chatId } = splitKey(key);
  const mode = collection === VIBE ? 'zarize' : 'reading';
  if (useAppStore.getState().mode !== mode) switchMode(mode);
  const { screen, set, openSet, patch } = useAppStore.getState();
  if (mode === 'reading') {
    if (screen !== 'set' || set !== collection) openSet(collection);
    patch({ inspectorOpen: true, inspectorTab: 'ai' });
  }
  patch({ settingsOpen: false });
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
  // Whole, it would cover half of a phone's page.
  const [folded, setFolded] = useState(isPhoneShell);
  useSpokenDock(shown ? card : undefined, tx('AI 等你确认'));
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!shown) return null;
  if (folded)
    return (
      <button type="button" className="approval-dock folded" aria-expanded={false} onClick={() => setFolded(false)}>
        <b>{card.title}</b>
        <span>
          {origin} · {title}
        </span>
      </button>
    );
  return (
    <div className="approval-dock" role="alertdialog" aria-label={tx('AI 等你确认')}>
      <div className="approval-dock-origin">
        <button type="button" className="chat-link" title={tx('回到这段对话')} onClick={() => goToChat(k)}>
          {origin} · {title}
        </button>
        {others > 0 && <span>{tx('还有 {v0} 个在等', { v0: others })}</span>}
        {isPhoneShell() && (
          <IconButton label={tx('收起')} onClick={() => setFolded(true)}>
            <ChevronUp size={16} aria-hidden />
          </IconButton>
        )}
      </div>
      <ChatPlaceContext value={place}>
        <CardView sessionKey={k} card={card} docked />
      </ChatPlaceContext>
    </div>
  );
}

/** Floats the oldest waiting card that the user can't see over whatever the window shows. It never takes the focus. */
export default function ApprovalDock() {
  const { list, seen } = useApprovalList();
  // The settings cover a thread without scrolling it away.
  const covered = useAppStore((app) => app.settingsOpen);
  // It would lie over the page until somebody else has answered.
  const mayAnswer = useMayDo('approve');
  const [front, ...others] = list.filter(({ card }) => covered || !seen[card.id]);
  if (!mayAnswer || !front) return null;
  return (
    <DockPlace>
      <DockedCard key={front.card.id} waiting={front} others={others.length} />
    </DockPlace>
  );
}
