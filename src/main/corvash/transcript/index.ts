// The shells' own session files. They are read and new ones are added; none is ever changed.
export { type SessionTurn, turnsOf } from './claude-chain.ts';
export { claudeResumeAt, readClaudeSession, writeClaudeCopy } from './claude-copy.ts';
export { readClaudeHistoryFile } from './claude-history.ts';
export { branchToken, parseBranch } from './claude-marker.ts';
export { writeClaudeSession } from './claude-writer.ts';
export { findRolloutAny, readCodexTurns } from './codex-rollouts.ts';
export { AlreadyExists } from './new-file.ts';
export { claudeConfigDir, claudeSessionFile, codexHome } from './paths.ts';
