import { tx } from '@lumivane/core/i18n';
import { ArrowDown } from 'lucide-react';
import { type CSSProperties, memo, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ErrorBoundary, IconButton } from '../../kit/controls/index.ts';
import { type ChatMessage, sessionOf, useSession } from '../chat/index.ts';
import { useChatLayoutStyle } from './chat-text.ts';
import { Answer } from './message/Answer.tsx';
import { UserMessage } from './message/UserMessage.tsx';
import { ChatPlaceContext, usePlaceOf } from './place.ts';
import { startScrolling, type ThreadScrolling } from './scrolling.ts';
import './thread.css';

/** So much of a conversation's end is drawn when it opens, in pixels. */
const FIRST_DRAWN = 1400;

function estimatedHeight(message: ChatMessage | undefined): number {
  const { role, text = '', tools = [] } = message ?? {};
  const lines = Math.ceil(text.length / 60);
  return 60 + 24 * (role === 'user' ? Math.min(lines, 12) : lines) + 28 * Math.min(tools.length, 12);
}

function firstDrawn(messages: ChatMessage[]): number {
  let index = messages.length;
  for (let height = 0; index > 0 && height < FIRST_DRAWN; ) height += estimatedHeight(messages[--index]);
  return index;
}

function Message({ sessionKey, index }: { sessionKey: string; index: number }) {
  const message = useSession(sessionKey, ({ messages }) => messages[index]);
  if (!message) return null;
  const View = message.role === 'user' ? UserMessage : Answer;
  return <View sessionKey={sessionKey} message={message} index={index} />;
}

interface RowProps {
  sessionKey: string;
  index: number;
  atOnce: boolean;
  scrolling?: ThreadScrolling;
}

/** Holds a message's place with an estimated height until the reader comes near. */
const Row = memo(function Row({ sessionKey, index, atOnce, scrolling }: RowProps) {
  const place = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState(atOnce);
  if (atOnce && !drawn) setDrawn(true);
  useEffect(() => (drawn ? undefined : scrolling?.whenNear(place.current!, () => setDrawn(true))), [drawn, scrolling]);
  const [style] = useState({
    '--estimate': `${estimatedHeight(sessionOf(sessionKey).messages[index])}px`,
  } as CSSProperties);
  return (
    <div ref={place} className={drawn ? 'chat-row' : 'chat-row-place'} data-message={index} style={style}>
      {drawn && (
        <ErrorBoundary label={tx('对话')}>
          <Message sessionKey={sessionKey} index={index} />
        </ErrorBoundary>
      )}
    </div>
  );
});

export interface ChatThreadProps {
  sessionKey: string;
  /** Shown while the conversation has no messages. */
  empty?: ReactNode;
  /** Stands above the first message. */
  head?: ReactNode;
}

function Thread({ sessionKey, empty, head }: ChatThreadProps) {
  const place = usePlaceOf(sessionKey);
  // The list follows only the number of messages: each row follows its own, so a piece of text redraws just one.
  const count = useSession(sessionKey, ({ messages }) => messages.length);
  const first = useSession(sessionKey, ({ side, sideBase = 0 }) => (side ? sideBase : 0));
  const running = useSession(sessionKey, (session) => session.running);
  const view = useRef<HTMLDivElement>(null);
  const [scrolling, setScrolling] = useState<ThreadScrolling>();
  const [away, setAway] = useState(false);

  useLayoutEffect(() => {
    const started = startScrolling(sessionKey, view.current!, setAway);
    setScrolling(started);
    return started.stop;
  }, [sessionKey]);
  useEffect(() => {
    if (running && !sessionOf(sessionKey).messages.findLast(({ role }) => role === 'user')?.auto) scrolling?.follow();
  }, [running, scrolling, sessionKey]);

  const drawnFrom = firstDrawn(sessionOf(sessionKey).messages);
  const rows: ReactNode[] = [];
  for (let index = first; index < count; index++) {
    rows.push(
      <Row key={index} sessionKey={sessionKey} index={index} atOnce={index >= drawnFrom} scrolling={scrolling} />,
    );
  }
  return (
    <div className="chat-thread" style={useChatLayoutStyle()}>
      <div ref={view} className="chat-scroll" tabIndex={-1}>
        <div className={rows.length > 0 ? 'chat-column' : 'chat-column without-messages'}>
          {head}
          <ChatPlaceContext value={place}>{rows.length > 0 ? rows : empty}</ChatPlaceContext>
        </div>
      </div>
      {away && (
        <IconButton
          className="chat-to-end"
          label={tx('回到最新')}
          onMouseDown={(event) => event.preventDefault()}
          onClick={scrolling?.follow}
        >
          <ArrowDown size={16} />
        </IconButton>
      )}
    </div>
  );
}

/** The messages of a conversation, in a scrolling box that fills its flex parent. */
export const ChatThread = (props: ChatThreadProps) => <Thread key={props.sessionKey} {...props} />;
