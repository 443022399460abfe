import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShellInfo } from '@lumivane/core/channels';
import type { ModelCtx, ProbeResult } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { clientInfo, queryServer, runProgram } from '../queries/index.ts';
import { RpcError } from '../streams/index.ts';
import { type AcpCfg, cfgOf } from './config.ts';
import type { AcpSpec } from './specs.ts';

const PROBE_MS = 20_000;

/** Whether the installed program speaks the protocol, and which optional flags it knows. */
export async function acpHelp(
  path: string,
  env: NodeJS.ProcessEnv,
  timeout: number,
  spec: AcpSpec,
): Promise<ProbeResult> {
  const { ok, stdout, stderr } = await runProgram(path, spec.helpArgs, { env: { ...env, ...spec.env }, timeout });
  const help = `${stdout}\n${stderr}`;
  const { helpIdentity, knownFlags } = spec.dialect;
  if (!ok || !/acp/i.test(help) || helpIdentity?.test(help) === false) return { ok: false, state: 'noacp' };
  return { ok: true, extra: { flags: knownFlags.filter((flag) => help.includes(flag)) } };
}

function refuse(method: string) {
  if (method === 'session/request_permission') return { outcome: { outcome: 'cancelled' } };
  throw new RpcError(-32601, `Method not found: ${method}`);
}

/** Opens a session in an empty folder, only to hear its options. It sends no message, so it costs no quota. */
export async function probeAcpCfg(
  { path = '', extra }: ShellInfo,
  ctx: Pick<ModelCtx, 'env' | 'loginPath' | 'version'>,
  spec: AcpSpec,
): Promise<AcpCfg | undefined> {
  const { authState, cachedAuthMethod, probeFlags } = spec.dialect;
  const flags = Array.isArray(extra?.flags) ? extra.flags.filter((flag) => probeFlags.includes(flag)) : [];
  const env = shellEnv(ctx.env, ctx.loginPath, spec.env);
  const cwd = await mkdtemp(join(tmpdir(), 'kvr-agy-'));
  const options = { env, cwd, timeout: PROBE_MS, jsonrpc: true };
  const cfg = await queryServer(path, [...spec.args, ...flags], options, async (rpc) => {
    rpc.onServerRequest(refuse);
    await rpc.request('initialize', {
      protocolVersion: 1,
      clientCapabilities: {},
      clientInfo: clientInfo(ctx.version),
    });
    if ((await authState?.(path, env)) === 'out') return undefined;
    if (cachedAuthMethod) await rpc.request('authenticate', { methodId: cachedAuthMethod });
    const session = await rpc.request('session/new', { cwd, mcpServers: [] });
    const { sessionId } = Object(session);
    if (sessionId) await rpc.request('session/close', { sessionId }, { timeout: 3000 }).catch(() => {});
    return cfgOf(session);
  });
  // Windows keeps the folder until the process has ended.
  await rm(cwd, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  return cfg;
}
