// A shell's calls in the words of our guard. A wrong refusal is acceptable here, a wrong allowance is not.

export { claudePermissionMode, claudeToolArgs, claudeToolName, claudeToPerm, INTERNAL_TOOLS } from './claude.ts';
export { type CodexSandbox, codexCommandToPerm, codexFileChangeToPerms, codexPolicy, unwrapShell } from './codex.ts';
export { clip, folderChange, type Gated, gated } from './gated.ts';
