// Each shell's questions as ours. What comes in is the shell's JSON, of any shape.
import { asText } from '@lumivane/ai/guard';
import type { AskAnswers, AskQ } from '@lumivane/core/channels';
import { type JsonRecord, listOf, recordOf, recordsOf } from '@lumivane/core/formats';

const MAX_QUESTIONS = 8;

const trimmed = (value: unknown) => asText(value).trim();

function choicesOf(entry: JsonRecord, read: (value: unknown) => string): Pick<AskQ, 'header' | 'options'> {
  const options = recordsOf(entry.options).flatMap((option) => {
    const [label, description] = [read(option.label), read(option.description)];
    return label ? { label, ...(description && { description }) } : [];
  });
  const header = asText(entry.header);
  return { ...(header && { header }), ...(options.length > 0 && { options }) };
}

/** Of an `AskUserQuestion` call; null when it can't be shown. */
export function claudeQuestions(input: unknown): AskQ[] | null {
  const questions = recordsOf(recordOf(input).questions).map((entry): AskQ => {
    const question = trimmed(entry.question);
    const multi = entry.multiSelect === true;
    return { key: question, question, ...choicesOf(entry, trimmed), ...(multi && { multi }), other: true };
  });
  const keys = new Set(questions.map(({ key }) => key));
  const fits = keys.size > 0 && keys.size <= MAX_QUESTIONS && keys.size === questions.length && !keys.has('');
  return fits ? questions : null;
}

/** The call's input with its answers. The shell looks them up by each question as it wrote it, blanks included. */
export function claudeAnswered(input: JsonRecord, answers: AskAnswers): JsonRecord {
  const asked = recordsOf(input.questions).map(({ question }) => asText(question));
  return { ...input, answers: Object.fromEntries(asked.map((question) => [question, answers[question.trim()]])) };
}

/** Of a `requestUserInput` request. One that asks for a secret never reaches the user. */
export const codexQuestions = (questions: unknown): AskQ[] =>
  recordsOf(questions).flatMap((entry) => {
    const [key, question] = [asText(entry.id), asText(entry.question)];
    if (!key || !question || entry.isSecret === true) return [];
    const choices = choicesOf(entry, asText);
    return { key, question, ...choices, other: !choices.options || entry.isOther === true };
  });

/** Of an agent message that nobody waits on. */
export const codexAsyncQuestions = (questions: unknown): AskQ[] =>
  recordsOf(questions).flatMap((entry, position) => {
    const question = asText(entry.title);
    const options = listOf(entry.options).flatMap((label) => (asText(label) ? { label: asText(label) } : []));
    return question ? { key: String(position), question, ...(options.length > 0 && { options }), other: true } : [];
  });
