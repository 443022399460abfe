// Real repositories, each through a turn, its restore and the undo.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { filesOf, projectWith, sh, succeeded } from '../../../../tests/hub-checkpoints/project.ts';
import { createCheckpoints } from './service.ts';

/**
 * One row of the table. A plan line is a status letter and a path, and the letter tells what the
 * restore will do, not what the turn did: a file that the turn removed is listed as A, one that it
 * created as D. So `rm gone.txt` gives `A gone.txt`, and `ln -s a.txt link` gives `D link`. The
 * lines are compared in order, and their paths start at the project folder.
 */
interface Case {
  /**
   * Builds the project before the first checkpoint. Whatever it leaves, committed, staged or
   * neither, is the state that the restore has to reach.
   */
  setUp: string;
  /** Runs in the project. */
  turn: string;
  /** What the plan announces. */
  plan: string[];
  /** The project, when it is not the top folder. */
  folder?: string;
  /** These stay as the turn left them. */
  left?: RegExp;
  /**
   * Compared with toBe, so a row without it demands that begin reports no shadow at all. Being
   * inside a repository does not rule it out: a project that the repository ignores sets it too.
   */
  shadow?: true;
  /**
   * Read through `!!`, so a row without it demands false. The row that deletes `sub/.git` during
   * the turn leaves it out, as by the time of the plan no nested repository remains there.
   */
  nested?: true;
  /** The turn itself runs git. */
  movesGit?: true;
}

/**
 * Needs a shell function `both`, defined by the row before this is inserted, that writes its
 * argument to the files in question. The merge stops with conflicts and a failing exit code, which
 * `|| :` swallows so that the script goes on with the merge still open.
 */
const CONFLICT =
  'commit; git checkout -qb other; both 1; commit; git checkout -q main; both 2; commit; git merge other || :';
/**
 * The parentheses keep `cd lib` in a subshell, so a.txt and the second commit belong to the outer
 * repository. The inner commit has to come first, because git cannot record a repository without a
 * commit as a submodule.
 */
const SUBMODULE = 'init lib; (cd lib; put l.txt; commit); put a.txt; commit';

/**
 * The numbers are chosen against the limits of `service`: 9000 bytes is over maxFileBytes of 5000,
 * and so is `seq 2000`, with 18 + 270 + 3600 + 5005 = 8893 bytes. The sparse checkout commits 41
 * files, more than maxFiles of 30, but keeps only in/a in the working tree. A doubled backslash
 * reaches the script as a single one, while the single one in `folder` and `plan` is a real line
 * break, which must match the shell's `$'a\nb'`.
 */
