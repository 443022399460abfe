// Opens the chat's session on a new process. With our endpoint attached that is the road of every turn.
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Send, TurnRequest } from '../adapter/index.ts';
import { attachKey } from '../mcp/index.ts';
import { RpcError, textOf } from '../streams/index.ts';
import { acpCaps, codeOf, isAuthErr, notFound, redactedMessage } from './client.ts';
import { attachmentOf, type Conn } from './connection.ts';
import { type AcpSession, remember } from './settings.ts';

const lacksMethod = (error: unknown) => codeOf(error) === -32601;

export async function openSession(conn: Conn, request: TurnRequest, send: Send): Promise<AcpSession> {
  const { agent, client, root, sid } = conn;
  const { session: stored, strictResume } = request;
  const caps = acpCaps(conn.init);
  const attachment = attachmentOf(agent, request);
  // The HTTP form needs both an agent that declares it and a list that is not empty; otherwise the
  // bridge form is used. Without an attachment the list is empty.
  const servers = (caps.mcpHttp && attachment?.acpHttp?.length ? attachment.acpHttp : attachment?.acp) ?? [];
  const notice = (text: string) => send({ type: 'delta', text: `${text}\n\n` });
  const announce = (id: string) => send({ type: 'harness_session', shell: agent.spec.id, id });
  conn.mcpKey = attachKey(attachment);

  async function withMcp(open: (servers: object[]) => Promise<JsonRecord>): Promise<JsonRecord> {
    try {
      return await open(servers);
    } catch (error) {
      // These failures would come back without the endpoint too, or there is no endpoint to leave
      // out, or the connection is no longer the current one. A second try would only hide the real
      // error.
      if (servers.length === 0 || !conn.isCurrent() || [isAuthErr, notFound, lacksMethod].some((is) => is(error)))
        throw error;
      conn.log('acp-mcp-failed', redactedMessage(error, 160));
    }
    // The endpoint is to blame only if the session opens without it.
    const answer = await open([]);
    // Reached only when the session has opened with an empty list. If that fails too, the key and
    // mcpFailed stay as they were, so a later turn offers the endpoint again.
    conn.mcpKey = '';
    agent.mcpFailed.add(sid);
    notice(tx('（本机工具没能接上，这一轮不带它照常进行）'));
    return answer;
  }

  async function reopen(id: string): Promise<JsonRecord> {
    try {
      if (caps.resume) return await withMcp((list) => client.resumeSession(id, root, list));
    } catch (error) {
      // Some agents promise resume and then answer -32601. Only that leads on to load; any other
      // error is final for this call.
      if (!caps.load || !lacksMethod(error)) throw error;
    }
    if (!caps.load) throw new RpcError(-32602, 'session not found: neither resume nor load is supported');
    // While this is set, ownUpdate drops every update, so the history that load replays is not
    // shown as new output. It is cleared on failure as well.
    conn.loading = true;
    return withMcp((list) => client.loadSession(id, root, list)).finally(() => {
      conn.loading = false;
    });
  }

  if (stored) {
    try {
      const answer = await reopen(stored);
      if (strictResume && (answer.sessionId ?? stored) !== stored) throw new Error(tx('找不到这段会话'));
      return remember(conn, stored, answer, true);
    } catch (error) {
      // After any other failure the chat keeps its session.
      if (!notFound(error)) throw error;
      if (strictResume) throw new Error(`${tx('找不到这段会话')}\n${redactedMessage(error)}`);
      // The empty id goes out before the new session is requested, so the lost one is withdrawn
      // even if that request fails.
      announce('');
      notice(tx('（找不到之前的会话，已开始新的）'));
    }
  }
  const answer = await withMcp((list) => client.newSession(root, list));
  const id = textOf(answer.sessionId);
  if (!id) throw new Error('session/new returned no sessionId');
  announce(id);
  return remember(conn, id, answer, false);
}
