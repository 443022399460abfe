// The endpoint's files in the hub's run folder: the stdio bridge, and the files from which it takes its token.
import { createHash } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularNow } from '../../regular-files/index.ts';
import { saveFileNow } from '../../save/index.ts';
import { CALL_TIMEOUT_MS } from './tool-calls.ts';

// Not with `fetch`, which gives up after five minutes whatever it is told, while a card may wait for ten.
const BRIDGE_SOURCE = String.raw`const { request } = require('node:http');

let token = '';
try {
  token = require('node:fs').readFileSync(process.env.LUMIVANE_MCP_TOKEN_FILE, 'utf8').trim();
} catch {}
const headers = { 'content-type': 'application/json', accept: 'application/json', authorization: 'Bearer ' + token };

const write = (line) => process.stdout.write(line + '\n');
const fail = (id, code, message) =>
  id !== undefined && write(JSON.stringify({ jsonrpc: '2.0', id, error: { code, message } }));

async function post(line) {
  const options = { method: 'POST', headers, agent: false, signal: AbortSignal.timeout(${CALL_TIMEOUT_MS}) };
  const response = await new Promise((resolve, reject) =>
    request(process.env.LUMIVANE_MCP_URL ?? '', options, resolve).on('error', reject).end(line),
  );
  return { status: response.statusCode, body: Buffer.concat(await response.toArray()).toString() };
}

async function relay(line) {
  if (!line) return;
  let id;
  try {
    id = JSON.parse(line).id;
  } catch {
    return fail(null, -32700, 'parse error');
  }
  try {
    const { status, body } = await post(line);
    if (status === 202 || !body) return;
    if (status >= 200 && status < 300) write(body.replaceAll('\n', ' '));
    else fail(id, -32000, 'http ' + status);
  } catch {
    fail(id, -32000, 'unreachable');
  }
}

let rest = '';
process.stdout.on('error', () => process.exit());
process.stdin.setEncoding('utf8').on('data', (piece) => {
  const lines = (rest + piece).split('\n');
  rest = lines.pop();
  for (const line of lines) relay(line.trim());
});
`;

/** Gives the script's path. One that anybody has changed is written anew. */
export function ensureBridge(folder: string): string {
  const script = join(folder, 'corvash-mcp-bridge.cjs');
  if (readRegularNow(script)?.toString() !== BRIDGE_SOURCE) saveFileNow(script, BRIDGE_SOURCE, { mode: 0o600 });
  return script;
}

/** One that stays holds a dead token, and is swept up at the next start. */
export function removeRunFile(file: string): void {
  try {
    rmSync(file);
  } catch {}
}

/** Not flushed: the token dies with the application, and every turn waits for this. A recurring token has one place. */
export function writeTokenFile(folder: string, token: string): string {
  const file = join(folder, `mcp-tok-${createHash('sha256').update(token).digest('hex').slice(0, 16)}`);
  try {
    writeFileSync(file, token, { mode: 0o600, flag: 'wx' });
  } catch (error) {
    removeRunFile(file);
    throw error;
  }
  return file;
}
