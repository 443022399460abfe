/*
 * Draws each kind of card that a bot can put into a chat, both in the thread and in the dock.
 * BotCard chooses: results and files have views of their own, closed cards shrink to a chip, and
 * open ones go to the component for their kind. Those defined here share a pattern: useCardAnswer
 * gives a busy flag and a function that sends the choice, and Waiting lays out title, content and
 * buttons. titleOf and detailsOf condense a card for the chip, and titleOf names it in the dock as
 * well.
 */
import { readAvatar } from '@lumivane/ai/bots/files';
import { isOpenCard } from '@lumivane/ai/bots/lines';
import { dayAndTime, describeSchedule } from '@lumivane/ai/schedules';
import type { ApprovalCard, BotChatCard, BotId, FileCard } from '@lumivane/core/bots';
import { inOwnLanguage, partsInOwnLanguage, tx } from '@lumivane/core/i18n';
import { CalendarClock, Check, FileText, Globe } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import {
  CardDetail,
  CardScroll,
  Caret,
  compareTexts,
  DiffHunks,
  ExactText,
  isPhonePage,
  MessageBody,
  toolLabel,
} from '../../agents/thread/index.ts';
import { forgetTypedWords, useMayDo } from '../../frame/app/index.ts';
import { BotAvatar } from '../list/index.ts';
import { money } from '../money.ts';
import { fileSize, openPanel } from '../panel/index.ts';
import { MatchPills, RoutineTargets, RulesFullDialog } from '../settings/index.ts';
import { botsState, openBotChat, selectBot, tryBots, useBotsStore, useHostOfBot } from '../store/index.ts';
import { useCardAnswer } from './answering.ts';
import { closedCardStatus } from './closed.ts';
import { Draft } from './Draft.tsx';
import { ConnectorQuestion, forgetConnectorAnswers, Question } from './Questions.tsx';
import { ComputerCard, SecretCard } from './ScreenCards.tsx';
import { ICONS, Main, Plain, useBotName, type ViewProps, Waiting } from './Waiting.tsx';
import './cards.css';

/**
 * Functions, so that the names follow the language at the time of drawing.
 */
const FIELDS: Record<string, () => string> = {
  instructions: () => tx('职责说明'),
  name: () => tx('名字'),
  label: () => tx('一句话介绍'),
  avatar: () => tx('头像'),
};
/**
 * A field without a name here is shown by its raw key, so an unfamiliar one still says something.
 */
const fieldName = (field: string): string => FIELDS[field]?.() ?? field;

interface AlwaysAllowProps extends ViewProps<'approval'> {
  /** For a card that no longer waits. */
  chatId?: string;
  /**
   * Goes back to what was shown before; nothing has been answered at that point.
   */
  onCancel: () => void;
}

/** Asks for how many bots the proposed rule holds. */
function AlwaysAllow({ botId, chatId, card, docked, onCancel }: AlwaysAllowProps) {
  const [busy, answer] = useCardAnswer(card);
  // Starts with the narrower choice: the rule holds for this bot alone unless the owner widens it.
  const [all, setAll] = useState(false);
  const [full, setFull] = useState(false);
  const name = useBotName(botId);
  const host = useHostOfBot(botId);
  const { rule } = card;
  // Sends `ruleBots` only when all bots are meant, and `chatId` only when it was passed in, which
  // ClosedCard does and Approval does not. A refusal because the rule list is full opens a dialog
  // about that list; any other outcome, even no result, leaves it closed.
  async function allow(): Promise<void> {
    const result = await answer('always', { ...(all && { ruleBots: 'all' }), ...(chatId && { chatId }) });
    setFull(result?.ok === false && result.why === 'rules-full');
  }
  // The title is the proposed rule's text, since that is what is being agreed to here. Without a
  // rule it falls back to the card's own title.
  return (
    <Waiting
      card={card}
      title={rule ? inOwnLanguage(rule.text) : titleOf(card)}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('取消')} run={onCancel} />
          <Main label={tx('总是允许')} run={allow} />
        </>
      }
    >
      {rule && (
        <p className="bot-tags">
          <MatchPills match={rule.match} />
        </p>
      )}
      <div className="card-options">
        {[false, true].map((value) => (
          <label key={String(value)}>
            <input type="radio" checked={all === value} onChange={() => setAll(value)} />
            {value ? tx('所有 Bot') : tx('只有 {name}', { name })}
          </label>
        ))}
      </div>
      {full && <RulesFullDialog host={host} list="allow" onClose={() => setFull(false)} />}
    </Waiting>
  );
}

