// In print mode Claude Code offers its question tool only when a tool for permission prompts is named. This one
// refuses everything: what may run is decided by the hook.
import { join } from 'node:path';
import { readRegularNow } from '../../regular-files/index.ts';
import { inOrder } from '../../save/index.ts';

const STUB_SERVER = 'jxkvrdeny9f3a';
const STUB_TOOL = 'deny';
export const STUB_TOOL_ID = `mcp__${STUB_SERVER}__${STUB_TOOL}`;
const STUB_MESSAGE = 'Lumivane: this action needs approval that is not available here.';

const TOOL = {
  name: STUB_TOOL,
  description: 'Always denies',
  inputSchema: {
    type: 'object',
    properties: { tool_name: { type: 'string' }, input: { type: 'object' }, tool_use_id: { type: 'string' } },
    required: ['tool_name', 'input'],
  },
};

const REFUSAL = { type: 'text', text: JSON.stringify({ behavior: 'deny', message: STUB_MESSAGE }) };

const STUB_SOURCE = `function resultOf({ method, params }) {
  if (method === 'tools/list') return { tools: [${JSON.stringify(TOOL)}] };
  if (method === 'tools/call') return { content: [${JSON.stringify(REFUSAL)}] };
  if (method !== 'initialize') return {};
  const protocolVersion = params?.protocolVersion ?? '2025-06-18';
  return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: '${STUB_SERVER}', version: '1' } };
}

require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  try {
    const message = JSON.parse(line);
    if (message.id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id: message.id, result: resultOf(message) }));
  } catch {}
});
`;

/** Gives the script's path. One that anybody has changed is written anew. */
export async function ensureStub(folder: string): Promise<string> {
  const script = join(folder, 'deny-mcp.cjs');
  if (readRegularNow(script)?.toString() !== STUB_SOURCE)
    await inOrder([script], ({ save }) => save(script, STUB_SOURCE, { mode: 0o600 }));
  return script;
}

export const stubConfig = (script: string, command = process.execPath) => ({
  mcpServers: { [STUB_SERVER]: { command, args: [script], env: {} } },
});
