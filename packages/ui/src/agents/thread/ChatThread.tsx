/*
 * Draws one open conversation: a scrolling column that holds the head and then either the messages
 * or the empty state, with a button that leads back to the end. What is shown comes from the
 * session through small selectors, while scrolling is run by an object that is made for the
 * mounted box and handed on to the message list. Each conversation gets its own instance through
 * the key in the exported component, so refs and state don't pass from one to another.
 */
import { tx } from '@lumivane/core/i18n';
import { plainText } from '@lumivane/core/text';
import { ArrowDown } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { Droplet } from '../../kit/glass/index.ts';
import { sessionOf, useApprovalList, useSession } from '../chat/index.ts';
import { useChatLayoutStyle } from './chat-text.ts';
import { MessageList } from './MessageList.tsx';
import { ChatPlaceContext, usePlaceOf } from './place.ts';
import { startScrolling, type ThreadScrolling } from './scrolling.ts';
import { useSpokenThread } from './spoken.ts';
import './thread.css';

export interface ChatThreadProps {
  sessionKey: string;
  /** Shown while the conversation has no messages. */
  empty?: ReactNode;
  /** Stands above the first message. */
  head?: ReactNode;
}

/**
 * Passes on the one card that waits for the user. An approval goes before a question, and
 * questions are looked for in the last message only, where the first one still waiting counts.
 */
function useSpoken(key: string, running: boolean): void {
  const approval = useApprovalList(({ list }) => list.find(({ k }) => k === key)?.card);
  const ask = useSession(key, ({ messages }) => messages.at(-1)?.asks?.find(({ status }) => status === 'wait'));
  const question = ask && { id: ask.id, title: ask.title ?? tx('想问你'), detail: ask.questions[0]?.question };
  useSpokenThread({
    running,
    // Reads the session when it is called, not when the thread is drawn, so it gives the text as
    // it stands by then. A last message from the user, or one with an error, gives null.
    answer() {
      const last = sessionOf(key).messages.at(-1);
      return last?.role === 'assistant' && !last.error ? last.text : null;
    },
    card: approval
      ? { ...approval, detail: approval.options ? plainText(approval.detail) : approval.detail }
      : question,
  });
}

function Thread({ sessionKey, empty, head }: ChatThreadProps) {
  const place = usePlaceOf(sessionKey);
  const count = useSession(sessionKey, ({ messages }) => messages.length);
  // Index of the first message to show. A side conversation starts at its sideBase: with a base of
  // 6 and 6 messages, count > first is false and the empty state stands there.
  const first = useSession(sessionKey, ({ side, sideBase = 0 }) => (side ? sideBase : 0));
  const running = useSession(sessionKey, (session) => session.running);
  const view = useRef<HTMLDivElement>(null);
  const [scrolling, setScrolling] = useState<ThreadScrolling>();
  const [away, setAway] = useState(false);
  useSpoken(sessionKey, running);

  useLayoutEffect(() => {
    const started = startScrolling(sessionKey, view.current!, setAway);
    setScrolling(started);
    return started.stop;
  }, [sessionKey]);
  // Goes to the end when a run begins, unless the latest user message is marked auto. The
  // scrolling object is a dependency because it is still undefined in the first render.
  useEffect(() => {
    if (running && !sessionOf(sessionKey).messages.findLast(({ role }) => role === 'user')?.auto) scrolling?.follow();
  }, [running, scrolling, sessionKey]);

  return (
    <div className="chat-thread" style={useChatLayoutStyle()} data-running={running}>
      <div ref={view} className="chat-scroll" tabIndex={-1}>
        <div className={count > first ? 'chat-column' : 'chat-column without-messages'}>
          {head}
          <ChatPlaceContext value={place}>
            {count > first ? (
              <MessageList sessionKey={sessionKey} from={first} to={count} running={running} scrolling={scrolling} />
            ) : (
              empty
            )}
          </ChatPlaceContext>
        </div>
      </div>
      <Droplet
        shown={away}
        label={tx('回到最新')}
        onClick={scrolling?.follow}
        plain={
          <IconButton
            className="chat-to-end"
            label={tx('回到最新')}
            onMouseDown={(event) => event.preventDefault()}
            onClick={scrolling?.follow}
          >
            <ArrowDown size={16} />
          </IconButton>
        }
      >
        <ArrowDown size={16} />
      </Droplet>
    </div>
  );
}

/** The messages of a conversation, in a scrolling box that fills its flex parent. */
export const ChatThread = (props: ChatThreadProps) => <Thread key={props.sessionKey} {...props} />;
