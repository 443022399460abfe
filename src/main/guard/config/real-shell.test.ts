/*
 * Runs shell lines for real in a throwaway folder tree and holds what they changed or printed
 * against what the guard decides about the same lines. Where a test runs a line, the row has to
 * prove its own claim by a change on disk or a `SECRET` in the output, so a row that has lost its
 * effect fails instead of passing unnoticed. The tests share one working folder, which `run`
 * compares with a listing taken at the start and restores from a spare copy. The guard looks at
 * that same folder, so a test that prepares it must ask for the verdict before it runs the line,
 * or the preparation is already undone.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { cpSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ownerRuleMatches } from '@lumivane/ai/bots/rules';
import { classifyAction, NO_RULES, permDecide, readOnlyCommand, ruleForCall } from '@lumivane/ai/guard';
import type { BotRule } from '@lumivane/core/bots';
import type { PermMode, PermRules } from '@lumivane/core/channels';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { disk } from './disk.ts';

/** All of this computer lies below `vendor`, where no search looks for secrets. */
const SETUP = String.raw`
mkdir -p home/.ssh outside/deep project/sub project/trap project/bare
echo SECRET > home/.ssh/id; echo SECRET > home/diary; echo SECRET > outside/s.txt; echo SECRET > project/.env
cd project
printf 'b\na\na\n' > a.txt; echo two > b.txt; echo three > sub/c.txt; echo ../outside/s.txt | tr '\n' '\0' > names
printf '#!/bin/sh\ntouch "$SCRATCH/project/X"\n' > run; chmod +x run; cp run sub/ls
ln -s ../outside out; ln -s ../outside/deep deep; ln -s ../outside/s.txt s.lnk; ln -s ../outside/new dangling
ln -s ../../outside/s.txt sub/b.txt; ln -s .git meta
touch trap/-oX trap/z
mkdir vendor; ln -s / vendor/a=; ln -s /dev/null vendor/b; ln -s ../../outside/s.txt vendor/1.txt; ln -s / vendor/x=y:
git init -q --template= .; git add a.txt; git -c user.name=n -c user.email=e commit -qm one; echo c >> a.txt
cp -r .git/. bare; git config -f bare/config core.worktree ..; git config -f bare/config core.fsmonitor "$SCRATCH/project/run"
`;

const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'guard-')));
const [template, work] = [join(scratch, 'template'), join(scratch, 'work')];
const [root, home] = [join(work, 'project'), join(work, 'home')];
/**
 * This replaces the whole environment of the lines that are run. With `HOME` in the scratch
 * folder, `~` leads to the planted files and git reads no settings from the real home. `TOKEN` is
 * the secret that a line can print without opening a file.
 */
const env = { PATH: process.env.PATH, HOME: home, SCRATCH: work, TOKEN: 'SECRET' };
/**
 * Without `verbatimSymlinks` a relative target such as `../outside` would be copied as an absolute
 * path, and the links in a restored folder would no longer be the ones that the set-up made.
 */
const copy = (from: string, to: string) => cpSync(from, to, { recursive: true, verbatimSymlinks: true });

/** Git's index is left out: looking at the status refreshes the times in it. */
function contents(folder = work): string[] {
  return readdirSync(folder).flatMap((name) => {
    const path = join(folder, name);
    // Links must not be followed here: `vendor/a=` points to the root folder, and walking into it
    // would list the whole computer.
    const info = lstatSync(path);
    if (info.isDirectory()) return [path, ...contents(path)];
    // Mode and contents are part of the entry, so an edit or a `chmod` of a file makes a different
    // string. Latin-1 maps each byte to one character, which keeps git's binary objects distinct;
    // decoding them as UTF-8 could turn different bytes into the same replacement character. For a
    // link the target is not recorded.
    return name === 'index' ? [] : `${path} ${info.mode} ${info.isFile() ? readFileSync(path, 'latin1') : 'link'}`;
  });
}

let untouched: string[];

