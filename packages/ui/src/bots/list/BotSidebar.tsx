/*
 * Draws the sidebar of bots and group chats, and the dialogs that its menus ask for. The store's
 * maps become row models, which are laid out as pins, blocks by computer and hidden bots; a search
 * text replaces that list with results. Menu items either send a change to the host at once or put
 * a dialog into the shared dialog state, which BotDialogs reads. Because BotDialogs is a component
 * of its own, a dialog does not depend on the sidebar being drawn. What a person may do decides
 * which buttons and menus appear.
 */
import '../../agents/chat-frame/index.ts';
import { type BotListEntry, GROUP_OWNER } from '@lumivane/core/bots';
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import { EyeOff, Gauge, Heart, Monitor, Pause, Pencil, Pin, PinOff, Plus, Search, Trash2, Users } from 'lucide-react';
import { Fragment, useMemo, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { timeAgo, useMinute } from '../../agents/composer/index.ts';
import { useMayDo } from '../../frame/app/index.ts';
import { ConfirmDialog, IconButton, isComposing, type MenuItem, PromptDialog } from '../../kit/controls/index.ts';
import { exportItem, placementItems, setPrimaryBot } from '../placement/index.ts';
import { hostOfChat, LOCAL_HOST, selectFromList, tryBots, tryEverywhere, useBotsStore } from '../store/index.ts';
import { BotAvatar } from './BotAvatar.tsx';
import { BotSearchResults } from './BotSearch.tsx';
import { ConnectComputerDialog } from './ConnectComputerDialog.tsx';
import { askForNewBot, openDialog, useDialog } from './dialog-state.ts';
import { openDrawer } from './drawer-state.ts';
import { GroupChatDialog, GroupChatRow, MembersDialog } from './groups.tsx';
import { ListRow } from './ListRow.tsx';
import { NewBotDialog } from './NewBotDialog.tsx';
import { type BotRowModel, botListLayout, botRowModel, type ComputerBlock, shownGroups } from './rows.ts';

/** Keeps what the list knows of a bot, such as its place there. */
function organize({ entry }: BotRowModel, change: object): void {
  const { bot, config } = entry;
  // The former organize values are spread in first, so a change of the pin keeps the section and
  // the hidden mark. A key given as undefined overrides the former value, which is how a pin or
  // section is taken away.
  void tryBots('bots.config.set', { id: bot.id, patch: { organize: { ...config?.organize, ...change } } });
}

function rowItems(row: BotRowModel): MenuItem[] {
  // config may be missing; pinned and hidden then read as undefined, and the entries that would
  // change them are left out below.
  const { bot, config } = row.entry;
  const { pinned, hidden } = config?.organize ?? {};
  // Only the computer that runs the bot takes these.
  const mayOrganize = config !== undefined && !row.away;
  // Both variants share the id 'pin', as one entry that changes its label and its effect with the
  // state.
  const pinning: MenuItem = pinned
    ? {
        id: 'pin',
        label: tx('取消置顶'),
        icon: <PinOff size={15} />,
        // The time goes together with the mark, so no old pinnedAt stays behind on a bot that is
        // not pinned.
        run: () => organize(row, { pinned: undefined, pinnedAt: undefined }),
      }
    : {
        id: 'pin',
        label: tx('置顶'),
        icon: <Pin size={15} />,
        run: () => organize(row, { pinned: true, pinnedAt: Date.now() }),
      };
  // Entries that need the bot's own computer are treated in two ways: pin, section and hide
  // disappear, while the primary mark and the group chat stay visible but disabled.
  return [
    ...placementItems(row.entry),
    ...(mayOrganize ? [pinning] : []),
    {
      id: 'primary',
      label: bot.primary ? tx('取消主 Bot') : tx('设为主 Bot'),
      icon: <Heart size={15} />,
      disabled: row.away,
      // Passing null clears the primary bot; passing an id names this one.
      run: () => void setPrimaryBot(bot.primary ? null : bot.id),
    },
    ...(mayOrganize
      ? [{ id: 'section', label: tx('移到分组…'), run: () => openDialog({ kind: 'section', row }) }]
      : []),
    { id: 'rename', label: tx('重命名…'), icon: <Pencil size={15} />, run: () => openDialog({ kind: 'rename', row }) },
    exportItem(row.entry),
    {
      id: 'group',
      label: tx('和别的 Bot 建群聊…'),
      icon: <Users size={15} />,
      disabled: row.away,
      // The bot comes along as the first member, so the members dialog starts with it ticked and
      // offers bots from its computer.
      run: () => openDialog({ kind: 'new-group', first: bot.id }),
    },
    ...(mayOrganize
      ? [
          {
            id: 'hide',
            label: hidden ? tx('取消隐藏') : tx('隐藏'),
            icon: <EyeOff size={15} />,
            // Showing a bot again writes undefined rather than false, so a bot is either marked
            // hidden or has no mark.
            run: () => organize(row, { hidden: hidden ? undefined : true }),
          },
        ]
      : []),
    { separator: true },
    {
      id: 'remove',
      label: tx('删除…'),
      icon: <Trash2 size={15} />,
      danger: true,
      run: () => openDialog({ kind: 'remove', row }),
    },
  ];
}

function BotRow({ row, selected, now }: { row: BotRowModel; selected: boolean; now: number }) {
  const { bot } = row.entry;
  // Without this right the row gets no items at all, and ListRow then draws neither the menu nor
  // its button.
  const mayChange = useMayDo('approve');
  return (
    <ListRow
      id={bot.id}
      avatar={<BotAvatar avatar={bot.avatar} size={36} working={row.working} />}
      name={
        <>
          <b>{bot.name}</b>
          {bot.primary && <Heart size={11} fill="currentColor" aria-label={tx('主 Bot')} />}
          {row.away && bot.host.name && <small className="chat-tag">{bot.host.name}</small>}
          {row.at && <small>{timeAgo(row.at, now)}</small>}
        </>
      }
      line={row.phrase ?? inOwnLanguage(row.preview)}
      needs={row.needs}
      unread={row.unread}
      selected={selected}
      onOpen={() => selectFromList(bot.id)}
      items={mayChange ? () => rowItems(row) : undefined}
    />
  );
}

/** What the list and the main area ask; also while the list is hidden. */
export function BotDialogs() {
  const { dialog } = useDialog();
  // The branches below narrow the union step by step: first the kinds without a row, then those
  // with a chat. What is left after them carries a row.
  if (!dialog) return null;
  const close = () => openDialog(null);
  if (dialog.kind === 'new') return <NewBotDialog onClose={close} />;
  if (dialog.kind === 'connect') return <ConnectComputerDialog onClose={close} />;
  if (dialog.kind === 'new-group') return <MembersDialog first={dialog.first} onClose={close} />;
  // Catches members, rename-group and remove-group at once, since these three kinds are the ones
  // with a chat. A new kind with a chat field would land here too.
  if ('chat' in dialog) return <GroupChatDialog {...dialog} onClose={close} />;
  const { row } = dialog;
  const { bot, config } = row.entry;
  if (dialog.kind === 'remove')
    return (
      <ConfirmDialog
        title={tx('删除「{name}」？', { name: bot.name })}
        message={tx('它的对话、记忆和例行任务会一起删除，不能恢复。它工作文件夹里的文件留在原处。')}
        ok={tx('删除')}
        danger
        cancelFirst
        onDone={(yes) => {
          close();
          // The dialog is closed before the request goes out and does not wait for it, so a failed
          // removal does not bring the dialog back.
          if (yes) void tryBots('bots.remove', { id: bot.id });
        }}
      />
    );
  // Two kinds are left here, rename and section. They share one prompt and differ in its words,
  // its starting text and where the answer goes.
  const renames = dialog.kind === 'rename';
  return (
    <PromptDialog
      title={renames ? tx('重命名') : tx('移到分组')}
      initial={renames ? bot.name : (config?.organize?.section ?? '')}
      placeholder={renames ? undefined : tx('分组的名字')}
      ok={tx('好')}
      aside={
        !renames && config?.organize?.section
          ? {
              label: tx('移出分组'),
              // Leaving a section has its own button because an empty answer in the prompt changes
              // nothing. It is offered when the bot is in a section.
              run: () => {
                close();
                organize(row, { section: undefined });
              },
            }
          : undefined
      }
      onDone={(text) => {
        close();
        // Empty or missing text falls through both branches, so cancelling sends no request. A
        // name goes to the bot itself, a section to its organize settings.
        if (text && renames) void tryBots('bots.update', { id: bot.id, patch: { name: text } });
        else if (text) organize(row, { section: text });
      }}
    />
  );
}

export function BotSidebar() {
  // The selector builds a new object on each call, so useShallow compares its fields. Without it,
  // any change in the store would count as a change here.
  const {
    bots,
    chats,
    pending,
    bot: selected,
    open,
    hosts,
    via,
    ready,
    error,
    status,
  } = useBotsStore(
    useShallow(({ bots, chats, pending, bot, open, hosts, via, ready, error, status }) => ({
      bots,
      chats,
      pending,
      bot,
      open,
      hosts,
      via,
      ready,
      error,
      status,
    })),
  );
  // The stronger of two rights asked here: it covers making a bot and resuming after a stop.
  // Starting a group and pausing everything ask for 'operate'.
  const mayCreate = useMayDo('approve');
  const mayWrite = useMayDo('operate');
  const now = useMinute();
  const [showHidden, setShowHidden] = useState(false);
  const [query, setQuery] = useState('');
  // Rebuilt when the store's data changes, not when the minute ticks or someone types in the
  // search field. The selection is left out on purpose of the layout and is applied while drawing,
  // so choosing a bot does not sort the list again.
  const layout = useMemo(() => {
    const all = Object.values(chats);
    // Undefined for a bot reached through the local host; otherwise the entry of the host it is
    // reached through, which can also be undefined if that host is not in the map.
    const otherHost = ({ bot }: BotListEntry) => (via[bot.id] === LOCAL_HOST ? undefined : hosts[via[bot.id] ?? '']);
    const groups = shownGroups(chats).map((chat) => ({ chat, host: hosts[hostOfChat(chat.id)] }));
    const rows = Object.values(bots).map((entry) => botRowModel(entry, all, pending, otherHost(entry)));
    return botListLayout(rows, groups, hosts[LOCAL_HOST]?.id ?? '');
  }, [bots, chats, pending, hosts, via]);
  // Groups share GROUP_OWNER as their bot, so the selected bot alone does not tell which group is
  // meant. The chat open under that owner does.
  const selectedGroup = selected === GROUP_OWNER ? open[GROUP_OWNER] : undefined;
  const list = (rows: BotRowModel[]) => (
    <ul>
      {rows.map((row) => (
        <BotRow key={row.entry.bot.id} row={row} selected={row.entry.bot.id === selected} now={now} />
      ))}
    </ul>
  );
  // Draws one computer's part in a fixed order: group chats, named sections, then bots without a
  // section. The caller decides whether a heading with the computer's name goes around it.
  const blockOf = ({ id, groups, sections, loose }: ComputerBlock) => (
    <Fragment key={id}>
      {groups.length > 0 && (
        <section aria-label={tx('群聊')}>
          <h3 className="bot-section">{tx('群聊')}</h3>
          <ul>
            {groups.map((chat) => (
              <GroupChatRow key={chat.id} chat={chat} selected={chat.id === selectedGroup} now={now} />
            ))}
          </ul>
        </section>
      )}
      {sections.map(([name, rows]) => (
        <section key={name} aria-label={name}>
          <h3 className="bot-section">{name}</h3>
          {list(rows)}
        </section>
      ))}
      {list(loose)}
    </Fragment>
  );
  // While the id of the local host is unknown, a block's id is compared with itself and so does
  // not count as elsewhere. With a local id of "a", block "b" counts as elsewhere and block "a"
  // does not.
  const isElsewhere = ({ id }: ComputerBlock) => id !== '' && id !== (hosts[LOCAL_HOST]?.id || id);
  // Spaces alone leave an empty string, so the usual list stays until there is something to search
  // for.
  const words = query.trim();
  // Computers get headings when there are several, or when the one block belongs to another
  // computer. Someone whose bots all run here sees a plain list.
  const everybody = (
    <>
      {error && <p className="chat-none">{error}</p>}
      {list(layout.pins)}
      {layout.computers.map((computer) =>
        layout.computers.length > 1 || isElsewhere(computer) ? (
          <section key={computer.id} aria-label={tx('在「{name}」上', { name: computer.name })}>
            <h3 className="bot-section computer">
              <Monitor size={13} aria-hidden />
              {tx('在「{name}」上', { name: computer.name })}
            </h3>
            {blockOf(computer)}
          </section>
        ) : (
          blockOf(computer)
        ),
      )}
      {layout.hidden.length > 0 && (
        <>
          <button
            type="button"
            className="chat-link bot-section"
            aria-expanded={showHidden}
            onClick={() => setShowHidden(!showHidden)}
          >
            {tx('隐藏的 {n} 个', { n: layout.hidden.length })}
          </button>
          {showHidden && list(layout.hidden)}
        </>
      )}
    </>
  );
  // The search field depends on there being chats and the drawer button on there being bots, so an
  // empty list starts with little more than the button for a new bot. Escape clears the search,
  // except while an input method is composing, where the key belongs to that.
  return (
    <nav className="chat-sidebar">
      <header>
        {mayCreate && (
          <button type="button" className="btn s" disabled={!ready} onClick={askForNewBot}>
            <Plus size={15} aria-hidden />
            {tx('新 Bot')}
          </button>
        )}
        <span className="bot-list-gap" />
        {mayWrite && Object.values(bots).filter(({ mine }) => mine).length > 1 && (
          <IconButton label={tx('新群聊')} onClick={() => openDialog({ kind: 'new-group' })}>
            <Users size={15} aria-hidden />
          </IconButton>
        )}
        {Object.keys(bots).length > 0 && (
          <IconButton label={tx('电脑、用量和例行任务')} onClick={openDrawer}>
            <Gauge size={15} aria-hidden />
          </IconButton>
        )}
        {mayWrite && status === 'ok' && Object.keys(bots).length > 0 && (
          <IconButton label={tx('全部暂停')} onClick={() => void tryEverywhere('host.stopAll')}>
            <Pause size={15} aria-hidden />
          </IconButton>
        )}
      </header>
      {status !== 'ok' && (
        <div className="vibe-warning bot-stopped" role="alert">
          <span>{status === 'safe-mode' ? tx('程序连续崩溃过，Bot 都停下了') : tx('Bot 全部暂停中')}</span>
          {mayCreate && (
            <button type="button" className="dial" onClick={() => void tryEverywhere('host.resumeAll')}>
              {tx('恢复')}
            </button>
          )}
        </div>
      )}
      {Object.keys(chats).length > 0 && (
        <label className="chat-search">
          <Search size={14} aria-hidden />
          <input
            type="search"
            placeholder={tx('搜索对话')}
            aria-label={tx('搜索对话')}
            value={query}
            onChange={(event) => setQuery(event.currentTarget.value)}
            onKeyDown={(event) => event.key === 'Escape' && !isComposing(event) && setQuery('')}
          />
        </label>
      )}
      <div className="chat-groups">{words ? <BotSearchResults query={words} now={now} /> : everybody}</div>
    </nav>
  );
}
