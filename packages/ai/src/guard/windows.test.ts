/*
 * Checks the guard's decisions for Windows, where one line may be run by bash or by PowerShell and
 * one file has many spellings. Most tests send a command or a tool call through `outcome`, which
 * asks permDecide about a made-up disk, so no real file is touched and no command runs. The last
 * test instead holds the guard's own reading of PowerShell against a tree-sitter grammar. The
 * cases share no changing state, so their order does not matter.
 */
import { fileURLToPath } from 'node:url';
import type { PermMode, PermRules } from '@lumivane/core/channels';
import { expect, test } from 'vitest';
import { Language, type Node, Parser } from 'web-tree-sitter';
import {
  type Disk,
  dangerousRemoval,
  NO_RULES,
  onlyReadOnly,
  type PermCall,
  parseShellForGuard,
  permDecide,
} from './index.ts';
import { fromPowerShell } from './shell/powershell.ts';

const DRIVE = 'C:\\Users\\ann\\project';
const SHARE = '\\\\wsl.localhost\\Ubuntu\\home\\ann\\project';

/** A Windows disk, with the short names that it gives its files. */
const files = ['secret-keys.txt', 'a.txt', 'src/a.ts', '.vscode/tasks.json'];
/**
 * Keys are in lower case because `ownName` lowers a name before it looks here.
 */
const shortNames = new Map([
  ['secret~1.txt', 'secret-keys.txt'],
  ['vscode~1', '.vscode'],
]);
/**
 * The separators become slashes because `list` compares paths in that form. `top` is also put
 * before every entry of `files`, so the same files exist on the drive or on the share.
 */
const diskAt = (root: string): Disk => {
  const top = root.replaceAll('\\', '/');
  return {
    readLink: () => null,
    list(folder) {
      // The slash at the end keeps `src` from matching a sibling such as `src2`, and lower case
      // makes the lookup ignore case, as Windows does.
      const path = `${folder.replace(/\/$/, '')}/`.toLowerCase();
      const below = files.map((file) => `${top}/${file}`).filter((file) => file.toLowerCase().startsWith(path));
      const names = below.map((file) => file.slice(path.length).split('/', 1)[0]!);
      // Null means "no folder", also for a file: nothing lies below `a.txt/`. For `C:/` all four
      // files give `Users`, which the set reduces to one name.
      return names.length > 0 ? [...new Set(names)] : null;
    },
    // Replaces name by name, so `VSCODE~1/tasks.json` becomes `.vscode/tasks.json`; a name without
    // a short form keeps its spelling.
    ownName: (path) =>
      path
        .split('/')
        .map((name) => shortNames.get(name.toLowerCase()) ?? name)
        .join('/'),
  };
};

/**
 * A bare string stands for a call of the bash tool. The home folder stays on the drive even when
 * the root is the share.
 */
function outcome(call: PermCall | string, mode: PermMode, rules: Partial<PermRules> = {}, root = DRIVE) {
  return permDecide({
    ...{ mode, root, home: 'C:\\Users\\ann', windows: true, disk: diskAt(root) },
    rules: { ...NO_RULES, ...rules },
    call: typeof call === 'string' ? { tool: 'bash', input: { command: call } } : call,
  }).action;
}
const read = (path: string): PermCall => ({ tool: 'read_file', input: { path } });

test.each([DRIVE, SHARE])('in %s an ordinary day asks nothing', (root) => {
  const everyday = [
    'git status',
    'git diff HEAD~1 -- src\\a.ts',
    'git log --oneline -5',
    'git log --pretty=format:%h',
    'git show HEAD:a.txt',
    'ls src',
    'ls src\\*.ts',
    'Get-ChildItem src',
    'Get-Content a.txt',
    'type .\\a.txt',
    'cat .\\src\\a.ts | select-string x',
    "grep -n 'a, b' a.txt",
    'rg "\\bfoo\\b|\\d+" src',
    'Select-String -Pattern "\\bfoo" src\\a.ts',
    'Get-Content a.txt | Select-Object -First 20',
    'Get-ChildItem . -Recurse -Include *.ts, *.tsx | Sort-Object Length, Name',
  ];
  // Comparing the list of offenders with an empty one makes a failure show every command that was
  // not allowed.
  expect(everyday.filter((command) => outcome(command, 'manual', {}, root) !== 'allow')).toEqual([]);
  expect(outcome(`type ${DRIVE}\\a.txt`, 'manual')).toBe('allow');
  expect(outcome('npm test', 'manual', { allow: ['Bash(npm test)'] }, root)).toBe('allow');
  expect(outcome('src\\run.cmd x | select-string y', 'manual', { allow: ['Bash(src\\run.cmd *)'] }, root)).toBe(
    'allow',
  );
  // With a ban on reading in force, the colons in `build:all` and in the URL must not make either
  // look like a file in disguise.
  expect(outcome('npm run build:all; curl https://a.example', 'bypass', { deny: ['Read(.env)'] }, root)).toBe('allow');
});