/**
 * Shows the readable account first and keeps the raw arguments folded away, if there are any. On a
 * phone page the parts of the account are put into the reader's language here, before CardDetail
 * gets them.
 */
const CallDetail = ({ card: { detail, raw } }: { card: ApprovalCard }) => (
  <>
    <CardDetail tool="" detail={isPhonePage() ? partsInOwnLanguage(detail) : detail} />
    {raw && (
      <details>
        <summary>{tx('原样的参数')}</summary>
        <CardDetail tool="" detail={raw} />
      </details>
    )}
  </>
);

/**
 * Offers just the choices that the card lists, so a card without `always`, for example, has no
 * button for it.
 */
function Approval({ botId, card, docked }: ViewProps<'approval'>) {
  const [busy, answer] = useCardAnswer(card);
  // Choosing "always" sends nothing yet. It swaps in AlwaysAllow, which asks how far the rule
  // should reach, and cancelling there returns to these buttons.
  const [always, setAlways] = useState(false);
  const { choices } = card;
  const may = (choice: (typeof choices)[number]) => choices.includes(choice);
  if (always) return <AlwaysAllow botId={botId} card={card} docked={docked} onCancel={() => setAlways(false)} />;
  return (
    <Waiting
      card={card}
      title={titleOf(card)}
      busy={busy}
      docked={docked}
      actions={
        <>
          {may('deny') && <Plain label={tx('拒绝')} run={() => answer('deny')} />}
          {may('always') && <Plain label={tx('总是允许…')} run={() => setAlways(true)} />}
          {may('chat') && <Plain label={tx('这段对话都允许')} run={() => answer('chat')} />}
          {may('once') && <Main label={tx('允许一次')} run={() => answer('once')} />}
        </>
      }
    >
      <CallDetail card={card} />
    </Waiting>
  );
}

/**
 * Lets the owner create the routine, create it with a first trial, or skip it. Schedule, targets
 * and prompt are shown as drafted, and this card has no way to edit them.
 */
function RoutineProposal({ botId, card, docked }: ViewProps<'routine-proposal'>) {
  const [busy, answer] = useCardAnswer(card);
  // Renamed because the title also needs the bot's name.
  const { name: routine, prompt, spec, allow } = card.draft;
  return (
    <Waiting
      card={card}
      title={tx('{name} 想定期做「{routine}」', { name: useBotName(botId), routine })}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('不用')} run={() => answer('skip')} />
          <Plain label={tx('创建，先试一次')} run={() => answer('create-test')} />
          <Main label={tx('创建')} run={() => answer('create')} />
        </>
      }
    >
      <p className="bot-line">
        <CalendarClock size={14} aria-hidden />
        {describeSchedule(spec)}
      </p>
      <RoutineTargets allow={allow} />
      <CardDetail tool="" detail={prompt} />
    </Waiting>
  );
}

/**
 * Both sides arrive as text. One that reads as an avatar is drawn, any other is shown as it is,
 * and an empty one becomes a dash.
 */
function AvatarChange({ before, after }: { before: string; after: string }) {
  const shown = (text: string) => {
    const avatar = readAvatar(text);
    return avatar ? <BotAvatar avatar={avatar} size={32} /> : text || '—';
  };
  return (
    <p className="bot-line">
      {shown(before)} → {shown(after)}
    </p>
  );
}

const Change = ({ before, after }: { before: string; after: string }) => (
  <CardScroll>
    <DiffHunks hunks={compareTexts(before, after)} />
  </CardScroll>
);

/**
 * An avatar is compared as pictures, because a line diff of its text would tell the owner little.
 */
const CardChange = ({ card: { field, before, after } }: { card: Extract<BotChatCard, { kind: 'bot-update' }> }) =>
  field === 'avatar' ? <AvatarChange before={before} after={after} /> : <Change before={before} after={after} />;

/**
 * Serves two kinds of card because both are answered with the same pair, `dismiss` and `apply`.
 * Only the title and the content depend on the kind: a bot update shows a comparison, and a skill
 * shows its description together with its text.
 */
