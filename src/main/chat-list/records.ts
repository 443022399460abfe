const [QUOTE, BACKSLASH, ...BRACKETS] = Buffer.from('"\\{[}]');
const [OPEN_RECORD, OPEN_LIST, CLOSE_RECORD, CLOSE_LIST] = BRACKETS;

/** Begin and end of each record in the list that a JSON record has under `name`. Throws for a text that is cut short. */
export function* recordsOf(json: Buffer, name: string): Generator<[start: number, end: number]> {
  const endsInName = new RegExp(`"${name}"\\s*:\\s*$`);
  let [depth, start, isInList] = [0, 0, false];
  for (let at = 0; at < json.length; at++) {
    const byte = json[at];
    if (byte === QUOTE) {
      for (at++; at < json.length && json[at] !== QUOTE; at++) if (json[at] === BACKSLASH) at++;
    } else if (byte === OPEN_RECORD || byte === OPEN_LIST) {
      depth++;
      if (depth === 2)
        isInList = byte === OPEN_LIST && endsInName.test(json.toString('latin1', Math.max(0, at - 40), at));
      else if (depth === 3) start = at;
    } else if (byte === CLOSE_RECORD || byte === CLOSE_LIST) {
      depth--;
      if (depth === 0 || (isInList && depth === 1)) return;
      if (isInList && depth === 2) yield [start, at + 1];
    }
  }
  throw new SyntaxError('Unexpected end of JSON');
}
