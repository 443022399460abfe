/*
 * Draws a bot's chat as a window onto its messages and moves that window as the reader goes back,
 * forward or to a line that was sought. The store supplies the view; `BotThread` cuts a slice from
 * it with `most` and `below`, and `Row` hands each message to the component for its role. A
 * context carries the chat's place, with its widgets and files, down to the message bodies. Where
 * a scroll aims at rows not yet drawn, the state is flushed first, since scrolling needs them in
 * the document.
 */
import { isOpenCard } from '@lumivane/ai/bots/lines';
import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { type BotAnswer, type BotMessage, GROUP_OWNER } from '@lumivane/core/bots';
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import {
  ArrowDown,
  ArrowRightLeft,
  BellRing,
  CalendarClock,
  ChevronRight,
  ImageOff,
  Info,
  type LucideIcon,
  Monitor,
  Paperclip,
  Pencil,
  RotateCcw,
  Send,
  SquareTerminal,
  Unplug,
  Users,
} from 'lucide-react';
import { memo, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { draftOf, setDraftText } from '../../agents/composer/index.ts';
import {
  Caret,
  ChatPlaceContext,
  chatImageUrl,
  MessageBody,
  provideBotFiles,
  releaseChatImage,
  scrollToMessage,
  startScrolling,
  type ThreadScrolling,
  TodoList,
  useChatLayoutStyle,
  useChatPlace,
  useSpokenThread,
  type WidgetKeeper,
} from '../../agents/thread/index.ts';
import { switchMode, useMayDo } from '../../frame/app/index.ts';
import { ErrorBoundary, IconButton } from '../../kit/controls/index.ts';
import { Droplet } from '../../kit/glass/index.ts';
import { CopyButton } from '../../text/markdown/index.ts';
import { BotCard, titleOf } from '../cards/index.ts';
import { BotAvatar } from '../list/index.ts';
import {
  askBots,
  botsState,
  type ChatView,
  findLine,
  hostOfChat,
  LOCAL_HOST,
  loadOlder,
  openBotChat,
  tryBots,
  useBotsStore,
  wholeFile,
} from '../store/index.ts';
import { blocksOf, botRunStatus, handoffHeader, isOnlyReports, isRunning, toolCall } from './lines.ts';
import { draftKey } from './send.ts';

/**
 * So many messages are drawn at first, and the window grows by as many with each step back.
 */
const BLOCK = 40;
/** So many of the oldest drawn leave together: each time, all others have to move up. */
const LEAVING = 8;

// Runs as the module loads, so the shared thread code has its reader for bot files before a
// message is drawn.
provideBotFiles(wholeFile);

const LINE_ICONS: Record<string, LucideIcon> = {
  pencil: Pencil,
  send: Send,
  screen: Monitor,
  handoff: ArrowRightLeft,
  group: Users,
  host: Monitor,
  plug: Unplug,
  zarize: SquareTerminal,
};

/**
 * The labels are functions, so `tx` is asked at each drawing and not once at load. A kind that
 * isn't listed gets a bell and a general label.
 */
const AUTOMATIC: Record<string, [icon: LucideIcon, label: () => string]> = {
  routine: [CalendarClock, () => tx('例行任务开始了')],
  resume: [RotateCcw, () => tx('接着干')],
  bot: [ArrowRightLeft, () => tx('别的 Bot 交来的')],
};

/**
 * Narrows the union of messages to the one with this role, so that its own fields can be read
 * without a check.
 */
type Of<Role extends BotMessage['role']> = Extract<BotMessage, { role: Role }>;

/** The conversation to which the bot has handed its work. */
async function openZarize(session: string): Promise<void> {
  // Loaded on the click. The mode changes after the load has succeeded, so a failed load leaves
  // the reader where they were.
  const { showChat } = await import('../../agents/zarize/index.ts');
  switchMode('zarize');
  await showChat(session);
}

function BotLine({ chatId, message }: { chatId: string; message: Of<'line'> }) {
  const { text, icon = '', open, zarize, working } = message;
  const mayOperate = useMayDo('operate');
  // A link to a group needs the chat to be in the store; a link to a single bot's chat is offered
  // regardless.
  const leadsOn = useBotsStore(
    ({ chats }) => open !== undefined && (open.botId !== GROUP_OWNER || open.chatId in chats),
  );
  // A handed-over session outranks the icon that the line names, and an unknown name falls back to
  // `Info`.
  const Mark = LINE_ICONS[zarize ? 'zarize' : icon] ?? Info;
  const content = (
    <>
      <Mark size={14} aria-hidden />
      <span>{inOwnLanguage(text)}</span>
    </>
  );
  // Work that was handed over on another computer shows there.
  const leave = zarize && hostOfChat(chatId) === LOCAL_HOST ? () => openZarize(zarize) : undefined;
  // A chat to open goes before a session. With neither, the line is plain text without a button.
  const show = open && leadsOn ? () => openBotChat(open.botId, open.chatId) : leave;
  if (!show) return <p className="bot-line">{content}</p>;
  const link = (
    <button type="button" className="bot-line chat-link" onClick={() => void show()}>
      {content}
      <ChevronRight size={14} aria-hidden />
    </button>
  );
  // Stopping gets a button beside the link, as a button can't stand inside another. The session
  // goes along with the request, so that it names this piece of work and not just the chat.
  if (!working || !mayOperate) return link;
  return (
    <div className="bot-line">
      {link}
      <button type="button" className="chat-link" onClick={() => void tryBots('chat.stop', { chatId, zarize })}>
        {tx('停止')}
      </button>
    </div>
  );
}

function AutoTurnLine({ message }: { message: Of<'user'> }) {
  const { auto = '', text, open: place, unfinished = [] } = message;
  const [open, setOpen] = useState(false);
  const [Mark, label] = AUTOMATIC[auto] ?? [BellRing, () => tx('自动消息')];
  // The hook above has to run before this return, as React needs the same hooks at every drawing.
  if (auto === 'resume' && isOnlyReports(text)) return null;
  // Blocks and `unfinished` are matched by position: the second block takes `unfinished[1]`. A
  // block without a known header yields null and drops out, so two blocks with one header between
  // them give one entry.
  const handed =
    auto === 'bot' ? blocksOf(text).flatMap((block, at) => handoffHeader(block, Boolean(unfinished[at])) ?? []) : [];
  // With nothing handed over, one line is enough; the whole text is its tooltip, except for a
  // resumed turn.
  if (handed.length === 0)
    return (
      <p className="bot-line" title={auto === 'resume' ? undefined : text}>
        <Mark size={14} aria-hidden />
        <span>{label()}</span>
      </p>
    );
  // The reasons for unfinished work show even while this is folded; the bodies wait for `open`.
  return (
    <div className="chip automatic-message">
      <div className="bot-handed">
        <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Mark size={14} aria-hidden />
          <span className="chip-label">{handed.map((one) => one.label).join(tx('、'))}</span>
          <Caret />
        </button>
        {place && (
          <button type="button" className="chat-link" onClick={() => openBotChat(place.botId, place.chatId)}>
            {tx('查看那段对话')}
          </button>
        )}
      </div>
      {unfinished.filter(Boolean).map((why, at) => (
        <p key={at} className="chat-note">
          {inOwnLanguage(why)}
        </p>
      ))}
      {open &&
        handed.map(({ body }, at) => (
          <p key={at} className="chip-nested">
            {body}
          </p>
        ))}
    </div>
  );
}

function BotImageThumb({ botId, path }: { botId: string; path: string }) {
  /** Null for one that can't be shown. */
  const [url, setUrl] = useState<string | null>();
  // A loaded picture is released once, whichever comes first. If it loads in time, `shown` holds
  // it for the cleanup. If the cleanup runs first, `shown` is still undefined there, and the late
  // picture is released on arrival without touching the state.
  useEffect(() => {
    let shown: string | undefined;
    let gone = false;
    chatImageUrl('', path, botId).then(
      (loaded) => {
        shown = loaded;
        if (gone) releaseChatImage(loaded);
        else setUrl(loaded ?? null);
      },
      () => gone || setUrl(null),
    );
    return () => {
      gone = true;
      releaseChatImage(shown);
    };
  }, [botId, path]);
  // Undefined draws an empty frame while loading; null, from a failed load or a picture the
  // browser can't decode, draws the icon.
  return (
    <span className="user-picture">
      {url && <img className="content-image" src={url} alt={tx('图片')} onError={() => setUrl(null)} />}
      {url === null && (
        <span role="img" aria-label={tx('图片无法显示')} title={tx('图片无法显示')}>
          <ImageOff size={16} aria-hidden />
        </span>
      )}
    </span>
  );
}

function BotUserTurn({ botId, message }: { botId: string; message: Of<'user'> }) {
  const { text, images = [], files = [] } = message;
  // `uploads/plan.pdf` shows as `plan.pdf`, with the whole path in the tooltip. A message of
  // attachments alone gets no bubble.
  return (
    <article className="user-message">
      <div className="user-attachments">
        {images.map((path) => (
          <BotImageThumb key={path} botId={botId} path={path} />
        ))}
        {files.map((path) => (
          <span key={path} className="chat-pill" title={path}>
            <Paperclip size={14} aria-hidden />
            <span>{path.replace(/^uploads\//, '')}</span>
          </span>
        ))}
      </div>
      {text && (
        <div className="user-bubble">
          <p>{text}</p>
        </div>
      )}
    </article>
  );
}

/** In a group: who speaks. */
function Speaker({ id, working }: { id: string; working: boolean }) {
  // The messages of a deleted bot outlive it, so the name needs a fallback.
  const bot = useBotsStore(({ bots }) => bots[id]?.bot);
  return (
    <header className="bot-speaker">
      <BotAvatar avatar={bot?.avatar} size={20} working={working} />
      <b>{bot?.name ?? tx('已删除的 Bot')}</b>
    </header>
  );
}

function Answer({ botId, chatId, message }: { botId: string; chatId: string; message: BotAnswer }) {
  const { text, tools, error, todos = [], cards = [], run, runId, bot: speaker } = message;
  // The text is worked out inside the selector, so a change in the store redraws this answer only
  // when its status reads differently. In a group the phrase is that of the speaker.
  const status = useBotsStore(({ bots }) => botRunStatus(message, bots[speaker ?? botId]?.state.phrase));
  const mayOperate = useMayDo('operate');
  // The list goes away once all is completed; an empty list counts as completed too.
  const open = todos.some((todo) => todo.status !== 'completed');
  const place = useChatPlace();
  // In a group: the files that an answer names are its speaker's.
  const own = useMemo(() => (speaker ? { ...place, botId: speaker } : place), [place, speaker]);
  // `status` is null when no run is active, but also while a tool waits on a card. Continuing is
  // offered for an interrupted run as long as no card is open, since an open card is still to be
  // answered.
  return (
    <article className="answer" aria-busy={status !== null}>
      {speaker && <Speaker id={speaker} working={status !== null} />}
      <ChatPlaceContext value={own}>
        <MessageBody message={{ text, tools: tools.map(toolCall) }} live={message.live !== undefined} />
      </ChatPlaceContext>
      {open && <TodoList todos={todos as never} />}
      {cards.map((card) => (
        <BotCard key={card.id} botId={speaker ?? botId} chatId={chatId} card={card} />
      ))}
      {error && (
        <p className="chat-note" role="alert">
          {inOwnLanguage(error)}
        </p>
      )}
      {run?.status === 'interrupted' && runId && mayOperate && !cards.some(isOpenCard) && (
        <p className="chat-note">
          {tx('这一轮被打断了。')}{' '}
          <button type="button" className="chat-link" onClick={() => void tryBots('chat.resume', { chatId, runId })}>
            {tx('继续')}
          </button>
        </p>
      )}
      {status && (
        <footer className="message-progress">
          <i />
          {status}
        </footer>
      )}
      {!status && text && (
        <footer className="message-foot">
          <CopyButton text={stripWidgetMarkers(text)} />
        </footer>
      )}
    </article>
  );
}

interface RowProps {
  botId: string;
  chatId: string;
  message: BotMessage;
  place: number;
}

/**
 * After the first two returns the role can only be `user`; `auto` then tells turns that started by
 * themselves from what the owner wrote.
 */
function Message({ botId, chatId, message }: Omit<RowProps, 'place'>) {
  if (message.role === 'line') return <BotLine chatId={chatId} message={message} />;
  if (message.role === 'assistant') return <Answer botId={botId} chatId={chatId} message={message} />;
  if (message.auto) return <AutoTurnLine message={message} />;
  return <BotUserTurn botId={botId} message={message} />;
}

/**
 * With `memo`, a row whose message object is unchanged isn't drawn again while another answer
 * grows. The boundary keeps a failing message to its own row. `data-message` is the index among
 * all messages of the view, not within the drawn slice.
 */
const Row = memo(function Row({ place, ...message }: RowProps) {
  return (
    <div className="chat-row" data-message={place}>
      <ErrorBoundary label={tx('对话')}>
        <Message {...message} />
      </ErrorBoundary>
    </div>
  );
});

const widgetKeeper = (botId: string, chatId: string): WidgetKeeper => ({
  report: (id, report) => void askBots('chat.widgetState', { chatId, id, ...report }).catch(() => {}),
  // The bot has written it. What it takes for its owner's words, the owner sends.
  prompt(_, text) {
    // Added below what is typed already: "Hi" and "Buy milk" become two paragraphs. `filter` drops
    // an empty draft, so the text doesn't begin with blank lines.
    const key = draftKey(botId, chatId);
    setDraftText(key, [draftOf(key).text, text].filter(Boolean).join('\n\n'));
  },
});

interface BotThreadProps {
  botId: string;
  chatId: string;
  view: ChatView | undefined;
  empty: ReactNode;
  /** Stands below the messages, if there are any. */
  after?: ReactNode;
}

/** The messages of a bot's chat, the last ones first drawn. */
export function BotThread({ botId, chatId, view, empty, after }: BotThreadProps) {
  const box = useRef<HTMLDivElement>(null);
  const [scrolling, setScrolling] = useState<ThreadScrolling>();
  const [away, setAway] = useState(false);
  // Counted from the newest message, including those that `below` leaves out; it says how far back
  // the window reaches, not how many rows it has.
  const [most, setMost] = useState(BLOCK);
  /** So many of the newest are left out, while the reader is far back. */
  const [below, setBelow] = useState(0);
  // Made once per mount, so the context value stays the same object and the rows don't redraw for
  // it. Another chat therefore needs a new mount, for instance through `key`.
  const [place] = useState(() => ({
    sessionKey: `bot:${botId}:${chatId}`,
    collection: '',
    botId,
    videos: new Map(),
    widgets: widgetKeeper(botId, chatId),
  }));
  // A layout effect runs once the box is in the document, which is why `box.current` can be relied
  // on here.
  useLayoutEffect(() => {
    const started = startScrolling(place.sessionKey, box.current!, setAway);
    setScrolling(started);
    return started.stop;
  }, [place]);
  const sought = useBotsStore((state) => (state.sought?.chatId === chatId ? state.sought : null));
  // A view is empty until the last lines have come.
  const isWithin = !!sought && !!view && (view.more || (view.lines[0]?.seq ?? Infinity) <= sought.seq);
  // Waits until the sought line is loaded or older lines can still be fetched. With a first line
  // of seq 30, a sought 42 goes ahead at once; a sought 25 does so only if `view.more` is set.
  useEffect(() => {
    if (!sought || !isWithin) return;
    const show = async () => {
      const index = await findLine(chatId, sought.seq);
      // Another line may have been sought during the wait; that one has its own run, so this one
      // must neither clear it nor scroll.
      if (botsState().sought !== sought) return;
      useBotsStore.setState({ sought: null });
      if (index < 0) return;
      const count = botsState().views[chatId]?.messages.length ?? 0;
      // With 300 messages and index 100, the distance 200 is above 80: `most` becomes 201 and
      // `below` 160, so rows 96 to 139 are drawn. For index 250 the distance is 50, and the window
      // just reaches back to row 248 with the newest still in it.
      const isFar = count - index > 2 * BLOCK;
      // The rows must be in the document before the scroll below looks for one.
      flushSync(() => {
        setMost((now) => (isFar ? count - index + 1 : Math.max(now, count - index + 1)));
        setBelow(isFar ? count - index - BLOCK : 0);
      });
      scrollToMessage(place.sessionKey, index);
    };
    show().catch(() => {});
  }, [sought, isWithin, chatId, place]);
  const messages = view?.messages ?? [];
  const last = messages.findLast((message) => message.role === 'assistant');
  const card = last?.cards?.find(isOpenCard);
  // Widget markers are taken out of what is spoken, and an answer that ended in an error gives
  // null.
  useSpokenThread({
    running: isRunning(messages),
    answer: () => (last && !last.error ? stripWidgetMarkers(last.text) : null),
    card: card && { id: card.id, title: titleOf(card) },
  });
  const start = view?.lines[0]?.seq;
  const known = useRef({ start, count: messages.length });
  // What is said meanwhile must not push out what is being read.
  useLayoutEffect(() => {
    // Growth under the same first line came at the end. If the first line has changed, older ones
    // were put in front, and that counts as 0.
    const added = known.current.start === start ? messages.length - known.current.count : 0;
    known.current = { start, count: messages.length };
    if (below === 0 || added <= 0) return;
    // Both counts run from the newest message, so they grow together: from 300 to 302 messages,
    // 201 and 160 become 203 and 162, and the same rows stay drawn.
    setMost((now) => now + added);
    setBelow((now) => now + added);
  }, [start, messages.length, below]);
  const surplus = Math.max(0, messages.length - most);
  // Rounded down to a multiple of 8: 47 messages leave a surplus of 7 and are all drawn; the 48th
  // takes the first 8 away at once.
  const first = surplus - (surplus % LEAVING);
  const end = Math.max(first, messages.length - below);
  // While loaded messages are still hidden above, the window just widens; the store is asked once
  // the first of them is drawn.
  const showOlder = async () => {
    if (first === 0) await loadOlder(chatId);
    setMost(most + BLOCK);
  };
  const showNewer = () => {
    flushSync(() => setBelow(Math.max(0, below - BLOCK)));
    // `end` is still the value from before the flush, and so the index of the first message that
    // has just been added.
    scrollToMessage(place.sessionKey, end);
  };
  const toEnd = () => {
    flushSync(() => {
      setBelow(0);
      // After a jump far back `most` may be in the hundreds; with `below` at 0 that would draw all
      // of them.
      if (below > 0) setMost(BLOCK);
    });
    scrolling?.follow();
  };
  // `empty` waits for the view to finish loading, so it doesn't flash up before the messages. The
  // way to the newest also shows while `below` is above 0, as the bottom of the column isn't the
  // end of the chat then.
  return (
    <div className="chat-thread" style={useChatLayoutStyle()}>
      <div ref={box} className="chat-scroll" tabIndex={-1}>
        <div className={messages.length > 0 ? 'chat-column' : 'chat-column without-messages'}>
          {(first > 0 || view?.more) && (
            <p className="bot-line">
              <button type="button" className="chat-link" onClick={() => void showOlder()}>
                {tx('更早的消息')}
              </button>
            </p>
          )}
          <ChatPlaceContext value={place}>
            {messages.length === 0 && view && !view.loading && empty}
            {messages.slice(first, end).map((message, at) => (
              <Row key={first + at} botId={botId} chatId={chatId} message={message} place={first + at} />
            ))}
            {below > 0 && (
              <p className="bot-line">
                <button type="button" className="chat-link" onClick={showNewer}>
                  {tx('更新的消息')}
                </button>
              </p>
            )}
            {messages.length > 0 && after && <div className="chat-row">{after}</div>}
          </ChatPlaceContext>
        </div>
      </div>
      <Droplet
        shown={away || below > 0}
        label={tx('回到最新')}
        onClick={toEnd}
        plain={
          <IconButton className="chat-to-end" label={tx('回到最新')} onClick={toEnd}>
            <ArrowDown size={16} aria-hidden />
          </IconButton>
        }
      >
        <ArrowDown size={16} aria-hidden />
      </Droplet>
    </div>
  );
}
