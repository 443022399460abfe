// Repositories whose settings change what git reads and writes.
import { restoresExactly } from '../../../../../tests/hub-checkpoints/turn.ts';

// Several rows hide a change from git's quick checks. In the row about the second of the index,
// '1' and '2' have equal size and a.txt and the index get equal times, so only reading the file
// shows that it differs from what was staged. The filter `tr a-z b-za` changes letters but not the
// length. Files marked assume-unchanged or skip-worktree hold a 2 that git does not report, yet
// the restore must bring it back. With `git replace`, asking for a's blob yields b's. `printf b`
// adds no line break, since the file stands for a link's target.
restoresExactly({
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
  'a link that git keeps as a file': {
    setUp: 'init; ln -s a l; commit; git config core.symlinks false; rm l; git checkout -q l',
    turn: 'printf b > l',
    plan: ['M l'],
  },
});
