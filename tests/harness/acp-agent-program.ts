// The program of `acpAgent`: a small agent that speaks the Agent Client Protocol and does what the fake model says.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, existsSync, readFileSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { AgentScript } from './acp-agent.ts';

// biome-ignore lint/suspicious/noExplicitAny: the schema checks these messages, not the compiler
type Json = any;

/**
 * Everything that outlasts a process lies in this folder: the script, the log of messages and one
 * file for each session, which is how a restarted agent finds its sessions again.
 */
const folder = process.env.STAND_IN_FOLDER!;
const script: AgentScript & { model: string } = JSON.parse(readFileSync(join(folder, 'script.json'), 'utf8'));
/**
 * Written synchronously, so an entry is on disk even when the process exits right after. The pid
 * matters because each process counts its request ids from 0 again.
 */
const record = (entry: object) =>
  appendFileSync(join(folder, 'wire.jsonl'), `${JSON.stringify({ pid: process.pid, ...entry })}\n`);

const answers = new Map<unknown, (answer: Json) => void>();
let requestCount = 0;

function send(message: object): void {
  const sent = { jsonrpc: '2.0', ...message };
  record({ sent });
  process.stdout.write(`${JSON.stringify(sent)}\n`);
}

/**
 * The resolver is stored under the same number that the message then carries: the first request
 * waits under 0, is sent with id 0 and leaves the count at 1. An error answer resolves the promise
 * too, so callers have to look for `error` themselves.
 */
const request = (method: string, params: object) =>
  new Promise<Json>((resolve) => {
    answers.set(requestCount, resolve);
    send({ id: requestCount++, method, params });
  });

interface Session {
  sessionId: string;
  cwd: string;
  mcpServers: Json[];
  messages: Json[];
  /** What was set, by the option's id. */
  values: Record<string, string>;
}

let session: Session;
/**
 * The newest turn, even while it still waits for an earlier one. `ended` resolves once that turn's
 * answer has been sent, and never rejects.
 */
let running: { stop: AbortController; isOvertaken: boolean; ended: Promise<unknown> } | undefined;
let afterTurn = 0;

const fileOf = (id: string) => join(folder, `session-${id}.json`);
const save = () => writeFileSync(fileOf(session.sessionId), JSON.stringify(session));
const update = (update: object) => send({ method: 'session/update', params: { sessionId: session.sessionId, update } });
const say = (sessionUpdate: string, text: string) => update({ sessionUpdate, content: { type: 'text', text } });

function remember(...messages: object[]): void {
  session.messages.push(...messages);
  save();
}

/** The results that the last reply's calls still lack after a kill; no model goes on without them. */
function missingResults(): Json[] {
  // If the last reply called a and b and only a has a result, b alone is left open and gets the
  // text "Interrupted".
  const answered = new Set(session.messages.map((message) => message.tool_call_id));
  const calls: Json[] = session.messages.flatMap((message) => message.tool_calls ?? []);
  const open = calls.filter(({ id }) => !answered.has(id));
  return open.map(({ id }) => ({ role: 'tool', tool_call_id: id, content: 'Interrupted' }));
}

async function permitted(toolCallId: string): Promise<boolean> {
  const options = ['allow_always', 'allow_once', 'reject_once'].map((kind) => ({ optionId: kind, name: kind, kind }));
  const { sessionId } = session;
  const { result } = await request('session/request_permission', { sessionId, toolCall: { toolCallId }, options });
  // Only "allow_once" lets the call go on. Any other choice, or a cancelled outcome, which has no
  // `optionId`, counts as a refusal.
  return result.outcome.optionId === 'allow_once';
}

/**
 * Reports a call from pending to completed or failed around `action`. A refusal or an error of the
 * action is returned as text instead of thrown, so the model reads it as the call's result and the
 * turn goes on.
 */
async function work(call: object, asks: boolean, action: () => Promise<string> | string): Promise<string> {
  const toolCallId = randomUUID();
  update({ sessionUpdate: 'tool_call', toolCallId, status: 'pending', ...call });
  try {
    if (asks && !(await permitted(toolCallId))) throw new Error('The user refused');
    const text = await action();
    update({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', rawOutput: text });
    return text;
  } catch (error) {
    // After a cancel no failed status is sent for the call.
    if (!running?.stop.signal.aborted) update({ sessionUpdate: 'tool_call_update', toolCallId, status: 'failed' });
    return String(error);
  }
}

/** In a group of its own, and left running by a cancel: the protocol promises no more. */
async function runCommand(command: string, signal: AbortSignal): Promise<string> {
  const child = spawn('bash', ['-c', command], { cwd: session.cwd, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (piece) => (output += piece));
  // An abort ends only this wait, by rejecting it; nothing here kills the child.
  const [code] = await once(child, 'exit', { signal });
  // The output goes into the error, so the model still sees it: "no" and a newline, then code 2,
  // reach it as "Error: no", a newline and "exit code 2".
  if (code !== 0) throw new Error(`${output}exit code ${code}`);
  return output;
}

async function callMcp(name: string, args: object): Promise<string> {
  const { url, headers, command, args: words, env } = session.mcpServers[0];
  // The protocol lists headers and variables as pairs, while the transports take objects: [{ name:
  // 'A', value: '1' }] becomes { A: '1' }.
  const named = (pairs: Json[]) => Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
  const client = new Client({ name: 'stand-in', version: '1.0.0' });
  await client.connect(
    url
      ? new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers: named(headers) } })
      : new StdioClientTransport({ command, args: words, env: named(env) }),
  );
  const { content } = await client.callTool({ name, arguments: { ...args } }).finally(() => client.close());
  return (content as Json[]).map(({ text }) => text).join('\n');
}