function Proposal({ botId, card, docked }: ViewProps<'bot-update' | 'skill-proposal'>) {
  const [busy, answer] = useCardAnswer(card);
  const name = useBotName(botId);
  const title =
    card.kind === 'bot-update'
      ? tx('{name} 想改{field}', { name, field: fieldName(card.field) })
      : tx('{name} 想存技能「{skill}」', { name, skill: card.name });
  return (
    <Waiting
      card={card}
      title={title}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('不用')} run={() => answer('dismiss')} />
          <Main label={tx('应用')} run={() => answer('apply')} />
        </>
      }
    >
      {card.kind === 'bot-update' ? (
        <CardChange card={card} />
      ) : (
        <>
          <p>
            <ExactText text={card.description} prose />
          </p>
          {card.before === undefined ? (
            <CardDetail tool="" detail={card.body} />
          ) : (
            <Change before={card.before} after={card.body} />
          )}
        </>
      )}
    </Waiting>
  );
}

/**
 * For a tool call that broke off and may or may not have taken effect. The tool, its target and
 * any detail are shown so that the owner can check before choosing `continue` or `drop`.
 */
function Uncertain({ card, docked }: ViewProps<'uncertain'>) {
  const [busy, answer] = useCardAnswer(card);
  return (
    <Waiting
      card={card}
      title={tx('结果不确定')}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('放弃')} run={() => answer('drop')} />
          <Main label={tx('继续')} run={() => answer('continue')} />
        </>
      }
    >
      <p>
        {toolLabel(card.tool)}{' '}
        {card.target && (
          <code>
            <ExactText text={card.target} />
          </code>
        )}
      </p>
      {card.detail && <CardDetail tool="" detail={card.detail} />}
      <p className="chat-note">{tx('它做到一半断了，可能已经做完。先看一眼，再让它继续。')}</p>
    </Waiting>
  );
}

/**
 * Says in one line whose limit was reached and how much was used. A scope that is not in the
 * table, or is missing, reads as this month.
 */
function budgetLine({ scope = '', unit, used }: Extract<BotChatCard, { kind: 'budget' }>): string {
  const scopes: Record<string, string> = {
    run: tx('这次运行'),
    'bot-day': tx('这个 Bot 今天'),
    day: tx('今天全部'),
  };
  // Dollars are formatted as money. Otherwise number and unit are joined, and whichever is missing
  // is left out: 12 and "steps" give "12 steps", 12 alone gives "12". With neither, the trim below
  // removes the space left behind.
  const amount = unit === 'usd' ? money(used) : [used, unit].filter((part) => part !== undefined).join(' ');
  return `${scopes[scope] ?? tx('这个月')} ${amount}`.trim();
}

function Budget({ card, docked }: ViewProps<'budget'>) {
  const [busy, answer] = useCardAnswer(card);
  return (
    <Waiting
      card={card}
      title={tx('已暂停')}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('停止')} run={() => answer('stop')} />
          <Main label={tx('继续')} run={() => answer('extend')} />
        </>
      }
    >
      <p>{budgetLine(card)}</p>
    </Waiting>
  );
}

/**
 * Reports a finished run of a routine. The card is a record, while the routine comes live from the
 * store and may be gone by now, so its name has a fallback and its fields are read with `?.`.
 */
