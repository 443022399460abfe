/*
 * Turns an answer into a grade by the cheapest way that can decide it. Picked options are compared
 * by index, and a fill-in answer without an image is first compared as text. Only if that fails is
 * the model asked whether both mean the same; other answers get its full grading.
 */
import type { CompletionRequest } from '../channels/index.ts';
import { tx } from '../i18n/index.ts';
import { isPicked, rightOption, standardAnswer } from './answers.ts';
import { fillSamePrompt, gradePrompt } from './prompts.ts';
import type { Grade, PracticeItem } from './records.ts';
import { parseGrade, parseSame } from './replies.ts';

export type AnswerImage = NonNullable<CompletionRequest['images']>[number];
export type Complete = (request: CompletionRequest) => Promise<string>;

const rightOrWrong = (right: boolean): Grade => ({
  verdict: right ? 'correct' : 'wrong',
  score: right ? 1 : 0,
  feedback: '',
});

/** Letter case stays: it tells cobalt from carbon monoxide. */
const bare = (text: string): string =>
  text
    .replaceAll('$', '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[.。]$/, '');

/** Grades a picked option's index or a written answer. The model is asked only where comparing can't tell. */
export async function gradeAnswer(
  item: PracticeItem,
  answer: number | string,
  image: AnswerImage | undefined,
  complete: Complete,
): Promise<Grade> {
  if (isPicked(item)) {
    const right = rightOption(item);
    if (right === undefined) throw new Error(tx('这道题没有标准答案'));
    // Compares strictly, so a picked option must come as a number: the text "1" is wrong even
    // where option 1 is right.
    return rightOrWrong(answer === right);
  }
  const written = String(answer).trim();
  if (item.type === 'fill' && !image) {
    // "$CO$." matches "CO" here without a request, while "Co" goes on to the model.
    if (bare(written) === bare(standardAnswer(item))) return rightOrWrong(true);
    return rightOrWrong(parseSame(await complete({ ...fillSamePrompt(item, written), fast: true })));
  }
  return parseGrade(await complete({ ...gradePrompt(item, written, !!image), ...(image && { images: [image] }) }));
}