const TOOLS: Record<string, (args: Json, signal: AbortSignal) => unknown> = {
  run: ({ command }, signal) =>
    work({ title: command, kind: 'execute', rawInput: { command } }, true, () => runCommand(command, signal)),
  write({ path, content: newText }) {
    // Read before permission is asked, since the diff must show the text as it was before the
    // write; null stands for a file that does not exist yet.
    const oldText = existsSync(path) ? readFileSync(path, 'utf8') : null;
    const call = { title: 'Write a file', kind: 'edit', content: [{ type: 'diff', path, oldText, newText }] };
    return work(call, true, () => {
      writeFileSync(path, newText);
      return 'Written';
    });
  },
  mcp: ({ tool, args = {} }) =>
    work({ title: `Run mcp_${session.mcpServers[0]?.name}_${tool}`, kind: 'other', rawInput: args }, false, () =>
      callMcp(tool, args),
    ),
  update,
  request: async ({ method, params }) => {
    // `params` comes last, so a script can name another session than the current one.
    const { result, error } = await request(method, { sessionId: session.sessionId, ...params });
    return JSON.stringify(result ?? error);
  },
  later: () => afterTurn++,
  print: ({ text }) => process.stdout.write(text),
  exit,
};

function exit({ stderr = '' }): never {
  // Synchronous, because `process.exit` does not wait for pending writes to a stream.
  writeSync(process.stderr.fd, stderr);
  process.exit(1);
}

async function askModel(signal: AbortSignal) {
  const body = JSON.stringify({ model: session.values.model ?? 'stand-in', messages: session.messages });
  const response = await fetch(`${script.model}/chat/completions`, { method: 'POST', body, signal });
  if (!response.ok)
    throw { code: response.status === 401 ? -32000 : -32603, ...((await response.json()) as Json).error };
  const reply = { role: 'assistant', content: '', tool_calls: [] as Json[] };
  // A chunk can end in the middle of an event. What follows the last blank line is kept here and
  // put before the next chunk, so only whole events are parsed.
  let rest = '';
  for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
    const events = (rest + text).split('\n\n');
    rest = events.pop()!;
    for (const event of events.filter((each) => !each.endsWith('[DONE]'))) {
      const { content, reasoning_content, tool_calls = [] } = JSON.parse(event.slice(5)).choices[0]?.delta ?? {};
      if (reasoning_content) say('agent_thought_chunk', reasoning_content);
      if (content) say('agent_message_chunk', content);
      reply.content += content ?? '';
      // A call comes in pieces with the same index. The first has the id and opens the entry;
      // later ones only lengthen the arguments, as '{"a"' and ':1}' make '{"a":1}'.
      for (const { index, ...call } of tool_calls)
        if (call.id) reply.tool_calls[index] = call;
        else reply.tool_calls[index].function.arguments += call.function.arguments;
    }
  }
  return reply;
}

async function think(signal: AbortSignal, isOvertaken = () => false): Promise<void> {
  for (;;) {
    const reply = await askModel(signal);
    // Saved before the tools run, so that after a kill `missingResults` can find the calls that
    // were left without a result.
    remember(reply);
    for (const { id, function: call } of reply.tool_calls) {
      const result = await TOOLS[call.name]!(JSON.parse(call.arguments), signal);
      remember({ role: 'tool', tool_call_id: id, content: String(result) });
      // Checked only after the result is remembered, so a cancelled call keeps its own; calls
      // after it are filled in by the next prompt.
      signal.throwIfAborted();
    }
    if (reply.tool_calls.length === 0 || isOvertaken()) return;
  }
}

