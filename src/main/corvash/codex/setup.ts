// Opens a turn's thread, and tells the user why a turn could not begin.
import { errorText } from '@lumivane/ai/subagents';
import type { KvEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { TurnRequest } from '../adapter/index.ts';
import { classifyAcpStart } from '../errors/index.ts';
import { redactOutput } from '../secrets/index.ts';
import { isRpcTimeout } from '../streams/index.ts';
import { type Conn, handshakeLimit } from './connection.ts';
import { codexThreadBase, codexThreadOpts, modelOf, type Policy } from './params.ts';
import type { OpenedThread } from './protocol.ts';
import { ResumeError, resumeFailStreak, resumeThread } from './resume.ts';
import { codexError } from './stream/index.ts';
import { lookAround, lookingOnly } from './unasked.ts';

/**
 * It is tested on the redacted message. The word boundaries let 401 match on its own but not
 * inside a longer number such as 14012.
 */
const SIGNED_OUT = /unauthori[sz]ed|not logged in|\b401\b/i;

export const strangeAnswer = (method: string): Error => new Error(tx('看不懂 Codex 对 {method} 的回答', { method }));

/** A thread stays loaded on its process, and its own settings are not sent again. */
export async function openThread(conn: Conn, { root, session, strictResume, cfg, mcp }: TurnRequest, policy: Policy) {
  if (conn.thread && conn.thread.id === session) return conn.thread;
  // Cleared before the first await, so that an open that fails leaves no old thread behind for the
  // check above to hand out.
  conn.thread = undefined;
  const options = codexThreadOpts(cfg, mcp);
  if (conn.deps.delegatedReadOnly?.(conn.sid)) {
    const { servers, features } = await lookingOnly(conn.call, root);
    // Object() turns a missing server map into an empty object, which can be spread. Attached
    // servers come last and win over a server of the same name from lookingOnly.
    const attached = Object(mcp?.config?.mcp_servers);
    options.config = { ...options.config, ...features, mcp_servers: { ...servers, ...attached } };
  }
  const base = codexThreadBase({ root, model: cfg.model }, policy, options);
  const answer = session
    ? await resumeThread(conn.call, session, base)
    : await conn.call<OpenedThread>('thread/start', { ...base, serviceName: 'lumivane' });
  const id = answer?.thread?.id;
  // Without an id no later call could name the thread, so the error names the method that was
  // really called.
  if (typeof id !== 'string' || !id) throw strangeAnswer(session ? 'thread/resume' : 'thread/start');
  // Without strictResume another id is accepted. With it the throw comes before the thread is
  // stored, and a request without a session fails too.
  if (strictResume && id !== session) throw new Error(tx('找不到这段会话'));

  const thread = {
    id,
    model: modelOf(answer),
    tier: base.serviceTier ?? (session && 'unknown'),
    ...lookAround(conn, root, answer, mcp),
  };
  // Stored only after all checks have passed, so the shortcut at the top can rely on its id.
  conn.thread = thread;
  return thread;
}

const failure = (...lines: string[]): KvEvent => ({ type: 'error', message: lines.filter(Boolean).join('\n') });

/**
 * The order of the checks matters. A strict resume keeps the session whatever the kind of failure,
 * and a signed-out user is told so before the streak is counted, so that failure does not bring
 * the session closer to being abandoned. An event with an empty session id goes ahead of each
 * message that says a new session was begun.
 */
export function setupFailure(conn: Conn, error: unknown, streaks: Map<string, number>, isStrict?: boolean): KvEvent[] {
  const message = redactOutput(errorText(error));
  const kind = error instanceof ResumeError && error.kind;
  const kept = failure(tx('续接这段会话失败，会话已保留'), message);
  const givenUp: KvEvent = { type: 'harness_session', shell: 'codex', id: '' };
  if (kind && isStrict) return [kept];
  if (kind === 'lost') return [givenUp, failure(tx('找不到这段会话，已开始新的'))];
  if (kind === 'provider') return [failure(tx('这段会话用的模型服务已不在 Codex 配置里，请恢复配置后再续'))];
  if (SIGNED_OUT.test(message)) return [{ type: 'error', ...codexError({ message, codexErrorInfo: 'unauthorized' }) }];
  if (kind) {
    const { abandon } = resumeFailStreak(streaks, conn.sid, kind);
    return abandon ? [givenUp, failure(tx('续接这段会话连续失败，已开始新的'), message)] : [kept];
  }
  // Only a timeout of the handshake gets the special message; any other error is shown as it is,
  // with the tail of stderr below it.
  if (!isRpcTimeout(error) || !message.startsWith('initialize')) return [failure(message, conn.stderrTail())];
  // Milliseconds are rounded up to whole seconds, so a limit of 1500 reads as 2.
  const hung = { detail: message, stderr: conn.stderrTail(), secs: Math.ceil(handshakeLimit(conn.deps) / 1000) };
  return [{ type: 'error', ...classifyAcpStart({ name: 'Codex', stage: 'timeout', ...hung }) }];
}

export function crashOf({ exit, stderrTail }: Conn): KvEvent {
  const message = [tx('Codex 意外退出了'), exit?.spawnError ?? stderrTail()].filter(Boolean).join('\n');
  return { type: 'error', kind: 'crash', message };
}
