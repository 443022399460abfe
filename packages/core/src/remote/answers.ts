import { isRecord } from '../formats/index.ts';

/** Why an answer says that nothing came of the request, as those of the bots do. */
export function failureIn(answer: unknown): string | undefined {
  if (!isRecord(answer) || answer.ok !== false) return undefined;
  const { error } = answer;
  const text = isRecord(error) ? error.message : error;
  return typeof text === 'string' ? text : undefined;
}

/** The same answer with other words for that. */
export function withFailure(answer: unknown, text: string): unknown {
  const { error, ...others } = answer as { error: unknown };
  return { ...others, error: isRecord(error) ? { ...error, message: text } : text };
}
