/*
 * Covers group chats in the list: their stacked avatar, their row with its menu, and the dialogs
 * for members, name and removal. The menu puts a kind and a chat into the dialog state, and
 * GroupChatDialog turns these into the fitting form or question. MembersDialog serves both new and
 * existing groups, told apart by whether a chat is given. Changes go to the host as requests; a
 * newly made group is also put into the store here.
 */
import { type BotChat, GROUP_OWNER } from '@lumivane/core/bots';
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import { Pencil, Trash2, Users } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { timeAgo } from '../../agents/composer/index.ts';
import { forgetTypedWords, useMayDo, useTypedWords } from '../../frame/app/index.ts';
import { ConfirmDialog, FormActions, type MenuItem, Modal, PromptDialog } from '../../kit/controls/index.ts';
import { selectBot, tryBots, useBotsStore } from '../store/index.ts';
import { BotAvatar } from './BotAvatar.tsx';
import { openDialog } from './dialog-state.ts';
import { ListRow } from './ListRow.tsx';

/**
 * Counts avatars that were found, not member ids: an unknown member in front does not take up one
 * of the three places.
 */
const SHOWN = 3;

/** The first members, one over the other. */
export function GroupAvatar({ members = [], size }: { members: BotChat['members']; size: number }) {
  // A member whose bot is not in the store adds nothing to the list. The selector makes a new
  // array each time, so useShallow compares the avatars to avoid needless redraws.
  const avatars = useBotsStore(useShallow(({ bots }) => members.flatMap((id) => bots[id]?.bot.avatar ?? [])));
  // Smaller than the whole so that they can overlap: at size 36 each one is 22 wide.
  const each = Math.round(size * 0.62);
  return (
    <span className="group-avatar" style={{ width: size, height: size }} aria-hidden>
      {avatars.slice(0, SHOWN).map((avatar, at) => (
        <BotAvatar key={at} avatar={avatar} size={each} />
      ))}
    </span>
  );
}

export const groupItems = (chat: BotChat): MenuItem[] => [
  {
    id: 'rename',
    label: tx('重命名对话…'),
    icon: <Pencil size={15} />,
    // The whole chat goes along, so the dialog shows the title as it was when the entry was
    // chosen.
    run: () => openDialog({ kind: 'rename-group', chat }),
  },
  { id: 'members', label: tx('成员…'), icon: <Users size={15} />, run: () => openDialog({ kind: 'members', chat }) },
  { separator: true },
  {
    id: 'remove',
    label: tx('删除群聊…'),
    icon: <Trash2 size={15} />,
    danger: true,
    run: () => openDialog({ kind: 'remove-group', chat }),
  },
];

interface GroupRowProps {
  chat: BotChat;
  selected: boolean;
  now: number;
}

export function GroupChatRow({ chat, selected, now }: GroupRowProps) {
  // A pending request in this chat marks the row as waiting, even where the chat's own attention
  // does not say so.
  const waits = useBotsStore(({ pending }) => pending.some(({ chatId }) => chatId === chat.id));
  const mayChange = useMayDo('operate');
  return (
    <ListRow
      avatar={<GroupAvatar members={chat.members} size={36} />}
      name={
        <>
          <b>{chat.title}</b>
          <small>{timeAgo(chat.updated, now)}</small>
        </>
      }
      line={chat.preview && inOwnLanguage(chat.preview)}
      needs={waits || chat.attention === 'needs-you'}
      unread={chat.attention === 'unread'}
      selected={selected}
      onOpen={() => selectBot(GROUP_OWNER, chat.id)}
      items={mayChange ? () => groupItems(chat) : undefined}
    />
  );
}

/**
 * Keeps the typed title apart from the words of other dialogs, such as the one for a new bot.
 */
const TYPED = 'new group';

