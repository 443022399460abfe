// A long conversation costs no more than a short one: its messages stand in blocks and those in chapters, a block and a
// message are drawn only once the reader comes near, the browser skips what is out of sight, at best whole chapters, and
// a piece of text redraws one message.
import { type CSSProperties, memo, type ReactNode, useEffect, useRef, useState } from 'react';
import { type ChatMessage, type ChatSession, sessionOf, useSession } from '../chat/index.ts';
import { ThreadMessage } from './message/ThreadMessage.tsx';
import type { ThreadScrolling } from './scrolling.ts';

const BLOCK_SIZE = 12;
const CHAPTER_SIZE = 10 * BLOCK_SIZE;
/** So much of a conversation's end is drawn when it opens, in pixels. */
const FIRST_DRAWN = 1400;

function estimatedHeight({ role, text, tools }: ChatMessage): number {
  const lines = Math.ceil(text.length / 50);
  return 60 + 24 * (role === 'user' ? Math.min(lines, 12) : lines) + 28 * Math.min(tools.length, 12);
}

function firstDrawn(messages: ChatMessage[]): number {
  let index = messages.length;
  for (let height = 0; index > 0 && height < FIRST_DRAWN; ) height += estimatedHeight(messages[--index]!);
  return index;
}

interface DeferredProps {
  className: string;
  /** Index of its first message. */
  index: number;
  atOnce: boolean;
  estimate: () => number;
  scrolling?: ThreadScrolling;
  children: ReactNode;
}

/** Holds a place of an estimated height until the reader comes near. */
function Deferred({ className, index, atOnce, estimate, scrolling, children }: DeferredProps) {
  const place = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState(atOnce);
  const [style] = useState(() => ({ '--estimate': `${estimate()}px` }) as CSSProperties);
  if (atOnce && !drawn) setDrawn(true);
  useEffect(() => (drawn ? undefined : scrolling?.whenNear(place.current!, () => setDrawn(true))), [drawn, scrolling]);
  return (
    <div ref={place} className={drawn ? className : 'chat-place'} data-message={index} style={style}>
      {drawn && children}
    </div>
  );
}

/** The id of the turn that the answer at this place ends. Hub turns keep their files elsewhere. */
function turnEndedAt({ messages, engine }: ChatSession, index: number): string | undefined {
  if (engine === 'harness' || messages[index + 1]?.role === 'assistant') return undefined;
  let at = index;
  while (messages[at]?.role === 'assistant') at--;
  return messages[at]?.cp;
}

/** The messages of a range, as the same list until one of them changes. */
function useRange(sessionKey: string, from: number, to: number): ChatMessage[] {
  const known = useRef<ChatMessage[]>([]);
  return useSession(sessionKey, ({ messages }) => {
    const now = messages.slice(from, to);
    const before = known.current;
    if (now.length !== before.length || now.some((message, at) => message !== before[at])) known.current = now;
    return known.current;
  });
}

interface RangeProps {
  sessionKey: string;
  from: number;
  to: number;
  /** The messages from here on are drawn at once. */
  drawnFrom: number;
  /** The range holds the last message, and whether that is still being written. */
  ending?: 'running' | 'finished';
  scrolling?: ThreadScrolling;
}

interface RowProps extends Pick<RangeProps, 'sessionKey' | 'scrolling'> {
  message: ChatMessage;
  index: number;
  last: boolean;
  live: boolean;
  turn?: string;
  atOnce: boolean;
}

const Row = memo(function Row({ atOnce, scrolling, ...answer }: RowProps) {
  const { message, index } = answer;
  return (
    <Deferred
      className="chat-row"
      index={index}
      atOnce={atOnce}
      estimate={() => estimatedHeight(message)}
      scrolling={scrolling}
    >
      <ThreadMessage {...answer} />
    </Deferred>
  );
});

const Rows = memo(function Rows({ sessionKey, from, to, drawnFrom, ending, scrolling }: RangeProps) {
  const messages = useRange(sessionKey, from, to);
  return messages.map((message, at) => {
    const index = from + at;
    const last = ending !== undefined && index === to - 1;
    return (
      <Row
        key={index}
        sessionKey={sessionKey}
        message={message}
        index={index}
        last={last}
        live={last && ending === 'running'}
        turn={turnEndedAt(sessionOf(sessionKey), index)}
        atOnce={index >= drawnFrom}
        scrolling={scrolling}
      />
    );
  });
});

type Part = [start: number, end: number];

const partsOf = (from: number, to: number, size: number): Part[] =>
  Array.from({ length: Math.ceil((to - from) / size) }, (_, part) => {
    const start = from + part * size;
    return [start, Math.min(to, start + size)];
  });

type MessageListProps = Pick<RangeProps, 'sessionKey' | 'from' | 'to' | 'scrolling'> & { running: boolean };

export function MessageList({ sessionKey, from, to, running, scrolling }: MessageListProps) {
  const { messages } = sessionOf(sessionKey);
  const drawnFrom = firstDrawn(messages);
  const ending = running ? 'running' : 'finished';
  const block = ([start, end]: Part) => (
    <Deferred
      key={start}
      className="chat-block"
      index={start}
      atOnce={end > drawnFrom}
      estimate={() => messages.slice(start, end).reduce((sum, message) => sum + estimatedHeight(message), 0)}
      scrolling={scrolling}
    >
      <Rows
        sessionKey={sessionKey}
        from={start}
        to={end}
        drawnFrom={Math.min(drawnFrom, end)}
        ending={end === to ? ending : undefined}
        scrolling={scrolling}
      />
    </Deferred>
  );
  return partsOf(from, to, CHAPTER_SIZE).map(([start, end]) => (
    <div key={start} className="chat-chapter">
      {partsOf(start, end, BLOCK_SIZE).map(block)}
    </div>
  ));
}