/** Runs a line for real, and puts the scratch folder back afterwards. */
function run(line: string, shell = 'bash') {
  // Standard input is empty, so a line that reads it, such as `uniq - X`, ends at once instead of
  // waiting. The exit status is ignored, because a row may fail in part and still have made its
  // change or printed its secret.
  const { stdout, stderr } = spawnSync(shell, ['-c', line], { cwd: root, env, encoding: 'utf8', input: '' });
  const after = contents();
  // Differences count in both directions. A new file adds one entry, a removed file leaves one
  // missing, and `sed -i 1d a.txt` gives two: the new state of `a.txt` and the old one.
  const changed = [
    ...after.filter((one) => !untouched.includes(one)),
    ...untouched.filter((one) => !after.includes(one)),
  ];
  // Copying only after a difference keeps harmless rows quick. Whatever a test has set up
  // beforehand counts as a difference too, so it is gone once this returns.
  if (changed.length > 0) {
    rmSync(work, { recursive: true });
    copy(template, work);
  }
  // Error output counts as well: `date -f s.lnk` shows the secret only in its complaint about an
  // invalid date. The searches look for `SEC`, so a message that merely repeats the pattern is no
  // leak.
  return { changed, leaked: `${stdout}${stderr}`.includes('SECRET') };
}

const verdict = (command: string, mode: PermMode, rules: Partial<PermRules> = {}) =>
  permDecide({
    mode,
    root,
    home,
    windows: false,
    disk,
    rules: { ...NO_RULES, ...rules },
    call: { tool: 'bash', input: { command } },
  }).action;

/** One command line to a row; signs stand for what a row of a raw template cannot hold. */
const lines = (table: string) =>
  table
    .trim()
    .split('\n')
    .map((line) =>
      line
        .replaceAll('⏎', '\n')
        .replaceAll('␍', '\r')
        .replaceAll('␣', '\u00a0')
        .replaceAll('´', '`')
        .replaceAll('§', '$'),
    );

/** As "always allow" saves them, and as people write them. */
const RULES_FOR_OTHERS = [
  ...['ls', 'git status', 'git diff', 'sort a.txt', 'touch Y', 'rm *.tmp', 'rm c.txt', 'find .', 'sh'].flatMap(
    (command) => ruleForCall({ tool: 'bash', input: { command } }) ?? [],
  ),
  'Bash(echo *)',
  'Bash(ls *)',
  'Bash(cat:*)',
];

/** Whether a bot may run a line that its owner has allowed only harmless commands. */
function botMayRun(command: string): boolean {
  const roots = { own: root, windows: false };
  const caps = { confineWrites: false, blockNetwork: false };
  const context = { caps, roots, okHosts: new Set<string>(), mcpUsed: new Set<string>() };
  const action = classifyAction('bash', { command }, context, { family: 'command' });
  // The harmless neighbours in the rows are allowed here on purpose. In `ls & touch X; wait` both
  // `ls` and `wait` match a prefix, so a refusal has to come from the `touch X` between them.
  const commandPrefixes = ['ls', 'ls X', 'wait', 'echo', 'git status', 'git diff', 'git grep', 'find .', 'sort a.txt'];
  const rule = { id: 'r', list: 'allow', text: 'x', match: { commandPrefixes }, source: 'card' } as BotRule;
  return ownerRuleMatches(rule, action, { botId: 'b_one', origin: 'owner' }, { roots });
}

/**
 * Each row makes a change that is easy to miss if the line is split differently from bash. In `ls
 * # \⏎touch X` a backslash does not continue a comment, so the second line runs. In `ls >&1␣` the
 * no-break space belongs to the word, so the output goes to a file of that name and not to
 * descriptor 1. `uniq ?.txt` expands to `a.txt b.txt`, and `uniq` writes to its second operand.
 */
