// The shells' own session files. They are read and new ones are added; none is ever changed.
export { type SessionTurn, turnsOf } from './claude-chain.ts';
export { claudeResumeAt, readClaudeSession, writeClaudeCopy } from './claude-copy.ts';
export { branchToken, parseBranch } from './claude-marker.ts';
export { claudeConfigDir, claudeSessionFile } from './paths.ts';
