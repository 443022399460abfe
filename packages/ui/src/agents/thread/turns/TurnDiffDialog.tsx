/*
 * Shows in a dialog what one turn did to each of its files. Every file asks for its own diff, so
 * one slow answer does not hold up the others. The two texts of an answer are compared into hunks,
 * which give both the counts in the heading and the body below; an answer without texts gets a
 * short note instead.
 */
import type { ChangedFile, TurnDiff } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { Modal } from '../../../kit/controls/index.ts';
import { sessionOf } from '../../chat/index.ts';
import { compareTexts, countChanges } from '../diff/compare.ts';
import { DiffCounts, DiffHunks } from '../diff/DiffView.tsx';
import type { DiffHunk } from '../diff/unified-diff.ts';
import { pathInProject } from '../paths.ts';
import { agentBridge } from '../place.ts';
import { useAnswer } from '../use-answer.ts';
import { MeanwhileTag } from './TurnFilesButton.tsx';
import { turnsFrom } from './turn-files.ts';
import './turns.css';

export function TurnDiffBody({ diff, hunks }: { diff: TurnDiff | null | undefined; hunks: DiffHunk[] }) {
  // `undefined` means no answer yet and draws nothing, while `null` is an answer: there is no
  // snapshot. The `in` checks would throw on `null`, so it has to be ruled out before each.
  if (diff === undefined) return null;
  const isEdited = diff !== null && 'edited' in diff;
  if (hunks.length > 0)
    return (
      <>
        {isEdited && <div className="diff-note">{tx('这一轮之后又改过：下面也有后来的改动')}</div>}
        <DiffHunks hunks={hunks} />
      </>
    );
  if (diff === null) return <div className="diff-note">{tx('没有这个文件的快照')}</div>;
  return <div className="diff-note">{'binary' in diff ? tx('不是文字文件，没法对比') : tx('现在和改之前一样')}</div>;
}

function FileOfTurn({
  sessionKey,
  turn,
  file: { path, existed, meanwhile },
}: {
  sessionKey: string;
  turn: string;
  file: ChangedFile;
}) {
  // `slice(1)` leaves out this turn itself, so only the turns after it are passed as the later
  // ones.
  const diff = useAnswer(`${turn} ${path}`, () =>
    agentBridge()?.turnDiff(sessionKey, turn, path, turnsFrom(sessionKey, turn).slice(1)),
  )?.value;
  // No hunks at all means there were no texts to compare, and the counts are hidden. An empty list
  // means the texts are equal.
  const hunks = useMemo(() => (diff && 'before' in diff ? compareTexts(diff.before, diff.after) : undefined), [diff]);
  return (
    <section className="diff-file">
      <div className="diff-head">
        <span className="diff-name" title={path}>
          {pathInProject(sessionOf(sessionKey).project, path)}
        </span>
        {!existed && <span className="chat-tag">{tx('新建⟨文件⟩')}</span>}
        {meanwhile && <MeanwhileTag />}
        {hunks && <DiffCounts {...countChanges(hunks)} />}
      </div>
      <TurnDiffBody diff={diff} hunks={hunks ?? []} />
    </section>
  );
}

export interface TurnDiffDialogProps {
  sessionKey: string;
  turn: string;
  files: ChangedFile[];
  onClose: () => void;
}

/** What one turn changed, whatever later turns did to the same files. */
export function TurnDiffDialog({ sessionKey, turn, files, onClose }: TurnDiffDialogProps) {
  return (
    <Modal title={tx('这一轮改了什么')} width={760} closeButton onClose={onClose}>
      <div className="turn-diff">
        {files.map((file) => (
          <FileOfTurn key={file.path} sessionKey={sessionKey} turn={turn} file={file} />
        ))}
      </div>
    </Modal>
  );
}
