/*
 * Shows what one turn changed, file by file, and supplies the diff view for a single file. TurnTab
 * asks for the turn's files and gives each a FileOfTurn, which holds whether it is open.
 * TurnFileDiff fetches the two texts, compares them and hands the line counts back through head,
 * so the header can show numbers that are known only further down.
 */
import type { ChangedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FileSearch } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { IconButton, PaneWaiting } from '../../../kit/controls/index.ts';
import { useSession } from '../../chat/index.ts';
import type { PaneTabProps } from '../../pane-tabs/index.ts';
import {
  agentBridge,
  Caret,
  compareTexts,
  countChanges,
  DiffCounts,
  filesOfTurns,
  pathInProject,
  Spinner,
  TurnDiffBody,
  turnsFrom,
  useAnswer,
} from '../../thread/index.ts';
import { openInSidePanel, parseTurnArg } from '../open.ts';
import { PaneNotice, PaneRow } from '../rows.tsx';
import { useProjectChanges } from './changes.ts';
import { FileIcon } from './FileIcon.tsx';

/** So many files of a turn are open at first. */
const OPEN_FILES = 12;

interface TurnFileDiffProps {
  sessionKey: string;
  turn: string;
  path: string;
  /** Only this turn's own change; otherwise all from its start until now. */
  only?: boolean;
  /**
   * A new number has the diff asked for again.
   */
  revision: number;
  /**
   * Gets undefined in place of the counts until there are texts to compare.
   */
  head?: (counts: ReactNode) => ReactNode;
  /**
   * Hides the body alone; the diff is still fetched, so a closed file has its counts too.
   */
  folded?: boolean;
}

export function TurnFileDiff({ sessionKey, turn, path, only = false, revision, head, folded }: TurnFileDiffProps) {
  // For a turn's own change the later turns are passed along, with the first of the list left out:
  // t2, t3, t4 becomes t3, t4. Without that list the diff runs until now.
  const ask = () =>
    agentBridge()?.turnDiff(sessionKey, turn, path, only ? turnsFrom(sessionKey, turn).slice(1) : undefined);
  // The flag belongs in the key, or the turn's own change and the whole change of the same file
  // would share an answer.
  const answer = useAnswer(`${sessionKey} ${turn} ${only} ${path}`, ask, revision);
  const diff = answer?.value;
  // An answer may carry no texts. Both are then undefined, and the body gets the answer itself
  // with no hunks.
  const { before, after } = diff && 'before' in diff ? diff : {};
  // A missing after counts as an empty text, so all lines of before appear as removed. A missing
  // before means that there is nothing to compare.
  const hunks = useMemo(() => (before === undefined ? undefined : compareTexts(before, after ?? '')), [before, after]);
  const body = answer ? <TurnDiffBody diff={diff ?? null} hunks={hunks ?? []} /> : <PaneNotice icon={<Spinner />} />;
  return (
    <>
      {head?.(hunks && <DiffCounts {...countChanges(hunks)} />)}
      {!folded && body}
    </>
  );
}

function FileOfTurn({
  file,
  index,
  ...turn
}: {
  file: ChangedFile;
  index: number;
  sessionKey: string;
  turn: string;
  revision: number;
}) {
  // Counts only when the row is first mounted: index 11 starts open, index 12 closed. After that
  // the reader's clicks decide.
  const [open, setOpen] = useState(index < OPEN_FILES);
  const root = useSession(turn.sessionKey, (session) => session.project);
  const show = () => openInSidePanel({ kind: 'file', target: file.path, chatKey: turn.sessionKey });
  const head = (counts: ReactNode) => (
    <header>
      <PaneRow
        icon={
          <>
            <Caret />
            <FileIcon path={file.path} />
          </>
        }
        label={pathInProject(root, file.path)}
        note={[!file.existed && tx('新建⟨文件⟩'), file.meanwhile && tx('命令运行时变了，可能是你的')]
          .filter(Boolean)
          .join(' · ')}
        end={counts}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      <IconButton label={tx('查看文件')} onClick={show}>
        <FileSearch size={14} aria-hidden />
      </IconButton>
    </header>
  );
  return (
    <section className="turn-file">
      <TurnFileDiff {...turn} path={file.path} only head={head} folded={!open} />
    </section>
  );
}

/** What one turn changed, whatever later turns did to the same files. */
export function TurnTab({ tab }: PaneTabProps) {
  const { sessionKey, turn } = parseTurnArg(tab.arg);
  const revision = useProjectChanges(({ count }) => count);
  // The message that began the turn, for the toolbar; if it is not found, that text stays empty.
  const asked = useSession(sessionKey, ({ messages }) => messages.find(({ cp }) => cp === turn)?.text);
  const answer = useAnswer(turn, () => filesOfTurns(sessionKey, [turn]), revision);
  if (!answer) return <PaneWaiting />;
  // A failed question ends up like an empty answer, with the notice that nothing is recorded.
  const files = answer.value ?? [];
  if (files.length === 0) return <PaneNotice text={tx('这一轮的改动已经没有记录了')} />;
  return (
    <>
      <div className="pane-toolbar">
        <span className="pane-toolbar-text">{asked?.slice(0, 200)}</span>
        <span className="turn-count">{tx('{n} 个文件', { n: files.length })}</span>
      </div>
      <div className="file-diff">
        {files.map((file, index) => (
          <FileOfTurn
            key={file.path}
            file={file}
            index={index}
            sessionKey={sessionKey}
            turn={turn}
            revision={revision}
          />
        ))}
      </div>
    </>
  );
}
