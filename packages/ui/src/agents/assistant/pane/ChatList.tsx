/*
 * Lists a collection's conversations, to be opened, renamed or deleted. useChats reads them
 * through listChats and reads again when a conversation of the collection or a file in its chat
 * folder is reported as changed, so the handlers for renaming and deleting don't update the list
 * themselves. Each row lays the live state of its session over the time from the file. One piece
 * of state decides which dialog is open and for which conversation.
 */
import { tx } from '@lumivane/core/i18n';
import { Pencil, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cleanErrorText, onFilesChanged } from '../../../frame/app/index.ts';
import { ConfirmDialog, IconButton, PromptDialog } from '../../../kit/controls/index.ts';
import {
  chatFolder,
  onChatFile,
  openChat,
  sessionKey,
  setChatOptions,
  splitKey,
  useSession,
} from '../../chat/index.ts';
import { attempt, timeAgo, useMinute } from '../../composer/index.ts';
import { enterChat, type ListedChat, listChats, removeChat } from './chats.ts';

function useChats(set: string): { chats?: ListedChat[]; error?: string } {
  const [state, setState] = useState({});
  useEffect(() => {
    // Numbers the reads, so that a slow one can't overwrite a newer. If read 2 starts while read 1
    // is under way, read 1 comes back with request 1 against latest 2 and is dropped.
    let latest = 0;
    const read = async () => {
      const request = ++latest;
      // Success and failure both become the next state, which replaces the old one whole: an error
      // takes the place of the chats, and a later good read clears the error.
      const result = await listChats(set).then(
        (chats) => ({ chats }),
        (error) => ({ error: cleanErrorText(error) }),
      );
      if (request === latest) setState(result);
    };
    void read();
    // Each subscription returns the function that ends it, and the cleanup below calls them. The
    // first passes over conversations of other collections, the second over paths outside this
    // chat folder.
    const ends = [
      onChatFile(({ key }) => void (splitKey(key).collection === set && read())),
      onFilesChanged((path) => path.startsWith(chatFolder(set)), read),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [set]);
  return state;
}

function Status({ sessionKey, updated, now }: { sessionKey: string; updated: number; now: number }) {
  const running = useSession(sessionKey, (session) => session.running);
  const waiting = useSession(sessionKey, ({ ops }) => ops?.length ?? 0);
  // The order is the priority: a running answer hides the count of proposals, and the count hides
  // the time.
  if (running) return <small className="live">{tx('正在回答')}</small>;
  if (waiting > 0) return <small className="live">{tx('{n} 项待确认', { n: waiting })}</small>;
  // timeAgo gets ISO text here, so the milliseconds are converted: 0 becomes
  // 1970-01-01T00:00:00.000Z.
  return <small>{timeAgo(new Date(updated).toISOString(), now)}</small>;
}

/** The conversations of a collection. */
export function ChatList({ set, active, onOpened }: { set: string; active: string; onOpened: () => void }) {
  // Until the first read ends both are undefined, so neither the status line nor a row shows, and
  // the list isn't called empty too soon.
  const { chats, error } = useChats(set);
  const now = useMinute();
  // Holds the conversation itself, so an open dialog keeps its subject even if the list is read
  // again meanwhile.
  const [asked, setAsked] = useState<{ kind: 'rename' | 'delete'; chat: ListedChat } | null>(null);
  const open = async (id: string) => {
    // A falsy result leaves the list on screen. onOpened makes the pane show the active
    // conversation, so it has to wait until this one is open.
    if (!(await openChat(set, id))) return;
    onOpened();
    enterChat(sessionKey(set, id));
  };
  return (
    <div className="assistant-list">
      {(error || chats?.length === 0) && <p role="status">{error ?? tx('这个集合里还没有对话')}</p>}
      <ul aria-label={tx('对话列表')}>
        {chats?.map((chat) => (
          <li key={chat.id}>
            <button type="button" aria-current={sessionKey(set, chat.id) === active} onClick={() => void open(chat.id)}>
              <span>{chat.title}</span>
              <Status sessionKey={sessionKey(set, chat.id)} updated={chat.updated} now={now} />
            </button>
            {!chat.damaged && (
              <IconButton label={tx('重命名')} onClick={() => setAsked({ kind: 'rename', chat })}>
                <Pencil size={14} aria-hidden />
              </IconButton>
            )}
            <IconButton label={tx('删除')} onClick={() => setAsked({ kind: 'delete', chat })}>
              <Trash2 size={14} aria-hidden />
            </IconButton>
          </li>
        ))}
      </ul>
      {asked?.kind === 'rename' && (
        <PromptDialog
          title={tx('重命名')}
          initial={asked.chat.title}
          ok={tx('保存')}
          onDone={(title) => {
            // Closes the dialog whatever the answer. This closure still holds the old asked, so
            // the next line can use it.
            setAsked(null);
            if (title) void attempt(() => setChatOptions(sessionKey(set, asked.chat.id), { title }));
          }}
        />
      )}
      {asked?.kind === 'delete' && (
        <ConfirmDialog
          title={tx('删除「{title}」？', { title: asked.chat.title })}
          message={tx('这段对话的记录会被删除，不能恢复。已经应用的卡片不受影响。')}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            setAsked(null);
            // removeChat also clears the draft, the extras and the known cards kept under the
            // conversation's key.
            if (confirmed) void attempt(() => removeChat(set, asked.chat.id));
          }}
        />
      )}
    </div>
  );
}