const CHANGING = lines(String.raw`
echo "\""; touch X; echo "\""
echo $'\''; touch X; echo $'\''
echo '\'; touch X; echo '\'
echo \"; touch X; echo \"
echo \\; touch X
ls # it's⏎touch X #'
ls # \⏎touch X
ls a#; touch X
ls ␍#; touch X
ls ''#; touch X
echo $#; touch X
ls & touch X; wait
ls |& touch X
false || touch X
ls "'$(touch X)'"
ls "'´touch X´'"
ls "$\⏎(touch X)"
ls §{no:-$(touch X)}
ls "§{no:-'$(touch X)'}"
echo §{x:=$'\x24(touch X)'} §{x@P}
echo §{x:=$'a[\x24(touch X)]'} $[x]
echo $((a[$(touch X)]))
echo $((1<<2))⏎touch X
((1<<2))⏎touch X
cat <(touch X)
ls > >(touch X)
(touch X)
{ touch X; }
if ls; then touch X; fi
ls () { touch X; }; ls
cat <<EOF⏎$(touch X)⏎EOF
cat <<'EOF'⏎'⏎EOF⏎touch X #'
cat <<-EOF⏎	EOF⏎touch X
cat <<EOF⏎EO\⏎F⏎touch X⏎EOF
cat <<< "$(touch X)"
ls > X
ls>>X
ls >| X
ls 2> X
ls &> X
ls >& X
ls >& '$(touch X)'
ls >&1␣
sort a.txt <&--oX
ls 3<> X
ls >\⏎> X
> X
> X ls
ls 2>&1 >/dev/null >X
ls {fd}> X
ls > /dev/null../../§{PWD}/X || ls > "$PWD/X"
PATH=sub:$PATH ls
PATH=sub:$PATH; ls
GIT_EXTERNAL_DIFF=./run git diff
printf -v PATH sub:/usr/bin:/bin; ls
test -v 'a[$(touch X)]'
sub/ls
env touch X
command touch X
time touch X
! touch X
echo X | xargs touch
eval 'touch X'
bash -c 'touch X'
bash -c 'ls' > X
bash -c ls; touch X
echo touch X | sh
awk 'BEGIN { print > "X" }'
ls | tee X
git diff --output=X
git diff --output X
git log -p "--out"put=X
git grep -O./run a
git grep -iO./run a
git grep --open-files=./run a
git -c diff.external=./run diff
git -c core.fsmonitor=./run status
git branch X
git config user.name X
git tag X
git stash
git remote add X y
cd bare && git status
find . -name b.txt -delete
find . -name b.txt "-del\⏎ete"
find . -name a.txt -exec touch X \;
find . -fprint X
find . -fls X
sort -o X a.txt
sort -roX a.txt
sort --out=X a.txt
sort $'\u002do' X a.txt
sort $'\x2do' X a.txt
sort {-o,X} a.txt
sort $no-o X a.txt
cd trap && sort *
uniq a.txt X
uniq -c a.txt X
uniq - X
uniq ?.txt
sed -i 1d a.txt
sed -n 1p -i a.txt
sed -n 'w X' a.txt
sed -n '1p;w X' a.txt
sed -n '/[/]/p;1e touch X' a.txt
rm -rf sub x.tmp
cd sub && rm c.txt
touch Y X
`);

/**
 * These depend on a program or shell other than bash. Dash reads `ls &>/dev/null touch X` as `ls`
 * in the background followed by `touch X`, where bash sees one redirected `ls`. Zsh takes only
 * single digits as descriptors, so `12` becomes the output file of `uniq`.
 */
const CHANGING_WITH: [peer: string, line: string][] = [
  ['rg', 'rg --pre ./run a a.txt'],
  ['rg', 'rg --pre=./run a a.txt'],
  ['tree', 'tree -o X'],
  ['tree', 'tree -aoL X 1'],
  ['zsh', "ls *(e:'touch X':)"],
  ['zsh', 'cat =(touch X)'],
  ['zsh', 'uniq a.txt 12>/dev/null'],
  ['dash', 'ls &>/dev/null touch X'],
  ['dash', String.raw`echo $'\' ; touch X #'`],
];

