// Stands in for the shells that speak the Agent Client Protocol, none of which can be had.
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { expect, type TestContext } from 'vitest';
import type { FakeModel, Reply } from './fake-model.ts';
import { folderWith } from './folder.ts';

export interface AgentScript {
  /** What it prints, by its arguments. With any others it serves. */
  prints?: Record<string, string>;
  capabilities?: object;
  authMethods?: { id: string; name: string }[];
  /** The modes, options and models in the answer that opens a session. */
  settings?: object;
  commands?: object[];
  /** By method: it never answers, answers with this error, or exits with these last words. */
  fails?: Record<string, 'hangs' | { code: number; message: string; data?: object } | { stderr: string }>;
  refusesMcp?: boolean;
  /** What it does with a prompt that comes during another. By default it takes it silently after the current step. */
  second?: 'echoes' | 'rejects' | 'cancels';
}

const select = (id: string, category: string, values: string[]) => ({
  ...{ id, name: id, category, type: 'select', currentValue: values[0] },
  options: values.map((value) => ({ value, name: value[0]!.toUpperCase() + value.slice(1) })),
});

const USUAL: AgentScript = {
  prints: {
    '--version': '1.2.3',
    'acp --help': 'Cursor Agent, or any other, over ACP: --sandbox --disable-telemetry',
    'status --format json': '{"isAuthenticated":true}',
  },
  capabilities: { loadSession: true, promptCapabilities: { image: true }, sessionCapabilities: { resume: {} } },
  settings: {
    modes: { currentModeId: 'auto', availableModes: ['auto', 'default', 'plan'].map((id) => ({ id, name: id })) },
    configOptions: [select('model', 'model', ['neon', 'flash']), select('effort', 'thought_level', ['low', 'high'])],
  },
  commands: [{ name: 'ship', description: 'Ships it', input: { hint: 'path' } }],
};

const call = (name: string, args: object = {}): Reply & Required<Pick<Reply, 'tools'>> => ({ tools: [{ name, args }] });

/** The replies with which the fake model makes the stand-in act. The model's next request holds the result. */
export const acpDoes = {
  /** These two ask for permission. */
  run: (command: string) => call('run', { command }),
  write: (path: string, content: string) => call('write', { path, content }),
  /** Calls a tool of the session's first MCP server, over HTTP or the bridge. */
  mcp: (tool: string, args: object = {}) => call('mcp', { tool, args }),
  update: (...updates: object[]): Reply => ({ tools: updates.map((args) => ({ name: 'update', args })) }),
  request: (method: string, params: object) => call('request', { method, params }),
  /** It asks the model again when the turn is over, and goes on by itself. */
  later: () => call('later'),
  print: (text: string) => call('print', { text }),
  exit: (stderr: string) => call('exit', { stderr }),
};

interface Message {
  jsonrpc?: string;
  id?: number | string;
  method?: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into them freely
  params?: any;
  result?: unknown;
  error?: unknown;
}

type Entry = { pid: number; args?: string; noProxy?: string; sent?: Message; heard?: Message };

/** Older agents still need it. */
const NO_LONGER_PUBLISHED = ['session/set_model', 'session/elicitation'];

let schema: { ajv: Ajv2020; types: [string, Record<string, unknown>][] } | undefined;

function faultOf(method: string, kind: RegExp, value: unknown): string | undefined {
  if (!schema) {
    const published = createRequire(import.meta.url)('@agentclientprotocol/sdk/schema/v1/schema.json');
    const ajv = new Ajv2020({ strict: false, validateFormats: false, code: { optimize: false } }).addSchema(
      { $defs: published.$defs },
      'acp',
    );
    schema = { ajv, types: Object.entries(published.$defs) };
  }
  if (NO_LONGER_PUBLISHED.includes(method)) return undefined;
  const [type] = schema.types.find(([name, shape]) => shape['x-method'] === method && kind.test(name)) ?? [];
  if (!type) return `${method} is not in the protocol`;
  const fits = schema.ajv.getSchema(`acp#/$defs/${type}`)!;
  return fits(value) ? undefined : `${type} ${JSON.stringify(value)}: ${schema.ajv.errorsText(fits.errors)}`;
}

/** Whatever either side has sent against the published schema. */
function violationsOf(entries: Entry[]): string[] {
  const asked = new Map<string, string>();
  return entries.flatMap(({ pid, sent, heard }) => {
    const message = sent ?? heard;
    if (!message) return [];
    const { jsonrpc, id, method, params, result, error } = message;
    if (jsonrpc !== '2.0') return `${JSON.stringify(message)} is not JSON-RPC 2.0`;
    if (method && id !== undefined) asked.set(`${pid} ${!!sent} ${id}`, method);
    if (method) return faultOf(method, id === undefined ? /Notification$/ : /Request$/, params) ?? [];
    const question = asked.get(`${pid} ${!sent} ${id}`);
    if (!question) return `${JSON.stringify(message)} answers nothing`;
    return error ? [] : (faultOf(question, /Response$/, result) ?? []);
  });
}

let program: string | undefined;

/** The same for all stand-ins; each is told apart by its `env`. */
export function acpAgentPath(): string {
  if (!program) {
    const source = new URL('acp-agent-program.ts', import.meta.url);
    program = join(folderWith({ agent: `#!${process.execPath}\nimport(${JSON.stringify(source)});` }), 'agent');
    chmodSync(program, 0o755);
  }
  return program;
}

export type AcpAgent = ReturnType<typeof acpAgent>;

/**
 * An agent that thinks with the fake model (see `acpDoes`) and keeps its sessions across restarts. The test fails when
 * either side has broken the protocol.
 */
export function acpAgent(test: Pick<TestContext, 'onTestFinished'>, model: FakeModel, script: AgentScript = {}) {
  const folder = folderWith();
  const wire = join(folder, 'wire.jsonl');
  const entries = (): Entry[] =>
    (existsSync(wire) ? readFileSync(wire, 'utf8') : '')
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line));
  const heard = (method?: string) =>
    entries().flatMap(({ heard }) => (heard?.method && (!method || heard.method === method) ? heard : []));
  const rescript = (next: AgentScript) =>
    writeFileSync(join(folder, 'script.json'), JSON.stringify({ ...USUAL, ...next, model: model.url }));

  rescript(script);
  test.onTestFinished(() => expect(violationsOf(entries())).toEqual([]), 60_000);
  const path = acpAgentPath();
  return {
    /** With these an application finds it as each of the three shells. */
    env: { STAND_IN_FOLDER: folder, KQ_CORVASH_AGY: path, KQ_CORVASH_DSH: path, KQ_CORVASH_CURSOR: path },
    /** Replaces the script, from its next start on. */
    rescript,
    /** The requests and notifications that it was sent. */
    heard,
    /** The requests that it has made. */
    asked: (method: string) => entries().filter(({ sent }) => sent?.method === method),
    /** The text of each prompt. */
    prompts: (): string[] => heard('session/prompt').map(({ params }) => params.prompt[0].text),
    starts: () => entries().filter(({ args }) => args !== undefined),
  };
}
