import type { LoginCtx } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { clientInfo, queryServer } from '../queries/index.ts';
import type { Rpc } from '../streams/index.ts';
import { CODEX_ARGS, codexInitParams } from './protocol.ts';

export type CodexRequest = (method: string, params: object) => Promise<unknown>;
export type CodexLaunch = Pick<LoginCtx, 'env' | 'loginPath' | 'version' | 'timeout'>;

const REQUEST_MS = 15_000;

const stableInitParams = (version: string) => ({
  clientInfo: clientInfo(version),
  capabilities: { experimentalApi: false, requestAttestation: false },
});

/** Asks an app server that lives only for this, and opens no thread. Any failure gives nothing. */
export function queryCodex<Result>(
  path: string,
  { env, loginPath, version, timeout = REQUEST_MS }: CodexLaunch,
  ask: (request: CodexRequest) => Promise<Result>,
  initParams = stableInitParams,
): Promise<Result | undefined> {
  return queryServer(path, CODEX_ARGS, { env: shellEnv(env, loginPath), timeout }, async (rpc) => {
    const request: CodexRequest = (method, params) => rpc.request(method, params, { timeout: REQUEST_MS });
    await request('initialize', initParams(version));
    rpc.notify('initialized');
    return ask(request);
  });
}

/** Asks a chat's running process, if `live` is one; without its answer a short-lived one. */
export async function askCodex({ info: { path }, ...launch }: LoginCtx, method: string, params: object, live?: Rpc) {
  const answer = await live?.request(method, params, { timeout: launch.timeout ?? REQUEST_MS }).catch(() => undefined);
  if (answer || !path) return answer;
  return queryCodex(path, launch, (request) => request(method, params), codexInitParams);
}
