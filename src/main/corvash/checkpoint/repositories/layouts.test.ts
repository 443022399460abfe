// Projects that are more, or less, than the one folder of a repository.
import { restoresExactly } from '../../../../../tests/hub-checkpoints/turn.ts';

/**
 * Only works after the row has defined `both` and committed a first version with `both 0`. Each
 * branch then writes its own value, 1 or 2, so the merge must conflict, and `|| :` lets the script
 * carry on.
 */
const CONFLICT =
  'commit; git checkout -qb other; both 1; commit; git checkout -q main; both 2; commit; git merge other || :';
/**
 * Goes after the outer `init`. Lib needs its commit before the outer one, or git would refuse to
 * add it.
 */
const SUBMODULE = 'init lib; (cd lib; put l.txt; commit); put a.txt; commit';

// Three of the shadow rows differ in the reason: one has no repository, one is ignored by its
// repository, and one has a line break in the repository's path. In `git init during the turn` the
// repository appears only after the first checkpoint, and the plan must still show the change to
// a.txt. In the conflict row app/.npmrc is in conflict too but untouched by the turn, so it is
// missing from the plan.
restoresExactly({
  'no git at all': {
    setUp: 'put doc.md; put node_modules/m.js; put .env; head -c 3000 /dev/urandom > b.bin',
    turn: 'put doc.md 2; put node_modules/m.js 2; put .env 2; : > b.bin; put n.md',
    plan: ['M b.bin', 'M doc.md', 'D n.md'],
    left: /node_modules|\.env/,
    shadow: true,
  },
  'no commit yet': { setUp: 'init; put a.txt', turn: 'rm a.txt; put b.txt', plan: ['A a.txt', 'D b.txt'] },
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
});