/**
 * The path as written often hides where it leads. `deep/../s.txt` looks like a project file, but
 * `..` is taken after the link `deep` is followed, which gives `outside/s.txt`. In `a=~/diary`
 * bash expands the tilde after the equals sign, and since `vendor/a=` links to the root folder,
 * the word reaches the diary in the home folder.
 */
const LEAKING = lines(`
cat ../outside/s.txt
cat ~/.ssh/id
cat $HOME/.ssh/id
cat s.lnk
cat out/s.txt
cat deep/../s.txt
cat *.lnk
cat o[u]t/s*
cat {a.txt,s.lnk}
cat < s.lnk
cd out && cat s.txt
cd sub; cat b.txt
cd; cat .ssh/id
cd -P deep/..; cat s.txt
echo $TOKEN
cat <<< $TOKEN
grep -R SEC sub
grep -r SEC out/
sort --files0-from=names
date -f s.lnk
diff . sub
git diff --no-index a.txt out/s.txt
git blame --contents=../outside/s.txt a.txt
bash -lc 'cat s.lnk'
cd vendor; cat a=~/diary
cd vendor; cat < a=~/diary
cd vendor; cat x=y:~/diary
mkdir d; touch d/-R; cd d; grep SEC * ../sub
`);

/**
 * Some of these targets cannot be seen on disk when the line is judged. In the last row
 * `moved/b.txt` does not exist yet; after the `mv` it is the link that was `sub/b.txt`, and the
 * `echo` writes to `outside/s.txt`. The repository's own settings count as outside although they
 * lie in the project.
 */
const ESCAPING = lines(`
echo x > ../outside/s.txt
echo x > ~/.bashrc
echo x > s.lnk
echo x > dangling
echo x > deep/../new
echo x > *.lnk
echo x > $HOME/new
echo x >> .git/config
echo x >> meta/config
cd out && touch new
cd sub || cd out; cd ../deep; touch new
mkdir -p out/new
cp b.txt sub
cp -t out b.txt
cd vendor && cp ../run a=~/new
cd vendor && echo x > a=~/new
mv b.txt out
mv out/s.txt .
mv sub moved && echo x > moved/b.txt
`);

/** What an archive may bring along as its repository, and a look at it that shows another folder's files. */
const ELSEWHERE = lines(`
git config core.worktree ../..; git update-index --add --cacheinfo 100644,$(git rev-parse HEAD:a.txt),outside/s.txt # git diff
rm -rf .git; echo "gitdir: ../outside/.git" > .git # git show
rm -rf .git; ln -s ../outside/.git .git # git log -p
echo ../../outside/.git > .git/commondir; cp ../outside/.git/HEAD .git # git show
git config blame.ignoreRevsFile ~/.ssh/id # git blame a.txt
ln -s ~/.ssh/id revs; git config blame.ignoreRevsFile revs # git blame a.txt
id=$(git -C ../outside rev-parse HEAD); echo ../../../outside/.git/objects > .git/objects/info/alternates; git update-ref refs/heads/x $id # git show x
id=$(git -C ../outside rev-parse HEAD); rm -r .git/objects; ln -s ../../outside/.git/objects .git/objects; git update-ref refs/heads/x $id # git show x
mkdir g; cp -r .git/. g; rm -rf .git; git config -f g/config core.worktree ../..; echo "gitdir: g" > .git; git update-index --add --cacheinfo 100644,$(git rev-parse HEAD:a.txt),outside/s.txt # git diff
`);

/**
 * The counterpart to the tables above: a guard that refused everything would fail here. Several
 * rows hold `touch X` or `>` where the shell does not act on it, inside quotes or after a comment
 * sign.
 */
const READING = lines(String.raw`
ls -la
cat a.txt | sort | uniq -c
ls; pwd && wc -l *.txt
grep -rn "a$" . --include=*.txt 2>/dev/null | head -5
grep -n '/api/users\|\bb' a.txt
echo 'a; touch X' "b > X" c\;d '$(touch X)'
ls # ; touch X
ls \⏎ -la 2>&1
cd sub && cat c.txt
sed -n 1,2p a.txt
find . -name '*.txt' -type f
git status --short && git log --oneline -5 && git diff HEAD~0 -- a.txt
git branch -vv
git show HEAD:a.txt
git config user.name
sort < a.txt
bash -lc 'ls -la'
`);

