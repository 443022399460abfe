/*
 * Turns the tools of the user's MCP servers into agent tools, and answers what those servers ask
 * of the user. For each turn mcpAgentTools fetches the list within a limited wait, tells the turn
 * about slow or failed servers, and builds the tools on a port that leads approvals and calls back
 * here. Loading the module also registers the handler for elicitations: a form if fields are
 * wanted, a plain card if not. What is remembered goes by conversation, except the token count,
 * which is one for the application.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { buildMcpTools, type McpPort, mcpLazyUsed } from '@lumivane/ai/mcp-tools';
import { requestDetail, serverForm } from '@lumivane/ai/server-forms';
import type { AgentEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import {
  connectors,
  type Elicitation,
  type ElicitResult,
  hasMcpServers,
  setElicitHandler,
} from '../../connectors/index.ts';
import { loadQuestions } from '../../corvash/index.ts';
import { alog, approveCall, askDecision, configs, isVibe, winOf } from '../../guard/index.ts';
import { safeContent } from '../../images/index.ts';
import { turnOf } from '../turns/index.ts';
import type { ToolScope } from './tool.ts';

/** How long a turn waits for a server to start. */
const PATIENCE_MS = 20_000;

/** Conversations that have had the tools on demand keep them so. */
export const mcpLazySids = new ChatMap<true>();

/**
 * Each build overwrites it, whichever conversation it was for. It is 0 until the first one, which
 * bareInfo reports as not known.
 */
let mcpTokens = 0;

/** What the declarations cost when servers were last connected, so that an estimate need start none. */
export const lastMcpTokens = (): number => mcpTokens;

/** Asks again, with what was given, until all is written as the server wants it. */
async function fillIn(sid: string, request: Elicitation, signal: AbortSignal): Promise<ElicitResult> {
  const turn = turnOf(sid);
  const { asks } = await loadQuestions();
  const form = serverForm(request.server, request.message, request.schema);
  // The questions reach the user as events of the running turn, so without a turn there is nobody
  // to ask, and the server gets a refusal instead of waiting.
  if (!form || !turn) return { action: 'decline' };
  let { req } = form;
  for (;;) {
    const answers = await asks.ask(sid, req, (event) => turn.emit(event as AgentEvent), signal);
    if (!answers) return { action: 'cancel' };
    const result = form.read(answers);
    if ('content' in result) return { action: 'accept', content: result.content };
    const questions = req.questions.map((question) => ({ ...question, initial: answers[question.key] }));
    // The loop goes round only when read reports a problem. The former answers are filled in, so
    // the user corrects them instead of starting again. The detail is built from the request's own
    // message each time, so that earlier problems do not pile up in it.
    req = { ...req, detail: `${result.problem}\n\n${request.message}`, questions };
  }
}

setElicitHandler(async (sid, request, signal) => {
  // Object() turns missing properties into an empty object, so a request without fields goes on to
  // the yes-or-no card below.
  if (Object.keys(Object(request.schema.properties)).length > 0) return fillIn(sid, request, signal);
  const window = winOf.get(sid);
  const { server, message } = request;
  if (!window || window.isDestroyed()) return { action: 'decline' };
  const tool = `mcp__${server}__elicitation`;
  // It may be about money, whatever the conversation is allowed.
  const card = { tool, title: `${server} · ${message}`, detail: requestDetail(request), always: true, allLabel: null };
  // Anything but a denial accepts; the content is empty because no field was asked for.
  const decision = await askDecision(window, sid, card, signal);
  return decision === 'deny' ? { action: 'decline' } : { action: 'accept', content: {} };
});

/** Stopping the turn withdraws the card, which is no answer to remember. */
function projectQuestion({ window, sid }: ToolScope) {
  // Taken once, before any card is shown, so that the check after the answer concerns the turn
  // that asked, even if another has begun by then.
  const signal = turnOf(sid)?.signal;
  return async (name: string, detail: string) => {
    const card = {
      tool: `mcp__${name}`,
      title: tx('启动项目里的 MCP 服务器「{name}」？', { name }),
      detail: tx('{detail}\n（来自项目的 .mcp.json；允许或拒绝都会记住）', { detail }),
      always: true,
      allLabel: null,
    };
    const decision = await askDecision(window, sid, card, signal);
    return signal?.aborted ? undefined : decision !== 'deny';
  };
}

