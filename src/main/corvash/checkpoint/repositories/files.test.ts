// Every kind of file, and what a turn can do to it.
import { restoresExactly } from '../../../../../tests/hub-checkpoints/turn.ts';

// The delicate rows are those where files share a modification time. In one, `touch -d yesterday`
// gives three files the same time before they are moved, packed or copied, so the time alone does
// not tell which new file came from which old one. In the other, cert.pem takes the time of notes,
// which the turn renames to told. There the plan has `A notes` but no `D told`: the restore brings
// notes back and told stays beside it, as do c.txt and the loss of cert.pem. Only files listed as
// D, such as new, are removed.
restoresExactly({
  'staged, unstaged, untracked and ignored files': {
    setUp: `init; put a.txt; put gone.txt; put staged.txt; put .gitignore '*.log'; commit; put a.txt 2; git stash -q
      put a.txt unstaged; put staged.txt 2; git add staged.txt; git rm -q --cached gone.txt; put own.txt; put x.log`,
    turn: 'put a.txt 3; chmod +x a.txt; rm gone.txt own.txt; put new/deep/n.txt; ln -s a.txt link; put x.log 2',
    plan: ['M a.txt', 'A gone.txt', 'D link', 'D new/deep/n.txt', 'A own.txt'],
    left: /\.log$/,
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
  'files of one time that no snapshot holds, of which one is moved, one packed and one copied': {
    setUp: `init; put .gitignore '*.db'; put a; commit; put one.db; put two.db; put cert.pem 'a secret of some length'
      touch -d yesterday one.db two.db cert.pem`,
    turn: 'mv one.db one; gzip -c two.db > two; touch -r two.db two; rm two.db; cp cert.pem c.txt; rm cert.pem; echo more >> c.txt; put new',
    plan: ['D new'],
    left: /^(one|two|cert|c\.txt)/,
  },
  'a secret that is copied beside the renaming of another file of its time': {
    setUp: "init; put notes; commit; put cert.pem 'a secret of some length'; touch -r notes cert.pem",
    turn: 'mv notes told; cp cert.pem c.txt; rm cert.pem; echo more >> c.txt; put new',
    plan: ['D new', 'A notes'],
    left: /^(told|cert|c\.txt)/,
  },
  'files, folders and links that swap places': {
    setUp: 'init; put f; put d/x; put e/x; put t/x; put empty; ln -s f l; commit',
    turn: 'rm -r f d e l empty; put f/x; put d; ln -s t e; put l; mkdir empty',
    plan: ['D d', 'A d/x', 'D e', 'A e/x', 'A empty', 'A f', 'D f/x', 'T l'],
  },
  'a pipe in the place of a file': {
    setUp: 'init; put a; put p; commit',
    turn: 'put a 2; rm p; mkfifo p',
    plan: ['M a', 'A p'],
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
});