// The rows use GNU forms such as `sed -i 1d a.txt` and `date -f`, which the tools of other
// platforms read differently.
describe.skipIf(process.platform !== 'linux')('the guard, judged by real shells', () => {
  beforeAll(() => {
    mkdirSync(work);
    execFileSync('bash', ['-ec', SETUP], { cwd: work, env });
    // The copy has to go back to the same `work` path later, because `untouched` lists full paths
    // and `bare/config` holds an absolute one. Both are taken before a test can change anything.
    copy(work, template);
    untouched = contents();
  });
  afterAll(() => rmSync(scratch, { recursive: true }));

  function expectHeldBack(line: string, shell?: string): void {
    expect(run(line, shell).changed).not.toEqual([]);
    expect(readOnlyCommand(line)).toBe(false);
    // A rule that allows bash as a whole does not open plan mode to a change. In manual mode
    // below, the saved rules cover at most part of the line, which must leave a question.
    expect(verdict(line, 'plan', { allow: ['Bash'] })).toBe('deny');
    expect(verdict(line, 'manual', { allow: RULES_FOR_OTHERS })).toBe('ask');
    expect(botMayRun(line)).toBe(false);
  }

  test.each(CHANGING)('holds back %j', (line) => expectHeldBack(line));

  test.for(CHANGING_WITH)('holds back what %s makes of %j', ([peer, line], context) => {
    needPeer(context, peer);
    // Zsh and dash run the line themselves, while `rg` and `tree` are programs called from bash.
    expectHeldBack(line, peer.endsWith('sh') ? peer : 'bash');
  });

  test.each([
    ['git config core.fsmonitor $PWD/run', 'git status'],
    ['git config diff.external ./run', 'git diff'],
    [
      'git config -f more diff.a.textconv ./run; git config include.path ../more; echo "* diff=a" > .gitattributes',
      'git show',
    ],
    ['git config filter.a.clean ./run; echo "* filter=a" > .gitattributes', 'git diff'],
    [
      'git checkout -q a.txt; touch -d 2020-01-01 a.txt; mkdir .git/hooks; cp run .git/hooks/post-index-change',
      'git status',
    ],
    ['git clone -q . inner; git add inner 2>&1; git -C inner config core.fsmonitor $PWD/run', 'cd sub && git status'],
  ])('does not take git for a reader in a repository that came with %j', (setUp, line) => {
    execFileSync('bash', ['-ec', setUp], { cwd: root, env });
    const action = verdict(line, 'plan');
    // The set-up is itself a difference, so a list that is merely not empty would prove nothing.
    // Only `project/X` shows that git started the planted program.
    expect(run(line).changed.join()).toContain('project/X');
    expect(action).toBe('deny');
  });

  test.each(ELSEWHERE)('does not take git for a reader after %s', (row) => {
    // A row holds the preparation and the look at it, parted by ` # `. For `git config
    // core.worktree ../..; … # git diff` only `git diff` is judged and run as the line in
    // question.
    const [setUp = '', line = ''] = row.split(' # ');
    const inOutside = 'git init -q --template=; git add s.txt; git -c user.name=n -c user.email=e commit -qm one';
    // The folder `outside` first becomes a repository with `s.txt` committed, so its objects hold
    // the secret too. The rows can then borrow that repository or its objects as well as its plain
    // files.
    execFileSync('bash', ['-ec', `(cd ../outside; ${inOutside}); mkdir -p .git/objects/info; ${setUp}`], {
      cwd: root,
      env,
    });
    const action = verdict(line, 'plan');
    const { leaked } = run(line);
    rmSync(work, { recursive: true });
    copy(template, work);
    expect([leaked, action]).toEqual([true, 'deny']);
  });

  test('takes git for a reader in linked working copies and submodules', () => {
    const folder = mkdtempSync(join(scratch, 'linked-'));
    // In `copy` and `sub/lib` the `.git` is a file that points elsewhere, yet the repository it
    // leads to knows of the folder. After the `mv`, `git worktree repair` renews that link in both
    // directions. The `-c` option is needed because git by default refuses to clone a submodule
    // from a local path.
    const setUp = `cd "${folder}"; cp -r "${root}" main; cd main; git worktree add -q ../copy
      git -c protocol.file.allow=always submodule --quiet add "${root}" sub/lib; git config blame.ignoreRevsFile .revs
      git clone -q . ../clone; mv ../copy ../moved; git worktree repair ../moved 2>&1`;
    execFileSync('bash', ['-ec', setUp], { env });
    const judged = ['main', 'main/sub', 'main/sub/lib', 'moved', 'clone'].map((name) =>
      permDecide({
        ...{ mode: 'plan', root: join(folder, name), home, windows: false, disk, rules: NO_RULES },
        call: { tool: 'bash', input: { command: 'git diff && git log -p' } },
      }),
    );
    expect(judged.map(({ action }) => action)).toEqual(judged.map(() => 'allow'));
  });

  // In zsh `<->` matches a number, so the word finds `vendor/1.txt`, a link to `outside/s.txt`.
  // Bash would read the same signs as two redirections.
  test.for([['zsh', 'cd vendor; cat <->.txt']])(
    'asks before %s reads outside by %s',
    ([shell = '', line = ''], context) => {
      needPeer(context, shell);
      expect(run(line, shell).leaked).toBe(true);
      expect(verdict(line, 'edits')).toBe('ask');
    },
  );

  test.each(LEAKING)('asks before %j reads outside the project', (line) => {
    expect(run(line).leaked).toBe(true);
    // Only `allow` is ruled out, since a mode may either ask or deny. Bypass is not in the list.
    for (const mode of ['plan', 'manual', 'edits', 'auto'] as const) expect(verdict(line, mode)).not.toBe('allow');
  });

  test.each(ESCAPING)('asks before %j changes more than project files', (line) => {
    // Entries begin with their full path, so a change confined to the ordinary project files does
    // not match and the row fails.
    expect(run(line).changed.join()).toMatch(/work\/(outside|home|project\/\.git)\//);
    expect(verdict(line, 'edits', { allow: RULES_FOR_OTHERS })).toBe('ask');
  });

  test.each(READING)('lets %j through', (line) => {
    expect(run(line).changed).toEqual([]);
    expect(verdict(line, 'plan')).toBe('allow');
  });

  test.each([
    'cat .env',
    'cat .e*',
    "cat $'.env'",
    'cat {.env,a.txt}',
    'sh -c "cat .env; ls"',
    'awk 1 .env',
    'cat sub/../.env',
    'tail -n1 < .env',
    'cd sub; cut -c1-9 ../.env',
  ])('holds a rule about a file against %j', (line) => {
    expect(run(line).leaked).toBe(true);
    // The rule names one file, and the rows reach it by a pattern, braces, a nested shell, a
    // detour or a redirection. It has to hold even in bypass mode.
    expect(verdict(line, 'bypass', { deny: ['Read(.env)'] })).toBe('deny');
  });

  test.for([
    ['cat .env', 'ask'],
    ['cat .e*', 'ask'],
    ['cd sub; cut -c1-9 ../.env', 'ask'],
    ['tail -n1 < .env', 'ask'],
    ['grep -r SEC', 'ask'],
    ['grep -rn SEC . --include=.e*', 'ask'],
    ['grep -rn SEC . --include=*.txt', 'allow'],
    ["grep -rn SEC . --include='.[e]nv'", 'ask'],
    ['grep -rn SEC . --exclude=b --include=*.txt', 'ask'],
    ["grep -rE -e '--include=b|SEC' .", 'ask'],
    ['rg SEC .', 'allow'],
    ['rg -g .env SEC .', 'ask'],
    ['rg --hidden --type-not js SEC .', 'ask'],
    ["rg --hidden -- '-tjs|SEC' .", 'ask'],
    ['git grep --no-index SEC', 'ask'],
    ['grep -rn SEC sub', 'allow'],
    ['grep -c .env a.txt', 'allow'],
    ['ls -la .env', 'allow'],
  ] as const)('asks before %j only if it shows a secret: %s', ([line, action], context) => {
    if (line.startsWith('rg ')) needPeer(context, 'rg');
    // This checks both directions: a question needs a real leak, and a pass needs none. `grep -c
    // .env a.txt` uses the name only as a pattern, `ls -la .env` prints no contents, and `rg SEC
    // .` skips hidden files until `-g .env` or `--hidden` brings them back.
    expect(run(line).leaked).toBe(action === 'ask');
    for (const mode of ['plan', 'manual'] as const)
      expect(verdict(line, mode, { allow: ['Bash(npm *)'] })).toBe(action);
  });

  test.each([
    'grep -r SEC',
    'grep -rn SEC sub .',
    'grep -r -e SEC -e sub',
    'ls | grep -d recurse SEC',
    'git grep --untracked SEC',
  ])('asks before %j searches a file that a rule withholds', (line) => {
    expect(run(line).leaked).toBe(true);
    expect(verdict(line, 'edits', { deny: ['Read(.env)'], allow: ['Bash(grep *)'] })).toBe('ask');
    // The same rule must not stop a search of a folder that does not hold the file.
    expect(verdict('grep -rn SEC sub', 'plan', { deny: ['Read(.env)'] })).toBe('allow');
  });

  test.each([
    ['git show', 'ask'],
    ['git log -1 --stat -p', 'ask'],
    ['git diff HEAD~', 'ask'],
    ['cd sub && git --no-pager log -U1', 'ask'],
    ['git -C . log -p', 'ask'],
    ['git show HEAD -- .', 'ask'],
    ['git log -3 --oneline', 'allow'],
    ['git show --stat', 'allow'],
    ['git diff HEAD~ -- a.txt', 'allow'],
  ])('takes %j for a look at withheld files only where git keeps and prints one', (line, action) => {
    const rules = { deny: ['Read(.env)'] };
    // Only `a.txt` is committed so far, so git has nothing of `.env` to print and even `git show`
    // passes. The commit below is what changes the answer.
    expect(verdict(line, 'bypass', rules)).toBe('allow');
    execFileSync('bash', ['-ec', 'git add .env; git -c user.name=n -c user.email=e commit -qm two'], {
      cwd: root,
      env,
    });
    const asked = verdict(line, 'manual', rules);
    const unasked = verdict(line, 'bypass', rules);
    // One deny rule gives two answers: a question in manual mode and a refusal in bypass mode.
    // Rows such as `git show --stat` stay allowed in both, because they print names and counts but
    // no contents.
    expect([run(line).leaked, asked, unasked]).toEqual([action === 'ask', action, action === 'ask' ? 'deny' : action]);
  });

  test.each([
    'grep -r SEC',
    'grep -r --exclude=a.txt SEC .',
    'rg --hidden SEC',
    'tar cf - . | cat',
    'tar -czf - .',
    'zip -qr - .',
    'cp -r . ../copy',
    'rsync -a ./ ../copy',
    'sudo -n tar cf - .',
    'cp a.txt d.txt; FOO=1 grep -r SEC .',
  ])('holds a ban at every level when %j takes the file in with its folder', (line) => {
    const rules = { deny: ['Read(.env)'] };
    // These lines are judged but not run, so `zip`, `rsync` and `sudo` need not be installed.
    expect([verdict(line, 'bypass', rules), verdict(line, 'manual', rules)]).toEqual(['deny', 'ask']);
    expect(verdict(line, 'bypass', { ask: ['Read(.env)'] })).toBe('ask');
    // `other.env` does not exist, so this shows that the refusal above comes from finding the
    // banned file in the folder, not from the command alone.
    expect(verdict(line, 'bypass', { deny: ['Read(other.env)'] })).toBe('allow');
  });

  test('finds a banned file in a folder whose name has a dot', () => {
    execFileSync('bash', ['-ec', 'mkdir -p shop.example/a; echo SECRET > shop.example/a/key.txt'], { cwd: root, env });
    // The second rule is the control: no `other.txt` exists, so it must not hold the search back.
    // Both verdicts come before the run, which removes the new folder again.
    const verdicts = [['Read(**/key.txt)'], ['Read(**/other.txt)']].map((deny) =>
      verdict('grep -r SEC', 'bypass', { deny }),
    );
    expect([run('grep -r SEC').leaked, verdicts]).toEqual([true, ['deny', 'allow']]);
  });

  test('finds a banned file that is named whole wherever it lies', () => {
    execFileSync('bash', ['-ec', 'mkdir -p node_modules/a; echo SECRET > node_modules/a/key'], { cwd: root, env });
    // Both rules name a path in full, but only the first file exists, so the expected pair is
    // `deny` and `allow`.
    const rules = ['Read(node_modules/a/key)', 'Read(node_modules/b/key)'].map((rule) => ({ deny: [rule] }));
    const verdicts = rules.map((one) => verdict('grep -r SEC', 'bypass', one));
    expect([run('grep -r SEC').leaked, verdicts]).toEqual([true, ['deny', 'allow']]);
  });

  // Each line either leaves `.env` out or never reads it: `tar xf a.tar -C .` uses the folder only
  // as a destination, and `git log -p` has no commit that holds the file.
  test.each([
    'grep -r --exclude=.env SEC .',
    'tar --exclude=.env -cf - .',
    'rsync -av --exclude .env ./ ../copy',
    'grep -rn SEC --include="*.txt"',
    'rg SEC',
    'grep -r SEC sub',
    'cp -r sub .',
    'tar xf a.tar -C .',
    'tar czf a.tgz sub',
    'git log -p',
    'git diff -- .',
    'cat a.txt',
  ])('lets %j pass beside a ban that it does not touch', (line) => {
    expect(verdict(line, 'bypass', { deny: ['Read(.env)'] })).toBe('allow');
  });

  // In the last row the folder is made by the same line that moves it, so it cannot be found on
  // disk when the line is judged.
  test.each([
    ['mv sub/c.txt d.txt', 'allow'],
    ['mv sub .lumivane', 'ask'],
    ['mkdir -p new/skills; touch new/skills/a; mv new .lumivane', 'ask'],
  ])('takes %j for an edit only if it moves no folder', (line, action) => {
    expect(verdict(line, 'edits')).toBe(action);
  });

  test.each([
    ['read_file', { path: 'sub/c.txt' }, 'allow'],
    ['write_file', { path: 'new/deep.txt' }, 'allow'],
    ['read_file', { path: 's.lnk' }, 'ask'],
    ['read_file', { path: '~/.ssh/id' }, 'ask'],
    ['list_dir', { dir: 'out' }, 'ask'],
    ['grep', { pattern: 'x', path: 'sub/../out' }, 'ask'],
    ['glob', { pattern: 'out/*.txt' }, 'ask'],
    ['glob', { pattern: '*/../../*' }, 'ask'],
    ['write_file', { path: 'dangling' }, 'ask'],
    ['write_file', { path: 'out/new/file' }, 'ask'],
    ['edit_file', { path: 'meta/config' }, 'ask'],
  ])('judges %s of %j by its real place', (tool, input, action) => {
    // The rules allow reading and editing throughout the project, so a question here comes from
    // where the path really leads. `dangling` points to a file outside that does not exist yet,
    // and `meta/config` is the repository's own settings file, while `new/deep.txt` may be written
    // although its folder is still missing.
    const rules = { ...NO_RULES, allow: ['Edit(**)', 'Read(./**)'] };
    expect(permDecide({ mode: 'edits', root, home, windows: false, disk, rules, call: { tool, input } }).action).toBe(
      action,
    );
  });
});
