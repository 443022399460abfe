export interface TexError {
  message: string;
  /** Counted from 1, in the file that the engine was reading. */
  line?: number;
  /** What stands on that line up to the error, as far as the engine says. */
  before?: string;
}

/** The first error in what an engine printed. */
export function firstError(log: string): TexError | null {
  const [, line, message] = /^error: .*?:(\d+): (.*)/m.exec(log) ?? [];
  if (message) return { message, line: Number(line) };
  const error = /^! (.*)/m.exec(log);
  if (!error?.[1]) return null;
  const place = /^l\.(\d+) (?:\.\.\.)?(.*)/m.exec(log.slice(error.index));
  return { message: error[1], ...(place && { line: Number(place[1]), before: place[2]?.trim() }) };
}

/** Whether the error's line is one of this text, and not of a file that it includes. */
export const isErrorOf = ({ line = 0, before = '' }: TexError, text: string): boolean =>
  text.split('\n')[line - 1]?.includes(before.replace(/^.*[^ -~]/, '').slice(-12)) ?? false;
