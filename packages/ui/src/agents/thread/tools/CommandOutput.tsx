/*
 * Shows the end of a command's output as plain text, with the exit code and a copy button above
 * it. Only the tail is cleaned and rendered, so long output stays cheap, while copying cleans the
 * whole text.
 */
import { tx } from '@lumivane/core/i18n';
import { plainTerminalText, tailOf } from '@lumivane/core/text';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { CopyButton } from '../../../text/markdown/index.ts';
import { groupedNumber } from '../numbers.ts';
import './tools.css';

/**
 * The first view holds 30,000 characters; each click adds 60,000, so the limit goes on to 90,000
 * and 150,000.
 */
const CHARACTERS_AT_ONCE = 30_000;
const NEAR_END = 8;

export interface CommandOutputProps {
  text: string;
  exit?: number | null;
  running?: boolean;
}

/** What a command printed. It stays at its end while it grows, until the reader scrolls up. */
export function CommandOutput({ text, exit, running = false }: CommandOutputProps) {
  const block = useRef<HTMLPreElement>(null);
  // A ref, since scrolling need not render anything again.
  const following = useRef(true);
  const [limit, setLimit] = useState(CHARACTERS_AT_ONCE);
  const tail = tailOf(text, limit);
  const shown = useMemo(() => plainTerminalText(tail).trimEnd(), [tail]);
  // Without a dependency list it runs after every render, before the paint, so new output is never
  // seen unscrolled.
  useLayoutEffect(() => {
    if (block.current && following.current) block.current.scrollTop = block.current.scrollHeight;
  });

  return (
    <div className="command-output">
      {(typeof exit === 'number' || text) && (
        <div className="command-output-head">
          {typeof exit === 'number' && (
            <span className={exit === 0 ? 'exit-code' : 'exit-code bad'}>{tx('退出码 {code}', { code: exit })}</span>
          )}
          {tail.length < text.length && (
            <button type="button" className="chat-link" onClick={() => setLimit(limit + 2 * CHARACTERS_AT_ONCE)}>
              {tx('前面还有 {n} 个字符', { n: groupedNumber(text.length - tail.length) })}
            </button>
          )}
          {text && <CopyButton text={() => plainTerminalText(text)} confirmFor={1200} />}
        </div>
      )}
      {text ? (
        <pre
          ref={block}
          onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
            // With a height of 1000 and a view of 300, a scrollTop of 694 leaves 6 and keeps
            // following; 680 leaves 20 and stops it.
            following.current = scrollHeight - scrollTop - clientHeight <= NEAR_END;
          }}
        >
          {shown}
        </pre>
      ) : (
        !running && <div className="command-output-none">{tx('没有输出')}</div>
      )}
    </div>
  );
}
