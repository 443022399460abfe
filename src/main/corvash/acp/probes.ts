/*
 * Asks an installed agent program what it can do, without sending it a prompt. acpHelp reads the
 * help output and gives the known flags found there, in the form that flagsOf reads from a
 * ShellInfo. probeAcpCfg starts the program with those of them that suit a probe and opens a
 * session on it. It returns nothing: the options and commands it hears go into the AcpMemory it
 * was given, where later sessions look up the defaults.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ShellInfo } from '@lumivane/core/channels';
import type { ModelCtx, ProbeResult } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { queryServer, runProgram } from '../queries/index.ts';
import { createAcpClient, replyIdle } from './client.ts';
import { cfgOf } from './config.ts';
import type { AcpMemory } from './memory.ts';
import { type AcpSpec, flagsOf } from './specs.ts';

const PROBE_MS = 20_000;
const COMMANDS_MS = 500;
const CLOSE_MS = 3000;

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
  // A spec without helpIdentity gives undefined here, not false, so only a pattern that exists and
  // does not match turns the program down.
  if (!ok || !/acp/i.test(help) || helpIdentity?.test(help) === false) return { ok: false, state: 'noacp' };
  return { ok: true, extra: { flags: knownFlags.filter((flag) => help.includes(flag)) } };
}

/** Opens a session in an empty folder, only to hear its options and commands. No message, so it costs no quota. */
export async function probeAcpCfg(
  info: ShellInfo,
  ctx: Pick<ModelCtx, 'env' | 'loginPath' | 'version'>,
  spec: AcpSpec,
  memory: AcpMemory,
): Promise<void> {
  const { path = '' } = info;
  const { authState, cachedAuthMethod, probeFlags } = spec.dialect;
  const flags = flagsOf(info).filter((flag) => probeFlags.includes(flag));
  const env = shellEnv(ctx.env, ctx.loginPath, spec.env);
  const cwd = await mkdtemp(join(tmpdir(), 'kvr-agy-'));
  const options = { env, cwd, timeout: PROBE_MS, jsonrpc: true };
  await queryServer(path, [...spec.args, ...flags], options, async (rpc) => {
    const client = createAcpClient(rpc);
    const commands = Promise.withResolvers<void>();
    rpc.onServerRequest(replyIdle);
    // Listening starts before the handshake, so that commands announced early, even before
    // newSession has answered, still settle the promise.
    rpc.onNotification((note) => memory.captureCommands(spec.id, note) && commands.resolve());
    await client.initialize(ctx.version);
    // Leaves only the callback: no session is opened and nothing is remembered, but the folder
    // below is still removed.
    if ((await authState?.(path, env)) === 'out') return;
    if (cachedAuthMethod) await client.authenticate(cachedAuthMethod);
    const session = await client.newSession(cwd);
    memory.rememberAcpCfg(cfgOf(session), spec.id);
    // Commands come as a notification that may never arrive, so the wait ends after half a second.
    // With ref false the timer does not keep the process alive.
    await Promise.race([commands.promise, sleep(COMMANDS_MS, undefined, { ref: false })]);
    const { sessionId } = session;
    if (sessionId) await rpc.request('session/close', { sessionId }, { timeout: CLOSE_MS });
  });
  // Windows keeps the folder until the process has ended.
  await rm(cwd, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}