async function prompt({ prompt: blocks }: Json) {
  const before = running;
  if (before && script.second === 'rejects') throw { code: -32600, message: 'A prompt is already running' };
  // The earlier turn is not broken off by this: it finishes the calls of its current reply, then
  // returns without asking the model again.
  if (before) before.isOvertaken = true;
  if (script.second === 'cancels') before?.stop.abort();
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const own = { stop: new AbortController(), isOvertaken: false, ended };
  // A cancel reaches only the newest turn, so it is passed on to the one before, which this turn
  // waits for.
  before?.stop.signal.aborted === false && own.stop.signal.addEventListener('abort', () => before.stop.abort());
  // Set before the wait below, so prompts queue up: a third waits for the second, which waits for
  // the first.
  running = own;
  await before?.ended;
  if (before && script.second === 'echoes') say('user_message_chunk', blocks[0].text);
  // The missing results must stand before the new user message, directly after the calls that they
  // answer.
  remember(...missingResults(), { role: 'user', content: blocks });
  try {
    await think(own.stop.signal, () => own.isOvertaken);
    return { stopReason: 'end_turn', usage: { totalTokens: 107, inputTokens: 100, outputTokens: 7 } };
  } catch (error) {
    if (own.stop.signal.aborted) return { stopReason: 'cancelled' };
    throw error;
  } finally {
    // A later prompt may have taken the place already, and must stay reachable for a cancel.
    if (running === own) running = undefined;
    // After the answer has been written.
    setImmediate(async () => {
      resolve();
      // The count falls only after the extra turn, so a `later` called within that turn adds
      // another: 1 rises to 2, falls to 1, and the loop runs again.
      for (; afterTurn > 0; afterTurn--) await think(new AbortController().signal);
    });
  }
}

function settings() {
  const { configOptions, ...rest } = script.settings as Json;
  const current = (option: Json) => ({ ...option, currentValue: session.values[option.id] ?? option.currentValue });
  return { ...rest, configOptions: configOptions?.map(current) };
}

function open(known: Session, { cwd, mcpServers }: Json) {
  // Refused before `session` is replaced or saved, so the previous session stays as it was.
  if (script.refusesMcp && mcpServers.length > 0) throw { code: -32603, message: 'The MCP server did not start' };
  session = { ...known, cwd, mcpServers };
  save();
  const availableCommands = script.commands;
  // Put off until the answer to `session/new` is out, since the client learns the session's id
  // from it.
  if (availableCommands) setImmediate(update, { sessionUpdate: 'available_commands_update', availableCommands });
  return settings();
}

function reopen(params: Json) {
  if (!existsSync(fileOf(params.sessionId))) throw { code: -32002, message: 'Resource not found' };
  return open(JSON.parse(readFileSync(fileOf(params.sessionId), 'utf8')), params);
}

const METHODS: Record<string, (params: Json) => unknown> = {
  initialize: () => ({ protocolVersion: 1, agentCapabilities: script.capabilities, authMethods: script.authMethods }),
  'session/new'(params) {
    const sessionId = randomUUID();
    return { sessionId, ...open({ ...params, sessionId, messages: [], values: {} }, params) };
  },
  'session/resume': reopen,
  async 'session/load'(params) {
    // The answer is ready here but is returned only after the replay, and after the client has
    // answered the permission request, whatever it chose.
    const answer = reopen(params);
    for (const { role, content } of session.messages) if (role === 'assistant') say('agent_message_chunk', content);
    await permitted('replayed');
    return answer;
  },
  'session/set_config_option'({ configId, value }) {
    session.values[configId] = value;
    save();
    return { configOptions: settings().configOptions };
  },
  'session/prompt': prompt,
  'session/cancel': () => running?.stop.abort(),
  ...Object.fromEntries(
    ['authenticate', 'session/set_mode', 'session/set_model', 'session/close'].map((method) => [method, () => ({})]),
  ),
};

/**
 * Nobody awaits this between lines, so a cancel or the answer to a permission request gets through
 * while a prompt is still running.
 */
async function hear(line: string): Promise<void> {
  const heard = JSON.parse(line);
  record({ heard });
  const { id, method, params } = heard;
  if (!method) return answers.get(id)?.(heard);
  const failure = script.fails?.[method];
  if (failure === 'hangs') return;
  if (failure && 'stderr' in failure) return exit(failure);
  try {
    if (failure || !METHODS[method]) throw failure ?? { code: -32601, message: 'Method not found' };
    const result = await METHODS[method](params);
    // A notification such as `session/cancel` has no id and gets no answer.
    if (id !== undefined) send({ id, result });
  } catch (thrown) {
    const { code, message, data } = thrown as Json;
    // Errors from the script, from the methods and from the runtime all end here; one without a
    // numeric code is sent as -32603.
    send({ id, error: { code: typeof code === 'number' ? code : -32603, message, data } });
  }
}

const args = process.argv.slice(2).join(' ');
const printed = script.prints?.[args];
record({ args, noProxy: process.env.NO_PROXY });
if (printed) console.log(printed);
else createInterface({ input: process.stdin }).on('line', hear);