function RoutineResult({ botId, card }: ViewProps<'routine'>) {
  const routine = useBotsStore(({ routines }) => routines[card.routineId]);
  const mayChange = useMayDo('approve');
  const { began, usd = 0, error, acted, stopped } = card;
  // The card keeps the time at which the routine was stopped, and only the same pause counts. If
  // the routine was enabled since, or paused anew at another time, the values differ and this old
  // card no longer offers a restart.
  const isStopped = stopped !== undefined && routine?.paused?.at === stopped;
  const mayRestart = isStopped && mayChange;
  // Cards without `runChat` are matched by id: a run with id "12" belongs to the card "c12". The
  // search goes from the end, so the latest match wins.
  const chatId = card.runChat ?? routine?.runs.findLast(({ runId }) => card.id === `c${runId}`)?.chatId;
  // Keeps the id only while that chat is in the store; otherwise there is no button, since it
  // would lead nowhere.
  const run = useBotsStore(({ chats }) => (chatId !== undefined && chatId in chats ? chatId : undefined));
  return (
    <section className="ask-card plan-block">
      <header>
        <CalendarClock size={16} aria-hidden />
        <span className="approval-title">{routine?.name ?? tx('例行任务')}</span>
        {began !== undefined && <small>{[dayAndTime(began), usd > 0 && money(usd)].filter(Boolean).join(' · ')}</small>}
      </header>
      <MessageBody message={{ text: card.summary, tools: [] }} live={false} />
      {acted && (
        <>
          <p className="chat-note">{tx('它做了这些：')}</p>
          <CardDetail tool="" detail={acted.join('\n')} />
        </>
      )}
      {error && <p className="chat-note">{inOwnLanguage(error)}</p>}
      {stopped !== undefined && routine && !isStopped && <p className="chat-note">{tx('后来又启用了')}</p>}
      {(run || mayRestart) && (
        <div className="card-actions">
          {run && <Plain label={tx('查看这次运行')} run={() => openBotChat(botId, run)} />}
          {mayRestart && (
            <Main
              label={tx('重新启用')}
              run={() => tryBots('routines.update', { id: card.routineId, patch: { enabled: true } })}
            />
          )}
        </div>
      )}
    </section>
  );
}

/**
 * A button for a file or page that the bot has made. A page that was superseded stays pressable
 * but is marked as old.
 */
function HandedOver({ botId, card }: { botId: BotId; card: FileCard }) {
  const { path } = card;
  // Without a slash lastIndexOf gives -1, so the slice starts at 0 and keeps the whole path.
  const name = path.slice(path.lastIndexOf('/') + 1);
  const isPage = card.kind === 'page';
  const isOld = isPage && card.supersededBy !== undefined;
  // "notes/report.docx" gives "docx", shown as DOCX; longer endings are cut to four letters, so
  // "jsonl" shows as JSON. Pages, and names without an ending, get an icon instead.
  const ending = isPage || !name.includes('.') ? '' : name.slice(name.lastIndexOf('.') + 1);
  const Mark = isPage ? Globe : FileText;
  // Selects the bot first and opens the panel second, because the panel belongs to the selected
  // bot's chat.
  const open = () => {
    // It opens beside the bot's own chat, also from a group.
    if (botsState().bot !== botId) selectBot(botId);
    openPanel('files', { path, page: isPage });
  };
  return (
    <button type="button" className={isOld ? 'bot-file old' : 'bot-file'} title={path} onClick={open}>
      {ending ? (
        <span className="chat-tag" aria-hidden>
          {ending.slice(0, 4).toUpperCase()}
        </span>
      ) : (
        <Mark size={18} aria-hidden />
      )}
      <span>
        <b>{(isPage && card.title) || name}</b>
        <small>{isPage ? tx('打开') : fileSize(card.size)}</small>
      </span>
      {isOld && <span className="chat-tag">{tx('下面有新版')}</span>}
    </button>
  );
}

/** What a card is about, in a line. */
export function titleOf(card: BotChatCard): string {
  // Kinds without a case, such as routine results and files, get an empty title; BotCard draws
  // those without calling this.
  switch (card.kind) {
    case 'approval':
      return inOwnLanguage(card.title);
    case 'question':
      // The card's own detail goes before the text of its first step, and empty parts are dropped
      // so that no stray separator remains.
      return [card.from, card.detail || card.steps[0]?.text].filter(Boolean).join(' · ');
    case 'routine-proposal':
      return card.draft.name;
    case 'bot-update':
      return fieldName(card.field);
    case 'skill-proposal':
      return card.name;
    case 'uncertain':
      return [toolLabel(card.tool), card.target].filter(Boolean).join(' · ');
    case 'budget':
      return budgetLine(card);
    case 'computer':
      return card.task;
    case 'secret':
      return [card.site, card.field].filter(Boolean).join(' · ');
    case 'draft':
      return [card.to.join(', '), card.subject].filter(Boolean).join(' · ');
    default:
      return '';
  }
}

/**
 * What a closed card can unfold. Null means that there is nothing, and ClosedCard then disables
 * its button. An approval or uncertain card without detail passes its own test and ends at that
 * null as well.
 */
