// The shells' own session files. They are read and new ones are added; none is ever changed.
export { type SessionTurn, turnsOf } from './claude-chain.ts';
export { claudeResumeAt, readClaudeSession, writeClaudeCopy } from './claude-copy.ts';
export { readClaudeHistoryFile } from './claude-history.ts';
export { branchToken, parseBranch } from './claude-marker.ts';
export { writeClaudeSession } from './claude-writer.ts';
export { readCodexHistoryFile } from './codex-reading.ts';
export { injectViaRpc, writeCodexRollout } from './codex-writer.ts';
export { AlreadyExists, holds, sweepUnfinished } from './new-file.ts';
export { claudeConfigDir, claudeSessionFile, codexHome, findClaudeSession, SESSION_ID } from './paths.ts';
