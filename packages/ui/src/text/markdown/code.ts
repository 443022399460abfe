import { codeRanges } from './code-ranges.ts';

/** More backticks than stand together anywhere in the code. */
const ticksAround = (code: string, least: number): string =>
  '`'.repeat((code.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length + 1), least));

/** The markdown of lines of code. */
export function fencedCode(code: string, language = ''): string {
  const fence = ticksAround(code, 3);
  return `${fence}${language}\n${code}\n${fence}`;
}

/** The markdown of code within a line. */
export function codeSpan(code: string): string {
  const ticks = ticksAround(code, 1);
  return ticks.length > 1 ? `${ticks} ${code} ${ticks}` : `\`${code}\``;
}

/** The text with the end of a code block or comment that it leaves open, which would take in all that is written behind it. */
export function closeCode(text: string): string {
  const continued = `${text}\n\n.`;
  const ranges = codeRanges(continued);
  const last = ranges.at(-1);
  if (last?.to === continued.length) {
    const fence = /^ {0,3}(`{3,}|~{3,})/.exec(text.slice(last.from))?.[1];
    return fence ? `${text}\n${fence}` : text;
  }
  const comment = /^ {0,3}<!--(?![\s\S]*-->)/m.exec(text)?.index ?? -1;
  return comment < 0 || ranges.some(({ from, to }) => from <= comment && comment < to) ? text : `${text}\n-->`;
}