function detailsOf(card: BotChatCard): ReactNode {
  if (card.kind === 'approval' && card.detail) return <CallDetail card={card} />;
  if (card.kind === 'bot-update') return <CardChange card={card} />;
  if (card.kind === 'skill-proposal') return <CardDetail tool="" detail={card.body} />;
  if (card.kind === 'routine-proposal') return <CardDetail tool="" detail={card.draft.prompt} />;
  if (card.kind === 'uncertain' && card.detail) return <CardDetail tool="" detail={card.detail} />;
  return card.kind === 'draft' ? <CardDetail tool="" detail={card.body} /> : null;
}

interface ClosedCardProps {
  botId: BotId;
  chatId: string;
  /**
   * The choice is optional because a card can close without an answer, for instance by expiring.
   */
  card: BotChatCard & { choice?: string };
}

/**
 * Shrinks a card that no longer waits to one line with its outcome and title, which unfolds to the
 * details. A missed approval can still be turned into a lasting rule from here, by those who may
 * approve.
 */
function ClosedCard({ botId, chatId, card }: ClosedCardProps) {
  const [open, setOpen] = useState(false);
  const [always, setAlways] = useState(false);
  const mayAnswer = useMayDo('approve');
  const details = detailsOf(card);
  const Mark = ICONS[card.kind] ?? Check;
  // Nobody was there to answer. Next time it need not be asked.
  const isMissed = card.kind === 'approval' && card.status === 'expired' && card.rule && card.choice !== 'always';
  // Once the card carries the choice `always`, `isMissed` turns false and the chip returns by
  // itself, though the local flag is still set. The chat's id goes along because the card has left
  // the waiting ones.
  if (always && isMissed)
    return <AlwaysAllow botId={botId} chatId={chatId} card={card} onCancel={() => setAlways(false)} />;
  return (
    <div className="chip">
      <button
        type="button"
        className="chip-head"
        disabled={!details}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Mark size={14} aria-hidden />
        <span className="chip-label">{closedCardStatus(card)}</span>
        <span className="chip-detail">{titleOf(card)}</span>
        {details && <Caret />}
      </button>
      {open && <div className="chip-nested">{details}</div>}
      {isMissed && mayAnswer && (
        <div className="card-actions">
          <Plain label={tx('以后总是允许…')} run={() => setAlways(true)} />
        </div>
      )}
    </div>
  );
}

interface BotCardProps {
  botId: BotId;
  chatId: string;
  card: BotChatCard;
  /**
   * Set by the dock and absent in the thread; it is only handed on to the components for open
   * cards.
   */
  docked?: boolean;
}

/** A card in a bot's chat, or over the window while it waits there. */
export function BotCard({ botId, chatId, card, docked }: BotCardProps) {
  const isOpen = isOpenCard(card);
  // Drafts of answers are kept outside the component, under the card's id, so they outlast a
  // switch between dock and thread. They are dropped as soon as the card is seen closed, and not
  // on unmount, which would lose half-written words.
  useEffect(() => {
    if (isOpen) return;
    forgetTypedWords(card.id);
    forgetConnectorAnswers(card.id);
  }, [card.id, isOpen]);
  // Routine results, files and pages are handled before the open check, since they look the same
  // either way and must not shrink to a chip.
  if (card.kind === 'routine') return <RoutineResult botId={botId} card={card} />;
  if (card.kind === 'file' || card.kind === 'page') return <HandedOver botId={botId} card={card} />;
  if (!isOpen) return <ClosedCard botId={botId} chatId={chatId} card={card} />;
  // The card is left out on purpose: each case passes it separately, so that it has the type that
  // the switch has narrowed it to.
  const props = { botId, docked };
  switch (card.kind) {
    case 'approval':
      return <Approval {...props} card={card} />;
    case 'question':
      // A question with a `from` gets the connector's form; the others get the bot's own.
      return card.from ? <ConnectorQuestion {...props} card={card} /> : <Question {...props} card={card} />;
    case 'routine-proposal':
      return <RoutineProposal {...props} card={card} />;
    case 'bot-update':
    case 'skill-proposal':
      return <Proposal {...props} card={card} />;
    case 'uncertain':
      return <Uncertain {...props} card={card} />;
    case 'budget':
      return <Budget {...props} card={card} />;
    case 'draft':
      return <Draft {...props} card={card} />;
    case 'computer':
      return <ComputerCard {...props} card={card} />;
    case 'secret':
      return <SecretCard {...props} card={card} />;
    // Nothing is drawn for an open card of a kind that has no component here.
    default:
      return null;
  }
}
