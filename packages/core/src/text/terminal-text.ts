/** Escape sequences: control sequences, strings such as window titles and links, and the short ones. */
const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|[\]PX^_][^\x07\x1b\n]*(?:\x07|\x1b\\)?|[ -/]*[0-~]?)/g;
const ERASE_REST = /\x1b\[0?K/;
const ERASE_ALL = /\x1b\[[12]K/;
const CONTROLS = /[\0-\x08\x0b-\x1f\x7f-\x9f]/g;

export const withoutEscapes = (text: string): string => text.replace(ESCAPES, '');

/** What a terminal leaves of a line that was written over, as progress bars do. */
function lastState(line: string): string {
  let shown = '';
  for (const pass of line.replace(/\x1b\[[01]?G/g, '\r').split('\r')) {
    const characters: string[] = [];
    for (const character of pass.split(ERASE_ALL).at(-1)!.replace(ESCAPES, '')) {
      if (character === '\b') characters.pop();
      else characters.push(character);
    }
    const text = characters.join('');
    shown = ERASE_REST.test(pass) || ERASE_ALL.test(pass) ? text : text + shown.slice(text.length);
  }
  return shown;
}

/** A command's output as plain text: without colour codes, and with only the last state of each progress bar. */
export function plainTerminalText(output: string): string {
  return output
    .split(/\r?\n/)
    .map((line) => (/[\r\b]|\x1b\[[01]?G/.test(line) ? lastState(line) : line.replace(ESCAPES, '')))
    .join('\n')
    .replace(CONTROLS, '');
}

/** The end of a text, at most `length` characters, from the start of a line where one is near. */
export function tailOf(text: string, length: number): string {
  if (text.length <= length) return text;
  const tail = text.slice(-length);
  const lineStart = tail.indexOf('\n') + 1;
  return lineStart < length / 2 ? tail.slice(lineStart) : tail;
}
