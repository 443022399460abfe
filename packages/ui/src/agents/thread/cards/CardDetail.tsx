import { tx } from '@lumivane/core/i18n';
import { Fragment, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { DiffFileView } from '../diff/DiffView.tsx';
import { readUnifiedDiff } from '../diff/unified-diff.ts';
import { ExactCode } from '../ExactText.tsx';

/** A box that scrolls, and says so while some of its content lies below what it shows. */
export function CardScroll({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const [more, setMore] = useState(false);
  useEffect(() => {
    const element = box.current!;
    const measure = () => setMore(element.scrollHeight - element.scrollTop - element.clientHeight > 8);
    const resized = new ResizeObserver(measure);
    for (const watched of [element, element.firstElementChild!]) resized.observe(watched);
    element.addEventListener('scroll', measure);
    return () => {
      resized.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, []);
  return (
    <div className="card-detail">
      <div ref={box} className="card-scroll">
        <div>{children}</div>
      </div>
      {more && (
        <button
          type="button"
          className="card-more chat-pill"
          onClick={() => box.current?.scrollBy({ top: box.current.clientHeight * 0.85 })}
        >
          ↓ {tx('下面还有')}
        </button>
      )}
    </div>
  );
}

/** Past so many lines a text goes without their marks, which cost an element each. */
const MOST_LINES = 200;

/** Where a long line goes on, it is indented, so that no part of it can pass for a line of its own. */
function ExactLines({ text }: { text: string }) {
  const lines = text.split('\n');
  if (lines.length > MOST_LINES) return <ExactCode text={text} />;
  return lines.map((line, index) => (
    <Fragment key={index}>
      {index > 0 && '\n'}
      <span className="line-start" />
      <ExactCode text={line} />
    </Fragment>
  ));
}

/** All that a card asks about, character for character. */
export function CardDetail({ tool, detail }: { tool: string; detail: string }) {
  const { files, text } = useMemo(() => {
    // A command that only looks like a diff must be read as the command that it is.
    if (tool !== 'write_file' && tool !== 'edit_file') return { files: [], text: detail };
    const { files, skipped } = readUnifiedDiff(detail);
    return { files, text: files.length > 0 ? skipped.join('\n').trim() : detail };
  }, [tool, detail]);
  if (!detail) return null;
  return (
    <CardScroll>
      {text && (
        <pre className="approval-text">
          <ExactLines text={text} />
        </pre>
      )}
      {files.map((file, index) => (
        <DiffFileView key={index} file={file} wholePath />
      ))}
    </CardScroll>
  );
}
