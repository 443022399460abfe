/*
 * Pins how the guard reads shell text, from cutting a line into words to the verdicts drawn from
 * it. Tables compare the pieces, facts or hosts found in a command line, while the read-only and
 * removal tests filter mixed lists, so a false alarm fails them as surely as a miss. The last
 * group ignores the answers and bounds only the time spent on long repeated fragments.
 */
import { describe, expect, test } from 'vitest';
import { cpuTimeOf } from '../../../../../tests/harness/cpu-time.ts';
import {
  classifyAction,
  dangerousRemoval,
  gitMissingHint,
  hostsInCommand,
  parseShellForGuard,
  permDecide,
  readOnlyCommand,
  redact,
  splitShell,
} from '../index.ts';
import { scanShell } from './scan.ts';

// The scanner finishes `touch x` before the `echo` around it, yet splitShell lists substituted
// commands last, hence the order in the third row.
test.each([
  ['a && b; c | d', ['a', 'b', 'c', 'd']],
  ['echo x 2>&1 > out', ['echo x 2>&1 > out']],
  ['echo $(touch x) y', ['echo $(touch x) y', 'touch x']],
  ['echo "\\""; b', ['echo "\\""', 'b']],
  ["a # it's\nb", ['a', 'b']],
])('splits %j', (command, pieces) => expect(splitShell(command)).toEqual(pieces));

test('removes quotes as the shell does', () => {
  // String.raw hands the backslashes to the scanner untouched. Hex 41 and octal 101 are both 65,
  // the letter A, and the unclosed last quote runs to the end of the text.
  const { commands } = scanShell(String.raw`a'b c' "d\"\e" $'\x41\101\n\'' f\ g 'open`);
  expect(commands[0].tokens.map((token) => token.value)).toEqual(['ab c', 'd"\\e', "AA\n'", 'f g', 'open']);
});

// toMatchObject checks just the fields a row names. In the last row depths 0 to 6 each yield a
// computed word, shown as `?`, and depth 7 exceeds MAX_DEPTH, so `deep` is skipped but `after` is
// still read.
test.each([
  ['echo x 2>&1 > "o ut" < in', { segments: ['echo x 2>&1 > "o ut" < in'], writes: ['o ut'], opaque: false }],
  ['cd sub && echo hi > f', { words: ['echo'], moves: true, writes: ['f'] }],
  ['A=1 timeout 10s /usr/bin/git status; env A=1 B=2 make', { words: ['git', 'make'], opaque: false }],
  ["cat <<'EOF'\n$(x)\nEOF\nls", { words: ['cat', 'ls'], opaque: false }],
  ['cat <<EOF\n$(x)\nEOF', { words: ['cat', 'x'], opaque: true }],
  ["bash -lc 'make test'", { words: ['make', 'bash'], opaque: true }],
  ['bash script.sh; python3 run.py', { opaque: false }],
  ['python3 -c x', { opaque: true }],
  ['ls | node', { opaque: true }],
  ['find . -exec x {} +', { opaque: true }],
  ['"$CC" a.c', { words: ['?'], opaque: true }],
  [`${'$('.repeat(7)}deep${')'.repeat(7)}; after`, { words: [...'???????', 'after'], opaque: true }],
])('reads %j', (command, facts) => expect(parseShellForGuard(command)).toMatchObject(facts));

test('takes only single simple commands for read-only', () => {
  const commands = ['git branch -vv', 'ls "a;b"', 'git branch -D x', 'ls; ls', 'ls < x', 'ls &', 'ls "open', ''];
  // The accepted commands must stay at the front of the list, since the expectation is its first
  // two entries.
  expect(commands.filter(readOnlyCommand)).toEqual(commands.slice(0, 2));
});

test('finds a grave removal behind wrappers and substitutions', () => {
  // With the project at /home/u/code/p, `..` is /home/u/code, which contains it.
  const grave = ['rm -rf ~', 'rm -rf /usr/', 'rm *', 'rm -r "$HOME"', 'Remove-Item C:', 'rm -rf ./*', 'rm -rf ..'];
  const hidden = ['sudo -u root rm -rf ~', '/bin/rm -rf ~', '(rm -rf ~)', 'echo $(a $(rm -rf ~))', "sh -c 'rm -rf /'"];
  const harmless = ['rm -rf build', 'rm -rf build/*', 'rm ~/notes/a', 'echo rm -rf ~', 'rm a > /log'];
  const found = [...grave, ...hidden, ...harmless].filter((line) =>
    dangerousRemoval(line, '/home/u/code/p', '/home/u'),
  );
  expect(found).toEqual([...grave, ...hidden]);
});

// 2130706433 is 127 × 2^24 + 1, and in `0x7f.1` the last part fills the remaining three bytes.
// Results are sorted first, so expected hosts must be in sorted order.
test.each([
  ['curl http://2130706433/x', ['127.0.0.1']],
  ['ssh [::1]', ['::1']],
  ['scp a.py me@Build:/x; ping bücher.de', ['build', 'xn--bcher-kva.de']],
  ['curl 0x7f.1:80 exa"mple.c"om', ['127.0.0.1', 'example.com']],
  ['python main.py 8080 README.md; npm i react@19', []],
])('finds the hosts in %j', (command, hosts) => expect(hostsInCommand(command).sort()).toEqual(hosts));

test('hints at installing git only when git itself is missing', () => {
  expect(gitMissingHint('cd a && git log', 'zsh: command not found: git')).toMatch(/^\n\n.*Git/);
  // The message ends in `git: command not found`, so a bare substring search would wrongly match.
  expect(gitMissingHint('digit x', 'digit: command not found')).toBe('');
  expect(gitMissingHint('git log', 'fatal: not a git repository')).toBe('');
});

describe('hostile text', () => {
  const context = {
    caps: { confineWrites: false, blockNetwork: false },
    roots: { own: '/p', windows: false },
    okHosts: new Set<string>(),
    mcpUsed: new Set<string>(),
  };
  const rules = { deny: ['Bash(*a*b*c*)', 'Read(**/a/**/b)'], ask: [], allow: ['Bash(x *)'] };
  const units = [
    '$(',
    '${',
    '"${',
    '(',
    '`',
    '"',
    "$'",
    '\\',
    'a',
    'a ',
    'a;',
    '<<a ',
    '<<a\n',
    '>',
    '$a',
    '[',
    '{,',
    'a.',
    'a@',
    '-c',
    '../',
    'sudo ',
    'eval ',
    'eval "$(',
    'iex ',
    '@"\n',
    'key=',
    'eyJ-',
    '://',
    ' ',
  ];

  // A pass that is quadratic anywhere needs minutes for this much text.
  test.each(units)('made of %j is judged in linear time', (unit) => {
    // repeat drops the fraction: a unit of three characters is repeated 66,666 times.
    const command = `rm ${unit.repeat(200_000 / unit.length)}`;
    const windows = /^(iex|@)/.test(unit);
    const judge = (text: string) => {
      permDecide({
        mode: 'auto',
        root: '/p',
        home: '/h',
        windows,
        rules,
        call: { tool: 'bash', input: { command: text } },
      });
      classifyAction('bash', { command: text }, context, { family: 'command' });
      redact(text);
    };
    // Cutting off `rm ` puts the unit where the command's name stands. The limit covers all three
    // texts together.
    expect(cpuTimeOf(() => [command, command.slice(3), command.slice(0, 19_000)].map(judge))).toBeLessThan(15_000);
  });
});
