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
