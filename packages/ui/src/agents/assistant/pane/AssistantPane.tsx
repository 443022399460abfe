/*
 * Draws the assistant for the open collection: a header, and below it either the list of
 * conversations or the active one. The active key comes from the chat store. An effect calls
 * ensureChat to open or make a conversation when there is none, and the pane shows an empty busy
 * box until the key arrives. The thread, the proposed changes and the composer all get that same
 * session key. An empty thread shows a welcome, whose buttons put a reading skill into the
 * conversation's extras.
 */
import { tx } from '@lumivane/core/i18n';
import { History, SquarePen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { newChat, useChatStore, useSession, useShownChat } from '../../chat/index.ts';
import {
  ChatViews,
  ContextRing,
  EndedWorkBar,
  EnginePicker,
  QueueBar,
  RewindUndoBar,
  Underway,
  useFileDrop,
} from '../../composer/index.ts';
import { NoModelWelcome, useAiStatus } from '../../models/index.ts';
import { BgTaskBar, ChatThread, openContextInspector } from '../../thread/index.ts';
import { AssistantComposer } from '../composer/AssistantComposer.tsx';
import { setExtras } from '../composer/extras.ts';
import { readingSkills } from '../composer/skills.ts';
import { ChangesetPanel } from './ChangesetPanel.tsx';
import { ChatList } from './ChatList.tsx';
import { ensureChat, enterChat } from './chats.ts';
import './assistant.css';

function Welcome({ sessionKey }: { sessionKey: string }) {
  // Without a status the test reads undefined === 0, which is false, so the skills show. Only a
  // status whose list is empty brings up the text about setting up a model.
  if (useAiStatus()?.available.length === 0) {
    return (
      <NoModelWelcome
        className="assistant-welcome"
        text={tx('助手能陪你读原文、做卡片。它用的是你自己的模型：填一个 API 密钥，或者用订阅登录。')}
      />
    );
  }
  return (
    <div className="assistant-welcome">
      <h2>{tx('一起读')}</h2>
      <p>{tx('助手看得到你打开的原文和脑图。它对卡片的改动，由你过目后再应用。')}</p>
      {readingSkills().map((skill) => (
        <button
          key={skill.name}
          type="button"
          className="assistant-starter"
          onClick={() => {
            // This handler sends no turn. The skill waits in the conversation's extras, so the
            // user can still add words or attachments first.
            setExtras(sessionKey, { skill });
            enterChat(sessionKey);
          }}
        >
          <strong>{skill.name}</strong>
          <span>{skill.desc}</span>
        </button>
      ))}
    </div>
  );
}

/**
 * CollectionPane gives it the session key as its React key, so another conversation mounts a new
 * one and no component state in the thread or the composer carries over.
 */
function Conversation({ sessionKey }: { sessionKey: string }) {
  useShownChat(sessionKey);
  return (
    <div className="assistant-chat" {...useFileDrop(sessionKey)}>
      <ChatThread sessionKey={sessionKey} empty={<Welcome sessionKey={sessionKey} />} />
      <ChangesetPanel sessionKey={sessionKey} />
      <div className="assistant-foot">
        <ChatViews place="bar" sessionKey={sessionKey} />
        <EndedWorkBar sessionKey={sessionKey} />
        <RewindUndoBar sessionKey={sessionKey} />
        <BgTaskBar sessionKey={sessionKey} />
        <QueueBar sessionKey={sessionKey} />
        <Underway sessionKey={sessionKey} />
        <AssistantComposer sessionKey={sessionKey} />
        <div className="assistant-engine">
          <EnginePicker sessionKey={sessionKey} />
          <ContextRing sessionKey={sessionKey} onOpen={() => openContextInspector(sessionKey)} />
        </div>
      </div>
    </div>
  );
}

function CollectionPane({ set }: { set: string }) {
  // Undefined while the collection has no active conversation. The effect below depends on it, so
  // it runs again when the active conversation goes away, and ensureChat finds or makes another.
  const key = useChatStore(({ active }) => active[set]);
  // Hooks must run on every render, so this one is called even while there is no key, ahead of the
  // early return below.
  const title = useSession(key ?? '', (session) => session.title);
  const [listing, setListing] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the conversation may be deleted from another window
  useEffect(() => void ensureChat(set), [set, key]);
  if (!key) return <div className="assistant" aria-busy="true" />;
  // Also closes the list, which would otherwise stay in place of the new conversation.
  const startChat = () => {
    setListing(false);
    enterChat(newChat(set));
  };
  return (
    <div className="assistant">
      <header className="assistant-head">
        <span>{listing ? tx('对话列表') : title || tx('新对话')}</span>
        <IconButton
          label={tx('对话列表')}
          className={listing ? 'on' : undefined}
          aria-pressed={listing}
          onClick={() => setListing(!listing)}
        >
          <History size={15} aria-hidden />
        </IconButton>
        <IconButton label={tx('新对话')} onClick={startChat}>
          <SquarePen size={15} aria-hidden />
        </IconButton>
      </header>
      {listing ? (
        <ChatList set={set} active={key} onOpened={() => setListing(false)} />
      ) : (
        <Conversation key={key} sessionKey={key} />
      )}
    </div>
  );
}

/** The assistant of the open collection, in the side panel. */
export default function AssistantPane() {
  const set = useAppStore((app) => app.set);
  // The key makes React build a new CollectionPane for another collection, so a list left open in
  // one doesn't stay open in the next.
  return set === null ? null : <CollectionPane key={set} set={set} />;
}