const cases: Record<string, Case> = {
  'staged, unstaged, untracked and ignored files': {
    setUp: `init; put a.txt; put gone.txt; put staged.txt; put .gitignore '*.log'; commit; put a.txt 2; git stash -q
      put a.txt unstaged; put staged.txt 2; git add staged.txt; git rm -q --cached gone.txt; put own.txt; put x.log`,
    turn: 'put a.txt 3; chmod +x a.txt; rm gone.txt own.txt; put new/deep/n.txt; ln -s a.txt link; put x.log 2',
    plan: ['M a.txt', 'A gone.txt', 'D link', 'D new/deep/n.txt', 'A own.txt'],
    left: /\.log$/,
  },
  'no git at all': {
    setUp: 'put doc.md; put node_modules/m.js; put .env; head -c 3000 /dev/urandom > b.bin',
    turn: 'put doc.md 2; put node_modules/m.js 2; put .env 2; : > b.bin; put n.md',
    plan: ['M b.bin', 'M doc.md', 'D n.md'],
    left: /node_modules|\.env/,
    shadow: true,
  },
  'no commit yet': { setUp: 'init; put a.txt', turn: 'rm a.txt; put b.txt', plan: ['A a.txt', 'D b.txt'] },
  'SHA-256': { setUp: 'init --object-format=sha256; put a.txt; commit', turn: 'put a.txt 2', plan: ['M a.txt'] },
  'a split index': {
    setUp: 'init; git config core.splitIndex true; put a.txt; put b.txt; commit',
    turn: 'put a.txt 2',
    plan: ['M a.txt'],
  },
  'filters, also one that keeps the size and one that is not installed': {
    setUp: `init; git config filter.long.clean 'sed s/^/ENC/'; git config filter.same.clean 'tr a-z b-za'
      put .gitattributes '*.l filter=long\\n*.s filter=same\\n*.m filter=missing'; put a.l; put a.s; commit; put a.m
      git config filter.missing.clean nowhere; git config filter.missing.required true`,
    turn: 'put a.l 2; put a.s 2; put a.m 2',
    plan: ['M a.l', 'M a.m', 'M a.s'],
  },
  autocrlf: {
    setUp: "init; git config core.autocrlf true; put crlf.txt 'a\\r\\nb\\r'; put lf.txt 'a\\nb'; commit",
    turn: 'put crlf.txt 2; put lf.txt 2',
    plan: ['M crlf.txt', 'M lf.txt'],
  },
  'line ends by attribute, which the turn changes': {
    setUp: "init; put .gitattributes '*.bat text eol=crlf'; put a.bat 'a\\r'; put sub/b.txt; commit",
    turn: "put .gitattributes '#'; put sub/.gitattributes '*.txt text eol=crlf'; put a.bat 2; put sub/b.txt '2\\r'; commit",
    plan: ['M .gitattributes', 'M a.bat', 'D sub/.gitattributes', 'M sub/b.txt'],
    movesGit: true,
  },
  'bytes that an attribute would change': {
    setUp: `init; put .gitattributes '*.png text\\n*.auto text=auto\\n*.bat eol=crlf\\n*.id ident'; put a.auto 'a\\r'
      put lf.bat; put a.id '$Id: mine $'; commit; put a.png '\\0\\r\\n\\r'; put ends.auto a
      echo '*.wide working-tree-encoding=UTF-16' >> .gitattributes; put a.wide`,
    turn: "put a.png '\\0\\r'; put a.auto '2\\r\\n3'; put ends.auto 'a\\r'; rm lf.bat a.id a.wide",
    plan: ['M a.auto', 'A a.id', 'M a.png', 'A a.wide', 'M ends.auto', 'A lf.bat'],
  },
  'conversions that are no longer set, and a converted file that is tracked but ignored': {
    setUp: `init; git config core.autocrlf true; git config filter.f.clean 'sed s/^/ENC/'; put .gitattributes '*.l filter=f'
      put a.l; put crlf 'a\\r'; commit; git config --unset core.autocrlf; put .gitignore '*.l'`,
    turn: 'put a.l 2; put crlf 2',
    plan: ['M a.l', 'M crlf'],
  },
  'an object that the repository replaces': {
    setUp: 'init; put a; put b; commit; git replace $(git rev-parse HEAD:a HEAD:b)',
    turn: 'put a 2',
    plan: ['M a'],
  },
  'an edit in the second in which the index was written': {
    setUp: `init; git config core.trustctime false; put a.txt 1; touch -d @1700000000 a.txt; git add a.txt
      put a.txt 2; touch -d @1700000000 a.txt .git/index`,
    turn: 'put a.txt longer',
    plan: ['M a.txt'],
  },
  'files that git was told to pass over': {
    setUp:
      'init; put a; put b; commit; git update-index --assume-unchanged a; git update-index --skip-worktree b; put a 2; put b 2',
    turn: 'put a 33; put b 33',
    plan: ['M a', 'M b'],
  },
  'ignored files that the turn lays bare': {
    setUp: "init; put .gitignore 'local.db\\ndata/'; commit; put local.db; put data/x/y.csv; init sub; put sub/s.txt",
    turn: 'put .gitignore other; rm -rf sub/.git',
    plan: ['M .gitignore'],
  },
  'a folder left with only ignored files, and a tracked file that matches': {
    setUp: "init; put src/a.py; put kept.pyc; commit; put .gitignore '*.pyc'; put src/a.pyc",
    turn: 'rm src/a.py kept.pyc',
    plan: ['A kept.pyc', 'A src/a.py'],
  },
  'files over the size limit, before or after': {
    setUp: 'init; put grows; put a; commit; head -c 9000 /dev/zero > shrinks',
    turn: 'put shrinks; head -c 9000 /dev/zero > grows; put a 2',
    plan: ['M a'],
    left: /grows|shrinks/,
  },
  'files that no snapshot holds, which the turn moves, packs, copies and edits': {
    setUp: `init; put .gitignore 'data/\\n*.db\\n.env'; put a; put b; put .npmrc 'of git'; commit; put data/run.csv; put data/in/two; put .env
      put old.db; put cert.pem 'a secret of some length'; seq 2000 > trace; touch -d yesterday .env data/run.csv trace`,
    turn: `mkdir dataset; mv data/run.csv dataset; cp data/in/two dataset; rm -r data; mv .env settings.txt; mv old.db a
      cp cert.pem c.txt; rm cert.pem; echo more >> c.txt; gzip trace; mv .npmrc npm; put b 2; put new; mkdir x; cp b x/copy`,
    plan: ['M b', 'D new', 'D x/copy'],
    left: /^(data|\.env|old|cert|trace|settings|a$|\.?npm|c\.txt)/,
  },
  'a dirty submodule and a nested repository': {
    setUp: `init; ${SUBMODULE}; init nested; put nested/n.txt`,
    turn: 'put a.txt 2; put lib/l.txt 2; put nested/n.txt 2',
    plan: ['M a.txt'],
    left: /^(lib|nested)\//,
    nested: true,
  },
  'a submodule that is not checked out': {
    setUp: `init; ${SUBMODULE}; rm -rf lib; mkdir lib`,
    turn: 'put a.txt 2',
    plan: ['M a.txt'],
  },
  'files, folders and links that swap places': {
    setUp: 'init; put f; put d/x; put e/x; put t/x; put empty; ln -s f l; commit',
    turn: 'rm -r f d e l empty; put f/x; put d; ln -s t e; put l; mkdir empty',
    plan: ['D d', 'A d/x', 'D e', 'A e/x', 'A empty', 'A f', 'D f/x', 'T l'],
  },
  'a link that git keeps as a file': {
    setUp: 'init; ln -s a l; commit; git config core.symlinks false; rm l; git checkout -q l',
    turn: 'printf b > l',
    plan: ['M l'],
  },
  'a pipe in the place of a file': {
    setUp: 'init; put a; put p; commit',
    turn: 'put a 2; rm p; mkfifo p',
    plan: ['M a', 'A p'],
  },
  'a conflict, also in a protected file and outside the project': {
    setUp: `init; both() { put app/a.txt $1; put app/.npmrc $1; put other.txt $1; }; both 0; ${CONFLICT}`,
    folder: 'app',
    turn: 'put a.txt solved; put n.txt; put ../other.txt 3',
    plan: ['M a.txt', 'D n.txt'],
    left: /^other/,
  },
  'a sparse checkout': {
    setUp: 'init; put in/a; for n in $(seq 40); do put out/$n; done; commit; git sparse-checkout set --sparse-index in',
    turn: 'put in/a 2',
    plan: ['M in/a'],
  },
  'a project that its repository ignores': {
    setUp: "init; put .gitignore '*'; put work/site/a.txt",
    folder: 'work/site',
    turn: 'put a.txt 2',
    plan: ['M a.txt'],
    shadow: true,
  },
  'a line break in the path of the repository': {
    setUp: "init $'a\\nb'; cd $'a\\nb'; put a.txt; commit",
    folder: 'a\nb',
    turn: 'put a.txt 2',
    plan: ['M a.txt'],
    shadow: true,
  },
  'a linked working tree': {
    setUp: 'init first; cd first; put a.txt; commit; git worktree add -q ../second',
    folder: 'second',
    turn: 'put a.txt 2',
    plan: ['M a.txt'],
  },
  'git init during the turn': {
    setUp: 'put a.txt',
    turn: 'put a.txt 2; init; commit',
    plan: ['M a.txt'],
    shadow: true,
    movesGit: true,
  },
  'names that differ only in case': {
    setUp: 'init; put Read.md; put D/x; put both; commit',
    turn: 'mv Read.md READ.md; mv D d; put BOTH',
    plan: ['D BOTH', 'A D/x', 'D READ.md', 'A Read.md', 'D d/x'],
  },
  'odd names': {
    setUp: `init; mkdir '[x] y'; cd '[x] y'; for name in ./-rf ':(top)*' $'a\\nb' 笔记 ${'n'.repeat(250)}; do put "$name"; done; cd ..; commit`,
    folder: '[x] y',
    turn: 'for name in ./*; do put "$name" 2; done',
    plan: ['M -rf', 'M :(top)*', 'M a\nb', `M ${'n'.repeat(250)}`, 'M 笔记'],
  },
};

