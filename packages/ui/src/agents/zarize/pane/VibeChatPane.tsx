/*
 * Chooses what one conversation shows: the phone's copy until the session is loaded, then either a
 * start screen or the thread, with the composer below. The caller supplies the header, and may
 * replace the welcome through `start`.
 */
import type { ReactNode } from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { useSession, useShownChat } from '../../chat/index.ts';
import { useFileDrop } from '../../composer/index.ts';
import { useChatLayoutStyle } from '../../thread/index.ts';
import { isEmptyChat } from '../side-chats/side-chats.ts';
import { ChatThread, PhoneCopy } from './lazy-messages.tsx';
import { Starters, Welcome } from './Welcome.tsx';
import { ZarizeComposer } from './ZarizeComposer.tsx';

interface VibeChatPaneProps {
  sessionKey: string;
  header: ReactNode;
  /** What an empty chat shows in place of the welcome. */
  start?: ReactNode;
}

/** One conversation with its composer. Give it the session key as its `key`, too. */
export function VibeChatPane({ sessionKey, header, start }: VibeChatPaneProps) {
  // These hooks must all stay above the early return for unloaded chats, since React needs the
  // same hooks in the same order on each render.
  useShownChat(sessionKey);
  const loaded = useSession(sessionKey, (session) => session.loaded);
  const empty = useSession(sessionKey, isEmptyChat);
  const drop = useFileDrop(sessionKey);
  const mayWrite = useMayDo('operate');
  const layout = useChatLayoutStyle();
  if (!loaded) return <PhoneCopy sessionKey={sessionKey} />;
  // A caller's own `start` also turns off the welcoming layout and the starters, which belong to
  // the standard welcome only.
  const welcoming = empty && !start;
  return (
    <div className={welcoming ? 'vibe-pane welcoming' : 'vibe-pane'} style={layout} data-chat={sessionKey} {...drop}>
      {header}
      {empty ? (start ?? <Welcome sessionKey={sessionKey} />) : <ChatThread sessionKey={sessionKey} />}
      <ZarizeComposer sessionKey={sessionKey} />
      {welcoming && mayWrite && <Starters sessionKey={sessionKey} />}
    </div>
  );
}
