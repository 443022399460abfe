// Git in repositories that anybody may have made: no call here runs a program that a repository names.
export { addCopy, COPIES, holdsWork, ignoredOnly, type Place, placeOf, removeCopy } from './copies.ts';
export { findGit, type GitSearch, gitEnv, isFile, winGitCandidates } from './program.ts';
export {
  type GitCtx,
  type GitRes,
  git,
  gitLine,
  gitOk,
  gitOut,
  joinZ,
  patchText,
  splitZ,
  text,
} from './run.ts';
export { type GitSettings, settingsOf } from './settings.ts';
