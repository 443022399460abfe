/*
 * Draws given messages in the same column and rows as a live thread, but as a still picture: the
 * whole of it is inert, no message counts as live, and all rows are drawn at once instead of being
 * deferred.
 */
import { useLayoutEffect, useRef } from 'react';
import type { ChatMessage } from '../chat/index.ts';
import { useChatLayoutStyle } from './chat-text.ts';
import { ThreadMessage } from './message/ThreadMessage.tsx';
import { ChatPlaceContext, usePlaceOf } from './place.ts';
import { startScrolling } from './scrolling.ts';
import './thread.css';

/** The last messages of a conversation that is not there yet, as they will stand in its thread. */
export function ThreadEnd({ sessionKey, messages }: { sessionKey: string; messages: ChatMessage[] }) {
  const view = useRef<HTMLDivElement>(null);
  // Nothing here offers a way back to the end, so the callback does nothing. The returned stop
  // ends the scrolling on unmount or before another session starts its own.
  useLayoutEffect(() => startScrolling(sessionKey, view.current!, () => {}).stop, [sessionKey]);
  return (
    <div className="chat-thread" style={useChatLayoutStyle()} inert>
      <div ref={view} className="chat-scroll">
        <div className="chat-column">
          <ChatPlaceContext value={usePlaceOf(sessionKey)}>
            {messages.map((message, index) => (
              <div key={index} className="chat-row">
                <ThreadMessage
                  sessionKey={sessionKey}
                  message={message}
                  index={index}
                  last={index === messages.length - 1}
                  live={false}
                />
              </div>
            ))}
          </ChatPlaceContext>
        </div>
      </div>
    </div>
  );
}
