/*
 * Renders a file's diff as a head with name, kind and counts, followed by numbered rows. DiffHunks
 * holds the number of rows it may draw and passes each line to a memoised Row. When that limit
 * falls short, RemainingRows stands at the end and raises it on being seen or clicked. Line
 * objects must not be changed in place, since a Row draws again only when it receives a different
 * object.
 */
import { tx } from '@lumivane/core/i18n';
import { memo, useRef, useState } from 'react';
import { ExactCode, ExactText } from '../ExactText.tsx';
import { shortPath } from '../paths.ts';
import { useWhenVisible } from '../visibility.ts';
import './diff.css';
import type { DiffFile, DiffHunk, DiffLine } from './unified-diff.ts';

/**
 * Serves as both the first limit and the step: a diff of 700 lines shows 300, then 600, then all.
 */
const ROWS_AT_ONCE = 300;
/**
 * The mark for removed lines is a real minus sign, the same as in DiffCounts, not the hyphen used
 * as key.
 */
const MARKS = { '+': '+', '-': '−', ' ': '' };
const CLASSES = { '+': 'diff-row added', '-': 'diff-row removed', ' ': 'diff-row' };

export function DiffCounts({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="diff-counts">
      <span className="added">+{added}</span> <span className="removed">−{removed}</span>
    </span>
  );
}

const Row = memo(function Row({ line: { k, t, a, b } }: { line: DiffLine }) {
  // Notes have no line numbers and no mark. Returning here also narrows k to the three keys that
  // MARKS and CLASSES know.
  if (k === '\\') {
    return (
      <div className="diff-note">
        <ExactText text={t} />
      </div>
    );
  }
  // A carriage return at the end is not drawn, and an empty line becomes one blank so that its row
  // still holds text.
  return (
    <div className={CLASSES[k]}>
      <span className="diff-number">{a}</span>
      <span className="diff-number">{b}</span>
      <span className="diff-mark">{MARKS[k]}</span>
      <span className="diff-text">
        <ExactCode text={t.replace(/\r$/, '') || ' '} />
      </span>
    </div>
  );
});

function RemainingRows({ count, show }: { count: number; show: () => void }) {
  const button = useRef<HTMLButtonElement>(null);
  useWhenVisible(button, show);
  return (
    <button ref={button} type="button" className="diff-remaining" onClick={show}>
      {tx('还有 {n} 行', { n: count })}
    </button>
  );
}

/** The rows of a diff. Those of a long one are drawn as they are scrolled to. */
export function DiffHunks({ hunks }: { hunks: DiffHunk[] }) {
  const [limit, setLimit] = useState(ROWS_AT_ONCE);
  const last = hunks.at(-1)?.lines.findLast(({ k }) => k !== '\\');
  const digits = Math.max(2, String(Math.max(last?.a ?? 0, last?.b ?? 0)).length);
  let total = 0;
  const blocks = hunks.map(({ lines }, index) => {
    // The total keeps growing past the limit, because the button needs the full count. With a
    // limit of 300 and hunks of 200 and 150 lines, the second has room for 100, and 50 are
    // reported as remaining.
    const room = limit - total;
    total += lines.length;
    if (room <= 0) return null;
    return (
      <div key={index} className="diff-hunk">
        {lines.slice(0, room).map((line, at) => (
          <Row key={at} line={line} />
        ))}
      </div>
    );
  });
  // Keying the button by the limit mounts a new one after each raise, so watching for visibility
  // starts afresh even if the button never left the view.
  return (
    <div className="diff-body" style={{ '--digits': digits } as object}>
      {blocks}
      {total > limit && <RemainingRows key={limit} count={total - limit} show={() => setLimit(limit + ROWS_AT_ONCE)} />}
    </div>
  );
}

export interface DiffFileViewProps {
  file: DiffFile;
  /**
   * Turns the name into a button; without it the name is plain text.
   */
  onOpen?: (path: string) => void;
  /** Heads the diff with the file's path, not only its name. */
  wholePath?: boolean;
}

export function DiffFileView({ file, onOpen, wholePath = false }: DiffFileViewProps) {
  const name = <ExactCode text={wholePath ? file.path : shortPath(file.path)} />;
  return (
    <div className="diff-file">
      <div className="diff-head">
        {onOpen ? (
          <button type="button" className="diff-name chat-link" title={file.path} onClick={() => onOpen(file.path)}>
            {name}
          </button>
        ) : (
          <span className="diff-name" title={file.path}>
            {name}
          </span>
        )}
        {file.kind !== 'update' && (
          <span className="chat-tag">{file.kind === 'add' ? tx('新建⟨文件⟩') : tx('删除⟨文件⟩')}</span>
        )}
        <DiffCounts added={file.added} removed={file.removed} />
      </div>
      <DiffHunks hunks={file.hunks} />
    </div>
  );
}
