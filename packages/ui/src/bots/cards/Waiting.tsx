/*
 * Gives cards that wait for an answer their common frame, along with the icons, the bot's name and
 * the two button styles they share. A card passes in its title, body and buttons; the frame adds
 * icon and tags, reports whether it is in view under the card's id, and replaces the buttons with
 * a note on a device that may not approve.
 */
import type { BotChatCard, BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import {
  CalendarClock,
  CircleHelp,
  FileText,
  KeyRound,
  type LucideIcon,
  Mail,
  MessageCircleQuestion,
  Monitor,
  Pause,
  ShieldQuestion,
  Sparkles,
  UserPen,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { CardBox } from '../../agents/thread/index.ts';
import { useMayDo } from '../../frame/app/index.ts';
import { useBotsStore } from '../store/index.ts';
import { noteSeen } from './answering.ts';

export type Kind = BotChatCard['kind'];
/**
 * Narrows the union by `kind`, so a view typed with 'draft' can read draft fields without checking
 * the kind again.
 */
type CardOf<K extends Kind> = Extract<BotChatCard, { kind: K }>;

export interface ViewProps<K extends Kind> {
  botId: BotId;
  card: CardOf<K>;
  docked?: boolean;
}

/**
 * Partial, because not every kind needs an entry: the frame falls back to a question mark for the
 * others.
 */
export const ICONS: Partial<Record<Kind, LucideIcon>> = {
  approval: ShieldQuestion,
  question: MessageCircleQuestion,
  'routine-proposal': CalendarClock,
  'bot-update': UserPen,
  'skill-proposal': Sparkles,
  budget: Pause,
  draft: Mail,
  page: FileText,
  computer: Monitor,
  secret: KeyRound,
  routine: CalendarClock,
};

/** What a card warns of. */
const TAGS: Record<string, () => string> = {
  // Functions, so the wording is looked up at each draw and not once when the module loads. A tag
  // without an entry is shown under its raw name, so no warning gets lost.
  again: () => tx('可能已经做过一次'),
  money: () => tx('要花钱'),
  security: () => tx('改安全设置'),
  'after-web': () => tx('读过网上的内容'),
  'new-site': () => tx('新网站'),
  'leaves-computer': () => tx('会离开这台电脑'),
  irreversible: () => tx('不能撤销'),
  unattended: () => tx('你不在场'),
};
/**
 * Falls back to a general name while the store has no such bot. Selecting the string alone means
 * other changes to the bot don't redraw the card.
 */
export const useBotName = (id: BotId): string => useBotsStore(({ bots }) => bots[id]?.bot.name ?? 'Bot');

interface WaitingProps {
  card: BotChatCard;
  title: string;
  busy: boolean;
  docked?: boolean;
  error?: string;
  children?: ReactNode;
  actions: ReactNode;
}

/**
 * Only the buttons depend on the right to approve; title, tags and body stay readable on each
 * device.
 */
export function Waiting({ card, title, busy, docked, error, children, actions }: WaitingProps) {
  const mayAnswer = useMayDo('approve');
  return (
    <CardBox
      id={card.id}
      title={title}
      icon={ICONS[card.kind] ?? CircleHelp}
      busy={busy}
      error={error}
      docked={docked}
      onSeen={(element, seen) => noteSeen(card.id, element, seen)}
    >
      {card.tags && card.tags.length > 0 && (
        <p className="bot-tags">
          {card.tags.map((tag) => (
            <span key={tag} className="chat-tag">
              {TAGS[tag]?.() ?? tag}
            </span>
          ))}
        </p>
      )}
      {children}
      {mayAnswer ? (
        <div className="card-actions end">{actions}</div>
      ) : (
        <p className="chat-note">{tx('这台设备不能批准：请在电脑上回答。')}</p>
      )}
    </CardBox>
  );
}

interface ButtonProps {
  label: string;
  /**
   * Handed straight to onClick, so it receives the click event as its first argument. Wrap a
   * function that takes parameters in an arrow, as the cards do with `answer`; the result is
   * ignored.
   */
  run: () => unknown;
  disabled?: boolean;
}

export const Plain = ({ label, run, disabled }: ButtonProps) => (
  <button type="button" className="btn s" disabled={disabled} onClick={run}>
    {label}
  </button>
);
export const Main = ({ label, run, disabled }: ButtonProps) => (
  <button type="button" className="btn p" disabled={disabled} onClick={run}>
    {label}
  </button>
);