// Each line hides a second command or a place outside the project from one way of reading. `/tmp`
// is on no list of the disk, yet GIT_BASH_FOLDER keeps it a path instead of a pattern for grep;
// `-OutVariable function:ls` would give the next `ls` a new meaning.
test.each([
  'echo "a\\" ; Remove-Item -Recurse -Force C:\\Users\\ann\\Documents #"',
  'echo \\; rm x',
  'echo "a”; rm x; echo “"',
  'ls # a\rrm x',
  'ls `; rm x',
  'ls | % { rm x }',
  'ls (rm x)',
  "echo 'a''b'; rm x",
  'echo a, b; rm x',
  'cat ..\\..\\other\\diary.txt',
  'cat C:\\Users\\ann\\diary.txt',
  'cat /c/Users/ann/diary.txt',
  'cat a/\\.\\./\\.\\./b',
  'cat \\\\server\\share\\x',
  'cat env:KEY',
  "echo 'rm x' -OutVariable function:ls; ls",
  'cat a.txt -ov:function:ls; ls',
  "cat '~\\diary.txt'",
  'cd "~\\x"; cat diary.txt',
  'grep x /tmp/diary.txt',
  'ls –-% "\nrm x\n"',
  'cat Microsoft.PowerShell.Core\\FileSystem::C:\\Users\\ann\\diary.txt',
  'cat Microsoft.PowerShell.Core\\Environment::TOKEN',
])('asks before %j, on a drive and on a share', (command) => {
  expect([DRIVE, SHARE].map((root) => outcome(command, 'manual', {}, root))).toEqual(['ask', 'ask']);
});

test.each<[string, 'deny' | 'ask']>([
  ['SECRET~1.TXT', 'deny'],
  ['secret-keys.txt::$DATA', 'deny'],
  ['Secret-Keys.txt', 'deny'],
  ['\\\\?\\C:\\Users\\ann\\project\\secret-keys.txt', 'deny'],
  ['/c/Users/ann/project/secret-keys.txt', 'deny'],
  ['FileSystem::C:\\Users\\ann\\project\\secret-keys.txt', 'deny'],
  ['\\\\localhost\\c$\\Users\\ann\\project\\secret-keys.txt', 'ask'],
  ['a.txt', 'ask'],
])('a rule for a file also holds for the spelling %s', (path, action) => {
  const deny = ['Read(secret-keys.txt)'];
  // `a.txt` is the control: it must stay allowed in all four calls, or the ban would reach too
  // far.
  const isOther = path === 'a.txt';
  // The file tool and two reading commands name the file plainly, while `node` may do anything
  // with its argument. The call is part of the compared value so that a failure names it.
  for (const call of [read(path), `cat '${path}'`, `gc '${path}'`, `node x.js '${path}'`])
    expect([call, outcome(call, 'bypass', { deny })]).toEqual([call, isOther ? 'allow' : action]);
});

// The spellings lean on different readers: Windows drops a dot or space at the end of a name, cmd
// drops `^`, PowerShell drops a backtick and bash a backslash. Aliases, nested shells and full
// program paths must lead to the same ban.
test.each([
  ['Read(secret-keys.txt)', 'cat secret-keys.txt.'],
  ['Read(secret-keys.txt)', "cat 'secret-keys.txt '"],
  ['Read(secret-keys.txt)', 'gc a.txt,secret-keys.txt'],
  ['Read(secret-keys.txt)', 'gc -Path:secret-keys.txt'],
  ['Read(secret-keys.txt)', 'gc secret`-keys.txt'],
  ['Read(secret-keys.txt)', 'cat "$PWD\\secret-keys.txt"'],
  ['Read(secret-keys.txt)', "gc 'secret*'"],
  ['Read(secret-keys.txt)', 'cmd /s/c "type secret-keys.txt"'],
  ['Read(secret-keys.txt)', 'powershell -c "& { gc secret-keys.txt }"'],
  ['Read(secret-keys.txt)', "[IO.File]::ReadAllText('secret-keys.txt')"],
  ['Bash(Remove-Item:*)', 'Get-ChildItem C:\\Temp\\; Remove-Item x'],
  ['Bash(Remove-Item:*)', 'remove-item x'],
  ['Bash(Remove-Item:*)', 'ri x'],
  ['Bash(Remove-Item:*)', 'ls | ForEach-Object { rm $_ }'],
  ['Bash(Remove-Item:*)', '$x = Remove-Item y'],
  ['Bash(Remove-Item:*)', '$x.y = Remove-Item z'],
  ['Bash(Remove-Item:*)', 'return Remove-Item x'],
  ['Bash(git push *)', 'cmd /c g^it push x'],
  ['Bash(git push *)', 'wsl -e git push x'],
  ['Bash(rm *)', 'Remove-Item x'],
  ['Bash(git push *)', 'g`it push x'],
  ['Bash(git push *)', 'g\\it push x'],
  ['Bash(git push *)', '& "C:\\Program Files\\Git\\git.exe" push x'],
  ['Bash(git push *)', 'powershell -c "git push x"'],
])('the ban %s holds against %j', (rule, command) => {
  expect(outcome(command, 'bypass', { deny: [rule] })).toBe('deny');
});