/** Chooses who is in a group, of a new one also its name. */
export function MembersDialog({
  chat,
  first,
  onClose: onDone,
}: {
  chat?: BotChat;
  first?: string;
  onClose: () => void;
}) {
  const bots = useBotsStore((state) => state.bots);
  const via = useBotsStore((state) => state.via);
  // Taken once on opening: from the group, else the bot whose menu was used, else nobody. Later
  // changes to the chat in the store do not disturb the choice.
  const [members, setMembers] = useState(() => chat?.members ?? (first ? [first] : []));
  const [title, setTitle] = useTypedWords(TYPED, '');
  const [busy, setBusy] = useState(false);
  const onClose = () => {
    // Closing the dialog of an existing group leaves the words alone, as a title typed for a new
    // group may be kept under the same key.
    if (!chat) forgetTypedWords(TYPED);
    onDone();
  };
  // A group lives on one computer.
  const home = via[members[0] ?? ''];
  // Present members stay in the list whatever their computer or owner, or else they could not be
  // unticked.
  const offered = Object.values(bots).filter(
    ({ bot, mine }) => members.includes(bot.id) || (mine && (!home || via[bot.id] === home)),
  );

  async function submit(event: FormEvent) {
    event.preventDefault();
    // A group needs two members, here as on the button, for a new group as well as after a change.
    if (busy || members.length < 2) return;
    setBusy(true);
    // An existing group sends its full list of members, not the difference. A new one sends a
    // title when it has more than spaces.
    const made = await (chat
      ? tryBots('groups.update', { chatId: chat.id, members })
      : tryBots('groups.create', { members, ...(title.trim() && { title: title.trim() }) }));
    setBusy(false);
    // On failure the dialog stays open with the choice intact.
    if (!made) return;
    if (!chat) {
      // The new chat is put into the store before it is selected, so it can be found there without
      // waiting for news from the host.
      useBotsStore.setState(({ chats }) => ({ chats: { ...chats, [made.id]: made } }));
      selectBot(GROUP_OWNER, made.id);
    }
    onClose();
  }
  return (
    <Modal title={chat ? tx('成员') : tx('新群聊')} onClose={onClose} width={420}>
      <form className="new-bot" onSubmit={submit}>
        {!chat && (
          <input
            className="text-input"
            autoComplete="off"
            maxLength={80}
            aria-label={tx('群聊的名字')}
            placeholder={tx('名字，可以不填')}
            value={title}
            onChange={(event) => setTitle(event.currentTarget.value)}
          />
        )}
        <fieldset className="group-members">
          <legend>{tx('选择成员')}</legend>
          {offered.map(({ bot }, at) => (
            <label key={bot.id}>
              <input
                type="checkbox"
                // biome-ignore lint/a11y/noAutofocus: members are what the dialog is for
                autoFocus={at === 0}
                checked={members.includes(bot.id)}
                onChange={({ currentTarget }) =>
                  setMembers(currentTarget.checked ? [...members, bot.id] : members.filter((id) => id !== bot.id))
                }
              />
              <BotAvatar avatar={bot.avatar} size={26} />
              <span>{bot.name}</span>
              {bot.label && <small>{bot.label}</small>}
            </label>
          ))}
        </fieldset>
        <p className="note">
          {tx('想对谁说就 @ 谁；不 @，由刚才说话的那个回答。它们也能互相 @，来回几次后会停下来等你。')}
        </p>
        <FormActions ok={chat ? tx('好') : tx('创建')} disabled={busy || members.length < 2} onCancel={onClose} />
      </form>
    </Modal>
  );
}

interface GroupChatDialogProps {
  kind: 'members' | 'rename-group' | 'remove-group';
  chat: BotChat;
  onClose: () => void;
}

/** What the menu of a group chat asks. */
export function GroupChatDialog({ kind, chat, onClose }: GroupChatDialogProps) {
  // The id is renamed to the key that the requests below expect, so it can be passed in short
  // form.
  const { id: chatId, title } = chat;
  if (kind === 'members') return <MembersDialog chat={chat} onClose={onClose} />;
  if (kind === 'rename-group')
    return (
      <PromptDialog
        title={tx('重命名对话')}
        initial={title}
        ok={tx('好')}
        onDone={(next) => {
          onClose();
          // An empty answer or the same title sends nothing. The dialog is already closed by then
          // and does not wait for the request.
          if (next && next !== title) void tryBots('groups.update', { chatId, title: next });
        }}
      />
    );
  return (
    <ConfirmDialog
      title={tx('删除「{name}」？', { name: title })}
      message={tx('群里的对话会被删除，不能恢复。')}
      ok={tx('删除')}
      danger
      cancelFirst
      onDone={(yes) => {
        onClose();
        // Removing a group is the removal of its chat; the member bots are not touched by this
        // request.
        if (yes) void tryBots('chats.remove', { chatId });
      }}
    />
  );
}
