/*
 * Draws the main area of the bot mode by turning the store's selection into one of three panes:
 * the chat of one bot, the chat of a group, or a pane that helps to pick or create a bot. Effects
 * connect the store and then restore the selection, and the panes follow through their store
 * subscriptions. Both chat panes read their messages from `views` under the chat's id and call
 * viewChat for that id, handing what it returns to React as the cleanup. The drawer and the
 * dialogs are mounted beside whichever pane shows.
 */
import '../agents/chat-frame/index.ts';
import { type BotChat, type BotListEntry, GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, Monitor, PanelRight, Plus, SquarePen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { NoModelWelcome, useAiStatus } from '../agents/models/index.ts';
import { useChatLayoutStyle } from '../agents/thread/index.ts';
import { useAppStore, useMayDo } from '../frame/app/index.ts';
import { endTypingAhead, IconButton, isPhoneBrowser, PaneWaiting, PopupMenu } from '../kit/controls/index.ts';
import { ChatMenu } from './ChatMenu.tsx';
import { BotComposer, BotThread, isRunning, useDropForBot } from './chat/index.ts';
import { BotsDrawer } from './drawer/index.ts';
import { askForNewBot, BotAvatar, BotDialogs, GroupAvatar, groupItems } from './list/index.ts';
import { BotPanel, EditedElsewhere, openPanel } from './panel/index.ts';
import { PlacementDialogs, PlacementNotice } from './placement/index.ts';
import {
  connectBots,
  connectOthers,
  isWritable,
  LOCAL_HOST,
  mayHaveScreen,
  newBotChat,
  restoreSelection,
  shownChat,
  useBotsStore,
  useHostOfBot,
  viewChat,
} from './store/index.ts';

/**
 * Also draws bots that are not the owner's own: those show the thread and the panel, but get no
 * composer, no file drop and no button for a new chat. The parent keys it by bot id, so another
 * bot starts with fresh state.
 */
function Chat({ entry }: { entry: BotListEntry }) {
  const { bot } = entry;
  // Follows the chosen chat, and what there is to choose from.
  const chatId = useBotsStore(() => shownChat(bot.id));
  // There may be no chat yet, or one whose messages have not arrived, so `view` can be undefined
  // and is read with `?.` below.
  const view = useBotsStore(({ views }) => views[chatId ?? '']);
  const isHere = useHostOfBot(bot.id) === LOCAL_HOST;
  // The hook stands first in the `&&` chain so that it runs on each render; behind `isHere` it
  // would be called conditionally, which React forbids. While the status is unknown the comparison
  // is `undefined === 0`, so nobody is told that a model is lacking before that is known.
  const noModel = useAiStatus()?.available.length === 0 && isHere && entry.mine;
  const mayWrite = useMayDo('operate');
  // Needs both a known screen for this bot and the store's consent, so the button goes away when
  // either ends.
  const hasScreen = useBotsStore((bots) => bot.id in bots.screens && mayHaveScreen(bots, entry));
  useEffect(() => (chatId ? viewChat(chatId) : undefined), [chatId]);
  // Called on each render, as hooks must be. Whether its handlers are used is decided where they
  // are spread: spreading `false` adds no props.
  const drop = useDropForBot(bot.id, chatId);
  const running = isRunning(view?.messages ?? []);
  const last = view?.messages.at(-1);
  // True when the latest message is the assistant's and its run ended for want of a model. The
  // thread is then followed by the bare notice instead of the full welcome.
  const hasSaidSo = last?.role === 'assistant' && last.run?.reason === 'no-model';
  // Used in two places: as the content of an empty thread, and after the messages while there is
  // no model.
  const welcome = noModel ? (
    <NoModelWelcome className="vibe-welcome" text={tx('Bot 用你自己的模型干活：填一个 API 密钥，或者用订阅登录。')} />
  ) : (
    <div className="vibe-welcome">
      <BotAvatar avatar={bot.avatar} size={64} />
      <h2>{bot.name}</h2>
      <p>{bot.label || tx('说说你想让它做什么。要紧的事它会先问你。')}</p>
    </div>
  );
  return (
    <section className="vibe-pane" aria-label={bot.name} {...(entry.mine && mayWrite && drop)}>
      <header className="vp-head bot-head">
        <BotAvatar avatar={bot.avatar} size={22} working={running} />
        <b>{bot.name}</b>
        {chatId && <ChatMenu botId={bot.id} chatId={chatId} />}
        <div className="vp-buttons">
          {mayWrite && entry.mine && (
            <IconButton label={tx('新对话')} onClick={() => void newBotChat(bot.id)}>
              <SquarePen size={16} aria-hidden />
            </IconButton>
          )}
          {hasScreen && (
            <IconButton label={tx('{name}的屏幕', { name: bot.name })} onClick={() => openPanel('screen')}>
              <Monitor size={16} aria-hidden />
            </IconButton>
          )}
          <IconButton label={tx('详情、例行任务和设置')} onClick={() => openPanel()}>
            <PanelRight size={16} aria-hidden />
          </IconButton>
        </div>
      </header>
      <PlacementNotice entry={entry} />
      {entry.mine && <EditedElsewhere entry={entry} onLook={() => openPanel('detail')} />}
      <BotThread
        key={chatId}
        botId={bot.id}
        chatId={chatId ?? ''}
        view={view}
        empty={welcome}
        after={noModel && (hasSaidSo ? <NoModelWelcome /> : welcome)}
      />
      {entry.mine && (
        <BotComposer
          botId={bot.id}
          chatId={chatId}
          placeholder={tx('跟 {name} 说…', { name: bot.name })}
          running={running}
        />
      )}
      <BotPanel entry={entry} />
    </section>
  );
}

/** The chat of several bots. */
function GroupChat({ chat }: { chat: BotChat }) {
  // A chat without a member list counts as one with no members, so the steps below need no check.
  const { id, title, members: ids = [] } = chat;
  const view = useBotsStore(({ views }) => views[id]);
  const bots = useBotsStore((state) => state.bots);
  // Where the title button was when it was pressed. It is also the open state: null means that the
  // menu is closed.
  const [menuAt, setMenuAt] = useState<DOMRect | null>(null);
  useEffect(() => viewChat(id), [id]);
  // Members that the store does not know are left out: of three ids with one unknown, two bots
  // remain for the names and the composer. The avatar still gets all the ids.
  const members = ids.flatMap((member) => bots[member]?.bot ?? []);
  const names = members.map(({ name }) => name).join(tx('、'));
  const running = isRunning(view?.messages ?? []);
  const welcome = (
    <div className="vibe-welcome">
      <GroupAvatar members={ids} size={72} />
      <h2>{title}</h2>
      <p>{tx('想对谁说就 @ 谁；不 @，由刚才说话的那个回答。')}</p>
    </div>
  );
  return (
    <section className="vibe-pane" aria-label={title}>
      <header className="vp-head bot-head">
        <GroupAvatar members={ids} size={26} />
        <button
          type="button"
          className="vp-title"
          aria-haspopup="menu"
          aria-expanded={menuAt !== null}
          title={names}
          onClick={({ currentTarget }) => setMenuAt(currentTarget.getBoundingClientRect())}
        >
          <span>{title}</span>
          <ChevronDown size={14} aria-hidden />
        </button>
        {menuAt && (
          <PopupMenu x={menuAt.left} y={menuAt.bottom + 4} items={groupItems(chat)} onClose={() => setMenuAt(null)} />
        )}
      </header>
      <BotThread key={id} botId={GROUP_OWNER} chatId={id} view={view} empty={welcome} />
      <BotComposer
        botId={GROUP_OWNER}
        chatId={id}
        placeholder={tx('在群里说话，@ 可以点名')}
        running={running}
        members={members}
      />
    </section>
  );
}

/**
 * Tells two cases apart: no bots at all, where it offers to create one, and bots with none chosen,
 * where it points to the list.
 */
function Nobody() {
  const { bots, ready, error } = useBotsStore();
  const mayCreate = useMayDo('approve');
  const isListOpen = useAppStore((app) => app.sidebarOpen);
  const none = Object.keys(bots).length === 0;
  // Only a phone browser gets the waiting pane. Elsewhere the text shows at once, and the create
  // button stays disabled until the store is ready. An error ends the waiting, so that it can be
  // read.
  if (none && !ready && !error && isPhoneBrowser()) return <PaneWaiting />;
  // The second text points to the list on the left, so it is left out below while the sidebar is
  // closed and a button that opens the list takes its place. An error is shown in either case,
  // instead of this text.
  const text = none
    ? tx('Bot 记得你交代的事，能定时干活，也能读写书库里的卡片。每一步都留有记录，要紧的事先问你。')
    : tx('从左边的列表里选一个。');
  return (
    <div className="vibe-pane without-bot">
      <div className="vibe-welcome">
        <BotAvatar avatar={{ shape: 'pebble', color: 'blue' }} size={72} />
        <h2>{none ? tx('给自己找个帮手') : tx('想找谁？')}</h2>
        {(error || none || isListOpen) && <p>{error ?? text}</p>}
        {none && mayCreate && (
          <button type="button" className="btn p" disabled={!ready} onClick={askForNewBot}>
            <Plus size={15} aria-hidden />
            {tx('新 Bot')}
          </button>
        )}
        {!none && !isListOpen && (
          <button type="button" className="btn p" onClick={() => useAppStore.getState().patch({ sidebarOpen: true })}>
            {tx('Bot 列表')}
          </button>
        )}
      </div>
    </div>
  );
}

/** The mode's main area: the chosen bot's chat. */
export function BotsScreen() {
  // Undefined when nothing is chosen or the chosen id is not in the store.
  const entry = useBotsStore(({ bot, bots }) => bots[bot ?? '']);
  // For groups the selected bot is the GROUP_OWNER marker, and the chat itself is found through
  // `open`. The selector returns the stored chat rather than a new object, so unrelated changes
  // cause no render.
  const group = useBotsStore(({ bot, open, chats }) => (bot === GROUP_OWNER ? chats[open[bot] ?? ''] : undefined));
  const vault = useAppStore((app) => app.vault);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another library has other bots
  useEffect(() => void connectBots(true).then(restoreSelection), [vault]);
  // Runs once per mount, apart from the effect above, because it does not depend on the library.
  // Each of the two restores the selection when it is done, whichever finishes first.
  useEffect(() => void connectOthers().then(restoreSelection), []);
  // Waits for both connections before judging whether anything can be written to, since one alone
  // could give the wrong answer.
  useEffect(() => {
    // Cleared on unmount, so that a connection that finishes late does not act for a screen that
    // has gone.
    let shows = true;
    const met = Promise.all([connectBots(), connectOthers()]);
    void met.then(() => shows && !isWritable() && endTypingAhead());
    return () => {
      shows = false;
    };
  }, []);
  return (
    <div className="zarize" style={useChatLayoutStyle()}>
      {entry && <Chat key={entry.bot.id} entry={entry} />}
      {group && <GroupChat key={group.id} chat={group} />}
      {!entry && !group && <Nobody />}
      <BotsDrawer />
      <BotDialogs />
      <PlacementDialogs />
    </div>
  );
}
