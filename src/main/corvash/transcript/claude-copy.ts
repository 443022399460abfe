import { randomUUID } from 'node:crypto';
import { cmpVersion } from '../catalog/index.ts';
import { chainOf, withPreserved } from './claude-chain.ts';
import { createNewFile } from './new-file.ts';
import { claudeSessionFile, findClaudeSession } from './paths.ts';
import { type Row, readJsonl } from './rows.ts';

const CLAUDE_AT_MIN = '2.1.330';
/** They name the account, hold whole requests, or point into the old session. */
const DROP = /^(?:api-request.*|session-owner|data-flow-records|last-prompt|derived-from)$/;

/** Whether this version can fork a session at a position while it resumes. An older one needs a copy. */
export const claudeResumeAt = (version?: string): boolean => !!version && cmpVersion(version, CLAUDE_AT_MIN) >= 0;

/** Nothing when the session has no file. */
export async function readClaudeSession(configDir: string, cwd: string, session: string): Promise<Row[] | undefined> {
  const file = findClaudeSession(configDir, cwd, session);
  return file ? withPreserved(await readJsonl(file, true)) : undefined;
}

function truncateRows(rows: Row[], head: string, sessionId: string): string[] {
  const chain = chainOf(rows);
  const kept = chain.slice(0, chain.findIndex(({ uuid }) => uuid === head) + 1);
  if (kept.length === 0) throw new Error('head not on the active chain');
  const [onChain, end] = [new Set(kept), rows.indexOf(kept.at(-1)!)];
  return rows
    .filter((row, index) => (row.uuid ? onChain.has(row) : index < end && !DROP.test(row.type ?? '')))
    .map(({ raw, j }) => (j && 'sessionId' in j ? JSON.stringify({ ...j, sessionId }) : raw));
}

/** Writes a session's rows up to `head` as a new session beside it, and gives the new id. */
export async function writeClaudeCopy(configDir: string, cwd: string, rows: Row[], head: string): Promise<string> {
  const session = randomUUID();
  const file = claudeSessionFile(configDir, cwd, session);
  await createNewFile(file, `${truncateRows(rows, head, session).join('\n')}\n`);
  return session;
}
