// Git in repositories that anybody may have made: no call here runs a program that a repository names.
export { addCopy, COPIES, holdsWork, ignoredOnly, placeOf, removeCopy } from './copies.ts';
export { findGit, type GitSearch, gitEnv, isFile, winGitCandidates } from './program.ts';
export { git, gitLine, gitOk, gitOut, patchText, settingsOf } from './run.ts';
export { type GitCtx, type GitRes, joinZ, splitZ, text } from './start.ts';
