/*
 * Draws an item's options as a radio group, both for answering and for looking back at the
 * outcome. The caller holds the choice; a click only reports an index, and the mark moves when
 * picked comes back changed.
 */
import { tx } from '@lumivane/core/i18n';
import { optionsOf, type PracticeItem, rightOption } from '@lumivane/core/practice';
import { Check, X } from 'lucide-react';
import { MarkdownView } from '../../../text/markdown/index.ts';

/**
 * 65 is the code of A, so 0 gives A and 3 gives D. AnswerForm uses the same letters as keys, so
 * the two stay in step.
 */
export const optionLetter = (index: number): string => String.fromCharCode(65 + index);

interface OptionsProps {
  item: PracticeItem;
  /**
   * Null means nothing is picked yet; it equals no index, so no radio is checked.
   */
  picked: number | null;
  /** Without it the question is over, and the right option shows. */
  onPick?: (index: number) => void;
}

export function Options({ item, picked, onPick }: OptionsProps) {
  // Left undefined while the question is open, so no option is marked as right before the answer
  // is in.
  const right = onPick ? undefined : rightOption(item);
  return (
    <div className="match-options" role="radiogroup" aria-label={tx('你的答案')}>
      {optionsOf(item).map((option, index) => {
        // The right option is tested first, so a right pick gets one mark. With 2 right and 0
        // picked, C shows as correct and A as wrong.
        const verdict = index === right ? 'correct' : !onPick && index === picked ? 'wrong' : undefined;
        return (
          <label key={optionLetter(index)} dir="auto" data-verdict={verdict}>
            <input
              type="radio"
              name="practice-option"
              checked={index === picked}
              disabled={!onPick}
              onChange={() => onPick?.(index)}
            />
            <kbd aria-hidden dir="ltr">
              {optionLetter(index)}
            </kbd>
            <MarkdownView text={option} />
            {verdict === 'correct' && <Check size={17} role="img" aria-label={tx('标准答案')} />}
            {verdict === 'wrong' && <X size={17} aria-hidden />}
          </label>
        );
      })}
    </div>
  );
}
