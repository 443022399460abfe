// A chat's agent process: when it is replaced, its handshake, and whom its messages reach.
import { normalizePerm } from '@lumivane/ai/guard';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { KvDeps, Send, TurnRequest } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { attachKey } from '../mcp/index.ts';
import {
  createOffTurnQueue,
  devLimit,
  type OffTurnQueue,
  type Resident,
  type ResidentLaunch,
  type Residents,
} from '../resident/index.ts';
import { recordsOf, textOf } from '../streams/index.ts';
import { ACP_INIT_MS, ACP_SESSION_MS, type AcpClient, createAcpClient, redactedMessage, updateOf } from './client.ts';
import { abandonIdle, offTurn, offTurnRequest, runFollow } from './follow-on.ts';
import { type AcpMapper, createAcpMapper } from './mapper.ts';
import type { AcpMemory } from './memory.ts';
import type { AcpSession } from './settings.ts';
import { type AcpSpec, acpArgs, flagsOf } from './specs.ts';

/** What one adapter keeps while the application runs. */
export interface AcpAgent {
  spec: AcpSpec;
  memory: AcpMemory;
  conns: Residents<Conn>;
  /** The chats whose session would not open with our MCP endpoint. They go without it. */
  mcpFailed: Set<string>;
  /** By session, its options' values before the chat set any. */
  defaults: Map<string, Map<string, string>>;
}

export interface Conn extends Resident {
  agent: AcpAgent;
  root: string;
  argsKey: string;
  client: AcpClient;
  mapper: AcpMapper;
  offq: OffTurnQueue;
  /** The handshake. */
  ready: Promise<void>;
  /** The answer to `initialize`. */
  init?: JsonRecord;
  session?: AcpSession;
  /** The agent is replaying the session's history, which is neither shown again nor answered. */
  loading?: boolean;
  /** When its work in the background began, and when it last said something outside a turn. */
  bgSince?: number;
  lastOff?: number;
}

const hasOwnKey = ({ dialect: { apiKeyEnv } }: AcpSpec, { env }: KvDeps) => Boolean(apiKeyEnv && env[apiKeyEnv]);

async function handshake(conn: Conn, path: string): Promise<void> {
  const { client, deps } = conn;
  const { spec } = conn.agent;
  const { authState, cachedAuthMethod, apiKeyMethod, accountMethod, authText } = spec.dialect;
  const notSignedIn = () => Promise.reject(new Error(authText()));
  conn.init = await client.initialize(deps.version);
  conn.log('acp-init-ok');
  if ((await authState?.(path, shellEnv(deps.env, deps.loginPath, spec.env))) === 'out') await notSignedIn();
  if (cachedAuthMethod) await client.authenticate(cachedAuthMethod).catch(notSignedIn);
  const byKey = recordsOf(conn.init.authMethods).find(({ id, name }) => {
    const words = `${textOf(id)} ${textOf(name)}`;
    return apiKeyMethod.test(words) && !accountMethod.test(words);
  });
  if (byKey && hasOwnKey(spec, deps)) await client.authenticate(textOf(byKey.id)).catch(() => {});
}

function connect(resident: Resident, agent: AcpAgent, root: string, path: string, args: string[]): Conn {
  const { deps, rpc } = resident;
  const { spec } = agent;
  const limit = (usual: number) => devLimit(deps, 'KQ_CORVASH_TEST_HANDSHAKE_MS', usual);
  const conn: Conn = Object.assign(resident, {
    ...{ agent, root, argsKey: args.join(' '), ready: Promise.resolve() },
    client: createAcpClient(rpc, { initMs: limit(ACP_INIT_MS), sessMs: limit(ACP_SESSION_MS) }),
    mapper: createAcpMapper({ subscription: !hasOwnKey(spec, deps), refusalText: spec.dialect.refusalText() }),
    offq: createOffTurnQueue(resident, 'acp-offturn', (ctl, send) => runFollow(conn, ctl, send)),
  });
  deps.log(conn.sid, 'acp-spawn', conn.pid ?? 'no-pid', conn.argsKey);
  conn.ready = handshake(conn, path);
  conn.ready.catch((error) => {
    conn.log('acp-init-failed', redactedMessage(error, 160));
    // The next turn starts afresh: by then the user may have signed in.
    void conn.stop();
  });
  return conn;
}

export const attachmentOf = ({ mcpFailed }: AcpAgent, { sid, mcp }: TurnRequest) =>
  mcpFailed.has(sid) ? undefined : mcp;

/** The chat's process, or a new one. The last events of one that is replaced go to `send`. */
export function takeConn(agent: AcpAgent, deps: KvDeps, request: TurnRequest, send: Send): Conn {
  const { spec } = agent;
  const { sid, root, info, session, strictResume } = request;
  const { path = '' } = info;
  const args = acpArgs(spec, normalizePerm(deps.getPerm(sid)) === 'bypass', flagsOf(info));

  function isStale(held: Conn): boolean {
    const isOtherSession = strictResume && session !== held.session?.id;
    // Each turn's endpoint has a token of its own.
    const isOtherToken = held.mcpKey !== attachKey(attachmentOf(agent, request));
    const isSameStart = held.root === root && held.argsKey === args.join(' ');
    if (isSameStart && !(held.session && (isOtherSession || isOtherToken))) return false;
    for (const note of held.offq.drain()) held.mapper.feed(updateOf(note) ?? {}).forEach(send);
    held.mapper.abandon(tx('已中止')).forEach(send);
    return true;
  }

  const launch: ResidentLaunch<Conn> = {
    ...{ path, args, root, env: spec.env, jsonrpc: true, exitText: spec.dialect.exitedText() },
    extend: (resident) => connect(resident, agent, root, path, args),
    onIdleNote: offTurn,
    onIdleReq: (method, params) => offTurnRequest(conn, method, params),
    onExit(ended, { code, signal, spawnError }) {
      if (spawnError) ended.log('acp-spawn-failed', spawnError.slice(0, 160));
      else ended.log('acp-exit', code ?? '', signal ?? '', ended.init ? 'after-init' : 'before-init');
      if (!ended.turn) abandonIdle(ended, tx('已中止'));
    },
  };
  const conn = agent.conns.take(deps, sid, launch, isStale);
  conn.deps = deps;
  return conn;
}
