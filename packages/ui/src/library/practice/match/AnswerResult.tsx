/*
 * Shows the outcome of one answer: the verdict and change of rating, what the user gave, the
 * standard answer and explanation, and the ways onward. The result comes ready from the match
 * store and is only displayed here. Whether the item is hidden is read from the practice store
 * instead, as that can change while this screen is open. The dialog for hiding is the one piece of
 * local state.
 */
import { tx } from '@lumivane/core/i18n';
import { hintFactor, isPicked, type SetPractice, standardAnswer } from '@lumivane/core/practice';
import { BookOpen, EyeOff } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { MarkdownCard, MarkdownView } from '../../../text/markdown/index.ts';
import { HideDialog } from '../HideDialog.tsx';
import { percent, signed } from '../labels.ts';
import { originOf } from '../origin.ts';
import { usePracticeStore } from '../practice-store.ts';
import { usePracticeKeys } from '../use-keys.ts';
import { imageAddress } from './answer-image.ts';
import { type Match, nextQuestion, type Result, upcoming } from './match-store.ts';
import { Options } from './Options.tsx';

/**
 * Skipped is looked at first, since a question that was given up carries a grade as well and would
 * otherwise read as a plain verdict.
 */
const verdictLabel = ({ skipped, grade }: Result): string =>
  skipped ? tx('没有作答') : { correct: tx('答对了'), partial: tx('对了一部分'), wrong: tx('答错了') }[grade.verdict];

export function AnswerResult({ practice, match, result }: { practice: SetPractice; match: Match; result: Result }) {
  const { it, grade, answer, image, hints, picked, delta } = result;
  const hidden = usePracticeStore((store) => store.state.hidden.has(it.id));
  const [hiding, setHiding] = useState(false);
  // May be missing; then the button isn't drawn and the o key gets no handler.
  const origin = originOf(it, practice.set);
  const next = () => nextQuestion(practice);
  // Delete opens the dialog just as the button does, and does nothing once the item is hidden, in
  // step with the button's disabled state.
  usePracticeKeys({ enter: next, o: origin?.open, delete: () => setHiding(!hidden) });
  // The default covers items without an explanation. An empty text returns itself, which React
  // draws as nothing, so no lone heading appears.
  const part = (title: string, text = '') =>
    text && (
      <div className="match-part">
        <h3>{title}</h3>
        <MarkdownView text={text} set={practice.set} />
      </div>
    );

  // For a picked item the options already mark both the choice and the right one, so the user's
  // answer and the standard answer are left to written items. The note on hints needs a score
  // above 0, as there is nothing to reduce otherwise.
  return (
    <>
      {isPicked(it) && <Options item={it} picked={picked} />}
      <div className="match-verdict" data-verdict={grade.verdict} role="status">
        <strong>{verdictLabel(result)}</strong>
        <span>
          {[
            grade.category,
            hints > 0 && grade.score > 0 && tx('用了提示，记 {v0}%', { v0: percent(hintFactor(hints)) }),
          ]
            .filter(Boolean)
            .join(' · ')}
        </span>
        <b>{signed(delta)}</b>
      </div>
      {grade.feedback && <MarkdownView text={grade.feedback} />}
      {!isPicked(it) && (
        <>
          {(answer || image) && (
            <div className="match-part">
              <h3>{tx('你的答案')}</h3>
              <MarkdownCard text={answer} className="md" webImages />
              {image && <img src={imageAddress(image)} alt={tx('附上的图片')} />}
            </div>
          )}
          {part(tx('标准答案'), standardAnswer(it))}
        </>
      )}
      {part(tx('解析'), it.explain)}
      <footer className="match-actions">
        <IconButton label={tx('不再出现')} disabled={hidden} onClick={() => setHiding(true)}>
          <EyeOff size={16} aria-hidden />
        </IconButton>
        {origin && (
          <button type="button" className="practice-link" title={tx('看出处')} onClick={origin.open}>
            <BookOpen size={15} aria-hidden />
            <span>{origin.label}</span>
          </button>
        )}
        <button type="button" className="btn p" onClick={next}>
          {upcoming(practice, match) ? tx('下一题') : tx('看战报')}
          <kbd aria-hidden>↵</kbd>
        </button>
      </footer>
      {hiding && <HideDialog item={it.id} onDone={() => setHiding(false)} />}
    </>
  );
}