/**
 * Works in two steps: the first call shows which servers are being waited for, and the function
 * that it returns clears this and names those left out. Both use the turn found at the start. If
 * none was left out, names is empty and no notice is sent.
 */
const noteWait = (sid: string) => (servers: string[]) => {
  const turn = turnOf(sid);
  turn?.emit({ type: 'connecting', servers });
  return (leftOut: string[]) => {
    turn?.emit({ type: 'connecting', servers: [] });
    const names = leftOut.join(tx('、'));
    if (names) turn?.emit({ type: 'ext_notify', text: tx('MCP 服务器 {names} 没有回应，先不用它的工具', { names }) });
  };
};

/** By conversation, the servers that it lacks, as its user was told. */
export const toldFailed = new ChatMap<string[]>();

/**
 * Tells the user of each failure once. If a was told before and now a and b fail, the notice names
 * only b. The new list replaces the old one, so if later only b fails, a is dropped and would be
 * told again the next time.
 */
const noteFailed = (sid: string) => (servers: string[]) => {
  const told = toldFailed.get(sid) ?? [];
  const names = servers.filter((name) => !told.includes(name)).join(tx('、'));
  toldFailed.set(sid, servers);
  const text = tx('MCP 服务器 {names} 连不上，先不用它的工具。原因见 设置 → 工作区与工具', { names });
  if (names) turnOf(sid)?.emit({ type: 'ext_notify', text });
};

/** The tools of the user's servers, and in Zarize those of the project's. */
export async function mcpAgentTools(scope: ToolScope): Promise<AgentTool[]> {
  const { sid, history = [], preview, others } = scope;
  const root = (isVibe(sid) && scope.root()) || undefined;
  const delegated = configs.get(sid)?.botTools;
  // Without botTools this is undefined, which sets no limit. With botTools but no list of servers
  // it is empty, and the next line then returns no tools at all.
  const only = delegated && (Array.isArray(delegated.mcp) ? delegated.mcp : []);
  if (only?.length === 0 || !hasMcpServers(root)) return [];
  const { mcpTools, callMcp } = await connectors();
  const startedAt = Date.now();
  // A preview and a delegated conversation never put the project's question to the user; a preview
  // sends no notices either.
  const ask = preview || delegated ? undefined : projectQuestion(scope);
  const news = preview ? {} : { onWait: noteWait(sid), onFailed: noteFailed(sid) };
  // An error that left this function would fail the start of the turn, so a failed listing is
  // logged and the turn goes on without these tools.
  const list = await mcpTools({ root, ask, only, patience: PATIENCE_MS, ...news }).catch((error) => {
    alog(sid, 'mcp-failed', error.message);
    return [];
  });
  alog(sid, 'mcp-tools', list.length, `${Date.now() - startedAt}ms`);
  if (list.length === 0) return [];

  // Ties the built tools to this conversation. What a server returns passes through safeContent
  // before it goes back to the tool.
  const port: McpPort = {
    approve: (call, card, signal) => approveCall(sid, call, card, signal),
    async call({ key, name }, args, signal) {
      const result = await callMcp(sid, key, name, args, signal);
      return { ...result, content: await safeContent(result.content) };
    },
  };
  const { tools, lazy, tokens, inline } = buildMcpTools(list, port, {
    lazy: mcpLazySids.has(sid) || mcpLazyUsed(history),
    others,
  });
  // Nothing here takes the mark away again, so a conversation does not switch back when its
  // servers later declare less. forgetTools removes it.
  if (lazy) mcpLazySids.set(sid, true);
  mcpTokens = tokens;
  alog(sid, 'mcp-decl', lazy ? 'lazy' : 'inline', `tokens=${tokens}`, `inline=${inline}`);
  return tools;
}
