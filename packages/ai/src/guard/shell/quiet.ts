import { invocationsOf, wordSet } from './facts.ts';
import { printsKeptFiles } from './read-only.ts';

/** They print names, numbers and their own arguments, and never what stands in a file. */
const QUIET =
  wordSet(`ls dir pwd cd pushd popd mkdir md rmdir rd touch cp copy mv move rm del ln chmod echo true false test [
  basename dirname realpath stat du df which where whoami id uname date wc sleep find md5sum sha1sum sha256sum shasum
  get-childitem get-location set-location new-item copy-item move-item remove-item test-path get-date get-filehash`);
const QUIET_GIT = wordSet('status init add mv rm commit branch checkout switch restore rev-parse ls-files');

/** Whether a command tells nothing that others have written, but names of files. */
export function printsNoFile(command: string): boolean {
  const { invocations, opaque, literal } = invocationsOf(command, false);
  return (
    !opaque &&
    literal &&
    invocations.every(({ name, args }) =>
      name === 'git' ? QUIET_GIT.has(args[0] ?? '') && !printsKeptFiles(args) : QUIET.has(name),
    )
  );
}
