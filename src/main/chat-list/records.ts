const [QUOTE, BACKSLASH, ...BRACKETS] = Buffer.from('"\\{[}]');
const [OPEN_RECORD, OPEN_LIST, CLOSE_RECORD, CLOSE_LIST] = BRACKETS;

/**
 * Begin and end of each record in the list that a JSON record has under `name`. Throws for a text that is cut short, and
 * for anything else between the records.
 */
export function* recordsOf(json: Buffer, name: string): Generator<[start: number, end: number]> {
  const endsInName = new RegExp(`"${name}"\\s*:\\s*$`);
  let [depth, start, end, isInList] = [0, 0, 0, false];
  const expectBefore = (at: number, separator: string) => {
    if (json.toString('latin1', end, at).trim() !== separator) throw new SyntaxError(`Unexpected text in "${name}"`);
  };
  for (let at = 0; at < json.length; at++) {
    const byte = json[at];
    if (byte === QUOTE) {
      for (at++; at < json.length && json[at] !== QUOTE; at++) if (json[at] === BACKSLASH) at++;
    } else if (byte === OPEN_RECORD || byte === OPEN_LIST) {
      depth++;
      if (depth === 2) {
        isInList = byte === OPEN_LIST && endsInName.test(json.toString('latin1', Math.max(0, at - 40), at));
        end = at + 1;
      } else if (depth === 3 && isInList) {
        expectBefore(at, start > 0 ? ',' : '');
        start = at;
      }
    } else if (byte === CLOSE_RECORD || byte === CLOSE_LIST) {
      depth--;
      if (isInList && depth === 1) return expectBefore(at, '');
      if (depth === 0) return;
      if (isInList && depth === 2) {
        end = at + 1;
        yield [start, end];
      }
    }
  }
  throw new SyntaxError(`The text ends before "${name}"`);
}
