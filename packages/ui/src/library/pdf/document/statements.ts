export interface Statement {
  operator: string;
  operands: string[];
  start: number;
  end: number;
}

const TOKEN = /%[^\r\n]*|<<|>>|<[^>]*>|\/[^\s()<>[\]{}/%]*|[[\]{}]|\(|[^\s()<>[\]{}/%]+|\)/g;
const OPERATOR = /^[A-Za-z'"][A-Za-z0-9*'"]*$/;
/** The end of a picture that is written between the statements. */
const PICTURE_END = /\sEI(?=\s[\x20-\x7e\s]{0,10}|$)/g;

/** The end of a string that begins there; brackets in it are balanced. */
function stringEnd(content: string, start: number): number {
  let depth = 0;
  for (let at = start; at < content.length; at++) {
    const sign = content[at];
    if (sign === '\\') at++;
    else if (sign === '(') depth++;
    else if (sign === ')' && --depth === 0) return at + 1;
  }
  return content.length;
}

/** The statements of a page's content, each with its place there. */
export function* statementsOf(content: string): Generator<Statement> {
  const tokens = new RegExp(TOKEN);
  let operands: string[] = [];
  let start = -1;
  for (let found = tokens.exec(content); found; found = tokens.exec(content)) {
    let [token] = found;
    if (token.startsWith('%')) continue;
    if (start < 0) start = found.index;
    if (token.startsWith('(')) {
      tokens.lastIndex = stringEnd(content, found.index);
      token = content.slice(found.index, tokens.lastIndex);
    }
    if (!OPERATOR.test(token) || /^(?:true|false|null)$/.test(token)) {
      operands.push(token);
      continue;
    }
    if (token === 'ID') {
      PICTURE_END.lastIndex = tokens.lastIndex;
      tokens.lastIndex = PICTURE_END.exec(content) ? PICTURE_END.lastIndex : content.length;
    }
    yield { operator: token, operands, start, end: tokens.lastIndex };
    operands = [];
    start = -1;
  }
}