test('a phone may allow only what PowerShell, too, takes for reading', () => {
  // For bash the last two are one quoted string each. PowerShell does not escape with a backslash
  // and takes curly quotes for straight ones, so there both run `rm x`.
  const commands = ['ls src', 'echo "a\\"; rm x #"', 'echo "a”; rm x; echo “"'];
  expect(commands.filter((command) => onlyReadOnly(command, true))).toEqual(['ls src']);
});

test('an odd name hides no place', () => {
  // Without its last dot `Users.` is a top folder of this disk, so isNoPath keeps the argument as
  // a path instead of dropping it as a pattern.
  expect(outcome('grep x \\Users.\\ann\\diary.txt', 'manual')).toBe('ask');
  const call = { tool: 'write_file', input: { path: 'VSCODE~1\\tasks.json' } };
  expect(outcome(call, 'edits')).toBe('ask');
  // PowerShell expands a wildcard in a redirection's target even in quotes, so asGiven marks it as
  // a glob and its place counts as unknown.
  expect(outcome("echo x > '.vs*\\tasks.json'", 'edits')).toBe('ask');
});

// From the project, `..\project` leads back to the project itself, which makes its removal grave;
// `build` lies below the root and does not.
test.each([
  ['Remove-Item -Recurse -Force C:\\Users\\ann', true],
  ['Remove-Item -Recurse -Path:C:\\Windows', true],
  ['rm -rf /c/Users/ann', true],
  ['rm -r ..\\project', true],
  ['rm -r $env:USERPROFILE', true],
  ['rm -r .\\build', false],
  ['rm -r C:\\Users\\ann\\project\\build', false],
])('%s is a grave removal: %s', (command, isGrave) => {
  expect(dangerousRemoval(command, DRIVE, 'C:\\Users\\ann', true)).toBe(isGrave);
  // The allow rules cover both names of the command, so only the graveness of a removal can still
  // lead to a question.
  expect(outcome(command, 'manual', { allow: ['Bash(rm *)', 'Bash(Remove-Item:*)'] })).toBe(isGrave ? 'ask' : 'allow');
});

const GRAMMAR = fileURLToPath(import.meta.resolve('tree-sitter-powershell/tree-sitter-powershell.wasm'));

/** The names of all commands, as PowerShell's own grammar finds them. */
async function commandsIn(script: string): Promise<string[]> {
  // The library has to finish loading its WebAssembly before a parser can be made or a grammar
  // loaded.
  await Parser.init();
  const parser = new Parser().setLanguage(await Language.load(GRAMMAR));
  const found: string[] = [];
  // Goes through the whole tree, so commands inside blocks and `$(…)` are found too.
  const visit = (node: Node) => {
    if (node.type === 'command_name') found.push(node.text.toLowerCase());
    for (const child of node.children) visit(child!);
  };
  visit(parser.parse(script)!.rootNode);
  return found;
}

// Here `ri` is sometimes a command and sometimes only text. In ``echo "a `" ; ri x"; gci`` the
// backtick escapes the quote, so the commands are `echo` and `gci`.
test.each([
  'gci C:\\Temp\\; ri x',
  'echo "a\\"; ri x',
  "echo 'it''s; ri x'; gci",
  'echo "a `" ; ri x"; gci',
  'echo "$(ri "x y")"; gci',
  'gci | % { ri $_ } | sort-object',
  'gci # ; ri x\ngc y',
  'gci <# ; ri x #> a; gc y',
  "echo @'\nri x\n'@; gc y",
  'if (test-path x) { ri x } else { gci }',
  'gci `\n  -recurse; ri x',
])('finds every command that PowerShell finds in %j', async (script) => {
  const known = await commandsIn(script);
  // An empty list would let the next comparison pass without proving anything.
  expect(known.length).toBeGreaterThan(0);
  const { words } = parseShellForGuard(fromPowerShell(script).text);
  expect(words).toEqual(expect.arrayContaining(known));
  // `words` may hold more than commands, so the check above finds only missing ones. These three
  // names must match both ways, which also catches an `ri` taken from a string or a comment.
  for (const name of ['ri', 'gc', 'gci']) expect([name, words.includes(name)]).toEqual([name, known.includes(name)]);
});
