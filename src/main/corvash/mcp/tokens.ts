// A token stands for a grant, which can never be widened. Only its hash is kept.
import { AsyncResource } from 'node:async_hooks';
import { createHash, createHmac, randomBytes } from 'node:crypto';
import type { McpGrant } from '../turns/index.ts';
import type { ProjectMcpTool } from './ports.ts';

const DEFAULT_WRITE_LIMIT = 200;
/** A backstop: a token is revoked when its turn ends. */
const TOKEN_MAX_AGE_MS = 6 * 3_600_000;

export type TokenGrant = Pick<McpGrant, 'sid' | 'cwd'> & Partial<McpGrant> & { projectTools?: ProjectMcpTool[] };

export interface ResolvedGrant extends Pick<TokenGrant, 'sid' | 'cwd' | 'projectTools'> {
  /** Without it every tool is allowed. */
  tools?: ReadonlySet<string>;
  writeLimit: number;
  asked: McpGrant['asked'];
}

/** Who sent a request. */
export interface Caller {
  /** The token's hash. */
  id: string;
  grant: ResolvedGrant;
  /** Runs something as part of the turn that the token was issued for. */
  inTurn<Result>(run: () => Result): Result;
}

export type Tokens = ReturnType<typeof createTokens>;

const idOf = (token: string) => createHash('sha256').update(token).digest('hex');

export function createTokens(now: () => number = Date.now) {
  const entries = new Map<string, Omit<Caller, 'id'> & { writes: number; expires: number }>();
  const secret = randomBytes(32);

  function live(id: string) {
    const entry = entries.get(id);
    if (entry && entry.expires > now()) return entry;
    entries.delete(id);
    return undefined;
  }

  function issue(wanted: TokenGrant) {
    const { sid, cwd, tools, projectTools, writeLimit = DEFAULT_WRITE_LIMIT, asked = 'server' } = wanted;
    const bytes = wanted.recurs
      ? createHmac('sha256', secret).update(JSON.stringify(wanted)).digest()
      : randomBytes(32);
    const token = bytes.toString('base64url');
    const id = idOf(token);
    const grant = {
      ...{ sid, cwd, asked, writeLimit: Math.max(0, Math.trunc(writeLimit) || 0) },
      ...(tools && { tools: new Set(tools) }),
      ...(projectTools && { projectTools: [...projectTools] }),
    };
    const inTurn = AsyncResource.bind(<Result>(run: () => Result) => run());
    const entry = { grant, inTurn, writes: 0, expires: now() + TOKEN_MAX_AGE_MS };
    entries.set(id, entry);
    return { token, id, revoke: () => void (entries.get(id) === entry && entries.delete(id)) };
  }

  return {
    issue,

    lookup(authorization = ''): Caller | undefined {
      const token = /^Bearer ([\w-]{20,200})$/.exec(authorization)?.[1];
      if (!token) return undefined;
      const id = idOf(token);
      const entry = live(id);
      return entry && { id, grant: entry.grant, inTurn: entry.inTurn };
    },

    /** False when the budget is used up or the token is dead. */
    takeWrite(id: string): boolean {
      const entry = live(id);
      if (!entry || entry.writes >= entry.grant.writeLimit) return false;
      entry.writes++;
      return true;
    },

    /** A further token that may do no more than this one. */
    narrow(id: string, wanted: Pick<TokenGrant, 'tools' | 'writeLimit' | 'asked'>) {
      const old = live(id)?.grant;
      if (!old) return undefined;
      return issue({
        ...old,
        tools: wanted.tools?.filter((name) => old.tools?.has(name) ?? true) ?? (old.tools && [...old.tools]),
        writeLimit: Math.min(old.writeLimit, wanted.writeLimit ?? old.writeLimit),
        asked: wanted.asked === 'server' ? 'server' : old.asked,
      });
    },

    revokeSid(sid: string): void {
      for (const [id, { grant }] of entries) if (grant.sid === sid) entries.delete(id);
    },
    revokeAll: () => entries.clear(),
    size: () => entries.size,
  };
}
