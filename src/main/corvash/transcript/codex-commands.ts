// The command inside a call of Codex: an argument list, or a script that calls `tools.exec_command` once.
const SHELL = /(?:^|[\\/])(?:sh|bash|zsh|dash|ksh)$/;
/**
 * The match ends just behind the opening brace, so its index plus its length is where the first
 * member begins. `matchAll` throws without the `g` flag.
 */
const EXEC_CALL = /tools\.exec_command\(\s*\{/g;
const QUOTES = ['"', "'", '`'];
const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', 0: '\0', '\n': '' };

const quoted = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`);

export function argvToCommand(argv: unknown): string | undefined {
  if (!Array.isArray(argv) || argv.length === 0 || argv.some((word) => typeof word !== 'string')) return undefined;
  // `['bash', '-lc', 'pwd']` gives `pwd`, the script itself. `['echo', "it's"]` gives `echo
  // 'it'\''s'`, quoted word by word.
  return argv.length >= 3 && SHELL.test(argv[0]) && /^-\w*c$/.test(argv[1]) ? argv[2] : argv.map(quoted).join(' ');
}

/** Walks a script from `at` on. Whatever it can't read gives nothing. */
function scanner(script: string, at: number) {
  function take(pattern: RegExp): RegExpExecArray | null {
    // Callers pass sticky patterns, so a match has to begin exactly at `at`. A miss leaves the
    // position as it was, which lets a caller try one pattern after another.
    pattern.lastIndex = at;
    const match = pattern.exec(script);
    if (match) at = pattern.lastIndex;
    return match;
  }

  function escaped(): string | undefined {
    // At most one of the three groups is filled, and groups stand behind the whole match, so the
    // last filled entry is the hex code: `u{1F600}` gives `1F600`.
    const code = take(/x([\da-fA-F]{2})|u([\da-fA-F]{4})|u\{([\da-fA-F]+)\}/y)?.findLast(Boolean);
    const point = code ? Number.parseInt(code, 16) : undefined;
    if (point !== undefined) return point <= 0x10ffff ? String.fromCodePoint(point) : undefined;
    // A `u{` without a closed hex code fails here instead of passing as the letter u. A backslash
    // before a line break gives empty text, which `??` keeps.
    const letter = script.startsWith('u{', at) ? undefined : script[at++];
    return letter && (ESCAPES[letter] ?? letter);
  }

  function literal(): string | undefined {
    const quote = script[at++];
    let text = '';
    while (at < script.length) {
      const letter = script[at++];
      if (letter === quote) return text;
      const piece = letter === '\\' ? escaped() : letter;
      if (piece === undefined || (quote === '`' && letter === '$' && script[at] === '{')) return undefined;
      text += piece;
    }
    return undefined;
  }

  const isAtLiteral = () => QUOTES.includes(script[at] ?? '');

  /** Up to the end of the member. */
  function skipValue(): boolean {
    // A comma or closer ends the value at depth 0 alone. In `{a: ['}', 1]}` the comma lies at
    // depth 2, and `literal` steps over the quoted brace.
    for (let depth = 0; at < script.length; ) {
      const letter = script[at]!;
      if (depth === 0 && ',)]}'.includes(letter)) return true;
      if (!isAtLiteral()) {
        depth += Number('([{'.includes(letter)) - Number(')]}'.includes(letter));
        at++;
      } else if (literal() === undefined) return false;
    }
    return false;
  }

  return { take, literal, isAtLiteral, skipValue };
}

export function parseExecJs(script: string): { cmd: string; workdir?: string } | undefined {
  const [call, second] = script.matchAll(EXEC_CALL);
  if (!call || second) return undefined;
  const { take, literal, isAtLiteral, skipValue } = scanner(script, call.index + call[0].length);
  const members = new Map<string, string>();
  while (take(/[\s,]*/y) && !take(/\}/y)) {
    const key = isAtLiteral() ? literal() : take(/[A-Za-z_$][\w$]*/y)?.[0];
    // After the text in `"rm -r " + folder`, the next round meets `+` where a key should stand and
    // gives up, so half a command is not reported as the whole.
    if (key === undefined || !take(/\s*:\s*/y)) return undefined;
    if (isAtLiteral()) {
      const value = literal();
      if (value === undefined) return undefined;
      members.set(key, value);
    } else if (!skipValue()) return undefined;
  }
  const [cmd, workdir] = [members.get('cmd'), members.get('workdir')];
  return cmd === undefined ? undefined : { cmd, ...(workdir && { workdir }) };
}
