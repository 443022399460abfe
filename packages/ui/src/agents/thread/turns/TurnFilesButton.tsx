import { tx } from '@lumivane/core/i18n';
import { FileDiff } from 'lucide-react';
import { sessionOf } from '../../chat/index.ts';
import { showThreadDialog, useOpeners } from '../open.ts';
import { joinRoot } from '../paths.ts';
import { useAnswer } from '../use-answer.ts';
import { filesOfTurns, useRewindCount } from './turn-files.ts';

export interface TurnFilesButtonProps {
  sessionKey: string;
  turn?: string;
  /** The turn has ended, so its files are all known. */
  ready: boolean;
}

/** For a file that changed while a command ran which does not name it. */
export const MeanwhileTag = () => <span className="chat-tag">{tx('命令运行时变了，可能是你的')}</span>;

/** What a turn surely changed, or else how much changed while its commands ran, which may be the user's own. */
export function turnFilesText(own: number, meanwhile: number): string {
  if (own === 0) return tx('命令运行时的变动：{n}', { n: meanwhile });
  return own === 1 ? tx('改了 1 个文件') : tx('改了 {n} 个文件', { n: own });
}

export function TurnFilesButton({ sessionKey, turn, ready }: TurnFilesButtonProps) {
  const rewinds = useRewindCount();
  const files = useAnswer(turn && ready ? `${turn} ${rewinds}` : '', () => filesOfTurns(sessionKey, [turn!]))?.value;
  if (!turn || !files?.length) return null;
  const meanwhile = files.filter((file) => file.meanwhile).length;
  const show = () => {
    const paths = files.map(({ path }) => joinRoot(sessionOf(sessionKey).project, path));
    if (useOpeners.getState().turn?.(sessionKey, { turn, paths })) return;
    showThreadDialog({ kind: 'turn', sessionKey, turn, files });
  };
  return (
    <button type="button" className="chat-pill turn-files" title={tx('看这一轮改了什么')} onClick={show}>
      <FileDiff size={14} aria-hidden />
      {turnFilesText(files.length - meanwhile, meanwhile)}
    </button>
  );
}