/**
 * Every call gets a shadow folder of its own, so rows that run side by side share no snapshots.
 * The limits are low enough for a short script to pass them, and the time budget is well below the
 * test's timeout of 240 seconds.
 */
const service = () =>
  createCheckpoints({
    shadowDir: folderWith(),
    running: () => false,
    others: () => [],
    limits: { maxFiles: 30, maxFileBytes: 5000 },
    budgetMs: 100_000,
  });

/** All of the repository that is the user's own. */
const gitStateOf = (root: string) =>
  sh(
    root,
    `cd "$(git rev-parse --absolute-git-dir 2>/dev/null)" && test -e HEAD || exit 0
    cat HEAD; cksum index config 2>&1 || :; git for-each-ref | grep -v refs/lumivane/ || :`,
  );

/**
 * Called with opposite tests on two listings, so that together they give each path from exactly
 * one side.
 */
const pick = (files: Record<string, string>, keeps: (path: string) => boolean) =>
  Object.fromEntries(Object.entries(files).filter(([path]) => keeps(path)));

// The rows overlap in time, so each takes `expect` from its own test context, as vitest advises
// for concurrent tests.
describe.concurrent('a turn is restored and brought back exactly', { timeout: 240_000 }, () => {
  it.for(Object.entries(cases))('%s', async ([, each], { expect }) => {
    const top = projectWith(each.setUp);
    // Checkpoints work on `root`, but the listings are taken from `top`. A restore that strayed
    // outside the project folder would show up there.
    const root = join(top, each.folder ?? '');
    const checkpoints = service();
    const before = filesOf(top);
    // Taken before begin, so that a change made by any later checkpoint call is noticed. Without a
    // repository the script finds no HEAD and prints nothing, which makes the state an empty
    // string. In a linked working tree it reads that tree's own HEAD and index.
    let gitState = gitStateOf(root);
    const hadGit = existsSync(join(root, '.git'));

    expect(succeeded(await checkpoints.begin('chat', root)).shadow).toBe(each.shadow);
    // A project without git must not gain a `.git` from its first checkpoint.
    expect(existsSync(join(root, '.git'))).toBe(hadGit);
    sh(root, each.turn);
    // The turn's own commits and index changes are legitimate, so the state is read again after
    // them. The comparison at the end then covers only what the service did.
    if (each.movesGit) gitState = gitStateOf(root);
    const after = filesOf(top);
    succeeded(await checkpoints.end('chat', root));

    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    // The order is that of the bytes in the path, capitals first: D/x, READ.md, Read.md, d/x.
    expect(plan.files.map(({ status, path }) => `${status} ${path}`)).toEqual(each.plan);
    expect(plan).toMatchObject({ foreign: [], nested: !!each.nested, truncated: false });
    // Git writes a change of type as a deletion and a creation, so a T line counts twice. The row
    // with swapped files, folders and links has 8 lines, one of them T, and so 9 sections in the
    // patch.
    expect(plan.patch.match(/^diff --git/gm)).toHaveLength(
      each.plan.length + each.plan.filter((line) => line[0] === 'T').length,
    );
    // Making a plan must leave the files alone; only the restore may write.
    expect(filesOf(top)).toEqual(after);

    const { undo } = succeeded(await checkpoints.restore('chat', root, plan.token));
    // These patterns see paths from `top`, unlike the plan's: with the folder app, `^other` means
    // the other.txt beside it.
    const isLeft = (path: string) => !!each.left?.test(path);
    // The expected state is the old one, except for paths in `left`, which are as the turn left
    // them. This works both ways: old.db, which the turn moved away, is not expected back, and
    // settings.txt, which it made, is expected to stay.
    expect(filesOf(top)).toEqual({ ...pick(before, (path) => !isLeft(path)), ...pick(after, isLeft) });

    succeeded(await checkpoints.undo('chat', root, undo));
    expect(filesOf(top)).toEqual(after);
    // Restore and undo together must leave HEAD, index, config and refs as they were, apart from
    // refs under refs/lumivane/.
    expect(gitStateOf(root)).toBe(gitState);
  });

  // The three places are the main working tree, a folder within it, and a linked working tree
  // beside it.
  it.for(['.', 'app', '../linked'])(
    'with programs that were set between checkpoints, in %s',
    async (at, { expect }) => {
      const marks = folderWith();
      const top = projectWith(`init main; cd main; git config extensions.worktreeConfig true; put a.txt; put app/a.txt
      commit; git worktree add -q ../linked`);
      const root = join(top, 'main', at);
      const checkpoints = service();
      // One full round before the filter exists. The same service is used again afterwards, so
      // anything it kept from this round about the settings would be out of date.
      succeeded(await checkpoints.begin('chat', root));
      succeeded(await checkpoints.end('chat', root));
      sh(
        root,
        `git config --worktree filter.x.clean 'touch ${marks}/ran; cat'; put .gitattributes '* filter=x'; put a.txt 2`,
      );
      succeeded(await checkpoints.begin('chat', root));
      expect(readdirSync(marks)).toEqual([]);
      // The counter-check: plain git does run the filter here, so the empty folder above shows
      // that the checkpoint avoided it and not that the filter was set up wrongly.
      sh(root, 'git hash-object a.txt');
      expect(readdirSync(marks)).toEqual(['ran']);
    },
  );

  it('in a hostile repository, which gets none of its programs run', async ({ expect }) => {
    const marks = folderWith();
    // The commits come before the traps, so the set-up itself leaves no marks. `trap` is a
    // function that hides the shell's builtin; it sets a key to a command that creates a file of
    // that key's name in `marks` and then fails. Some names are awkward on purpose, such as the
    // filter `x=y` with an equals sign. The last line sets a trap in lib's own config and leaves
    // l.txt changed, so a status there has a reason to run it.
    const root = projectWith(`init; init lib; (cd lib; put .gitattributes '* filter=inner'; put l.txt 1; commit)
      put .gitattributes '*.a filter=x=y text\\n*.b filter=plain diff=shown text\\n*.c filter=long'
      for name in 1.a 1.b 1.c; do put $name 1; done; put lost.txt; commit
      trap() { git config "$1" "touch ${marks}/$2; false # z.clean "; }
      for key in filter.x=y.{clean,smudge} filter.plain.{clean,smudge} filter.long.process core.fsmonitor \\
        diff.shown.textconv diff.external gpg.program remote.origin.uploadpack; do trap $key $key; done
      git config commit.gpgsign true; git config remote.origin.url .; git config remote.origin.promisor true
      git config extensions.partialClone origin; git config diff.submodule diff
      for hook in post-index-change reference-transaction pre-commit post-commit post-checkout; do
        put .git/hooks/$hook "#!/bin/sh\\ntouch ${marks}/$hook"; chmod +x .git/hooks/$hook; done
      cd lib; trap filter.inner.clean inner; put l.txt 2`);
    const checkpoints = service();
    const before = filesOf(root);
    succeeded(await checkpoints.begin('chat', root));
    sh(root, 'for name in 1.a 1.b 1.c; do put $name 2; done');
    succeeded(await checkpoints.end('chat', root));
    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    succeeded(await checkpoints.restore('chat', root, plan.token));
    expect(filesOf(root)).toEqual(before);

    // Removes the file and its loose object; sed turns the hash into a path by putting a slash
    // after its first two characters. With the remote marked as a promisor, git would now try to
    // fetch the content, and that would start the trapped uploadpack.
    sh(root, 'rm lost.txt .git/objects/$(git rev-parse HEAD:lost.txt | sed "s,..,&/,")');
    const { token } = succeeded(await checkpoints.plan('chat', root, '1'));
    // The content is gone, so the restore has to fail, and to report that it recovered, instead of
    // fetching.
    expect(await checkpoints.restore('chat', root, token)).toMatchObject({ reason: 'git', recovered: true });
    expect(readdirSync(marks)).toEqual([]);

    // Plain git springs three of the traps: the fetch of the lost object, the filter of 1.a, and
    // the one in lib. `|| :` is there because the first command fails.
    sh(root, 'git cat-file -p HEAD:lost.txt || :; git hash-object 1.a; cd lib; git status');
    expect(readdirSync(marks)).toEqual(
      expect.arrayContaining(['filter.x=y.clean', 'inner', 'remote.origin.uploadpack']),
    );
  });
});
