/*
 * Turns one message into a run of segments and draws each by its type: text as Markdown, a widget
 * through the view registered in `chatPlaces`, and a process segment as thinking followed by tool
 * calls. `messageSegments` decides the cuts and their order, and a context gives the segments
 * their place. `SubagentCard` uses the same body for a subagent's text and calls, so one body can
 * stand inside another.
 */
import { tx } from '@lumivane/core/i18n';
import { ErrorBoundary } from '../../../kit/controls/index.ts';
import type { ChatMessage } from '../../chat/index.ts';
import { chatPlaces } from '../../chat-places/index.ts';
import { ChatMarkdown } from '../ChatMarkdown.tsx';
import { type ChatPlace, ChatPlaceContext, useChatPlace } from '../place.ts';
import { messageSegments } from '../segments.ts';
import { ThinkingBlock } from '../tools/ThinkingBlock.tsx';
import { todosOf } from '../tools/TodoList.tsx';
import { Process } from './Process.tsx';

export interface MessageBodyProps {
  message: Pick<ChatMessage, 'text' | 'tools' | 'think' | 'thinkText' | 'thinkMs' | 'approvals'>;
  /** The message is still being written. */
  live?: boolean;
  /** For a message outside a thread. */
  place?: ChatPlace;
}

/** An answer's thinking, text and tool calls, in the order in which they came. */
export function MessageBody({ message, live = false, place }: MessageBodyProps) {
  const surrounding = useChatPlace();
  const Widget = chatPlaces.widget;
  const segments = messageSegments(message);
  // With to-do lists written by calls 1 and 4, this is the id of call 4. A later call whose list
  // is empty does not displace it.
  const latestTodos = message.tools.findLast((call) => todosOf(call).length > 0)?.id;
  return (
    <ChatPlaceContext value={place ?? surrounding}>
      {segments.map((segment, index) => {
        // Only the last segment of a live message still grows; of three segments that is index 2.
        // Widgets get `live` itself, wherever they stand.
        const growing = live && index === segments.length - 1;
        if (segment.type === 'text') return <ChatMarkdown key={segment.from} text={segment.text} growing={growing} />;
        if (segment.type === 'widget') {
          return (
            <ErrorBoundary key={segment.key} label={tx('组件')}>
              {Widget && <Widget record={segment.record} live={live} />}
            </ErrorBoundary>
          );
        }
        const { key, think, chips } = segment;
        return (
          <div key={key} className="process">
            {think && (
              <ThinkingBlock text={message.thinkText ?? ''} ms={message.thinkMs} running={growing && !chips.length} />
            )}
            {chips.length > 0 && (
              <Process calls={chips} cards={message.approvals} latestTodos={latestTodos} live={growing} />
            )}
          </div>
        );
      })}
    </ChatPlaceContext>
  );
}
