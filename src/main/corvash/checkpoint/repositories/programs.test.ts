// Repositories that name programs to run.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { filesOf, projectBeside, shBeside, succeeded } from '../../../../../tests/hub-checkpoints/project.ts';
import { checkpointService } from '../../../../../tests/hub-checkpoints/turn.ts';

// The traps are programs that leave a file in `marks` when they run. Each test first demands an
// empty folder after the checkpoint calls, then lets plain git loose on the same project to prove
// that the traps work.
describe.concurrent('checkpoints run none of the programs', { timeout: 240_000 }, () => {
  it.for(['.', 'app', '../linked'])(
    'with programs that were set between checkpoints, in %s',
    async (at, { expect }) => {
      const marks = folderWith();
      const top =
        await projectBeside(`init main; cd main; git config extensions.worktreeConfig true; put a.txt; put app/a.txt
      commit; git worktree add -q ../linked`);
      // Joined to main, `../linked` leads to the second working tree. `git config --worktree`
      // needs the extension set above once there is more than one tree, and then sets the filter
      // for this tree alone.
      const root = join(top, 'main', at);
      const checkpoints = checkpointService();
      succeeded(await checkpoints.begin('chat', root));
      succeeded(await checkpoints.end('chat', root));
      await shBeside(
        root,
        `git config --worktree filter.x.clean 'touch ${marks}/ran; cat'; put .gitattributes '* filter=x'; put a.txt 2`,
      );
      // The filter came after the first round, so this begin has to take note of settings that
      // were not there when the service first saw the project.
      succeeded(await checkpoints.begin('chat', root));
      expect(readdirSync(marks)).toEqual([]);
      await shBeside(root, 'git hash-object a.txt');
      expect(readdirSync(marks)).toEqual(['ran']);
    },
  );

  it('in a hostile repository, which gets none of its programs run', async ({ expect }) => {
    // Set up in an order that keeps `marks` empty: first the commits, then the filters, drivers
    // and hooks.
    const marks = folderWith();
    const root = await projectBeside(`init; init lib; (cd lib; put .gitattributes '* filter=inner'; put l.txt 1; commit)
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
    const checkpoints = checkpointService();
    const before = filesOf(root);
    succeeded(await checkpoints.begin('chat', root));
    await shBeside(root, 'for name in 1.a 1.b 1.c; do put $name 2; done');
    succeeded(await checkpoints.end('chat', root));
    const plan = succeeded(await checkpoints.plan('chat', root, '1'));
    succeeded(await checkpoints.restore('chat', root, plan.token));
    expect(filesOf(root)).toEqual(before);

    // Without its loose object, lost.txt can be had only from the promised remote, whose
    // uploadpack is trapped.
    await shBeside(root, 'rm lost.txt .git/objects/$(git rev-parse HEAD:lost.txt | sed "s,..,&/,")');
    const { token, foreign } = succeeded(await checkpoints.plan('chat', root, '1'));
    // The plan's foreign paths go back along with its token. The failure that is expected is
    // git's, over the unreadable content.
    expect(await checkpoints.restore('chat', root, token, undefined, foreign)).toMatchObject({
      reason: 'git',
      recovered: true,
    });
    expect(readdirSync(marks)).toEqual([]);

    await shBeside(root, 'git cat-file -p HEAD:lost.txt || :; git hash-object 1.a; cd lib; git status');
    // Uses arrayContaining, as only these three marks are required and plain git may leave others.
    expect(readdirSync(marks)).toEqual(
      expect.arrayContaining(['filter.x=y.clean', 'inner', 'remote.origin.uploadpack']),
    );
  });
});
